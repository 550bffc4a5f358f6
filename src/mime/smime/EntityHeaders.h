// What the header block of an entity says to S/MIME, and where it ends. Layers and encodings are
// known by parsed fields alone: a file name may hold any of their words.
#pragma once

#include "mime/TransferEncoding.h"
#include "mime/smime/streams/FilterInputStream.h"

enum class EntityKind { Content, Enveloped, Compressed, SignedData, MultipartSigned };

struct EntityType {
    EntityKind kind = EntityKind::Content;
    ByteString micalg;    // of a signed entity
    ByteString boundary;  // of multipart/signed

    [[nodiscard]] int Parse(std::string_view headers);
};

TransferEncoding TransferEncodingOf(std::string_view headers);
// Whether a system on the way, or the signer's, may have written other line ends: text that is
// labelled 7bit or 8bit, or not at all. A multipart without a label may hold binary parts, unless
// it is a report.
bool MayChangeLineEnds(std::string_view headers);

// The lines before the first empty one, within 65,536 bytes, are headers only if they all are
// fields and one name begins with "Content-": partners also protect bare payloads, and a line of
// EDI has a colon too. Lines end with CR LF or LF.
struct HeaderBlock {
    std::string_view lines;  // empty when every byte is content
    std::size_t length = 0;  // with the empty line
};
HeaderBlock SplitHeaders(std::string_view entity);
// The same for what the stream gives next; nothing is consumed.
[[nodiscard]] int PeekHeaders(FilterInputStream& stream, HeaderBlock& block);
// The same for a part of a multipart, whose headers end at the first empty line, whatever they are
// (RFC 2046, section 5.1.1). Only lines that are no fields are content here too.
[[nodiscard]] int PeekPartHeaders(FilterInputStream& stream, HeaderBlock& block);
