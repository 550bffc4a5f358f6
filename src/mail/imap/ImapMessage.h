// What a FETCH response tells about a message. Every text in it is a stranger's.
#pragma once

#include <vector>

#include "mail/imap/ImapValue.h"
#include "mime/AddressList.h"

struct ImapPart {
    ByteString id;  // as in "2.1"
    std::int64_t size = 0;
    ByteString contentType;
    ByteString filename;
    ByteString contentEncoding;
    ByteString charset;
    ByteString parameters;     // as received
    ByteString multipartMode;  // the subtype of the multipart around it
    ByteString contentId;
    ByteString disposition;  // as received
};

struct ImapMessage {
    ByteString id;  // its number or its UID
    ByteString flags;
    ByteString internalDate;
    std::int64_t size = 0;
    ByteString gmMessageId;
    ByteString gmThreadId;
    ByteString gmLabels;

    // The envelope.
    ByteString date;
    ByteString subject;
    ByteString from;
    ByteString sender;
    ByteString replyTo;
    AddressList recipients;
    ByteString inReplyTo;
    ByteString idHeader;

    // The structure. A message of a single part has an encoding and a charset, and no parts.
    bool hasStructure = false;
    bool isSinglePart = false;
    std::int64_t bodySize = 0;
    ByteString contentType;
    ByteString contentEncoding;
    ByteString charset;
    std::vector<ImapPart> parts;  // depth first
};

struct ImapParseOptions {
    int codePage = 0;
    bool japanese = false;
    bool decodesWords = true;
    bool usesNameParameter = true;  // a NAME is enough for the file name of a part
    bool idIsUid = false;
};

// Reads the item list of a FETCH response. It recurses as deep as the lists are nested, so see
// ImapResponseReader::IsNestedTooDeeply first.
[[nodiscard]] int ParseImapMessage(const ImapValue& items, const ImapParseOptions& options,
                                   ImapMessage& message);
