// The tables of AS2Sender.
#include "as2/sender/AS2Sender.h"
#include "component/Exports.h"
#include "components/as2/As2Rows.h"
#include "components/internet/SocketRows.h"
#include "mime/cms/ContentCipher.h"
#include "net/NetEvents.h"

namespace {

using namespace as2_rows;
using Sender = AS2Sender;
using Options = SenderOptions;
using Attachment = OutgoingAttachment;
using Recipient = RecipientList::Recipient;

// A text that a profile may set too.
template <auto kGetter, PartnerValue kValue>
constexpr PropertyRow PartnerText(int id, const char* name, const char* summary) {
    return Property<kGetter, &Sender::SetByHost<kValue>>(id, name, summary);
}

// A text whose setter takes a view.
template <auto kGetter, auto kSetter>
constexpr PropertyRow TextProperty(int id, const char* name, const char* summary) {
    PropertyRow row = Property<kGetter>(id, name, summary);
    row.set = [](ObjectBase& engine, int index, const Value& value) {
        return frame::CallSetter<kSetter, false>(
            engine, index, {.text = value.text, .length = std::ssize(ViewOf(value.text))});
    };
    return row;
}

constexpr IndexRange kAttachments = Range<&Sender::GetAttachmentCount>(kInvalidAttachmentIndex);

template <auto kField>
constexpr PropertyRow AttachmentText(int id, const char* name, const char* summary) {
    return IndexedProperty<&Sender::GetAttachmentText<kField>, &Sender::SetAttachmentText<kField>>(
        id, name, kAttachments, summary);
}

constexpr IndexRange kRecipients{[](ObjectBase& engine, int index) {
                                     return index >= 0 &&
                                            index < static_cast<Sender&>(engine).recipients.Count();
                                 },
                                 "Invalid index (RecipientIndex).", kBadArgument, true};

template <auto kGetter, auto kSetter>
constexpr PropertyRow RecipientRow(int id, const char* name, const char* summary) {
    return PartProperty<&Sender::recipients, kGetter, kSetter, true>(id, name, summary,
                                                                     &kRecipients);
}
template <auto kField>
constexpr PropertyRow RecipientBytes(int id, const char* name, const char* summary) {
    return RecipientRow<&RecipientList::GetBytes<kField>, &RecipientList::SetBytes<kField>>(
        id, name, summary);
}
template <auto kField>
constexpr PropertyRow RecipientText(int id, const char* name, const char* summary) {
    return RecipientRow<&RecipientList::GetText<kField>, &RecipientList::SetText<kField>>(id, name,
                                                                                          summary);
}

CookieTable& CookiesOf(ObjectBase& engine) {
    return static_cast<Sender&>(engine).Cookies();
}

constexpr IndexRange kCookies{
    [](ObjectBase& engine, int index) { return CookiesOf(engine).CheckIndex(index) == 0; },
    CookieTable::kBadIndex.text, CookieTable::kBadIndex.code, false};

template <auto kGetter, auto kSetter = nullptr>
constexpr PropertyRow CookieRow(int id, const char* name, const char* summary) {
    PropertyRow row{id, name, frame::GetterKind<kGetter>(), &kCookies, nullptr, nullptr, summary};
    row.get = [](ObjectBase& engine, int index, Value& value) {
        frame::Store((CookiesOf(engine).*kGetter)(index), value);
        return 0;
    };
    if constexpr (!std::is_same_v<decltype(kSetter), std::nullptr_t>) {
        row.set = [](ObjectBase& engine, int index, const Value& value) {
            return (CookiesOf(engine).*kSetter)(index, value.text);
        };
    }
    return row;
}

constexpr PropertyRow CookieCount(int id) {
    const auto get = [](ObjectBase& engine, int, Value& value) {
        value.number = CookiesOf(engine).Count();
        return 0;
    };
    const auto set = [](ObjectBase& engine, int, const Value& value) {
        const int code = CookiesOf(engine).SetCount(static_cast<int>(value.number));
        return ReportResult(engine, code,
                            code == CookieTable::kBadIndex.code ? CookieTable::kBadIndex.text : "");
    };
    return {id,
            "CookieCount",
            ValueKind::Integer,
            nullptr,
            get,
            set,
            "Cookies that go with every request"};
}

constexpr std::array kMessageRows{
    PartnerText<&Sender::as2From, PartnerValue::As2From>(1, "AS2From", "Our AS2 name"),
    PartnerText<&Sender::as2To, PartnerValue::As2To>(2, "AS2To", "The partner's AS2 name"),
    Property<&Sender::GetOption<&Options::as2Version>>(
        3, "AS2Version", "The AS2-Version header; the setting of this name changes it"),
    PartnerText<&Sender::GetOption<&Options::asyncMdnInfoDir>, PartnerValue::AsyncMdnInfoDir>(
        4, "AsyncMDNInfoDir",
        "Folder that keeps what VerifyReceipt needs of each message; one for each partner"),
    Property<&Sender::GetAttachmentCount, &Sender::SetAttachmentCount>(
        5, "AttachmentCount", "Documents that travel with the payload"),
    AttachmentText<&Attachment::contentType>(6, "AttachmentContentType",
                                             "Its type; empty: by its file name or its data"),
    IndexedProperty<&Sender::GetAttachmentData, &Sender::SetAttachmentData>(
        7, "AttachmentData", kAttachments, "Its bytes; without any, its file is read"),
    AttachmentText<&Attachment::file>(8, "AttachmentFile", "Its file; with data, its file name"),
    AttachmentText<&Attachment::headers>(9, "AttachmentHeaders", "Only stored"),
    AttachmentText<&Attachment::name>(10, "AttachmentName", "The name parameter of its headers"),
};

constexpr std::array kPayloadRows{
    Property<&Sender::compressionFormat, &Sender::SetCompressionFormat>(24, "CompressionFormat",
                                                                        "1 compresses with zlib"),
    CookieCount(25),
    CookieRow<&CookieTable::GetDomain>(26, "CookieDomain", "As the server has set it"),
    CookieRow<&CookieTable::GetExpires>(27, "CookieExpiration", "As the server has set it"),
    CookieRow<&CookieTable::GetName, &CookieTable::SetName>(28, "CookieName", "Its name"),
    CookieRow<&CookieTable::GetPath>(29, "CookiePath", "As the server has set it"),
    CookieRow<&CookieTable::GetSecure>(30, "CookieSecure", "As the server has set it"),
    CookieRow<&CookieTable::GetValue, &CookieTable::SetValue>(31, "CookieValue", "Its value"),
    Property<&Sender::GetEdiData, &Sender::SetEdiData>(
        32, "EDIData", "The payload; it takes the place of EDIInputFile"),
    Property<&Sender::GetEdiType, &Sender::SetEdiType>(33, "EDIType",
                                                       "Content type of the payload"),
    Property<&Sender::GetEdiInputFile, &Sender::SetEdiInputFile>(
        34, "EDIInputFile",
        "File of the payload, of any size; it goes before an earlier EDIData, and sets "
        "EDIFileName"),
    Property<&Sender::GetEdiFileName, &Sender::SetEdiFileName>(
        35, "EDIFileName", "The file name that the partner sees"),
    OneOf(ListContentAlgorithms,
          PartnerText<&Sender::GetEncryptionAlgorithm, PartnerValue::EncryptionAlgorithm>(
              36, "EncryptionAlgorithm", "Cipher of the payload; empty for no encryption")),
    Property<&Sender::GetEtag, &Sender::SetEtag>(
        37, "Etag", "Names the restart set that PostRestartable resumes"),
    socket_rows::FirewallAutoDetect(38),
    socket_rows::FirewallType(39),
    socket_rows::FirewallHost(40),
    socket_rows::FirewallPassword(41),
    socket_rows::FirewallPort(42),
    socket_rows::FirewallUser(43),
    Property<&Sender::GetFrom, &Sender::SetFrom>(44, "From", "The From header"),
    socket_rows::LocalHost(45),
};

constexpr auto kLogRows = [] {
    auto rows = as2_rows::Log(46);
    rows[0].set = frame::CallSetter<&Sender::SetByHost<PartnerValue::LogDirectory>, false>;
    return rows;
}();

constexpr std::array kReceiptRequestRows{
    PartnerText<&Sender::GetOption<&Options::mdnDeliveryOption>, PartnerValue::MdnDeliveryOption>(
        48, "MDNDeliveryOption", "URL to which the receipt is to come later; empty: in the reply"),
    PartnerText<&Sender::GetOption<&Options::mdnOptions>, PartnerValue::MdnOptions>(
        49, "MDNOptions",
        "Asks for a signed receipt and its digest, whose name is enough; empty for an unsigned "
        "one. Only the digest of SignatureAlgorithm works with every partner"),
};

constexpr std::array kIdAndProxyRows{
    PartProperty<&Sender::receipt, &ReceiptRecord::micText>(58, "MDNReceiptMICValue",
                                                            "The MIC that the receipt has"),
    PartProperty<&Sender::receipt, &ReceiptRecord::signingProtocol>(
        59, "MDNReceiptSigningProtocol", "Kind of the receipt's signature; empty without one"),
    PartnerText<&Sender::mdnTo, PartnerValue::MdnTo>(60, "MDNTo", "Any address asks for a receipt"),
    Property<&Sender::messageId, &Sender::SetMessageId>(
        61, "MessageId",
        "Id of the next or the last message, without angle brackets; \"@domain\" makes one"),
    Property<&Sender::GetOriginalContentMic, &Sender::SetOriginalContentMic>(
        62, "OriginalContentMIC", "MIC of the last message, which its receipt must repeat"),
    Property<&Sender::GetProxyAuthScheme, &Sender::SetProxyAuthScheme>(63, "ProxyAuthScheme",
                                                                       kProxyAuthSchemes),
    Property<&Sender::GetUseSystemProxy, &Sender::UseSystemProxy>(
        64, "ProxyAutoDetect",
        "Takes the HTTP proxy from the environment, until a `ProxyServer` is written"),
    TextProperty<&Sender::GetProxyPassword, &Sender::SetProxyPassword>(
        65, "ProxyPassword", "Password for the HTTP proxy"),
    Property<&Sender::GetProxyPort, &Sender::SetProxyPort>(66, "ProxyPort",
                                                           "Port of the HTTP proxy"),
    TextProperty<&Sender::GetProxyServer, &Sender::SetProxyServer>(67, "ProxyServer",
                                                                   "Name of the HTTP proxy"),
    Property<&Sender::GetProxySSLMode, &Sender::SetProxySSLMode>(
        68, "ProxySSL",
        "0 and 2 a tunnel for https, 1 TLS to the proxy (not for https), 3 always a tunnel"),
    TextProperty<&Sender::GetProxyUser, &Sender::SetProxyUser>(69, "ProxyUser",
                                                               "User for the HTTP proxy"),
};

constexpr std::array kRecipientRows{
    PartProperty<&Sender::recipients, &RecipientList::Count, &RecipientList::SetCount>(
        75, "RecipientCertCount", "Certificates for which the message is encrypted, up to 128"),
    RecipientBytes<&Recipient::encoded>(76, "RecipientCertEncoded",
                                        "PEM or DER; holds until a store or a subject is written"),
    RecipientBytes<&Recipient::store>(77, "RecipientCertStore",
                                      "Name, file or content of its store; the first one in it "
                                      "counts without a subject"),
    RecipientText<&Recipient::password>(78, "RecipientCertStorePassword", "Password of that store"),
    RecipientRow<&RecipientList::GetStoreType, &RecipientList::SetStoreType>(
        79, "RecipientCertStoreType", "Type of that store, as in CertMgr"),
    RecipientText<&Recipient::subject>(80, "RecipientCertSubject",
                                       "Selects it in that store when a message is built"),
    Property<&Sender::restartDirectory, &Sender::restartDirectory>(
        81, "RestartDirectory", "Folder of the restart sets; with one, every Post is restartable"),
};

constexpr std::array kSignatureRows{
    Property<&Sender::GetOption<&Options::signatureAlgorithm>, &Sender::SetSignatureAlgorithm>(
        87, "SignatureAlgorithm",
        "sha1, md5, sha-224, sha-256, sha-384 or sha-512. Writing also sets MDNOptions"),
};

constexpr std::array kConnectionRows{
    socket_rows::SslAcceptServerCertEncoded(93),
    socket_rows::SslCertEncoded(94),
    socket_rows::SslCertStore(95),
    socket_rows::SslCertStorePassword(96),
    socket_rows::SslCertStoreType(97),
    socket_rows::SslCertSubject(98),
    socket_rows::SslServerCertEncoded(99),
    Property<&Sender::subject, &Sender::subject>(100, "Subject", "The Subject header"),
    Property<&Sender::GetTimeout, &Sender::SetTimeoutProperty>(
        101, "Timeout", "Seconds of silence that end a post; below 0 it goes on inside DoEvents"),
    PartnerText<&Sender::GetUrl, PartnerValue::Url>(102, "URL", "Where the partner takes messages"),
    Property<&Sender::GetOption<&Options::useOaep>, &Sender::SetUseOaep>(
        103, "UseOAEP", "Encrypts the content key with RSA-OAEP"),
    Property<&Sender::GetOption<&Options::usePss>, &Sender::SetUsePss>(104, "UsePSS",
                                                                       "Signs with RSASSA-PSS"),
    TextProperty<&Sender::GetUserAgent, &Sender::SetUserAgent>(105, "UserAgent",
                                                               "The User-Agent header"),
};

constexpr auto kProperties =
    Join(kMessageRows, CemDetails(11), kPayloadRows, kLogRows, kReceiptRequestRows,
         Receipt<"MDNReceipt">(50), kIdAndProxyRows,
         Certificate<&Sender::receiptSignerCert, "ReceiptSignerCert">(
             70, "Verifies receipts; without it the first recipient does. Shows the last signer"),
         kRecipientRows, Certificate<&Sender::secondaryCert, "SecondaryCert">(82, "Only stored"),
         kSignatureRows,
         Certificate<&Sender::signingCert, "SigningCert">(88, "With one, messages are signed"),
         kConnectionRows);

constexpr MethodRow kMethods[] = {
    socket_rows::Config(2),
    socket_rows::DoEvents(3),
    Method<&Sender::InterruptPost>(4, "Interrupt", {},
                                   "Ends the running post with \"Interrupted.\""),
    Method<&Sender::Post>(5, "Post", {},
                          "Builds and sends the message, and checks a receipt in the reply"),
    Method<&Sender::ResetMessage>(
        7, "Reset", {},
        "Forgets the message, the names and the profiles, and empties EncryptionAlgorithm"),
    Method<&Sender::PostRestartable>(
        8, "PostRestartable", {}, "Resumes the restart set of Etag; without one, stores a new set"),
    Method<&Sender::SendCemRequest>(9, "SendCEMRequest", {"requestId"},
                                    "Offers the certificates of the CEMDetail entries"),
    Method<&Sender::SendCemResponse>(
        10, "SendCEMResponse", {"requestId"},
        "Accepts or rejects the certificates of the partner's request"),
    Method<&Sender::SetRequestHeader>(11, "SetRequestHeader", {"name", "value"},
                                      "Adds a header to every request, or replaces one such as "
                                      "User-Agent; the empty value drops it"),
    Method<&Sender::LoadProfile>(
        12, "LoadProfile", {"profile"},
        "Takes the text of our profile or a partner's; with both, sets all that they say"),
    Method<&Sender::VerifyReceipt>(13, "VerifyReceipt", {}, "Checks a receipt that has come later"),
};

constexpr const EventType* kEvents[] = {
    &kConnectedEvent,       &kDisconnectedEvent,
    &kHttpEndTransferEvent, &kErrorEvent,
    &kHttpHeaderEvent,      &kAs2LogEvent,
    &kHttpSetCookieEvent,   &kSslServerAuthenticationEvent,
    &kSslStatusEvent,       &kHttpStartTransferEvent,
    &kHttpTransferEvent,
};

}  // namespace

extern constexpr ComponentType kAS2Sender{
    "AS2Sender", CreateEngine<Sender>, kProperties,         kMethods,
    kEvents,     SocketLibraryStartup, SocketLibraryCleanup};
EXPORT_COMPONENT(AS2Sender, kAS2Sender)
