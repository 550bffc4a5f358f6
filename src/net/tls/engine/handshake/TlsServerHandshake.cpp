#include "net/tls/engine/handshake/TlsServerHandshake.h"

#include <algorithm>

#include "net/tls/TlsNames.h"
#include "net/tls/engine/TlsErrors.h"
#include "net/tls/engine/TlsPrimitives.h"

TlsServerHandshake::TlsServerHandshake(TlsHandshakeContext& context)
    : TlsHandshake(context, TlsRole::Server, TlsHandshakeState::ServerAwaitClientHello) {}

int TlsServerHandshake::OnMessage(HandshakeType type, ByteReader& body) {
    if (type == HandshakeType::ClientHello) {
        return OnClientHello(body);
    }
    if (type == HandshakeType::Certificate) {
        return OnCertificate(body);
    }
    state_ = peerChain_.empty() ? TlsHandshakeState::AwaitChangeCipherSpec
                                : TlsHandshakeState::AwaitCertificateVerify;
    return Suite().IsRsaExchange() ? OnRsaClientKeyExchange(body) : OnDhClientKeyExchange(body);
}

int TlsServerHandshake::AnswerFinished() {
    if (IsTls13()) {
        return InstallTrafficKeys(TlsRole::Client, pending_.ApplicationSecret(TlsRole::Client));
    }
    if (resumed_ != nullptr) {
        return 0;
    }
    RETURN_IF_ERROR(SendChangeCipherSpec());
    return SendFinished();
}

int TlsServerHandshake::OnClientHello(ByteReader& body) {
    Log(DescribeEnabledVersions(policy_.protocolMask));
    ClientHello hello;
    if (!hello.Read(body)) {
        return records_.FailWithAlert(Alert::DecodeError);
    }
    if (hello.version < kSsl30) {
        return records_.Fail(kSsl2Message);
    }
    RETURN_IF_ERROR(NegotiateServerVersion(hello));
    pending_.clientRandom = hello.random;
    Log(DescribeCipherSuites(hello.suites));
    if (!hello.allowsNoCompression) {
        return records_.Fail(Alert::HandshakeFailure, kNoCommonCompression);
    }
    RETURN_IF_ERROR(AskForCertificate(hello));
    return AnswerHello(hello);
}

int TlsServerHandshake::OnSsl2Record(std::string_view message) {
    ByteReader body(message);
    if (body.U8() != static_cast<std::uint8_t>(HandshakeType::ClientHello)) {
        return records_.Fail(kSsl2Message);
    }
    pending_.transcript = message;
    return OnClientHelloV2(body);
}

int TlsServerHandshake::OnClientHelloV2(ByteReader& body) {
    Log("ClientHello (SSL2) message received");
    ClientHello hello;
    const bool isWellFormed = hello.ReadSsl2(body);
    if (hello.version < kSsl30) {
        return records_.Fail(kSsl2Hello);
    }
    if (!isWellFormed) {
        return records_.FailWithAlert(Alert::DecodeError);
    }
    RETURN_IF_ERROR(NegotiateServerVersion(hello));
    Log(DescribeCipherSuites(hello.suites));
    if (hello.random.size() < kSsl2ChallengeLength) {
        return records_.Fail(kShortChallenge);
    }
    const std::string padded = std::string(kHelloRandomLength, '\0').append(hello.random);
    pending_.clientRandom = padded.substr(padded.size() - kHelloRandomLength);
    return AnswerHello(hello);
}

int TlsServerHandshake::NegotiateServerVersion(const ClientHello& hello) {
    const auto isOffered = [&](TlsVersion version) {
        return hello.supportedVersions.has_value() ? Holds(*hello.supportedVersions, version)
                                                   : version <= std::min(hello.version, kTls12);
    };
    TlsVersion version = IsRenegotiation() ? context_.session->version : kTls13;
    const TlsVersion lowest = IsRenegotiation() ? version : kSsl30;
    while (version >= lowest && !(isOffered(version) && policy_.IsVersionEnabled(version))) {
        version--;
    }
    if (hello.version == kSsl30 && !policy_.IsVersionEnabled(kSsl30)) {
        return records_.Fail(Alert::HandshakeFailure, kSsl3Disabled);
    }
    if (policy_.protocolMask == kOnlyTls13Mask && version != kTls13) {
        return records_.Fail(Alert::HandshakeFailure, kOnlyTls13);
    }
    if (version < lowest || (hasRetried_ && version != kTls13)) {
        return records_.Fail(Alert::ProtocolVersion, kNoCommonVersion);
    }
    // It has failed with more before, and somebody may have seen to that (RFC 7507).
    TlsVersion highest = kTls13;
    while (highest > version && !policy_.IsVersionEnabled(highest)) {
        highest--;
    }
    if (hello.Offers(kFallbackSignalSuite) && highest > version && !IsRenegotiation()) {
        return records_.FailWithAlert(Alert::InappropriateFallback,
                                      "The client has fallen back to an older version.");
    }
    helloVersion_ = hello.version;
    SetVersion(version);
    return 0;
}

// RFC 5746, sections 3.6 and 3.7.
int TlsServerHandshake::CheckRenegotiationInfo(const ClientHello& hello) {
    const bool hasSignal = hello.Offers(kRenegotiationSignalSuite);
    hasSecureRenegotiation_ = hasSignal || hello.renegotiationInfo.has_value();
    const std::string& expected = context_.verifyData[static_cast<int>(TlsRole::Client)];
    if (hello.renegotiationInfo.value_or("") != expected || (IsRenegotiation() && hasSignal)) {
        return records_.FailWithAlert(Alert::HandshakeFailure);
    }
    return 0;
}

int TlsServerHandshake::AskForCertificate(const ClientHello& hello) {
    std::string suites, schemes;
    for (const std::uint32_t id : hello.suites) {
        if (const TlsCipherSuite* suite = FindCipherSuiteById(id)) {
            suites.append(suites.empty() ? "" : ",").append(suite->Label());
        }
    }
    for (const std::uint16_t id : hello.signatureSchemes) {
        if (const SignatureScheme* scheme = FindSignatureScheme(id);
            scheme != nullptr && !scheme->name.empty()) {
            schemes.append(schemes.empty() ? "" : ",").append(scheme->name);
        }
    }
    return context_.host.ChooseIdentity(suites, schemes);
}

int TlsServerHandshake::AnswerHello(const ClientHello& hello) {
    peerScheme_ = policy_.ChooseSignatureScheme(OwnKey(), pending_.version, hello.signatureSchemes);
    if (peerScheme_ != nullptr) {
        LogScheme("Selected Tls13_PeerSignatureScheme:", *peerScheme_);
        LogScheme("Selected Tls13_OurSignatureScheme:", *peerScheme_);
    } else if (IsTls13()) {
        return records_.FailWithAlert(Alert::HandshakeFailure);
    }
    FindCandidateGroups(hello);
    TlsSessionPtr session = FindResumableSession(hello);
    const TlsCipherSuite* const suite =
        session != nullptr ? FindCipherSuiteById(session->suite) : SelectCipherSuite(hello);
    if (suite == nullptr) {
        return records_.Fail(Alert::HandshakeFailure, kNoCommonSuite);
    }
    if (hasRetried_ && suite != pending_.suite) {
        return records_.FailWithAlert(Alert::IllegalParameter);
    }
    pending_.suite = suite;
    ChooseOwnScheme(hello.signatureSchemes);
    Log(DescribeSelectedVersion(pending_.version));
    Log("Selected Cipher Suite: " + suite->Label());
    pending_.serverRandom = MakeRandom(kHelloRandomLength);
    if (IsTls13()) {
        return AnswerTls13Hello(hello);
    }
    RETURN_IF_ERROR(CheckRenegotiationInfo(hello));
    return SendServerFlight(hello, std::move(session));
}

void TlsServerHandshake::FindCandidateGroups(const ClientHello& hello) {
    candidateGroups_.clear();
    for (const std::uint16_t id : hello.groups) {
        if (Holds(IsTls13() ? policy_.tls13Groups : policy_.tls12Groups, id) &&
            !Holds(candidateGroups_, id)) {
            candidateGroups_.push_back(id);
        }
    }
}

TlsSessionPtr TlsServerHandshake::FindResumableSession(const ClientHello& hello) const {
    TlsSessionPtr session = context_.sessionCache.Find(hello.sessionId);
    return session != nullptr && hello.Offers(session->suite) ? session : nullptr;
}

const TlsCipherSuite* TlsServerHandshake::SelectCipherSuite(const ClientHello& hello) const {
    for (const std::uint32_t id : hello.suites) {
        const TlsCipherSuite* const suite = FindCipherSuiteById(id);
        if (suite != nullptr && policy_.AllowsSuite(*suite) && CanRun(*suite)) {
            return suite;
        }
    }
    return nullptr;
}

bool TlsServerHandshake::CanRun(const TlsCipherSuite& suite) const {
    if (!suite.FitsVersion(pending_.version) || suite.IsFixedDh() ||
        (suite.IsEcdh() && GroupOf(suite) == nullptr)) {
        return false;
    }
    return suite.IsAnonymous() ? !policy_.authenticatesClients
                               : OwnKey().FitsSuite(suite, pending_.version);
}

// Of a suite on a curve; null when client and server have none for it.
const TlsGroup* TlsServerHandshake::GroupOf(const TlsCipherSuite& suite) const {
    if (!suite.IsEcdhe() && OwnKey().GetKind() == CertificateKey::Kind::Ecdsa) {
        const TlsGroup* const own = CurveToGroup(OwnKey().EcParts().curveId);
        if (Holds(candidateGroups_, own->id)) {
            return own;
        }
    }
    return suite.IsFixedEcdh() || candidateGroups_.empty() ? nullptr
                                                           : FindGroup(candidateGroups_.front());
}

int TlsServerHandshake::SendServerHello(std::string_view random, const TlsWriter& extensions,
                                        std::string_view logLine) {
    TlsWriter body;
    body.U16(std::min(pending_.version, kTls12)).Bytes(random).Field(1, pending_.sessionId);
    body.U16(Suite().id).U8(0);  // no compression
    if (!extensions.IsEmpty()) {
        body.Field(2, extensions.View());
    }
    return SendHandshakeMessage(HandshakeType::ServerHello, body, logLine);
}

int TlsServerHandshake::OnCertificate(ByteReader& body) {
    RETURN_IF_ERROR(ReadCertificate(body));
    if (peerChain_.empty()) {
        return records_.Fail(kNoClientCertificate);
    }
    state_ = IsTls13() ? TlsHandshakeState::AwaitCertificateVerify
                       : TlsHandshakeState::AwaitClientKeyExchange;
    return 0;
}
