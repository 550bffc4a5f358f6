/*
 * Sends the client's hello and judges the server's answer to it. BeginClientHandshake settles the
 * suites and a session to resume before the hello is written, and the offer is kept so that
 * OnServerHello can hold the answer against it. What both sides agree on gathers in pending_. The
 * version is taken first, since the check of the suite and the choice between the TLS 1.3 path and
 * the older one depend on it. An older hello then leads to a resumed session or to the server's
 * flight.
 */
#include "net/tls/engine/handshake/TlsClientHandshake.h"

#include <algorithm>

#include "net/tls/TlsNames.h"
#include "net/tls/TlsSettingLists.h"
#include "net/tls/engine/TlsErrors.h"
#include "net/tls/engine/TlsPrimitives.h"

// A renegotiation does not offer TLS 1.3, which has no such thing, even where the policy enables
// that version.
TlsClientHandshake::TlsClientHandshake(TlsHandshakeContext& context)
    : TlsHandshake(context, TlsRole::Client, TlsHandshakeState::ClientAwaitServerHello),
      offersTls13_(policy_.IsVersionEnabled(kTls13) && !IsRenegotiation()) {}

int TlsClientHandshake::OnMessage(HandshakeType type, ByteReader& body) {
    switch (type) {
        case HandshakeType::ServerHello:
            return OnServerHello(body);
        case HandshakeType::HelloRetryRequest:
            return OnHelloRetryRequestMessage(body);
        case HandshakeType::EncryptedExtensions:
            return OnEncryptedExtensions(body);
        case HandshakeType::Certificate:
            return OnCertificate(body);
        case HandshakeType::ServerKeyExchange:
            return OnServerKeyExchange(body);
        case HandshakeType::CertificateRequest:
            return IsTls13() ? OnCertificateRequest13(body) : OnCertificateRequest(body);
        // Whatever has no case of its own is read as ServerHelloDone, so a new type of message
        // needs a case here.
        default:
            return OnServerHelloDone(body);
    }
}

int TlsClientHandshake::AnswerFinished() {
    if (IsTls13()) {
        return AnswerTls13Finished();
    }
    // In a full handshake up to TLS 1.2 the client's Finished went out before the server's, in
    // OnServerHelloDone, and nothing is left to send. In a resumed one the server finishes first,
    // so the client's ChangeCipherSpec and Finished follow here.
    if (resumed_ == nullptr) {
        return 0;
    }
    RETURN_IF_ERROR(SendChangeCipherSpec());
    return SendFinished();
}

int TlsClientHandshake::BeginClientHandshake() {
    helloVersion_ = policy_.MaxEnabledVersion();
    if (helloVersion_ == 0) {
        return records_.Fail(kNoVersionEnabled);
    }
    // The order matters: the session is held against the suites, and its id has to be in pending_
    // before a hello is written.
    pending_.clientRandom = MakeRandom(kHelloRandomLength);
    offeredSuites_ =
        BuildCipherSuiteList(policy_.cipherSuites, offersTls13_ ? kTls13 : helloVersion_,
                             policy_.options.allowsWeakParameters, policy_.protocolMask);
    ChooseOfferedSession();
    // A renegotiation runs inside the records of the connection, whose version stays as it is, and
    // its hello does not take the SSL 2.0 form.
    if (IsRenegotiation()) {
        return SendClientHello();
    }
    records_.SetVersion(helloVersion_);
    if (offersTls13_) {
        RETURN_IF_ERROR(MakeKeyShares(policy_.keyShareGroups));
    }
    // The SSL 2.0 form has no room for extensions, which TLS 1.3 cannot do without, so offering
    // that version rules the form out.
    const bool isSsl2Form = policy_.IsVersionEnabled(kSsl30) && !offersTls13_;
    RETURN_IF_ERROR(isSsl2Form ? SendClientHelloV2() : SendClientHello());
    helloLength_ = pending_.transcript.size();
    return 0;
}

void TlsClientHandshake::ChooseOfferedSession() {
    const TlsSessionPtr& session = IsRenegotiation() ? context_.session : context_.savedSession;
    // A server that resumes has to come back with the session's version and suite, so a session is
    // offered only if this hello allows both. It must also belong to the same server name and have
    // an id. If one of these fails, the handshake goes on as a full one.
    if (session != nullptr && !session->id.empty() && session->serverName == policy_.serverName &&
        policy_.IsVersionEnabled(session->version) && Holds(offeredSuites_, session->suite)) {
        offeredSession_ = session;
        pending_.sessionId = session->id;
    }
}

void TlsClientHandshake::LogOffer() {
    Log(DescribeEnabledVersions(policy_.protocolMask));
    Log(DescribeCipherSuites(
        std::vector<std::uint32_t>(offeredSuites_.begin(), offeredSuites_.end())));
}

// The random and the session id come from pending_ and are not made here, so a second hello after
// a HelloRetryRequest can repeat them.
int TlsClientHandshake::SendClientHello() {
    LogOffer();
    TlsWriter body;
    body.U16(helloVersion_).Bytes(pending_.clientRandom).Field(1, pending_.sessionId);
    body.U16List(2, offeredSuites_).U8(1).U8(0);  // one method of compression: none
    TlsWriter extensions;
    extensions.Field(2, [&] { BuildClientHelloExtensions(extensions); });
    body.Bytes(extensions.View());
    ByteReader written(extensions.View());
    // Read back from the written bytes, so the list holds what was really sent, including what the
    // conditions in BuildClientHelloExtensions left out. It is cleared first because a second
    // hello may differ from the first.
    offered_.clear();
    for (const TlsExtension& extension : ReadExtensions(written)) {
        offered_.push_back(extension.type);
    }
    return SendHandshakeMessage(HandshakeType::ClientHello, body, "ClientHello message sent");
}

int TlsClientHandshake::SendClientHelloV2() {
    LogOffer();
    constexpr std::size_t kZeros = kHelloRandomLength - kSsl2ChallengeLength;
    // The message carries just the challenge, and the server puts zeros before it to get a full
    // random. The client's copy must have the same zeros, or the two sides would derive different
    // keys.
    std::fill_n(pending_.clientRandom.begin(), kZeros, '\0');
    TlsWriter message;
    message.U8(static_cast<std::uint8_t>(HandshakeType::ClientHello)).U16(helloVersion_);
    // Suites take three bytes here, so 0x002F becomes 00 00 2F. The signal suite adds one to the
    // count: ten suites give 3 * 11 = 33 bytes.
    message.Number(3 * (offeredSuites_.size() + 1), 2).Number(pending_.sessionId.size(), 2);
    message.U16(kSsl2ChallengeLength);
    for (const std::uint16_t suite : offeredSuites_) {
        message.Number(suite, 3);
    }
    message.Number(kRenegotiationSignalSuite, 3);
    message.Bytes(pending_.sessionId).Bytes(pending_.clientRandom.substr(kZeros));
    // The transcript starts with the bare message, without the two bytes of its record header and
    // without the usual handshake header, which this form lacks. This path does not fill offered_,
    // so the answer may bring no extension but renegotiation_info.
    pending_.transcript = message.View();
    RETURN_IF_ERROR(records_.WriteSsl2Record(message.View()));
    Log("ClientHello (SSL2) message sent");
    return 0;
}

void TlsClientHandshake::BuildClientHelloExtensions(TlsWriter& out) const {
    if (offersTls13_) {
        WriteTls13Extensions(out);
    }
    if (IsServerNameHost(policy_.serverName)) {
        // Three lengths are nested. A name of 9 bytes gives 9 for the name, 12 for the list with
        // the type and that length, and 14 for the extension.
        out.Extension(ExtensionType::ServerName,
                      [&] { out.Field(2, [&] { out.U8(0).Field(2, policy_.serverName); }); });
    }
    if (offersTls13_) {
        out.Extension(ExtensionType::SignatureAlgorithms,
                      [&] { out.U16List(2, policy_.tls13Schemes); });
    } else {
        WriteTls12Extensions(out);
    }
    if (const std::string protocols = BuildAlpnList(policy_.protocols); !protocols.empty()) {
        out.Extension(ExtensionType::Alpn, [&] { out.Field(2, protocols); });
    }
    // With empty verify data this is a single zero byte, which tells the server that the client
    // knows secure renegotiation.
    out.Extension(ExtensionType::RenegotiationInfo,
                  [&] { out.Field(1, context_.verifyData[static_cast<int>(TlsRole::Client)]); });
}

void TlsClientHandshake::WriteTls12Extensions(TlsWriter& out) const {
    // The lookup needs no null check, because the ids come from the list that BuildCipherSuiteList
    // made.
    const auto isEcdh = [](std::uint16_t id) { return FindCipherSuiteById(id)->IsEcdh(); };
    // A list without an entry would be malformed.
    if (!policy_.tls12Groups.empty() &&
        std::any_of(offeredSuites_.begin(), offeredSuites_.end(), isEcdh)) {
        out.Extension(ExtensionType::SupportedGroups, [&] { out.U16List(2, policy_.tls12Groups); });
        out.Extension(ExtensionType::EcPointFormats, [&] { out.U8(1).U8(0); });  // uncompressed
    }
    // Versions before TLS 1.2 have a fixed signature algorithm for each kind of key, so their
    // hello leaves the list out.
    if (helloVersion_ == kTls12 && !policy_.tls12Pairs.empty()) {
        out.Extension(ExtensionType::SignatureAlgorithms,
                      [&] { out.U16List(2, policy_.tls12Pairs); });
    }
}

bool TlsClientHandshake::HasOffered(const SignatureScheme& scheme) const {
    if (!offersTls13_ && policy_.tls12Pairs.empty()) {
        return scheme.hash == TlsHash::Sha1;  // RFC 5246, section 7.4.1.4.1
    }
    return CoversScheme(offersTls13_ ? policy_.tls13Schemes : policy_.tls12Pairs, scheme);
}

// Without a list, any may be chosen (RFC 8422, section 4).
bool TlsClientHandshake::HasOffered(const TlsGroup& group) const {
    const std::vector<std::uint16_t>& groups =
        offersTls13_ ? policy_.tls13Groups : policy_.tls12Groups;
    return groups.empty() || Holds(groups, group.id);
}

int TlsClientHandshake::OnServerHello(ByteReader& body) {
    ServerHello hello;
    if (!hello.Read(body)) {
        return records_.FailWithAlert(Alert::DecodeError);
    }
    // In TLS 1.3 a HelloRetryRequest is a ServerHello with one fixed random. A cookie is the one
    // extension that it may bring unasked.
    const bool isRetry = hello.random == kHelloRetryRandom;
    for (const TlsExtension& extension : hello.extensions) {
        if (!isRetry || extension.type != ExtensionType::Cookie) {
            RETURN_IF_ERROR(CheckWasOffered(extension.type));
        }
    }
    if (isRetry && hasRetried_) {
        return records_.FailWithAlert(Alert::UnexpectedMessage);
    }
    RETURN_IF_ERROR(TakeVersion(hello));
    pending_.serverRandom = hello.random;
    if (IsTls13()) {
        // Has to follow TakeVersion, since a suite is judged by the version chosen.
        RETURN_IF_ERROR(TakeSuite(hello));
        // A TLS 1.3 server echoes the id from the hello, even though it resumes nothing by it. An
        // answer that picks a pre-shared key is refused.
        if (hello.sessionId != pending_.sessionId ||
            FindExtension(hello.extensions, ExtensionType::PreSharedKey) != nullptr) {
            return records_.FailWithAlert(Alert::IllegalParameter);
        }
        return isRetry ? OnHelloRetryRequest(hello) : OnTls13ServerHello(hello);
    }
    // Only TLS 1.3 has retries, so after one the server may not fall back to an older version.
    if (isRetry || hasRetried_) {
        return records_.FailWithAlert(Alert::IllegalParameter);
    }
    return OnOlderServerHello(hello);
}

int TlsClientHandshake::TakeVersion(const ServerHello& hello) {
    // A TLS 1.3 server writes 0x0303 in the old field and 0x0304 in its extension, and the
    // extension wins. With 0x0301 in the old field the extension is not looked at. A version above
    // TLS 1.2 in the old field is refused below, and a renegotiation has to keep the session's
    // version.
    const TlsVersion version =
        hello.version == kTls12 ? hello.selectedVersion.value_or(kTls12) : hello.version;
    if (hello.version > kTls12 || !policy_.IsVersionEnabled(version) ||
        (IsRenegotiation() && version != context_.session->version)) {
        return records_.Fail(Alert::ProtocolVersion, kNoCommonVersion);
    }
    SetVersion(version);
    // Either mark betrays a server that speaks more than it says (RFC 8446, section 4.1.3).
    const bool isMarked =
        (offersTls13_ && !IsTls13() && hello.random.ends_with(DowngradeMark(kTls12))) ||
        ((offersTls13_ ? !IsTls13() : helloVersion_ == kTls12 && version < kTls12) &&
         hello.random.ends_with(DowngradeMark(kTls11)));
    // A client that offered TLS 1.3 and is given 1.2 refuses either mark. One whose highest
    // version is 1.2 looks for the TLS 1.1 mark alone, and only if it is given less than 1.2.
    if (isMarked) {
        return records_.FailWithAlert(Alert::IllegalParameter,
                                      version == kTls12 ? "tls 1.2 downgrade attack detected."
                                                        : "tls 1.1 downgrade attack detected.");
    }
    return 0;
}

// Only what was asked for may be answered (RFC 8446, section 4.2). The hello of SSL 2.0 has no
// extensions, but a suite that stands for one.
int TlsClientHandshake::CheckWasOffered(ExtensionType type) {
    const bool isOffered = type == ExtensionType::RenegotiationInfo ||
                           std::ranges::find(offered_, type) != offered_.end();
    return isOffered ? 0
                     : records_.FailWithAlert(
                           Alert::UnsupportedExtension,
                           "Unsupported extension: " + std::to_string(static_cast<int>(type)));
}

int TlsClientHandshake::TakeSuite(const ServerHello& hello) {
    const TlsCipherSuite* const suite =
        Holds(offeredSuites_, hello.suite) ? FindCipherSuiteById(hello.suite) : nullptr;
    // A HelloRetryRequest may have chosen already.
    if (suite == nullptr || !suite->FitsVersion(pending_.version) || hello.compression != 0 ||
        (pending_.suite != nullptr && pending_.suite != suite)) {
        return records_.FailWithAlert(Alert::IllegalParameter);
    }
    // Such a suite may pass the checks above, but the handshake ends here with an error of its own
    // and without an alert.
    if (suite->IsFixedDh()) {
        return records_.Fail(kFixedDhKey);
    }
    pending_.suite = suite;
    return 0;
}

int TlsClientHandshake::ReadServerHelloAlpn(std::string_view data) {
    ByteReader reader(data);
    for (ByteReader list = reader.Open(2); list.HasMore();) {
        // Names are joined by commas: h2 and http/1.1 become "h2,http/1.1".
        protocol_.append(protocol_.empty() ? "" : ",").append(list.Field(1));
    }
    return FinishReading(reader);
}

// RFC 5746, sections 3.4 and 3.5.
int TlsClientHandshake::CheckRenegotiationInfo(const ServerHello& hello) {
    const TlsExtension* info = FindExtension(hello.extensions, ExtensionType::RenegotiationInfo);
    hasSecureRenegotiation_ = info != nullptr;
    TlsWriter expected;
    // Both verify data of the handshake before, joined under one length: two of 12 bytes give 0x18
    // and 24 bytes. In a first handshake, where both are empty, a single zero byte is expected.
    // Leaving the extension out is accepted there, but not in a renegotiation.
    expected.Field(1, context_.verifyData[0] + context_.verifyData[1]);
    const bool isGood = info != nullptr ? info->data == expected.View() : !IsRenegotiation();
    return isGood ? 0 : records_.FailWithAlert(Alert::HandshakeFailure);
}

int TlsClientHandshake::OnOlderServerHello(const ServerHello& hello) {
    RETURN_IF_ERROR(TakeSuite(hello));
    RETURN_IF_ERROR(CheckRenegotiationInfo(hello));
    if (const TlsExtension* alpn = FindExtension(hello.extensions, ExtensionType::Alpn)) {
        RETURN_IF_ERROR(ReadServerHelloAlpn(alpn->data));
    }
    Log(DescribeSelectedVersion(pending_.version));
    Log("Selected " + Suite().Label() + " cipher suite");
    pending_.sessionId = hello.sessionId;
    // The server accepts the session by repeating its id. An empty id cannot match by chance,
    // since ChooseOfferedSession takes no session without one. The comparison uses the session
    // itself, because pending_.sessionId already holds the server's id.
    if (offeredSession_ == nullptr || hello.sessionId != offeredSession_->id) {
        state_ = TlsHandshakeState::ClientAwaitServerFlight;
        return 0;
    }
    // A session's secret belongs to its version and suite, so an answer that resumes it with
    // others is refused.
    if (offeredSession_->version != pending_.version || offeredSession_->suite != Suite().id) {
        return records_.FailWithAlert(Alert::IllegalParameter);
    }
    RETURN_IF_ERROR(Resume(offeredSession_));
    Log("Resuming previous SSL session.");
    return 0;
}
