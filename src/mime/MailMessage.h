// What a mail consists of, and the header block that is composed from it. The engine that sends it
// holds one and fills the fields; no field but `extraHeaders` can add a line to the block.
#pragma once

#include <optional>
#include <string_view>

#include "mime/AddressList.h"
#include "mime/TransferEncoding.h"
#include "mime/headers/HeaderList.h"
#include "runtime/ByteString.h"

// A date or an identifier that was made goes on with "*", and is made anew for the next message. A
// "*" alone stays: nothing has been made yet.
std::string_view WithoutStar(const ByteString& field);

class MailMessage {
public:
    // Empties the message. Charset, digest name, width and Japanese mode stay.
    void ResetComposition();

    // The fold width and the Japanese mode are those of the recipients, for all fields.
    bool IsJapanese() const { return recipients.japanese; }
    // Sets `from`, folded and in the Japanese mode encoded.
    [[nodiscard]] int EncodeHeaderText(std::string_view text);

    // Fills `headers` and `headerText`. A Message-ID is made or completed only when asked for.
    [[nodiscard]] int BuildHeaders(bool generateId);
    // Adds to `headers`, with encoded words when there is a charset. An empty value adds nothing.
    [[nodiscard]] int AddHeader(std::string_view name, std::string_view value);
    [[nodiscard]] int AddExtraHeaders();
    // Completes `messageId`, or makes a new one when it starts with "*", which `id` lacks.
    [[nodiscard]] int GetMessageId(std::string_view& id);

    // Appends the text as it travels: dot-stuffed, and in the Japanese mode as ISO-2022-JP.
    [[nodiscard]] int EncodeBody(ByteString& out, std::string_view text) const;

    AddressList recipients;
    ByteString from;
    ByteString subject;
    ByteString replyTo;
    ByteString date{"*"};       // "*": BuildHeaders adds the present time, which then stays
    ByteString messageId{"*"};  // "*": a new one for every message
    ByteString messageIdAlgorithm{"SHA1"};
    ByteString dispositionNotificationTo;
    ByteString returnReceiptTo;
    int priority = 0;  // these three: 1 to 3; anything else writes no header
    int importance = 0;
    int sensitivity = 0;
    ByteString extraHeaders;  // whole lines; with CR LF in front they replace all others
    ByteString charset;       // the one that the texts are in
    ByteString body;

    // Asked for by the host; none: as the text needs it.
    std::optional<TransferEncoding> textEncoding;

    HeaderList headers;
    ByteString headerText;  // with its empty line
    // What the header block says of the body, which its sender has to encode so. None: it goes as
    // it is.
    std::optional<TransferEncoding> bodyEncoding;

private:
    int AddStandardHeaders(bool generateId);
    int AddMimeHeaders();
    std::optional<TransferEncoding> ChooseBodyEncoding() const;
    int GenerateMessageId();
    int AppendSenderDomain(ByteString& out) const;
};
