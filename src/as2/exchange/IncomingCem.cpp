// A certificate exchange message that a partner has sent.
#include <set>
#include <vector>

#include "as2/As2Agent.h"
#include "as2/As2Text.h"
#include "mime/MimeMessage.h"
#include "pki/keyfiles/Pem.h"
#include "pki/stores/StoreErrors.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/io/PendingFile.h"

namespace {

constexpr int kBadCem = 508;
constexpr Failure kNoCemDocument{kBadCem, "CEM Error: The message holds no request or response."};
constexpr Failure kMissingCertificate{
    kBadCem, "CEM Error: The message lacks a certificate of its request. ContentId="};
constexpr int kCertificateFileFailed = 776;
// Each is looked for among all entries, and a stranger chooses both numbers.
constexpr int kMostParts = 1000;

// A part that an entry names counts under any type; else it would be dropped, and confirmed.
bool OffersCertificate(const MimePart& part, const CemRequestRecord& cem) {
    return (part.contentType.EqualsNoCase("application/pkcs7-mime") &&
            StrIStr(part.contentTypeAttr.Data(), "certs-only") != nullptr) ||
           (!part.contentId.IsEmpty() && cem.FindEntry(part.contentId.View()) >= 0);
}

// The id of an entry without its certificate, or null. Several entries may name one part, and the
// first of them has got it.
const ByteString* FindMissingCertificate(const CemRequestRecord& cem) {
    std::set<std::string> found;
    for (const CEMDetail& entry : cem.entries) {
        ByteString id(entry.contentId.View());
        id.ToLower();
        if (!entry.certificateData.IsEmpty()) {
            found.emplace(id.View());
        } else if (!id.IsEmpty() && !found.contains(std::string(id.View()))) {
            return &entry.contentId;
        }
    }
    return nullptr;
}

}  // namespace

struct As2Agent::OfferedCertificate {
    int entry;
    CertificatePtr certificate;
    ByteString fileName;
};

int As2Agent::ProcessIncomingCem(std::string_view headers, std::string_view body,
                                 const CemFolder& folder) {
    MimeMessage message;
    message.spaceAroundBoundary = true;
    RETURN_IF_ERROR(message.messageHeaders.Assign(headers));
    RETURN_IF_ERROR(message.message.Assign(body));
    RETURN_IF_ERROR(ReportResultOf(*this, message, message.Encode(MimeMode::ParseMemory)));
    if (message.PartCount() > kMostParts) {
        return ReportFailure(kOutOfMemory);
    }
    CemKind kind = CemKind::None;
    RETURN_IF_ERROR(ReadCemDocument(message, kind));

    // No file is written before all of them have been found good.
    std::vector<OfferedCertificate> offered;
    for (int index = 0; index < message.PartCount(); ++index) {
        if (OffersCertificate(*message.PartAt(index), cem)) {
            RETURN_IF_ERROR(FindCemCertificate(message, index, offered.emplace_back()));
        }
    }
    if (const ByteString* id = FindMissingCertificate(cem);
        id != nullptr && kind == CemKind::Request) {
        return ReportFailure(kMissingCertificate.code, {kMissingCertificate.text, id->View()});
    }
    const CemFolder given = folder;  // a handler may change the settings
    std::set<std::string_view> names;
    for (const OfferedCertificate& certificate : offered) {
        // Two ids may give one name. The first entry must not come to name the other's certificate.
        const bool isFirst = names.insert(certificate.fileName.View()).second;
        const CemFolder target{given.path, given.overwrites && isFirst};
        RETURN_IF_ERROR(target.path.empty() ? 0 : StoreCemCertificate(certificate, target));
    }
    cemKind = kind;
    RaiseEvent(kind == CemKind::Request ? kCemRequestEvent : kCemResponseEvent,
               ByteString(cem.requestId.View()), ByteString(as2From.View()));
    return 0;
}

int As2Agent::ReadCemDocument(MimeMessage& message, CemKind& kind) {
    for (int index = 0; index < message.PartCount(); ++index) {
        if (message.PartAt(index)->contentType.EqualsNoCase(kCemMediaType)) {
            std::string_view xml;
            RETURN_IF_ERROR(ReportResultOf(*this, message, message.DecodePart(index, xml)));
            RETURN_IF_ERROR(ReportResultOf(*this, cem, cem.ParseXml(ByteString(xml), kind)));
            break;
        }
    }
    return kind == CemKind::None ? ReportFailure(kNoCemDocument) : 0;
}

int As2Agent::FindCemCertificate(MimeMessage& message, int part, OfferedCertificate& offered) {
    const std::string id(message.PartAt(part)->contentId.View());
    offered.entry = cem.FindEntry(id);
    if (std::string_view bytes; offered.entry >= 0 && message.DecodePart(part, bytes) == 0) {
        offered.certificate = cem.At(offered.entry).LoadCemCertificate(bytes);
    }
    if (offered.certificate == nullptr) {
        return ReportFailure(
            kBadCem,
            {"CEM Error: The certificate's ContentId cannot be found in the CEM XML. ContentId=",
             id});
    }
    // Were it cut at a dot of the request id, all certificates would share one name.
    RETURN_IF_ERROR(SanitizeFileNameText(cem.requestId.View(), false, offered.fileName));
    RETURN_IF_ERROR(SanitizeFileNameText("_" + id, true, offered.fileName));
    return offered.fileName.Append(".cer");
}

// Without its file, the entry still holds the certificate.
int As2Agent::StoreCemCertificate(const OfferedCertificate& offered, const CemFolder& folder) {
    ByteString path, pem;
    RETURN_IF_ERROR(JoinPath(folder.path, offered.fileName.View(), path));
    RETURN_IF_ERROR(WritePem(offered.certificate->encoded.View(), "CERTIFICATE", pem));
    PendingFile file;
    if (file.Create(folder.path) == 0 && file.Write(pem.View()) == 0 &&
        (folder.overwrites ? file.PublishReplacing(path.View()) : file.PublishNew(path.View())) ==
            0) {
        // A handler may have dropped the entry.
        return offered.entry < cem.Count() ? cem.At(offered.entry).NameFile(path.View()) : 0;
    }
    const std::string cause = FileCauseInBrackets();
    const bool isTaken = !folder.overwrites && platform::LastError() == platform::kAlreadyExists;
    const std::string text = "Failed to create local certificate file \"" +
                             std::string(path.View()) +
                             (isTaken ? "\": It already exists." : "\"." + cause);
    FireError(kCertificateFileFailed, text.c_str());
    return 0;
}
