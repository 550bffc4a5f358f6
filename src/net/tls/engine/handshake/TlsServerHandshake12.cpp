// The server's flight and the client's key exchange, from SSL 3.0 to TLS 1.2.
#include "crypto/publickey/Wiped.h"
#include "net/tls/TlsSettingLists.h"
#include "net/tls/engine/TlsErrors.h"
#include "net/tls/engine/TlsPrimitives.h"
#include "net/tls/engine/handshake/TlsServerHandshake.h"

namespace {

constexpr int kServerPrimeBits = 2048;
constexpr std::string_view kDhKeysSent = "ServerKeyExchange message with Diffie-Hellman keys sent";

}  // namespace

int TlsServerHandshake::SendServerFlight(const ClientHello& hello, TlsSessionPtr session) {
    if (policy_.IsVersionEnabled(kTls13) && !IsRenegotiation()) {
        const std::string_view mark = DowngradeMark(pending_.version);
        pending_.serverRandom.replace(kHelloRandomLength - mark.size(), mark.size(), mark);
    }
    if (session != nullptr) {
        pending_.sessionId = session->id;
        RETURN_IF_ERROR(SendOlderServerHello(hello));
        RETURN_IF_ERROR(Resume(std::move(session)));
        RETURN_IF_ERROR(SendChangeCipherSpec());
        return SendFinished();
    }
    if (Suite().IsEcdh()) {
        const TlsGroup& group = *GroupOf(Suite());
        Log("Selected Group: " + GroupName(group.id));
        RETURN_IF_ERROR(Suite().IsFixedEcdh() ? exchange_->UseFixedKey(OwnKey().EcParts())
                                              : exchange_->SetUpGroup(group));
    }
    pending_.sessionId = MakeRandom(kSessionIdLength);
    RETURN_IF_ERROR(SendOlderServerHello(hello));
    if (!Suite().IsAnonymous()) {
        RETURN_IF_ERROR(SendCertificate());
    }
    RETURN_IF_ERROR(SendServerKeyExchange());
    state_ = TlsHandshakeState::AwaitClientKeyExchange;
    if (policy_.authenticatesClients) {
        RETURN_IF_ERROR(SendCertificateRequest());
    }
    return SendHandshakeMessage(HandshakeType::ServerHelloDone, {}, "ServerHelloDone message sent");
}

int TlsServerHandshake::SendOlderServerHello(const ClientHello& hello) {
    TlsWriter extensions;
    // A client must refuse an extension that it didn't send.
    if (Suite().IsEcdh() && hello.hasPointFormats) {
        extensions.Extension(ExtensionType::EcPointFormats, [&] { extensions.U8(1).U8(0); });
    }
    if (hasSecureRenegotiation_) {
        extensions.Extension(ExtensionType::RenegotiationInfo, [&] {
            extensions.Field(1, context_.verifyData[0] + context_.verifyData[1]);
        });
    }
    return SendServerHello(pending_.serverRandom, extensions, "ServerHello message sent");
}

int TlsServerHandshake::SendServerKeyExchange() {
    if (Suite().IsRsaExchange()) {
        return NeedsTemporaryRsaKey() ? SendRsaServerKeyExchange() : 0;
    }
    if (Suite().IsFixedEcdh()) {
        return 0;
    }
    return Suite().IsEcdh() ? SendEcdheServerKeyExchange() : SendDheServerKeyExchange();
}

int TlsServerHandshake::SendRsaServerKeyExchange() {
    temporaryRsaKey_ = std::make_unique<RsaKey>();
    RsaKeyParts parts;
    RETURN_IF_ERROR(temporaryRsaKey_->SetKeyBits(kExportKeyBits));
    RETURN_IF_ERROR(temporaryRsaKey_->Generate(false, parts));
    TlsWriter body;
    body.Field(2, SignificantBytes(parts.N.View())).Field(2, SignificantBytes(parts.E.View()));
    return SignKeyExchange(body, "ServerKeyExchange message with ephemeral RSA keys sent");
}

int TlsServerHandshake::SendDheServerKeyExchange() {
    RETURN_IF_ERROR(exchange_->SetUpDhGroup(Suite().IsExport()
                                                ? FindDhGroup(DhFamily::Export, kExportKeyBits)
                                                : FindDhGroup(DhFamily::Modp, kServerPrimeBits)));
    ByteString prime;
    RETURN_IF_ERROR(exchange_->Prime().ToUnsignedBytes(prime));
    TlsWriter body;
    body.Field(2, prime.View()).Field(2, "\2").Field(2, SignificantBytes(exchange_->PublicBytes()));
    return SignKeyExchange(body, kDhKeysSent);
}

int TlsServerHandshake::SendEcdheServerKeyExchange() {
    TlsWriter body;
    body.U8(kNamedCurve).U16(exchange_->Group()->id).Field(1, exchange_->PublicBytes());
    return SignKeyExchange(body, kDhKeysSent);
}

// And sends it.
int TlsServerHandshake::SignKeyExchange(TlsWriter& parameters, std::string_view logLine) {
    if (!Suite().IsAnonymous()) {
        ByteString digest;
        RETURN_IF_ERROR(DigestOfParameters(*ownScheme_, parameters.View(), digest));
        RETURN_IF_ERROR(WriteSignature(digest.View(), parameters));
    }
    return SendHandshakeMessage(HandshakeType::ServerKeyExchange, parameters, logLine);
}

// Up to TLS 1.2 our list names only two kinds of keys, and clients have always shown others.
bool TlsServerHandshake::HasOffered(const SignatureScheme& scheme) const {
    return IsTls13() ? CoversScheme(policy_.tls13Schemes, scheme)
                     : scheme.hash != TlsHash::Md5 || policy_.Names(scheme);
}

int TlsServerHandshake::SendCertificateRequest() {
    TlsWriter body;
    body.Field(1, "\1\2");  // rsa_sign, dss_sign
    if (pending_.version == kTls12) {
        body.U16List(2, EncodeTls12SignatureAlgorithms("sha256-rsa,sha1-dsa"));
    }
    body.U16(0);  // any authority
    state_ = TlsHandshakeState::AwaitPeerCertificate;
    return SendHandshakeMessage(HandshakeType::CertificateRequest, body,
                                "CertificateRequest message sent");
}

// A bad block must look like a good one, in time and in events, or the client can decrypt with our
// key (RFC 5246, section 7.4.7.1). It leads to a secret that nobody knows.
int TlsServerHandshake::OnRsaClientKeyExchange(ByteReader& body) {
    Log("ClientKeyExchange message with rsa encrypted pre-master-secret received");
    const std::string_view block =
        pending_.version == kSsl30 ? body.Bytes(body.Rest().size()) : body.Field(2);
    RETURN_IF_ERROR(FinishReading(body));
    struct PreMaster {
        std::uint8_t bytes[RsaKey::kPremasterLength];
    };
    Wiped<PreMaster> secret;
    MakeRandom(secret.bytes);
    const RsaKey& key = temporaryRsaKey_ != nullptr ? *temporaryRsaKey_ : OwnKey().Rsa();
    isPreMasterGood_ = key.DecryptOr(block, helloVersion_, secret.bytes);
    return ComputeMasterSecret(TextOf(secret.bytes));
}

void TlsServerHandshake::LogAfterFailure() {
    if (isPreMasterGood_ == 0) {
        Log("Failed to decrypt Client RSA pre-master-secret, generating new random one");
    }
}

// On a curve, or modulo a prime.
int TlsServerHandshake::OnDhClientKeyExchange(ByteReader& body) {
    const bool isEcdh = Suite().IsEcdh();
    Log(isEcdh ? "ClientKeyExchange with client's Elliptic Curve Diffie-Hellman public key received"
               : "ClientKeyExchange with client's diffie-hellman public key received");
    const std::string_view value = body.HasMore() ? body.Field(isEcdh ? 1 : 2) : std::string_view();
    RETURN_IF_ERROR(FinishReading(body));
    if (value.empty()) {
        return records_.Fail(peerChain_.empty() ? kNoClientDhKey : kFixedDhKey);
    }
    SecretString secret;
    RETURN_IF_ERROR(ComputeSharedSecret(value, secret));
    return ComputeMasterSecret(secret.View());
}
