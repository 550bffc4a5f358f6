// What a client does only in TLS 1.3.
#include <algorithm>

#include "net/tls/engine/handshake/TlsClientHandshake.h"

// Rebuilds keyShares_ from nothing, in the order of policy_.tls13Groups and not of `groups`: with
// a policy of {29, 23} and groups {23, 29}, the share for 29 comes first. An id outside the policy
// is skipped without an error, so the result can be empty although 0 is returned.
int TlsClientHandshake::MakeKeyShares(std::span<const std::uint16_t> groups) {
    keyShares_.clear();
    for (const std::uint16_t id : policy_.tls13Groups) {
        if (Holds(groups, id)) {
            keyShares_.push_back(std::make_unique<KeyExchangeParams>());
            // FindGroup is dereferenced unchecked, so the policy may hold only ids that it knows.
            RETURN_IF_ERROR(keyShares_.back()->SetUpGroup(*FindGroup(id)));
        }
    }
    return 0;
}

// Writes what MakeKeyShares prepared, so that has to run first. The shares go into a writer of
// their own, as the whole list needs a length in front of it.
void TlsClientHandshake::WriteTls13Extensions(TlsWriter& out) const {
    std::vector<TlsVersion> versions;
    for (TlsVersion version = kTls13; version >= kSsl30; version--) {
        if (HasVersionBits(policy_.protocolMask, version)) {
            versions.push_back(version);
        }
    }
    TlsWriter shares;
    for (const auto& share : keyShares_) {
        // An entry is the group id, a two-byte length and the public value. For a value of 32
        // bytes that makes 36, and with the list's own length 38 bytes of extension data.
        shares.U16(share->Group()->id).Field(2, share->PublicBytes());
    }
    // The version list has a one-byte length, the group list below a two-byte one. TLS 1.3 and 1.2
    // together give 04 03 04 03 03, with the highest version first.
    out.Extension(ExtensionType::SupportedVersions, [&] { out.U16List(1, versions); });
    out.Extension(ExtensionType::SupportedGroups, [&] { out.U16List(2, policy_.tls13Groups); });
    out.Extension(ExtensionType::KeyShare, [&] { out.Field(2, shares.View()); });
    // Filled by OnHelloRetryRequest, for the hello that answers the request.
    if (!cookie_.empty()) {
        out.Extension(ExtensionType::Cookie, [&] { out.Field(2, cookie_); });
    }
    out.Extension(ExtensionType::PskKeyExchangeModes, [&] { out.U8(1).U8(1); });
}

// Finds our key pair for the group that the server chose, then turns both halves into the
// handshake keys. A group unknown to FindGroup fails with its name in the error; a known one for
// which we sent no share falls through the loop to the last line.
int TlsClientHandshake::OnTls13ServerHello(const ServerHello& hello) {
    const auto isShare = [](const TlsExtension& e) { return e.type == ExtensionType::KeyShare; };
    // Zero and several key shares are refused alike. This also guarantees that FindExtension below
    // finds one, as its result is dereferenced at once.
    if (std::count_if(hello.extensions.begin(), hello.extensions.end(), isShare) != 1) {
        return records_.FailWithAlert(Alert::IllegalParameter);
    }
    ByteReader data(FindExtension(hello.extensions, ExtensionType::KeyShare)->data);
    const KeyShare share{data.U16(), data.Field(2)};
    RETURN_IF_ERROR(FinishReading(data));
    if (FindGroup(share.group) == nullptr) {
        return records_.FailWithAlert(Alert::IllegalParameter, GroupName(share.group));
    }
    Log("Selected Group: " + GroupName(share.group));
    for (auto& ours : keyShares_) {
        if (ours->Group()->id == share.group) {
            // ComputeSharedSecret works on exchange_, so the matching pair must move there first.
            // Afterwards `ours` holds the former exchange_, which is why the loop ends here on
            // every path.
            exchange_.swap(ours);
            state_ = TlsHandshakeState::AwaitEncryptedExtensions;
            SecretString secret;
            RETURN_IF_ERROR(ComputeSharedSecret(share.key, secret));
            return DeriveTls13HandshakeKeys(secret.View());
        }
    }
    return records_.FailWithAlert(Alert::IllegalParameter);
}

// Takes a cookie, a new group or both from the request and sends a second hello. With a cookie
// alone the key shares stay as they were.
int TlsClientHandshake::OnHelloRetryRequest(const ServerHello& hello) {
    hasRetried_ = true;
    // DispatchHandshakeMessage has already put the request behind the first hello, hence the
    // length of the part to replace. This has to happen before SendClientHello adds the second
    // hello.
    RETURN_IF_ERROR(pending_.ReplaceByMessageHash(helloLength_));
    if (const TlsExtension* cookie = FindExtension(hello.extensions, ExtensionType::Cookie)) {
        ByteReader data(cookie->data);
        cookie_ = data.Field(2);
        RETURN_IF_ERROR(FinishReading(data));
    }
    if (const TlsExtension* share = FindExtension(hello.extensions, ExtensionType::KeyShare)) {
        return RetryWithGroup(
            share->data,
            "Can not find a matched group id in HELLO_RETRY_REQUEST, the selected groupid is: ");
    }
    // A request that would change nothing is none.
    return cookie_.empty() ? records_.FailWithAlert(Alert::IllegalParameter) : SendClientHello();
}

// Here the retry request is a message of its own, with a version and extensions. It must name a
// group, so a missing key share is passed on as an empty view, whereas OnHelloRetryRequest can do
// with a cookie.
int TlsClientHandshake::OnHelloRetryRequestMessage(ByteReader& body) {
    if (!offersTls13_) {
        return records_.FailUnexpectedMessage("HelloRetryRequest");
    }
    // One retry per handshake, or a server could keep us sending hellos without end.
    if (hasRetried_) {
        return records_.FailWithAlert(Alert::UnexpectedMessage);
    }
    hasRetried_ = true;
    SetVersion(kTls13);
    // Skips the two bytes of the version field; their value isn't used.
    body.U16();
    const std::vector<TlsExtension> extensions = ReadExtensions(body);
    RETURN_IF_ERROR(FinishReading(body));
    const TlsExtension* share = FindExtension(extensions, ExtensionType::KeyShare);
    return RetryWithGroup(
        share == nullptr ? std::string_view() : share->data,
        "Cannot find a matching group id in HELLO_RETRY_REQUEST, the selected groupid is: ");
}

int TlsClientHandshake::RetryWithGroup(std::string_view keyShareData,
                                       std::string_view unknownGroupText) {
    const std::uint16_t group = ByteReader(keyShareData).U16();
    if (group == 0) {
        return records_.FailWithAlert(Alert::DecodeError);
    }
    if (FindGroup(group) == nullptr) {
        return records_.FailWithAlert(Alert::DecodeError,
                                      std::string(unknownGroupText) + std::to_string(group));
    }
    // Needed before MakeKeyShares, which would skip such a group silently and leave the second
    // hello without a share.
    if (!Holds(policy_.tls13Groups, group)) {
        return records_.FailWithAlert(Alert::IllegalParameter);
    }
    // The span covers just `group`, so the earlier shares are dropped and the new hello carries
    // one for this group.
    RETURN_IF_ERROR(MakeKeyShares({&group, 1}));
    return SendClientHello();
}

int TlsClientHandshake::OnEncryptedExtensions(ByteReader& body) {
    const std::vector<TlsExtension> extensions = ReadExtensions(body);
    RETURN_IF_ERROR(FinishReading(body));
    for (const TlsExtension& extension : extensions) {
        // Comes before the content is looked at: an answer to something we didn't offer fails
        // whatever it holds. An empty list of extensions is fine and just moves the state on.
        RETURN_IF_ERROR(CheckWasOffered(extension.type));
        RETURN_IF_ERROR(OnEncryptedExtension(extension));
    }
    state_ = TlsHandshakeState::AwaitCertificateOrRequest;
    return 0;
}

int TlsClientHandshake::OnEncryptedExtension(const TlsExtension& extension) {
    ByteReader data(extension.data);
    switch (extension.type) {
        case ExtensionType::ServerName:
            return 0;
        case ExtensionType::SupportedGroups:
            // The server's groups are read to check their form, then dropped; they change nothing
            // in this handshake.
            data.U16List(2);
            return FinishReading(data);
        case ExtensionType::Alpn:
            return ReadServerHelloAlpn(extension.data);
        case ExtensionType::MaxFragmentLength:
        case ExtensionType::UseSrtp:
        case ExtensionType::Heartbeat:
        case ExtensionType::ClientCertificateType:
        case ExtensionType::EarlyData:
            return records_.FailWithAlert(Alert::IllegalParameter);
        default:
            return records_.FailWithAlert(
                Alert::IllegalParameter,
                "Unsupported extension: " + std::to_string(static_cast<int>(extension.type)));
    }
}

int TlsClientHandshake::OnCertificateRequest13(ByteReader& body) {
    // Kept because SendCertificate has to echo it in our answer.
    requestContext_ = body.Field(1);
    const std::vector<TlsExtension> extensions = ReadExtensions(body);
    RETURN_IF_ERROR(FinishReading(body));
    const TlsExtension* algorithms = FindExtension(extensions, ExtensionType::SignatureAlgorithms);
    if (algorithms == nullptr) {
        return records_.FailWithAlert(Alert::MissingExtension);
    }
    ByteReader data(algorithms->data);
    ChooseOwnScheme(data.U16List(2));
    RETURN_IF_ERROR(FinishReading(data));
    RETURN_IF_ERROR(CheckIdentity());
    isCertificateRequested_ = true;
    state_ = TlsHandshakeState::AwaitPeerCertificate;
    if (ownScheme_ != nullptr) {
        LogScheme("Selected Tls13_OurSignatureScheme: ", *ownScheme_);
        return 0;
    }
    // SendCertificate will then send an empty list, and without a scheme SendCertificateVerify
    // sends nothing.
    if (context_.identity == nullptr) {
        return 0;  // the server decides whether it can do without
    }
    // Tells two failures apart by trying our own list in place of the server's. If even that has
    // no scheme for our key, our settings are at fault; otherwise the server's list lacks one that
    // we could use.
    if (policy_.ChooseSignatureScheme(OwnKey(), kTls13, policy_.tls13Schemes) == nullptr) {
        return records_.FailWithAlert(Alert::HandshakeFailure,
                                      "Invalid signature schemes: " + policy_.tls13SchemeNames);
    }
    return records_.FailWithAlert(Alert::MissingExtension);
}

int TlsClientHandshake::AnswerTls13Finished() {
    // The application secrets cover the transcript up to the server's Finished, so they must be
    // derived before our own messages are appended to it.
    RETURN_IF_ERROR(pending_.DeriveTls13ApplicationKeys());
    RETURN_IF_ERROR(
        InstallTrafficKeys(TlsRole::Server, pending_.ApplicationSecret(TlsRole::Server)));
    if (isCertificateRequested_) {
        RETURN_IF_ERROR(SendCertificate());
        RETURN_IF_ERROR(SendCertificateVerify());
    }
    RETURN_IF_ERROR(SendFinished());
    // Comes last because our certificate and Finished still go out under the handshake keys. The
    // server's direction could change earlier, as its Finished has been read.
    return InstallTrafficKeys(TlsRole::Client, pending_.ApplicationSecret(TlsRole::Client));
}
