/*
 * Turns the randoms, the transcript and a shared secret into the master secret, the traffic keys
 * and the Finished values, from SSL 3.0 to TLS 1.3. Up to TLS 1.2, ComputeMasterSecret fills
 * masterSecret and DeriveKeys expands it into keys_. Under TLS 1.3, DeriveTls13HandshakeKeys runs
 * first and leaves in masterSecret what DeriveTls13ApplicationKeys starts from. Version and suite
 * must be set before, since they choose the hash. The transcript is hashed as it stands at the
 * call, so messages must be appended and secrets derived in protocol order.
 */
#include "net/tls/engine/TlsConnectionState.h"

#include "crypto/symmetric/hash/HmacObject.h"
#include "crypto/symmetric/kdf/Hkdf.h"
#include "crypto/symmetric/kdf/TlsPrf.h"
#include "net/tls/engine/TlsPrimitives.h"
#include "net/tls/engine/TlsWriter.h"
#include "runtime/ByteReader.h"

namespace {

constexpr int kMasterSecretLength = 48;
constexpr int kVerifyDataLength = 12;
constexpr int kGcmSaltLength = 4;

// The version is fixed because only TLS 1.3 derivations ask, and the two free functions below have
// no version at hand.
int AlgorithmOf(const TlsCipherSuite& suite) {
    return static_cast<int>(suite.PrfHash(kTls13));
}

std::string_view GetFinishedLabel(TlsVersion version, TlsRole sender) {
    if (version == kSsl30) {
        return sender == TlsRole::Client ? "CLNT" : "SRVR";
    }
    return sender == TlsRole::Client ? "client finished" : "server finished";
}

}  // namespace

int DeriveTrafficKeys(const TlsCipherSuite& suite, std::string_view secret, TrafficKeys& out) {
    RETURN_IF_ERROR(
        HkdfExpandLabel(AlgorithmOf(suite), secret, "key", {}, suite.keyLength, out.key));
    return HkdfExpandLabel(AlgorithmOf(suite), secret, "iv", {}, suite.RecordIvLength(), out.iv);
}

int AdvanceTrafficSecret(const TlsCipherSuite& suite, SecretString& secret) {
    SecretString next;
    // The old secret is the input here, so the new one is built apart and takes its place only
    // after success.
    RETURN_IF_ERROR(DeriveSecret(AlgorithmOf(suite), secret.View(), "traffic upd", {}, next));
    return secret.Replace(next.View());
}

int TlsConnectionState::TranscriptHash(ByteString& out) const {
    return HashData(PrfHash(), {transcript}, out);
}

int TlsConnectionState::ComputeFinished(TlsRole sender, ByteString& out) const {
    const std::string_view label = GetFinishedLabel(version, sender);
    if (version == kSsl30) {
        // 16 bytes of MD5 and 20 of SHA-1 make 36 here, where the later versions below TLS 1.3
        // send 12.
        return Ssl3HandshakeHash(label, out);
    }
    ByteString hash;
    RETURN_IF_ERROR(TranscriptHash(hash));
    if (version < kTls13) {
        return PrfWithLabel(masterSecret.View(), label, hash.View(), kVerifyDataLength, out);
    }
    SecretString key;
    // The key comes from the sender's handshake secret, so DeriveTls13HandshakeKeys must have run.
    RETURN_IF_ERROR(
        DeriveSecret(AlgorithmOf(*suite), HandshakeSecret(sender), "finished", {}, key));
    HmacObject hmac;
    hmac.Init(AlgorithmOf(*suite), key.Data(), key.Length());
    return hmac.Compute(hash.Data(), hash.Length(), out);
}

int TlsConnectionState::PrfWithLabel(std::string_view secret, std::string_view label,
                                     std::string_view seed, int length, ByteString& out) const {
    // The label is dropped here, so under SSL 3.0 only secret, seed and length shape the result.
    if (version == kSsl30) {
        return Ssl3KeyMaterial(secret, seed, length, out);
    }
    const std::string labelAndSeed = std::string(label).append(seed);
    switch (PrfHash()) {
        case TlsHash::Sha256:
            return TlsPrfSha256(secret, labelAndSeed, length, out);
        case TlsHash::Sha384:
            return TlsPrfSha384(secret, labelAndSeed, length, out);
        default:
            return TlsPrfMd5Sha1(secret, labelAndSeed, length, out);
    }
}

int TlsConnectionState::ComputeMasterSecret(std::string_view preMasterSecret) {
    // The client's random leads here and the server's in DeriveKeys; the peer joins them in the
    // same orders, so neither may be swapped.
    return PrfWithLabel(preMasterSecret, "master secret", clientRandom + serverRandom,
                        kMasterSecretLength, masterSecret);
}

int TlsConnectionState::DeriveKeys() {
    // The block holds each part for the client, then for the server, before the next part. With a
    // MAC key of 20 bytes and key and IV of 16, it has 2 * (20 + 16 + 16) = 104 bytes: MAC keys at
    // 0 and 20, keys at 40 and 56, IVs at 72 and 88. An AEAD suite takes no MAC keys, and only a
    // salt of 4 bytes as its IV.
    const struct {
        SecretString TrafficKeys::*part;
        int length;
    } layout[] = {
        {&TrafficKeys::macKey, suite->IsAead() ? 0 : DigestLength(suite->macHash)},
        {&TrafficKeys::key, suite->keyLength},
        {&TrafficKeys::iv, suite->IsAead() ? kGcmSaltLength : suite->RecordIvLength()},
    };
    SecretString block;
    RETURN_IF_ERROR(PrfWithLabel(masterSecret.View(), "key expansion", serverRandom + clientRandom,
                                 2 * (layout[0].length + layout[1].length + layout[2].length),
                                 block));
    ByteReader reader(block.View());
    for (const auto& [part, length] : layout) {
        for (TrafficKeys& keys : keys_) {
            RETURN_IF_ERROR((keys.*part).Replace(reader.Bytes(static_cast<std::size_t>(length))));
        }
    }
    return suite->IsExport() ? StretchExportKeys() : 0;
}

// RFC 2246, section 6.3, and RFC 6101, section 6.2.2.
int TlsConnectionState::StretchExportKeys() {
    const std::string seed = clientRandom + serverRandom;
    const int keyLength = suite->ExportKeyLength(), ivLength = suite->RecordIvLength();
    ByteString ivBlock;
    RETURN_IF_ERROR(PrfWithLabel({}, "IV block", seed, 2 * ivLength, ivBlock));
    for (int side = 0; side < 2; side++) {
        TrafficKeys& keys = keys_[side];
        SecretString key;
        if (version == kSsl30) {
            // Each side puts its own random first, which also keeps the two IVs apart. MD5 gives
            // 16 bytes, of which an 8-byte IV keeps the first 8.
            const std::string randoms = side == 0 ? seed : serverRandom + clientRandom;
            RETURN_IF_ERROR(HashData(TlsHash::Md5, {keys.key.View(), randoms}, key));
            RETURN_IF_ERROR(HashData(TlsHash::Md5, {randoms}, keys.iv));
            RETURN_IF_ERROR(keys.iv.SetLength(ivLength));
        } else {
            const char* label = side == 0 ? "client write key" : "server write key";
            RETURN_IF_ERROR(PrfWithLabel(keys.key.View(), label, seed, keyLength, key));
            RETURN_IF_ERROR(keys.iv.Assign(ivBlock.Data() + side * ivLength, ivLength));
        }
        RETURN_IF_ERROR(
            keys.key.Replace(key.View().substr(0, static_cast<std::size_t>(keyLength))));
    }
    return 0;
}

int TlsConnectionState::Ssl3HandshakeHash(std::string_view sender, ByteString& out) const {
    // Both digests are appended, so anything left in the buffer would end up in front of them.
    out.Recycle();
    for (const TlsHash hash : {TlsHash::Md5, TlsHash::Sha1}) {
        const auto padLength = static_cast<std::size_t>(Ssl3PadLength(DigestLength(hash)));
        const std::string innerPad(padLength, kInnerPad), outerPad(padLength, kOuterPad);
        SecretString inner, outer;
        RETURN_IF_ERROR(HashData(hash, {transcript, sender, masterSecret.View(), innerPad}, inner));
        RETURN_IF_ERROR(HashData(hash, {masterSecret.View(), outerPad, inner.View()}, outer));
        RETURN_IF_ERROR(out.AppendString(outer));
    }
    return 0;
}

// The length must cover the whole first ClientHello with its header; what follows it in the
// transcript stays. With SHA-256 the replacement has 1 + 3 + 32 = 36 bytes.
int TlsConnectionState::ReplaceByMessageHash(std::size_t helloLength) {
    ByteString hash;
    RETURN_IF_ERROR(
        HashData(PrfHash(), {std::string_view(transcript).substr(0, helloLength)}, hash));
    TlsWriter message;
    message.U8(static_cast<std::uint8_t>(HandshakeType::MessageHash)).Field(3, hash.View());
    transcript.replace(0, helloLength, message.View());
    return 0;
}

// One step down the left edge of the schedule in RFC 8446, section 7.1.
int TlsConnectionState::NextStage(std::string_view input, SecretString& secret) const {
    ByteString emptyHash;
    SecretString salt;
    RETURN_IF_ERROR(HashData(PrfHash(), {}, emptyHash));
    RETURN_IF_ERROR(
        DeriveSecret(AlgorithmOf(*suite), secret.View(), "derived", emptyHash.View(), salt));
    return HkdfExtract(AlgorithmOf(*suite), salt.View(), input, secret);
}

int TlsConnectionState::DeriveSecrets(std::string_view secret, std::string_view stage,
                                      SecretString (&out)[2]) const {
    ByteString hash;
    RETURN_IF_ERROR(TranscriptHash(hash));
    const int algorithm = AlgorithmOf(*suite);
    RETURN_IF_ERROR(
        DeriveSecret(algorithm, secret, std::string("c ").append(stage), hash.View(), out[0]));
    return DeriveSecret(algorithm, secret, std::string("s ").append(stage), hash.View(), out[1]);
}

int TlsConnectionState::DeriveTls13HandshakeKeys(std::string_view sharedSecret) {
    const std::string zeros(static_cast<std::size_t>(DigestLength(PrfHash())), '\0');
    SecretString secret;
    RETURN_IF_ERROR(HkdfExtract(AlgorithmOf(*suite), {}, zeros, secret));
    // The handshake secrets must be taken between the two steps, because the second one overwrites
    // the stage they come from. It needs no transcript, so the master secret can be made this
    // early.
    RETURN_IF_ERROR(NextStage(sharedSecret, secret));
    RETURN_IF_ERROR(DeriveSecrets(secret.View(), "hs traffic", handshakeSecrets_));
    RETURN_IF_ERROR(NextStage(zeros, secret));
    return masterSecret.Replace(secret.View());
}

int TlsConnectionState::DeriveTls13ApplicationKeys() {
    // Only the transcript hash is new here. A client's Finished already appended would change it,
    // and the peer would get other keys.
    return DeriveSecrets(masterSecret.View(), "ap traffic", applicationSecrets_);
}

// What gets signed is 64 spaces, the text for the role, a zero byte and the hash: 64 + 33 + 1 + 32
// = 130 bytes with SHA-256. The role in the text keeps one side's signature from passing as the
// other's.
int TlsConnectionState::Tls13CertificateVerifyContent(TlsRole signer, ByteString& out) const {
    ByteString hash;
    RETURN_IF_ERROR(TranscriptHash(hash));
    out.Recycle();
    RETURN_IF_ERROR(out.AppendRepeat(64, ' '));
    RETURN_IF_ERROR(out.Append(signer == TlsRole::Client ? "TLS 1.3, client CertificateVerify"
                                                         : "TLS 1.3, server CertificateVerify"));
    RETURN_IF_ERROR(out.AppendChar('\0'));
    return out.AppendString(hash);
}
