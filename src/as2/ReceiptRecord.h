// A receipt (MDN): the one that a receiver has built, or the last one that a sender got.
#pragma once

#include <cstdint>
#include <string_view>

#include "mime/headers/HeaderList.h"
#include "runtime/ObjectBase.h"

class MimeMessage;

// Of a reply, as it is kept and as it is inflated.
inline constexpr std::int64_t kMostReceiptBytes = std::int64_t{64} << 20;
inline constexpr Failure kBadReceiptFormat{102, "BAD format."};

class ReceiptRecord : public ObjectBase {
public:
    // Whether the Content-Encoding that the headers name still lies on the body.
    enum class Coding { AsAnnounced, Undone };

    void Reset();

    // Replaces all fields but the header index; the arguments may be views of them. It verifies
    // nothing: the fields of a signed receipt are mere claims until TakeReport has replaced them.
    [[nodiscard]] int Load(std::string_view newHeaders, std::string_view body,
                           Coding coding = Coding::AsAnnounced);
    [[nodiscard]] int Reload() { return Load(headersText.View(), content.View()); }
    // Replaces the two texts, the id and the MIC by those of this multipart/report.
    [[nodiscard]] int TakeReport(std::string_view reportHeaders, ByteString&& body);

    // Both leave the decoding to the next Load. The first also fills the list.
    [[nodiscard]] int SetHeadersText(std::string_view text);
    [[nodiscard]] int SetContent(std::string_view bytes);

    int GetContent(std::string_view& bytes) const;
    int GetHeaderCount() const { return headers.Count(); }
    // At the header index; empty outside the list.
    const char* GetHeaderField() const { return headers.GetName(headerIndex); }
    const char* GetHeaderValue() const { return headers.GetValue(headerIndex); }

    ByteString headersText;
    HeaderList headers;
    int headerIndex = 0;
    ByteString content;
    bool isDecoded = false;

    bool isSigned = false;
    ByteString signingProtocol;

    ByteString humanText;
    ByteString mdnText;            // the fields of the message/disposition-notification
    ByteString originalMessageId;  // without angle brackets
    ByteString micText;
    ByteString disposition;  // as written; the sender's check sets it

private:
    void ClearReport();
    int DecodeContentCoding(Coding coding);
    int Parse(MimeMessage& message, std::string_view entityHeaders, ByteString&& body);
    int ReadSignedPart(MimeMessage& message);
    int ReadReport(MimeMessage& report);
    int DecodePart(MimeMessage& message, int index, ByteString& bytes);
};
