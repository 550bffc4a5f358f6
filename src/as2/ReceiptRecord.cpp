#include "as2/ReceiptRecord.h"

#include "as2/As2Text.h"
#include "as2/ReportSink.h"
#include "http/HttpText.h"
#include "http/reply/ContentDecoder.h"
#include "mime/MimeMessage.h"
#include "mime/headers/HeaderFields.h"
#include "mime/headers/HeaderFolding.h"
#include "pki/stores/StoreErrors.h"

namespace {

// The headers as they are for the inflated body.
std::string DescribeInflated(std::string_view headers, int length) {
    std::string text = WithoutHeader(headers, "Content-Encoding");
    if (HeaderField field; FindHeaderField(text, "Content-Length", field) && !field.value.empty()) {
        text.replace(static_cast<std::size_t>(field.value.data() - text.data()), field.value.size(),
                     std::to_string(length));
    }
    return text;
}

template <class Matches>
int FindPart(const MimeMessage& message, Matches matches) {
    for (int index = 0; index < message.PartCount(); ++index) {
        if (matches(message.PartAt(index)->contentType)) {
            return index;
        }
    }
    return -1;
}

}  // namespace

void ReceiptRecord::Reset() {
    ClearReport();
    headersText.Clear();
    headers.Reset();
    content.Clear();
    signingProtocol.Clear();
    headerIndex = 0;
    isDecoded = isSigned = false;
}

void ReceiptRecord::ClearReport() {
    for (ByteString* text : {&humanText, &mdnText, &originalMessageId, &micText, &disposition}) {
        text->Clear();
    }
}

int ReceiptRecord::SetHeadersText(std::string_view text) {
    isDecoded = false;
    RETURN_IF_ERROR(headersText.Assign(text));
    headers.Reset();
    return headers.ParseBlock(headersText.View());
}

int ReceiptRecord::SetContent(std::string_view bytes) {
    isDecoded = false;
    return content.Assign(bytes);
}

int ReceiptRecord::GetContent(std::string_view& bytes) const {
    bytes = content.View();
    return 0;
}

int ReceiptRecord::Load(std::string_view newHeaders, std::string_view body, Coding coding) {
    RETURN_IF_ERROR(SetHeadersText(newHeaders));
    RETURN_IF_ERROR(SetContent(body));
    ClearReport();
    signingProtocol.Clear();
    isSigned = false;
    RETURN_IF_ERROR(DecodeContentCoding(coding));

    MimeMessage message;
    RETURN_IF_ERROR(Parse(message, headersText.View(), ByteString(content.View())));
    // Without headers of its own, a receipt brings them at the start of its content.
    RETURN_IF_ERROR(SetHeadersText(message.messageHeaders.View()));
    isSigned = message.contentType.EqualsNoCase("multipart/signed");
    RETURN_IF_ERROR(isSigned ? ReadSignedPart(message) : ReadReport(message));
    isDecoded = true;
    return 0;
}

int ReceiptRecord::ReadSignedPart(MimeMessage& message) {
    RETURN_IF_ERROR(
        GetHeaderValueParameter(message.contentTypeAttr.View(), "protocol", signingProtocol));
    ByteString part;
    RETURN_IF_ERROR(ReportResultOf(*this, message, message.GetPartRawData(0, part)));
    // Told nothing else, the chain undoes compression and the transfer encoding alone.
    ReportSink report;
    SmimeDecodeChain chain;
    chain.contentSink = &report;
    MemoryInputStream body;
    (void)body.SetSource(&part);  // only null is refused
    const int code = chain.Process(message.PartAt(0)->headers.View(), body);
    RETURN_IF_ERROR(report.isTooLarge ? ReportFailure(kBadReceiptFormat)
                                      : ReportResultOf(*this, chain, code));
    return TakeReport(report.headers.View(), std::move(report.body));
}

int ReceiptRecord::DecodeContentCoding(Coding coding) {
    const auto announced = FindContentCoding(headers.GetValue(headers.IndexOf("Content-Encoding")));
    if (!announced || content.IsEmpty()) {
        return 0;
    }
    if (coding == Coding::AsAnnounced) {
        ContentDecoder decoder(*announced, kMostReceiptBytes);
        ByteString inflated;
        const auto keep = [&](std::string_view bytes) { return inflated.Append(bytes); };
        if (decoder.Feed(content.View(), keep) != 0 || decoder.Finish() != 0) {
            return ReportFailure(kBadReceiptFormat);
        }
        content = std::move(inflated);
    } else if (content.Length() >= kMostReceiptBytes) {  // the client has dropped the rest
        return ReportFailure(kBadReceiptFormat);
    }
    return SetHeadersText(DescribeInflated(headersText.View(), content.Length()));
}

int ReceiptRecord::TakeReport(std::string_view reportHeaders, ByteString&& body) {
    ClearReport();
    MimeMessage report;
    // Without any, the first lines of the body would pass for headers.
    RETURN_IF_ERROR(Parse(report,
                          reportHeaders.empty() ? "Content-Type: text/plain" : reportHeaders,
                          std::move(body)));
    return ReadReport(report);
}

int ReceiptRecord::Parse(MimeMessage& message, std::string_view entityHeaders, ByteString&& body) {
    message.spaceAroundBoundary = true;
    RETURN_IF_ERROR(message.messageHeaders.Assign(entityHeaders));
    message.message = std::move(body);
    return ReportResultOf(*this, message, message.Encode(MimeMode::ParseMemory));
}

int ReceiptRecord::ReadReport(MimeMessage& report) {
    const int text = FindPart(report, [](const ByteString& type) {
        return EqualsNoCase(type.View().substr(0, 5), "text/");
    });
    const int fields = FindPart(report, [](const ByteString& type) {
        return type.EqualsNoCase("message/disposition-notification");
    });
    RETURN_IF_ERROR(text < 0 ? 0 : DecodePart(report, text, humanText));
    RETURN_IF_ERROR(fields < 0 ? 0 : DecodePart(report, fields, mdnText));
    RETURN_IF_ERROR(GetHeaderParameter(mdnText.View(), "Received-Content-MIC", micText));
    ByteString id;
    if (HeaderField field; FindHeaderField(mdnText.View(), "Original-Message-ID", field)) {
        RETURN_IF_ERROR(AppendUnfolded(id, field.value));  // a ";" in it starts no parameter
    }
    return originalMessageId.Assign(WithoutAngleBrackets(Trimmed(id.View())));
}

int ReceiptRecord::DecodePart(MimeMessage& message, int index, ByteString& bytes) {
    std::string_view decoded;
    RETURN_IF_ERROR(ReportResultOf(*this, message, message.DecodePart(index, decoded)));
    return bytes.Assign(decoded);
}
