// AS2Receiver.
#include "as2/receiver/AS2Receiver.h"
#include "component/Exports.h"
#include "components/as2/As2Rows.h"
#include "components/internet/SocketRows.h"
#include "mime/smime/SmimeProcessor.h"
#include "net/NetEvents.h"

namespace {

namespace rows = socket_rows;
using Self = AS2Receiver;
using Document = Attachments::Document;

constexpr IndexRange kAttachments = Range<&Self::GetAttachmentCount>(kInvalidAttachmentIndex);
constexpr IndexRange kHeaders = Range<&Self::GetRequestHeaderCount>(kInvalidRequestHeaderIndex);

constexpr auto LogRows(int id) {
    auto both = as2_rows::Log(id);
    both[0].set = frame::CallSetter<&Self::SetLogDirectory, false>;
    return both;
}

constexpr auto kProperties = as2_rows::Join(
    std::array{
        Property<&Self::as2From>(1, "AS2From", "Who the request says it is from"),
        Property<&Self::as2To>(2, "AS2To", "Whom it is for"),
        Property<&Self::GetAttachmentCount>(3, "AttachmentCount", "Parts behind the payload"),
        IndexedProperty<&Self::GetAttachmentText<&Document::contentType>>(
            4, "AttachmentContentType", kAttachments, "Its content type"),
        IndexedProperty<&Self::GetAttachmentData>(5, "AttachmentData", kAttachments,
                                                  "Its bytes, up to 2 GiB"),
        IndexedProperty<&Self::GetAttachmentText<&Document::fileName>>(
            6, "AttachmentFileName", kAttachments, "The name that the partner gave it, sanitised"),
        IndexedProperty<&Self::GetAttachmentHeaders>(7, "AttachmentHeaders", kAttachments,
                                                     "Its header block"),
        IndexedProperty<&Self::GetAttachmentText<&Document::path>>(
            8, "AttachmentFile", kAttachments, "Path of its file; empty without a folder"),
    },
    as2_rows::CemDetails(9),
    as2_rows::Certificate<&Self::OwnCertificate, "Cert">(
        22, "Our certificate, with its key: decrypts, and signs receipts; see CertificateType"),
    std::array{
        Property<&Self::compressionFormat>(27, "CompressionFormat",
                                           "1 if the request was compressed"),
        Property<&Self::GetEdiData>(
            28, "EDIData", "The payload, up to 2 GiB; empty after a refusal and for a duplicate"),
        Property<&Self::GetEdiText<&EdiDataRecord::type>>(29, "EDIType", "Its content type"),
        Property<&Self::GetEdiText<&EdiDataRecord::writtenFile>>(
            30, "EDIFile", "Path of its file; empty when none was stored"),
        Property<&Self::GetEdiText<&EdiDataRecord::fileName>>(
            31, "EDIFileName", "The name that the partner gave it, sanitised"),
        rows::FirewallAutoDetect(32),
        rows::FirewallType(33),
        rows::FirewallHost(34),
        rows::FirewallPassword(35),
        rows::FirewallPort(36),
        rows::FirewallUser(37),
        Property<&Self::GetIncomingDirectory, &Self::SetIncomingDirectory>(
            38, "IncomingDirectory",
            "Folder for payloads and attachments; without one they stay in memory"),
        rows::LocalHost(39),
    },
    LogRows(40), as2_rows::Receipt<"Receipt">(42),
    std::array{
        Property<&Self::GetReceiptMic>(50, "ReceiptMIC", "The MIC with its algorithm"),
        as2_rows::PartProperty<&Self::receipt, &ReceiptRecord::signingProtocol>(
            51, "ReceiptSignatureFormat", "Protocol of a signed receipt that the host has written"),
        Property<&Self::mdnTo>(52, "MDNTo", "Empty when the partner wants no receipt"),
        Property<&Self::messageId>(53, "MessageId", "Id of the request, as it came"),
        Property<&Self::GetReceiptDeliveryOption>(
            54, "ReceiptDeliveryOption",
            "Where the request wants its receipt; empty for the reply. A stranger's text"),
        Property<&Self::GetRequestData, &Self::SetRequestData>(
            55, "Request",
            "The request: its body, behind its headers unless the header properties have them"),
        Property<&Self::GetRequestHeaderCount, &Self::SetRequestHeaderCount>(
            56, "RequestHeaderCount",
            "Headers of the request; those that the host wrote stay until it writes 0"),
        IndexedProperty<&Self::GetRequestHeaderField, &Self::SetRequestHeaderField>(
            57, "RequestHeaderField", kHeaders, "Name of a header"),
        IndexedProperty<&Self::GetRequestHeaderValue, &Self::SetRequestHeaderValue>(
            58, "RequestHeaderValue", kHeaders, "Its value"),
        Property<&Self::GetRequestHeadersText, &Self::SetRequestHeadersText>(
            59, "RequestHeadersString", "All headers as one block"),
        Property<&Self::GetRestartDirectory, &Self::SetRestartDirectory>(
            60, "RestartDirectory", "Folder in which the pieces of posts with an Etag are joined"),
    },
    as2_rows::Certificate<&Self::SecondCertificate, "SecondCert">(
        61, "Another certificate of ours that decrypts, for the time of a change"),
    std::array{
        Property<&Self::GetProcessingStatus>(
            66, "ProcessingStatus", "Bits for what went wrong; 32768 until a request is parsed"),
    },
    as2_rows::Certificate<&Self::SignerCertificate, "SignerCert">(
        67, "The partner's certificate, which verifies; see SignerCertType"),
    as2_rows::Certificate<&Self::PartnerCertificate, "PartnerCert">(
        72, "The TLS or encryption certificate of the partner's profile; only kept"),
    std::array{
        rows::SslCertEncoded(77),
        rows::SslCertStore(78),
        rows::SslCertStorePassword(79),
        rows::SslCertStoreType(80),
        rows::SslCertSubject(81),
        Property<&Self::GetUsePss, &Self::SetUsePss>(82, "UsePSS", "Signs receipts with PSS"),
    });

// The ids 9 and 12 are reserved too, and do nothing, as every unknown one.
constexpr MethodRow ReservedMethod(int id) {
    const auto fail = [](ObjectBase& engine, Value*) {
        return engine.ReportFailure(306, "This method is reserved for future use.");
    };
    return {id, nullptr, 0, {}, {}, fail, ""};
}

constexpr MethodRow kMethods[] = {
    ReservedMethod(2),
    rows::Config(3),
    Method<&Self::CreateMdnReceipt>(
        4, "CreateMDNReceipt", {"headers", "mdn", "message"},
        "Builds the receipt, with more headers, more fields (after an @: only those) and another "
        "text for people; each may be empty"),
    Method<&Self::ParseRequest>(5, "ParseRequest", {},
                                "Decodes and checks the request, and stores its payload"),
    Method<&Self::ProcessRequest>(6, "ProcessRequest", {},
                                  "ParseRequest, and then a receipt, also after a failure"),
    Method<&Self::PrepareRequest>(7, "PrepareRequest", {},
                                  "Reads the headers of Request and starts a log"),
    Method<&Self::ReadRequest>(8, "ReadRequest", {},
                               "Reads the headers, so that the host can choose the partner"),
    Method<&Self::SendAsyncMdn>(10, "SendAsyncMDN", {"url", "content", "headers"},
                                "Posts a receipt, or mails it to a mailto: address"),
    ReservedMethod(11),
    Method<&Self::ApplyPartnerProfile>(
        13, "ApplyPartnerProfile", {"profile"},
        "Takes certificates, folders and requirements from a text of AS2ProfileMgr"),
};

constexpr const EventType* kEvents[] = {
    &kCemRequestEvent, &kCemResponseEvent,   &kEdiDataInfoEvent,    &kErrorEvent,
    &kAs2LogEvent,     &kRecipientInfoEvent, &kSignerCertInfoEvent, &kSslServerAuthenticationEvent,
    &kSslStatusEvent,
};

}  // namespace

extern constexpr ComponentType kAS2Receiver{
    "AS2Receiver", CreateEngine<Self>,   kProperties,         kMethods,
    kEvents,       SocketLibraryStartup, SocketLibraryCleanup};
EXPORT_COMPONENT(AS2Receiver, kAS2Receiver)
