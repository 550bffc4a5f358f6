/*
 * Logs on to an SSH server on top of SshTransport, and does so again after the connection is lost.
 * TakeOrder copies the host's settings into `order_`, from which the logon works; after success
 * the account is noted in `target_`, and SuitsOrder tells whether a new order fits the connection
 * that exists. A successful Logon also sets `reconnection_.wanted`, which DoEvents looks at on
 * every call to start attempts when they are due. The settings table at the end ties setting names
 * to these fields or to methods that check a value first.
 */
#include "ssh/SshClient.h"

#include "pki/keyfiles/ssh/SshPublicKey.h"
#include "pki/stores/StoreErrors.h"
#include "runtime/SettingTable.h"
#include "runtime/text/TextHelpers.h"
#include "ssh/SshEvents.h"
#include "ssh/auth/SshUserAuth.h"

namespace {

constexpr Failure kNoMoreAttempts{1037, "Reconnection attempts stopped. MaxRetryCount reached."};
constexpr std::uint32_t kReconnectAlsoAfterFailedLogon = 2;

// These are named arrays because ConfigList takes the kind as a template argument, which a string
// literal cannot be.
constexpr char kCompression[] = "compression";
constexpr char kEncryption[] = "encryption";
constexpr char kKeyExchange[] = "key exchange";
constexpr char kMac[] = "HMAC";
constexpr char kPublicKey[] = "public key";

std::string PublicKeyOf(const CertManager& selection) {
    const KeyPtr key = selection.GetSelectedKey();
    ByteString blob;
    // No selected key and a key that cannot be written in SSH form both give the empty text, which
    // HasOtherKey reads as no wish for another key.
    return key != nullptr && WriteSshKeyBlob(*key, blob) == 0 ? std::string(blob.View()) : "";
}

}  // namespace

void SshClient::Reset() {
    SshTransport::Reset();
    // "SSHAcceptServerCAKey" stays, and would be of no use without these.
    Ssh().lists.hostKey = WithCertificateNames(Ssh().lists.hostKey, !policy_.authorityLine.empty());
    Ssh().clientVersion = SshSettings::kDefaultVersion;
    credentials_.user.clear();
    credentials_.password.Wipe();
    credentials_.mode = SshCredentials::Mode::Password;
    acceptedHostKey_.Store().Reset();
}

// --- Logging on and off ---

void SshClient::TakeOrder() {
    // A copy lets event handlers write the public properties while a logon runs. Their values
    // count from the next order on, except for a login written during the host key event, which
    // AcceptsHostKey takes over.
    order_.host = sshHost.View();
    order_.port = sshPort;
    order_.credentials.CopyFrom(credentials_);
    order_.policy = policy_;
    Ssh().orderedLists = Ssh().lists;
    Ssh().trustedHostKey = acceptedHostKey_.GetSelectedKey();
}

// A name that the host has emptied, or a password that it has wiped, means no other account.
bool SshClient::SuitsOrder() {
    const auto isOther = [](std::string_view wanted, std::string_view given) {
        return !wanted.empty() && wanted != given;
    };
    // An empty user in the order fits a connection of "ann", while "bob" does not. The port has no
    // such empty value and must be equal. CloseSocket wipes the password of the target, and
    // without one there is nothing to compare with.
    return !isOther(order_.host, target_.host) && order_.port == target_.port &&
           !isOther(order_.credentials.user, target_.user) &&
           (target_.password.IsEmpty() ||
            !isOther(order_.credentials.password.View(), target_.password.View())) &&
           !HasOtherKey();
}

// The key may decide on the user's folder and rights.
bool SshClient::HasOtherKey() const {
    const CertManager& key = order_.credentials.key;
    // A key that is still to be selected from a store has no public half to compare, so the stores
    // are compared instead. A store that cannot be read counts as another key.
    if (order_.credentials.NeedsKeyOfStore() && key.AwaitsSelection()) {
        std::string_view store;
        return key.GetCertStore(store) != 0 || store != target_.keyStore.View();
    }
    const std::string wanted = PublicKeyOf(key);
    return !wanted.empty() && wanted != target_.publicKey;
}

void SshClient::CloseSocket(platform::CloseMode mode) {
    // The password was kept only to compare later orders with this connection, so it goes when the
    // connection does.
    target_.password.Wipe();
    SshTransport::CloseSocket(mode);
}

void SshClient::OnOperationEnding(int /*code*/) {
    // Happens after success and failure alike. The password in `credentials_` stays, and the next
    // TakeOrder, also that of a reconnection, copies it again.
    order_.credentials.password.Wipe();
    Ssh().orderedLists.reset();
}

int SshClient::ConnectAndAuthenticate() {
    SetSslActive(false);
    RETURN_IF_ERROR(ConnectTo(order_.host.c_str(), order_.port));
    RETURN_IF_ERROR(StartTransport());
    RETURN_IF_ERROR(Authenticate());
    // The target is filled in only after authentication, so that it describes an account that the
    // server has accepted. It is written from the order and not from the properties, which a
    // handler may have changed in the meantime.
    target_.host = order_.host;
    target_.port = order_.port;
    target_.user = order_.credentials.user;
    target_.publicKey = PublicKeyOf(order_.credentials.key);
    std::string_view keyStore;
    RETURN_IF_ERROR(order_.credentials.key.GetCertStore(keyStore));
    RETURN_IF_ERROR(target_.keyStore.Replace(keyStore));
    return target_.password.Replace(order_.credentials.password.View());
}

int SshClient::Authenticate() {
    SecretString& password = order_.credentials.password;
    // Authentication works on the ordered password and may replace it, so the old one is kept to
    // notice that.
    const SecretString before(password.View());
    RETURN_IF_ERROR(SshUserAuth(*this, order_.credentials, "ssh-connection").Authenticate());
    // The server may have asked for a new one.
    return password.View() != before.View() && credentials_.password.View() == before.View()
               ? credentials_.password.Replace(password.View())
               : 0;
}

int SshClient::Connect() {
    // Every failed step comes through here with its code, so the clean-up after a failure stands
    // in one place.
    return AbortAfterFailure(ConnectAndAuthenticate());
}

void SshClient::NoticeClose() {
    // Events that have already arrived are worked off first, so that a close by the server is
    // noticed before the callers ask IsConnected. Without that, a dead connection could make Logon
    // answer that it is already connected. During an operation nothing is drained here.
    if (IsSocketOpen() && CanWait() && !IsBusy()) {
        DrainEvents();
    }
}

int SshClient::Logon() {
    NoticeClose();
    if (IsConnected()) {
        return ReportFailure(kAlreadyConnected);
    }
    RETURN_IF_ERROR(RunSshOperation([this] { return Connect(); }));
    // Set only after success: a failed Logon alone does not start reconnection. The count begins
    // anew, so every lost connection gets the full number of attempts.
    reconnection_.wanted = true;
    reconnection_.attempts = 0;
    return 0;
}

int SshClient::LogonTo(const char* host, int port) {
    NoticeClose();
    // Tested before host and port are stored, so that a refused call does not change the address
    // of the connection in use.
    if (IsConnected() || IsBusy()) {
        return ReportFailure(IsConnected() ? kAlreadyConnected : kSshBusy);
    }
    RETURN_IF_ERROR(sshHost.AssignStr(host));
    sshPort = port;
    const int code = Logon();
    if (code == 0 || reconnection_.mode != kReconnectAlsoAfterFailedLogon) {
        return code;
    }
    // In mode 2 DoEvents takes over from here, as if a connection had been lost. The caller still
    // gets the code of this failure, in addition to the event.
    reconnection_.wanted = true;
    reconnection_.attempts = 0;
    const std::string text = DescribeResult(code);
    FireError(code, text.c_str());
    return ReportFailure(code, text);
}

void SshClient::Logoff() {
    // Goes first, so that DoEvents does not take the requested close for a lost connection and log
    // on again.
    reconnection_.wanted = false;
    RequestClose({});
}

int SshClient::SetConnected(bool on) {
    if (on) {
        return Logon();
    }
    Logoff();
    return 0;
}

bool SshClient::AcceptsHostKey(const SshHostKey& key) {
    ByteString trusted;
    // The key is held in `given` while it is written out. Without a trusted key the text stays
    // empty.
    if (const KeyPtr given = Ssh().trustedHostKey;
        given != nullptr && WriteSshKeyBlob(*given, trusted) != 0) {
        trusted.Clear();  // a key that SSH has no form for matches no server
    }
    // The policy's answer is the proposal that the event carries; the handler can overrule it in
    // both directions through the pointer.
    bool accepts = order_.policy.Accepts(key, trusted.View(), RemoteHostName());
    // A copy of the login from before the event is the only way to tell whether the handler has
    // written a new one.
    SshCredentials before;
    before.CopyFrom(credentials_);
    Raise(kSshServerAuthenticationEvent, std::string_view(key.blob),
          HostKeyFingerprint(key.keyBlob, policy_.fingerprintHash).c_str(), key.algorithm.c_str(),
          key.subject.c_str(), key.issuer.c_str(), "", &accepts);
    // A login that the handler writes is for the server that it has been shown.
    if (IsBusy() && !credentials_.IsSameLoginAs(before)) {
        // Reaches the server because the host key is checked during the key exchange, before
        // Authenticate reads the order. When the operation has ended in the handler, the order is
        // left alone.
        order_.credentials.CopyFrom(credentials_);
    }
    return accepts;
}

int SshClient::Dispatch(std::string_view payload) {
    ByteReader reader(payload);
    const std::uint8_t type = reader.U8();
    if (type == ssh_message::kAuthBanner) {
        Status({"Userauth banner: ", reader.Text()});
    } else if (type == ssh_message::kGssError) {
        // The reads must happen in the order of the message. A braced list is evaluated from left
        // to right, which plain function arguments would not guarantee. The temporary strings live
        // until JoinPieces has returned.
        const std::string text = JoinPieces({"(", std::to_string(reader.U32()), ", ",
                                             std::to_string(reader.U32()), ") ", reader.Text()});
        FireError(kSshNotAuthenticated, text.c_str());
    } else {
        // Only the two messages above are handled here, and neither ends the logon; the transport
        // gets the untouched payload of the others.
        return SshTransport::Dispatch(payload);
    }
    return 0;
}

// --- Automatic reconnection ---

int SshClient::DoEvents() {
    SshTransport::DoEvents();
    const Reconnection& state = reconnection_;
    // `running` stops a handler that calls DoEvents during an attempt from starting a second one
    // within it. IsConnected is not asked here but in Reconnect, so while the connection lasts,
    // each interval costs one short check. After a loss the first attempt can thus take up to one
    // interval to come.
    if (state.mode > 0 && state.wanted && !state.running && !state.IsExhausted() && !IsBusy() &&
        IsAlive() && platform::Ticks() >= state.nextAttemptTicks) {
        Reconnect();
    }
    return 0;
}

void SshClient::Reconnect() {
    Reconnection& state = reconnection_;
    // Restores the flag on every way out of the method.
    const ScopedValue running(state.running, true);
    if (!IsConnected()) {
        AttemptReconnection();
    }
    // Looked at right after the attempt, so the end is reported with the last failure and not an
    // interval later. Clearing `wanted` makes this event come once.
    if (state.wanted && state.IsExhausted() && !IsConnected()) {
        state.wanted = false;
        FireError(kNoMoreAttempts.code, kNoMoreAttempts.text);
    }
    // Counted from the end of the attempt, so a slow failure is still followed by the full pause.
    // The product is 64 bits wide and does not wrap for long intervals.
    state.nextAttemptTicks = platform::Ticks() + std::uint64_t{state.intervalSeconds} * 1000;
}

void SshClient::AttemptReconnection() {
    Reconnection& state = reconnection_;
    const std::int64_t number = std::int64_t{state.attempts} + 1;
    // The handler gets the number of this attempt and how many remain, with -1 for no limit: after
    // one failure with a limit of 3 it sees 2 and 1. Its refusal ends the reconnection without an
    // error event.
    if (!OnReconnecting({number, state.maxAttempts == 0 ? -1 : state.maxAttempts - number})) {
        state.wanted = false;
        return;
    }
    const int code = Logon();
    if (code == 0) {
        // The count needs no reset here, as Logon has done that.
        return OnReconnected();
    }
    ++state.attempts;
    // An interruption comes from the host, so it ends the reconnection instead of counting as a
    // failure. With `wanted` off, Reconnect does not report that the attempts are used up.
    if (code == kInterrupted.code) {
        state.attempts = 0;
        state.wanted = false;
    }
    // The event comes last, when the state is settled, since its handler may call Logoff or Logon.
    FireError(code, DescribeResult(code).c_str());
}

// --- Properties ---

int SshClient::SetCompressionAlgorithms(const char* list) {
    // Changes the list of the properties; an operation that is running has its own copy from
    // TakeOrder.
    return SetAlgorithmList(kCompression, Ssh().lists.compression, ViewOf(list),
                            FindSshCompression);
}

int SshClient::SetEncryptionAlgorithms(const char* list) {
    return SetAlgorithmList(kEncryption, Ssh().lists.encryption, ViewOf(list), FindSshCipher);
}

int SshClient::GetAcceptedHostKey(std::string_view& encoded) {
    return ReportResultOf(*this, acceptedHostKey_, acceptedHostKey_.GetCertEncoded(encoded));
}

int SshClient::SetAcceptedHostKey(std::string_view encoded) {
    return ReportResultOf(*this, acceptedHostKey_, acceptedHostKey_.SetCertEncoded(encoded));
}

int SshClient::GetCertEncoded(std::string_view& encoded) {
    return ReportResultOf(*this, credentials_.key, credentials_.key.GetCertEncoded(encoded));
}

int SshClient::SetCertEncoded(std::string_view encoded) {
    return ReportResultOf(*this, credentials_.key, credentials_.key.SetCertEncoded(encoded));
}

int SshClient::SetCertStore(std::string_view store) {
    return ReportResultOf(*this, credentials_.key, credentials_.key.SetCertStore(store));
}

int SshClient::SetCertSubject(const char* subject) {
    // Goes first, so that the selection already has the code page when it receives the subject.
    credentials_.key.SetCodePage(GetCodePage());
    return ReportResultOf(*this, credentials_.key, credentials_.key.SetCertSubject(subject));
}

// --- Settings ---

template <auto kList, auto kFind, const char* kKind>
int SshClient::ConfigList(const ConfigSetting& request, ByteString& reply) {
    // The first template argument picks the list, the second the lookup that knows its names.
    // Writing takes the same way as the setters above, so both refuse the same names.
    std::string& list = Ssh().lists.*kList;
    return request.isQuery ? reply.Assign(list)
                           : SetAlgorithmList(kKind, list, request.value.View(), kFind);
}

int SshClient::ConfigAuthority(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        // The names of host certificate algorithms are offered only while there is an authority to
        // check them with: setting a line adds them, emptying it takes them out. A query leaves
        // the list alone.
        Ssh().lists.hostKey = WithCertificateNames(Ssh().lists.hostKey, !request.value.IsEmpty());
    }
    return ConfigValue(policy_.authorityLine, request, reply);
}

int SshClient::ConfigGroupBits(const ConfigSetting& request, ByteString& reply) {
    std::uint32_t& bits = Ssh().preferredGroupBits;
    RETURN_IF_ERROR(ConfigValue(bits, request, reply));
    // Tested after the value is stored. Both ends lead to the smallest size, so 512 and 9000 each
    // give 1024. A query passes here too, but finds a value in range.
    if (bits < SshSettings::kSmallestGroupBits || bits > SshSettings::kLargestGroupBits) {
        bits = SshSettings::kSmallestGroupBits;
    }
    return 0;
}

int SshClient::ConfigTerminalSize(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        // The setting is an action and keeps no value that could be read back.
        return ReportUnknownSetting(reply);
    }
    const std::vector<std::string_view> items = SplitList(request.value.View());
    // Any other number of items is ignored without an error. "2,80,24,false" means channel 2 with
    // 80 by 24 characters.
    if (items.size() != 4) {
        return 0;
    }
    SshChannelPtr channel;
    RETURN_IF_ERROR(FindChannel(items[0], channel));
    // A number ends at the comma behind it.
    return SendWindowChange(channel, {static_cast<std::uint32_t>(StrToInt(items[1].data())),
                                      static_cast<std::uint32_t>(StrToInt(items[2].data())),
                                      EqualsNoCase(items[3], "true")});
}

const SettingTable& SshClient::GetSettingTable() const {
    using Lists = SshAlgorithmLists;
    // Short names for the first step of a path: a row takes the member of this class, then the
    // field within it, both as template arguments.
    constexpr auto kUser = &SshClient::credentials_;
    constexpr auto kPolicy = &SshClient::policy_;
    constexpr auto kRetry = &SshClient::reconnection_;
    // Rows with a field read and write it directly; rows with a function go through a method where
    // writing needs a check or has a further effect. Two rows may share one field, as
    // ClientSSHVersion and ClientSSHVersionString do, and a value written under one name is then
    // read under the other.
    static constexpr SettingRow kRows[] = {
        FlagSetting<kPolicy, &SshHostKeyPolicy::acceptsAny>(
            "AcceptAnyServerCert", "0", "Another name of SSHAcceptAnyServerHostKey"),
        FlagSetting<kUser, &SshCredentials::allowsRejectedSignature>(
            "AllowRejectedSignature", "0", "Goes on although the server has refused our signature"),
        FieldSetting<&SshClient::authModeList_>("AuthModeList", "", "Only stored"),
        FieldSetting<kRetry, &Reconnection::mode>(
            "AutoReconnect", "0",
            "1: DoEvents logs on again after a lost connection; 2: also after a failed SSHLogon"),
        FieldSetting<&SshTransport::Ssh, &SshSettings::clientVersion>(
            "ClientSSHVersion", SshSettings::kDefaultVersion, "The version line that we send"),
        FieldSetting<&SshTransport::Ssh, &SshSettings::clientVersion>(
            "ClientSSHVersionString", SshSettings::kDefaultVersion,
            "Another name of ClientSSHVersion"),
        FlagSetting<kUser, &SshCredentials::triesMethodsOnce>(
            "DoNotRepeatAuthMethods", "1", "Each method of authentication is tried once"),
        FieldSetting<kUser, &SshCredentials::agentUse>(
            "EnablePageantAuth", "0",
            "The keys of the agent at SSH_AUTH_SOCK: 0 never, 1 when no key is set, 2 only they"),
        FieldSetting<kUser, &SshCredentials::gssMechanisms>(
            "GSSAPIMechanisms", "0", "0 Kerberos and NTLM, 1 Kerberos, 2 NTLM"),
        FlagSetting<&SshClient::kerberosDelegation_>(
            "KerberosDelegation", "1", "Only stored: the user's ticket is never handed on"),
        FieldSetting<kUser, &SshCredentials::kerberosRealm>("KerberosRealm", "",
                                                            "Empty for that of the machine"),
        FieldSetting<kUser, &SshCredentials::kerberosSpn>(
            "KerberosSPN", "", "The server's principal; empty for host/SSHHost@realm"),
        FieldSetting<kRetry, &Reconnection::maxAttempts>(
            "MaxRetryCount", "0", "Attempts of a reconnection; 0 for no limit"),
        FieldSetting<kUser, &SshCredentials::passwordPrompt>(
            "PasswordPrompt", "",
            "A pattern: keyboard-interactive prompts that match it are answered with the password"),
        FunctionSetting<&SshClient::ConfigGroupBits>(
            "PreferredDHGroupBits", "1024",
            "The size that a group exchange asks for, 1024 to 8192"),
        FieldSetting<kRetry, &Reconnection::intervalSeconds>(
            "RetryInterval", "5", "Seconds between the attempts of a reconnection"),
        FieldSetting<kUser, &SshCredentials::signedCertificate>(
            "SignedSSHCert", "",
            "An OpenSSH certificate of the user's key: type, data and comment"),
        FlagSetting<kPolicy, &SshHostKeyPolicy::acceptsAny>(
            "SSHAcceptAnyServerHostKey", "0", "Trusts every server, and so also an impostor"),
        FunctionSetting<&SshClient::ConfigAuthority>(
            "SSHAcceptServerCAKey", "",
            "The RSA key that signs host certificates: type, data and comment"),
        FieldSetting<kPolicy, &SshHostKeyPolicy::fingerprints>(
            "SSHAcceptServerHostKeyFingerPrint", "",
            "Fingerprints of trusted host keys as hex pairs (0a:1b:...), separated by commas"),
        FunctionSetting<
            &SshClient::ConfigList<&Lists::compression, FindSshCompression, kCompression>>(
            "SSHCompressionAlgorithms", "none",
            "Of none, zlib and zlib@openssh.com, the best first"),
        FunctionSetting<&SshClient::ConfigList<&Lists::encryption, FindSshCipher, kEncryption>>(
            "SSHEncryptionAlgorithms", kDefaultSshCiphers, "The ciphers, the best first"),
        FieldSetting<kPolicy, &SshHostKeyPolicy::fingerprintHash>(
            "SSHFingerprintHashAlgorithm", "SHA256",
            "The hash of the fingerprint in the event: SHA256, SHA1, or else MD5"),
        FunctionSetting<&SshClient::ConfigList<&Lists::keyExchange, FindSshKex, kKeyExchange>>(
            "SSHKeyExchangeAlgorithms", kDefaultSshKeyExchanges, "The methods, the best first"),
        FunctionSetting<&SshClient::ConfigList<&Lists::mac, FindSshMac, kMac>>(
            "SSHMacAlgorithms", kDefaultSshMacs, "The MACs, the best first"),
        FieldSetting<kUser, &SshCredentials::signatureAlgorithms>(
            "SSHPubKeyAuthSigAlgorithms", SshCredentials::kDefaultSignatureAlgorithms,
            "How the user's key may sign; also ssh-ed448, x509v3-sign-rsa and x509v3-sign-dss"),
        FunctionSetting<&SshClient::ConfigList<&Lists::hostKey, FindSshKeyAlgorithm, kPublicKey>>(
            "SSHPublicKeyAlgorithms", kDefaultSshHostKeys,
            "The kinds of host keys, the best first; also ssh-ed448"),
        FunctionSetting<&SshClient::ConfigTerminalSize>(
            "UpdateTerminalSize", kAction,
            "Sends a new size: channel, width, height, and true for pixels"),
        FlagSetting<kUser, &SshCredentials::usesNone>(
            "UseNone", "1", "Asks for the server's methods with the method none, not an empty one"),
    };
    // Built once, on the first call, and shared by all clients, which works because the rows hold
    // member pointers and no object. The transport's table is linked by address and so has to live
    // as long as this one.
    static const SettingTable kTable{"SSH clients", kRows, &SshTransport::GetSettingTable()};
    return kTable;
}
