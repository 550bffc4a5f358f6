/*
 * Holds a certificate exchange message while it is written or read, and packs one for sending into
 * a multipart/related body. To send, PrepareEntries completes the entries from their stores, then
 * BuildCemMessage has the XML written and adds the certificates of a request as further parts. The
 * request id and the time are made when the XML first asks for them and stay until cleared. On
 * receipt, FindEntry leads from a part's Content-ID back to its entry.
 */
#include "as2/exchange/CemRequestRecord.h"

#include "as2/As2Text.h"
#include "mime/MimeMessage.h"
#include "runtime/text/GuidText.h"
#include "runtime/text/TextHelpers.h"
#include "runtime/time/DateTime.h"

namespace {

constexpr int kNoCertificateInformation = 620;
constexpr int kMostEntries = 65536;

// Callers pass the bare id, the same text that the XML carries; the angle brackets of the header
// are added here.
int AddPart(MimeMessage& message, std::string_view bytes, std::string_view type,
            std::string_view id) {
    const int index = message.PartCount();
    RETURN_IF_ERROR(message.SetPartCount(index + 1));
    RETURN_IF_ERROR(message.SetPartData(index, bytes));
    RETURN_IF_ERROR(message.SetPartContentType(index, type));
    return message.SetPartContentId(index, "<" + std::string(id) + ">");
}

}  // namespace

void CemRequestRecord::Reset() {
    entries.clear();
    name.Clear();
    messageOriginated.Clear();
    requestId.Clear();
}

const ByteString& CemRequestRecord::GetRequestId() {
    // An id read by ParseXml counts as present, so a response written from the same record repeats
    // the id of the request.
    if (requestId.IsEmpty() && NewGuidText(requestId) != 0) {
        throw std::bad_alloc();
    }
    return requestId;
}

const ByteString& CemRequestRecord::GetMessageOriginated() {
    if (messageOriginated.IsEmpty() &&
        FormatLocalTimeParts("yyyy-MM-ddTHH:mm:ss", messageOriginated) != 0) {
        throw std::bad_alloc();
    }
    return messageOriginated;
}

int CemRequestRecord::PrepareEntries(CemKind kind) {
    messageOriginated.Clear();  // that of the last message
    for (int index = 0; index < Count(); ++index) {
        CertStore selection;
        selection.SetCodePage(GetCodePage());
        if (!(kind == CemKind::Request ? At(index).Prepare(selection, normalizesIssuer)
                                       : At(index).PrepareResponse(selection, normalizesIssuer))) {
            return ReportFailure(kNoCertificateInformation,
                                 {"Missing certificate information for the CEMDetail object at "
                                  "index ",
                                  std::to_string(index), "."});
        }
    }
    return 0;
}

// The XML is part 0 and the certificate of entry n is part n + 1: a request with two entries makes
// three parts, a response just one.
int CemRequestRecord::BuildCemMessage(CemKind kind, ByteString& contentType, ByteString& body) {
    const bool isRequest = kind == CemKind::Request;
    MimeMessage message;
    ByteString id;
    RETURN_IF_ERROR(NewGuidText(id));
    RETURN_IF_ERROR(id.Append(".xml"));
    RETURN_IF_ERROR(AddPart(message, isRequest ? WriteRequestXml() : WriteResponseXml(),
                            kCemMediaType, id.View()));
    for (int index = 0; isRequest && index < Count(); ++index) {
        RETURN_IF_ERROR(AddPart(message, At(index).certificateData.View(),
                                "application/pkcs7-mime; smime-type=\"certs-only\"",
                                At(index).contentId.View()));
    }
    RETURN_IF_ERROR(message.Encode(MimeMode::BuildMemory));
    // Both results are touched after encoding has succeeded, so an earlier failure leaves them as
    // they were.
    body = std::move(message.message);
    contentType.Clear();
    return contentType.AppendAll({"multipart/related; type=\"", kCemMediaType, "\"; boundary=\"",
                                  message.boundary.View(), "\""});
}

int CemRequestRecord::FindEntry(std::string_view contentId) const {
    for (int index = 0; index < Count(); ++index) {
        if (EqualsNoCase(Get<&CEMDetail::contentId>(index).View(),
                         WithoutAngleBrackets(contentId))) {
            return index;
        }
    }
    return -1;
}

int CemRequestRecord::SetCount(int count) {
    // ParseEntries also grows the list through here, which bounds a received document: 65536
    // entries pass, one more fails. A negative count empties the list.
    if (count > kMostEntries) {
        return ReportFailure(kOutOfMemory);
    }
    entries.resize(static_cast<std::size_t>(std::max(count, 0)));
    return 0;
}

int CemRequestRecord::GetStore(int index, std::string_view& bytes) const {
    // The view points into the entry and ends when its store is changed or the entry is removed.
    bytes = Get<&CEMDetail::store>(index).View();
    return 0;
}

int CemRequestRecord::SetStorePassword(int index, const char* text) {
    return At(index).storePassword.Replace(ViewOf(text));
}
