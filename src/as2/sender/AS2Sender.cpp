// Defaults, properties and the reset.
#include "as2/sender/AS2Sender.h"

#include <algorithm>

#include "as2/As2Text.h"
#include "mime/cms/AlgorithmNames.h"
#include "runtime/text/GuidText.h"

namespace {

constexpr char kUserAgent[] = "Quorvel EDI AS2Sender Component";
constexpr char kLogName[] = "%Timestamp%-sent";
constexpr int kSendBufferSize = 262144;
constexpr int kMostAttachments = 65536;
constexpr Failure kUnsupportedAlgorithm{601, "Unsupported signature algorithm."};

// Only identifiers that stand for a single name, key length included, fit here, because
// GetEncryptionAlgorithm shows that name in place of the host's own spelling.
constexpr struct {
    std::string_view oid, name;
} kCipherNames[] = {{"1.2.840.113549.3.7", "3DES"},
                    {"1.3.14.3.2.7", "DES"},
                    {"2.16.840.1.101.3.4.1.2", "AESCBC128"},
                    {"2.16.840.1.101.3.4.1.22", "AESCBC192"},
                    {"2.16.840.1.101.3.4.1.42", "AESCBC256"}};

}  // namespace

AS2Sender::AS2Sender() {
    SetUserAgent(kUserAgent);
    (void)SetOutBufferSize(kSendBufferSize);  // only an open socket can refuse
    log.fileNameTemplate = ByteString(kLogName);
    NewMessageId();
}

// A request in the background reads the spool, which goes before the client does.
AS2Sender::~AS2Sender() {
    // The sink goes first, so that whatever the interrupt still reports no longer reaches it.
    SetSink(nullptr);
    (void)DoAction(HttpAction::Interrupt);  // which cannot fail
}

// --- The message id ---

void AS2Sender::NewMessageId() {
    // The GUID serves as the domain of the id. A failure is thrown, because the constructor has no
    // code to return; ResetMessage lets the exception through as well.
    ByteString domain;
    if (NewGuidText(domain) != 0 || NewMessageIdAt(domain.View(), messageId) != 0) {
        throw std::bad_alloc();
    }
}

int AS2Sender::RenewMessageId() {
    const std::string_view old = messageId.View();
    // A copy, as old points into messageId, which the next step overwrites. It includes the "@":
    // "a1@shop" becomes a new GUID with "@shop", and an id without "@" becomes a bare GUID.
    const std::string domain(old.substr(std::min(old.find('@'), old.size())));
    RETURN_IF_ERROR(NewGuidText(messageId));
    return messageId.Append(domain);
}

int AS2Sender::SetMessageId(const char* text) {
    RETURN_IF_ERROR(RequireIdle());
    // Three forms are taken: nothing renews the id within its old domain, "@shop" asks for a new
    // id at shop, and anything else is used as it stands, without its angle brackets.
    const std::string_view id = WithoutAngleBrackets(ViewOf(text));
    if (id.empty()) {
        RETURN_IF_ERROR(RenewMessageId());
    } else {
        RETURN_IF_ERROR(id.starts_with('@') ? NewMessageIdAt(id.substr(1), messageId)
                                            : messageId.Assign(id));
    }
    // The id is now the host's own: it may be sent, and VerifyReceipt compares with it. As it is
    // not marked as that of a post, a later SetOriginalContentMic leaves it alone.
    isIdSpent_ = isExpectedIdOfPost_ = false;
    expectedId_ = messageId.View();
    return 0;
}

const char* AS2Sender::GetOriginalContentMic() {
    // Kept in a member because the caller gets a bare pointer, which holds until the next call.
    shownMic_ = mic_.Format();
    return shownMic_.c_str();
}

// The host speaks of another message than the last one that was posted.
int AS2Sender::SetOriginalContentMic(const char* text) {
    RETURN_IF_ERROR(RequireIdle());
    // An id that came from SetMessageId stays, so the host may give id and MIC in either order.
    if (isExpectedIdOfPost_) {
        expectedId_.reset();
    }
    return mic_.Parse(ViewOf(text), *this);
}

// --- The content ---

int AS2Sender::GetEdiData(std::string_view& bytes) const {
    bytes = edi.data.View();
    return 0;
}

int AS2Sender::SetEdiData(std::string_view bytes) {
    RETURN_IF_ERROR(RequireIdle());
    return edi.SetData(bytes);
}

int AS2Sender::SetEdiInputFile(const char* path) {
    RETURN_IF_ERROR(RequireIdle());
    return edi.SetInputFile(ViewOf(path));
}

int AS2Sender::SetAttachmentCount(int count) {
    RETURN_IF_ERROR(RequireIdle());
    if (count > kMostAttachments) {
        return ReportFailure(kOutOfMemory);
    }
    // A negative count means none; cast directly, it would become a huge size. Shrinking drops the
    // last attachments, growing adds empty ones.
    attachments_.resize(static_cast<std::size_t>(std::max(count, 0)));
    return 0;
}

int AS2Sender::GetAttachmentData(int index, std::string_view& bytes) const {
    bytes = GetAttachmentText<&OutgoingAttachment::data>(index).View();
    return 0;
}

int AS2Sender::SetAttachmentData(int index, std::string_view bytes) {
    RETURN_IF_ERROR(RequireIdle());
    // The index has to lie between 0 and GetAttachmentCount() - 1.
    return attachments_[static_cast<std::size_t>(index)].data.Assign(bytes);
}

void AS2Sender::SetRequestHeader(const char* name, const char* value) {
    std::vector<CustomHeader>& headers = options_.customHeaders;
    // A name that is set again keeps its place in the list. An empty value is stored like any
    // other and removes nothing.
    const auto found = std::ranges::find(headers, ViewOf(name), &CustomHeader::name);
    if (found != headers.end()) {
        found->value = ViewOf(value);
    } else {
        headers.push_back({std::string(ViewOf(name)), std::string(ViewOf(value))});
    }
}

// --- Algorithms ---

int AS2Sender::SetSignatureAlgorithm(const char* name) {
    if (IsEmptyStr(name)) {
        options_.signatureAlgorithm.Clear();
        return 0;
    }
    const DigestRow* digest = FindDigest(MicAlgorithmFromName(name));
    if (digest == nullptr) {
        return ReportFailure(kUnsupportedAlgorithm);
    }
    RETURN_IF_ERROR(options_.signatureAlgorithm.Assign(digest->micName));
    // The receipt is asked for with the same digest. SetByHost also forgets what a profile had
    // replaced in MdnOptions, so that the old text does not return over this choice. Clearing the
    // algorithm above leaves MdnOptions as it is.
    return SetByHost<PartnerValue::MdnOptions>(options_.signatureAlgorithm.Data());
}

const char* AS2Sender::GetEncryptionAlgorithm() {
    const std::string_view oid = AlgorithmNameToOid(options_.encryptionAlgorithm.View());
    // The comparison is by identifier, so all spellings that AlgorithmNameToOid maps to one of
    // these are shown alike.
    const auto* row =
        std::ranges::find_if(kCipherNames, [&](const auto& known) { return known.oid == oid; });
    // Any other as it was written: RC2 has one identifier for keys of three lengths.
    shownEncryption_ =
        row != std::end(kCipherNames) ? row->name : options_.encryptionAlgorithm.View();
    return shownEncryption_.c_str();
}

void AS2Sender::SetCompressionFormat(int format) {
    // Otherwise the value saved before a profile came could later be put back over this one.
    beforePartner_.erase(PartnerValue::CompressionFormat);
    compressionFormat = format;
}

// --- The reset ---

int AS2Sender::ResetMessage() {
    // Refused before anything has changed.
    RETURN_IF_ERROR(RequireIdle());
    RETURN_IF_ERROR(ResetHttpClient());
    using enum PartnerValue;
    for (const PartnerValue value : {As2From, As2To, MdnTo, MdnOptions, MdnDeliveryOption,
                                     EncryptionAlgorithm, CompressionFormat}) {
        // Forgotten before the value is emptied, so that no later change of profile brings the old
        // one back.
        beforePartner_.erase(value);
        RETURN_IF_ERROR(WriteValue(value, ""));
    }
    // Tells this empty EncryptionAlgorithm from one that the host has chosen; SetByHost clears the
    // mark.
    isCipherReset_ = true;
    recipients.Age();
    beforeShown_.clear();
    for (ByteString* text : {&subject, &etag_, &messageHeaders_, &debugInfo_,
                             &options_.signatureAlgorithm, &options_.encodeToTempDir}) {
        text->Clear();
    }
    payloadOfEtag_.clear();
    options_.customHeaders.clear();
    options_.usePss = options_.useOaep = 0;
    options_.sendContentTransferEncoding = false;
    options_.includeHeaders = true;
    ownProfile_.Wipe();
    partnerProfile_.Wipe();
    partnerLogin_.reset();
    // As2To is empty by now, so the partner of the failed profile can no longer be meant.
    isPartnerRefused_ = false;
    profileSigner_.DropProfile();
    profileRecipient_.DropProfile();

    edi.Reset();
    attachments_.clear();
    receipt.Reset();
    receiptSignerCert.ForgetSigner();
    mic_ = {};
    expectedId_.reset();
    isIdSpent_ = false;
    NewMessageId();
    RETURN_IF_ERROR(log.fileNameTemplate.Assign(kLogName));
    RETURN_IF_ERROR(options_.as2Version.Assign("1.2"));
    // This appends, and gives just the default list because the loop above has written an empty
    // text.
    return options_.mdnOptions.AppendAll({kSignedReceiptOptions, "sha-256, sha1"});
}

// What says how to reach the partner stays: the URL, and the login for that server.
int AS2Sender::ResetHttpClient() {
    // Whatever has to survive is copied by value before the reset. A certificate store that cannot
    // be copied therefore ends the call with the client untouched.
    CertStore own;
    RETURN_IF_ERROR(own.CopyFrom(Certificates()));
    const std::string accepted = Tls().acceptedCertificate, exceptions = ProxyExceptionsList();
    const FirewallSettings firewall = Firewall();
    const HttpOrder before = Choices();

    (void)DoAction(HttpAction::Reset);  // which cannot fail
    ResetDefaults();
    HttpOrder& choices = Choices();
    choices.options.maxTransferredData = kMostReceiptBytes;
    choices.request = {};
    choices.proxyAccount = before.proxyAccount;
    // NTLM authenticates the connection and not the single request, so its steps must share one.
    // The server's login counts if it uses tokens; with neither, the connection is not kept.
    choices.options.keepAlive =
        before.proxyAccount.scheme == AuthScheme::Ntlm || before.serverAccount.UsesTokens();
    choices.proxyServer = before.proxyServer;
    choices.proxyPort = before.proxyPort;
    choices.proxySslMode = before.proxySslMode;
    choices.usesSystemProxy = before.usesSystemProxy;
    Firewall() = firewall;
    ProxyExceptionsList() = exceptions;
    Tls().acceptedCertificate = accepted;
    RETURN_IF_ERROR(Certificates().CopyFrom(own));
    RETURN_IF_ERROR(SetUrl(before.urlText.View()));
    // Behind SetUrl, because a URL may name an account, and the saved login has to prevail.
    choices.serverAccount = before.serverAccount;
    const bool hasServer = before.serverAccount.server.has_value();  // else it waits for one
    choices.serverAccount.left = {hasServer, hasServer, hasServer};
    return 0;
}

// --- The log and TLS ---

bool AS2Sender::ResolveLogName(std::string_view name, ByteString& out) {
    if (EqualsNoCase(name, "AS2To")) {
        // Escaped because the partner's name becomes part of a file name. Names not handled here
        // go to the base class.
        return out.Append(EscapeFileName(as2To.View())) == 0;
    }
    return EqualsNoCase(name, "MessageId") ? AppendMessageIdLogName(true, out) == 0
                                           : As2Agent::ResolveLogName(name, out);
}

void AS2Sender::OnSslLog(const char* text) {
    // A copy, so that the search below does not depend on what the base class does with the
    // borrowed text.
    const std::string status = text;
    As2Agent::OnSslLog(status.c_str());
    if (const std::size_t at = status.find("Negotiated SSL parameters"); at != status.npos) {
        LogStatus({"\r\n", std::string_view(status).substr(at), "\r\n"});
    }
}

int AS2Sender::SetPlatformCertificate(std::string_view bytes) {
    const PartnerValue slot = AcceptedServerCertSlot();
    beforePartner_.erase(slot);
    if (slot == PartnerValue::AcceptedServerCert) {
        return As2Agent::SetPlatformCertificate(bytes);
    }
    // The socket reads the bytes, and keeps its own certificate.
    std::string first = Tls().acceptedCertificate;
    const int code = As2Agent::SetPlatformCertificate(bytes);
    // With A in the socket and B given, the socket holds B after the call. The exchange moves B
    // into the second slot and puts A back.
    secondAcceptedServerCert_ = std::exchange(Tls().acceptedCertificate, std::move(first));
    return code;
}

void AS2Sender::TakeOrder() {
    As2Agent::TakeOrder();
    // The check of the server uses this copy, so a handler that sets another certificate during
    // the operation does not affect it.
    orderedServerCert_ = secondAcceptedServerCert_;
}

void AS2Sender::OnServerCertificate(const PeerCertificate& certificate, bool& accept) {
    // A match can only add acceptance, never withdraw it. Without the test for empty, an unset
    // certificate would equal an empty der. The base class comes last and sees the result.
    accept = accept || (!orderedServerCert_.empty() && certificate.der == orderedServerCert_);
    As2Agent::OnServerCertificate(certificate, accept);
}
