// The server's flight and the client's answer, from SSL 3.0 to TLS 1.2.
#include "crypto/publickey/Wiped.h"
#include "net/tls/engine/TlsErrors.h"
#include "net/tls/engine/TlsPrimitives.h"
#include "net/tls/engine/handshake/TlsClientHandshake.h"

namespace {

// A prime of 1023 bits is refused and one of 1024 passes, unless the policy allows weak
// parameters.
constexpr int kLeastPrimeBits = 1024;

}  // namespace

int TlsClientHandshake::OnCertificate(ByteReader& body) {
    RETURN_IF_ERROR(ReadCertificate(body));
    if (peerChain_.empty()) {
        return records_.FailWithAlert(Alert::DecodeError);
    }
    // TLS 1.3 suites do not say what kind of key signs, so there is nothing to hold against the
    // suite yet.
    if (IsTls13()) {
        state_ = TlsHandshakeState::AwaitCertificateVerify;
        return 0;
    }
    // Decides here only where the certificate's key itself serves the exchange. For the other
    // suites the key merely signs, and VerifyKeyExchangeSignature makes the same check later.
    const bool fitsSuite = peerKey_.FitsSuite(Suite(), pending_.version);
    if (Suite().IsRsaExchange() && !fitsSuite) {
        return records_.Fail(kNoRsaKey);
    }
    // The certificate holds the server's half of the agreement, so its point takes the place of a
    // ServerKeyExchange. The curve must be one that the client offered.
    if (Suite().IsFixedEcdh()) {
        if (!fitsSuite || !HasOffered(*CurveToGroup(peerKey_.EcParts().curveId))) {
            return records_.FailWithAlert(Alert::IllegalParameter);
        }
        ByteString point;
        RETURN_IF_ERROR(peerKey_.EcParts().EncodePublicPoint(false, point));
        serverValue_ = point.View();
        RETURN_IF_ERROR(exchange_->SetUpGroup(*CurveToGroup(peerKey_.EcParts().curveId)));
    }
    // Decides whether a ServerKeyExchange must come. It must for the temporary Diffie-Hellman
    // exchanges, and for RSA when the certificate's key may not be used for encryption.
    const bool hasKey =
        Suite().IsFixedEcdh() || (Suite().IsRsaExchange() && !NeedsTemporaryRsaKey());
    state_ = hasKey ? TlsHandshakeState::AwaitRequestOrHelloDone
                    : TlsHandshakeState::AwaitServerKeyExchange;
    return 0;
}

int TlsClientHandshake::OnServerKeyExchange(ByteReader& body) {
    state_ = TlsHandshakeState::AwaitRequestOrHelloDone;
    if (Suite().IsRsaExchange()) {
        return OnRsaServerKeyExchange(body);
    }
    return Suite().IsEcdh() ? OnEcdheServerKeyExchange(body) : OnDheServerKeyExchange(body);
}

int TlsClientHandshake::OnRsaServerKeyExchange(ByteReader& body) {
    // Kept so that the signature is checked over the raw parameters, with their length fields. The
    // key is built only once the signature has passed.
    const std::string_view start = body.Rest();
    RsaKeyParts parts;
    RETURN_IF_ERROR(parts.N.Assign(body.Field(2)));
    RETURN_IF_ERROR(parts.E.Assign(body.Field(2)));
    RETURN_IF_ERROR(VerifyKeyExchangeSignature(start, body));
    temporaryRsaKey_ = std::make_unique<RsaKey>();
    return temporaryRsaKey_->SetKey(parts) == 0 ? 0
                                                : records_.FailWithAlert(Alert::IllegalParameter);
}

int TlsClientHandshake::OnDheServerKeyExchange(ByteReader& body) {
    const std::string_view start = body.Rest();
    const std::string_view prime = body.Field(2);
    const std::string_view generator = body.Field(2);
    serverValue_ = body.Field(2);
    // The size is judged only if the fields were read whole, so a message cut short is not
    // reported as a weak prime.
    if (!body.HasFailed() && !policy_.options.allowsWeakParameters &&
        BigInt::FromUnsignedBytes(prime).BitLength() < kLeastPrimeBits) {
        return records_.Fail(Alert::IllegalParameter, kWeakPrime);
    }
    RETURN_IF_ERROR(VerifyKeyExchangeSignature(start, body));
    const int result = exchange_->SetUpPeersDhGroup(prime, generator);
    // A bad value from the server gets an alert. Other errors are passed on as they are.
    return result == KeyExchangeParams::kBadPeerValue
               ? records_.FailWithAlert(Alert::IllegalParameter)
               : result;
}

int TlsClientHandshake::OnEcdheServerKeyExchange(ByteReader& body) {
    const std::string_view start = body.Rest();
    const std::uint8_t curveType = body.U8();
    const std::uint16_t groupId = body.U16();
    // Checked at once, so that neither the kind of curve nor the group is judged from a message
    // cut short.
    if (body.HasFailed()) {
        return records_.FailWithAlert(Alert::DecodeError);
    }
    if (curveType != kNamedCurve) {
        return records_.Fail(kNoNamedCurve);
    }
    const TlsGroup* const group = FindGroup(groupId);
    if (group == nullptr) {
        return records_.FailWithAlert(Alert::IllegalParameter, GroupName(groupId));
    }
    Log("Selected Group: " + GroupName(groupId));
    // A known group is not enough: it must be a curve, since other groups cannot serve ECDHE here,
    // and the client must have allowed it.
    if (!group->IsEcGroup() || !HasOffered(*group)) {
        return records_.FailWithAlert(Alert::IllegalParameter);
    }
    serverValue_ = body.Field(1);
    RETURN_IF_ERROR(VerifyKeyExchangeSignature(start, body));
    return exchange_->SetUpGroup(*group);
}

// The parameters run from `start` to where the body has been read.
int TlsClientHandshake::VerifyKeyExchangeSignature(std::string_view start, ByteReader& body) {
    // Has to be computed before ReadSignature moves the body on. With a point of 65 bytes the
    // parameters take 1 + 2 + 1 + 65 = 69 bytes; if the whole is 329 and 260 are left, the first
    // 69 are what was signed.
    const std::string_view parameters = start.substr(0, start.size() - body.Rest().size());
    std::string_view signature;
    RETURN_IF_ERROR(ReadSignature(body, signature));
    // For suites whose certificate key only signs, this is where a key of the wrong kind is
    // refused.
    if (peerScheme_ == nullptr || !peerKey_.FitsSuite(Suite(), pending_.version)) {
        return records_.Fail(Alert::IllegalParameter, kBadKeyExchangeSignature);
    }
    ByteString digest;
    RETURN_IF_ERROR(DigestOfParameters(*peerScheme_, parameters, digest));
    return peerKey_.VerifySignature(*peerScheme_, digest.View(), signature)
               ? 0
               : records_.Fail(Alert::HandshakeFailure, kBadKeyExchangeSignature);
}

int TlsClientHandshake::OnCertificateRequest(ByteReader& body) {
    // Read to get past it, as the fields lie in a fixed order. The list of schemes exists in TLS
    // 1.2 only, so older versions hand ChooseOwnScheme an empty one.
    body.Field(1);  // kinds of certificates
    const auto schemes =
        pending_.version == kTls12 ? body.U16List(2) : std::vector<std::uint16_t>();
    body.Field(2);  // authorities
    RETURN_IF_ERROR(FinishReading(body));
    ChooseOwnScheme(schemes);
    RETURN_IF_ERROR(CheckIdentity());
    // Having no identity is no error, since a client may answer with an empty certificate. Having
    // one that cannot sign is, because the CertificateVerify could not be made.
    if (ownScheme_ == nullptr && context_.identity != nullptr) {
        return records_.FailWithAlert(Alert::HandshakeFailure,
                                      "The client certificate has no key that can sign here.");
    }
    isCertificateRequested_ = true;
    state_ = TlsHandshakeState::AwaitServerHelloDone;
    return 0;
}

// A server has asked for the certificate.
int TlsClientHandshake::CheckIdentity() {
    const TlsIdentityPtr& own = context_.identity;
    return own == nullptr || own->failure == 0
               ? 0
               : records_.Fail(Alert::HandshakeFailure, {own->failure, own->failureText.c_str()});
}

int TlsClientHandshake::OnServerHelloDone(ByteReader& body) {
    RETURN_IF_ERROR(FinishReading(body));
    state_ = TlsHandshakeState::AwaitChangeCipherSpec;
    // The protocol fixes the order of this flight. Either key exchange also computes the master
    // secret, which must exist before ChangeCipherSpec brings in the keys and before Finished is
    // computed from it.
    if (isCertificateRequested_) {
        RETURN_IF_ERROR(SendCertificate());
    }
    RETURN_IF_ERROR(Suite().IsRsaExchange() ? SendRsaClientKeyExchange()
                                            : SendDhClientKeyExchange());
    RETURN_IF_ERROR(SendCertificateVerify());
    RETURN_IF_ERROR(SendChangeCipherSpec());
    return SendFinished();
}

int TlsClientHandshake::SendRsaClientKeyExchange() {
    Wiped<std::array<std::uint8_t, RsaKey::kPremasterLength>> secret;
    MakeRandom(secret);
    // Written after MakeRandom, which would overwrite it. This is the version of the hello and not
    // the one chosen: a hello of 0x0303 answered with 0x0301 still puts 03 03 here, and the server
    // compares it with the hello it received.
    StoreBig(secret.data(), helloVersion_);
    RETURN_IF_ERROR(ComputeMasterSecret(TextOf(secret)));
    ByteString block;
    // A temporary key from the server's key exchange message goes before the one in the
    // certificate.
    const RsaKey& key = temporaryRsaKey_ != nullptr ? *temporaryRsaKey_ : peerKey_.Rsa();
    RETURN_IF_ERROR(key.Encrypt(TextOf(secret), block));
    TlsWriter body;
    // SSL 3.0 sends the block bare. TLS puts a length before it, so 128 bytes follow 00 80.
    if (pending_.version == kSsl30) {
        body.Bytes(block.View());
    } else {
        body.Field(2, block.View());
    }
    return SendHandshakeMessage(HandshakeType::ClientKeyExchange, body,
                                "ClientKeyExchange message with encrypted pre-master-secret sent");
}

// On a curve, or modulo a prime.
int TlsClientHandshake::SendDhClientKeyExchange() {
    SecretString secret;
    // Comes before the message is sent, so a server value that cannot be used ends the handshake
    // with no ClientKeyExchange gone out.
    RETURN_IF_ERROR(ComputeSharedSecret(serverValue_, secret));
    const bool isEcdh = Suite().IsEcdh();
    // A point has a length of one byte, a number modulo a prime one of two: 65 bytes follow 41,
    // and 256 bytes follow 01 00.
    RETURN_IF_ERROR(SendHandshakeMessage(
        HandshakeType::ClientKeyExchange,
        TlsWriter().Field(isEcdh ? 1 : 2, exchange_->PublicBytes()),
        isEcdh ? "ClientKeyExchange message with Elliptic Curve Diffie-Hellman public key sent"
               : "ClientKeyExchange message with Diffie-Hellman public key sent"));
    return ComputeMasterSecret(secret.View());
}
