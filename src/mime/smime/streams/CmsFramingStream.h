// The base of the stages that wrap content in CMS. With indefinite lengths the header can go out
// before the size is known; then come OCTET STRINGs of at most 65,536 bytes, and a trailer.
#pragma once

#include "mime/smime/streams/FilterInputStream.h"
#include "pki/asn1/DerWriter.h"

class CmsFramingStream : public FilterInputStream {
protected:
    // `completion` goes to the log behind the trailer.
    explicit CmsFramingStream(const char* completion) : completion_(completion) {}

    // The prefix, such as the headers of the entity, is content before that of the source.
    int StartFraming(std::string_view prefix, DerWriter& header);
    // `output` is what stands for the input in the message, maybe nothing yet. The last input is
    // empty.
    virtual int Convert(std::string_view input, bool last, std::string_view& output) = 0;
    virtual int WriteTrailer(DerWriter& writer) = 0;

    static void OpenIndefinite(std::uint8_t tag, DerWriter& writer);
    static void CloseIndefinite(int count, DerWriter& writer);
    // Opens three elements: the ContentInfo, its [0] and the SEQUENCE of that type.
    static void OpenContentInfo(std::string_view type, DerWriter& writer);
    // Opens three more: the EncapsulatedContentInfo, its [0] and the OCTET STRING.
    static void OpenEncapsulatedContent(std::string_view type, DerWriter& writer);

private:
    int Fill() override;
    int AppendPieces(std::string_view content);

    const char* completion_;
    ByteString input_;
};
