/*
 * Builds the benchmark rows for signing, verifying and key agreement on elliptic curves.
 * AddOurSignature appends a sign row and a verify row with only our side set, and AddEcdsa or
 * AddEd25519 then fills in the side of libcrypto, so the two steps belong together. Keys are made
 * while the rows are built and are not timed. Each side verifies its own signature, which its sign
 * function leaves in a buffer that both share.
 */
#include <openssl/evp.h>

#include <memory>

#include "bench/CryptoBench.h"
#include "bench/Measuring.h"
#include "crypto/publickey/ec/EcKey.h"

namespace {

using TheirKey = std::shared_ptr<EVP_PKEY>;

// Must be defined before kHashBytes, which points into it, and must not change afterwards. Its 32
// bytes, the size of a SHA-256 hash, are signed on each curve, so the curves differ only in their
// own work.
const std::string kHash(32, 'h');
const auto* const kHashBytes = reinterpret_cast<const unsigned char*>(kHash.data());

std::shared_ptr<EcKey> MakeKey(CurveId curve) {
    EcKeyParts parts;
    Require(parts.GenerateKey(curve) == 0);
    const auto key = std::make_shared<EcKey>();
    // libcrypto signs ECDSA in DER too, so both sides include the cost of that encoding.
    key->SetDerSignatures(true);
    Require(key->SetKeyParts(parts) == 0);
    return key;
}

// Appends exactly two rows, sign and then verify, and leaves theirs empty in both. The caller must
// fill them at rows.size() - 2 and at the back before anything else is appended.
void AddOurSignature(const std::string& name, CurveId curve, std::vector<CryptoBenchRow>& rows) {
    constexpr int kNoHashAlgorithm = -1;  // Edwards curves sign the data
    const std::shared_ptr<EcKey> key = MakeKey(curve);
    const auto signature = std::make_shared<ByteString>();
    const bool signsData = IsEdwardsCurve(curve);
    const auto sign = [=] {
        Require((signsData ? key->SignData(kHash, kNoHashAlgorithm, *signature)
                           : key->SignHash(kHash, *signature)) == 0);
    };
    // Signs once now, so that the verify row has a signature even when the arguments leave the
    // sign row out.
    sign();
    rows.push_back({name + " sign", 0, sign, {}});
    rows.push_back(
        {name + " verify",
         0,
         [=] {
             bool verified = false;
             Require((signsData
                          ? key->VerifyData(kHash, signature->View(), kNoHashAlgorithm, verified)
                          : key->VerifyHash(kHash, signature->View(), verified)) == 0);
             // A refused signature may cost less time than a good one, so it must not pass as a
             // measurement.
             Require(verified);
         },
         {}});
}

// The group is both a part of the row's name and the curve name given to libcrypto, so it must be
// one that libcrypto knows, such as P-256.
void AddEcdsa(const std::string& group, CurveId curve, std::vector<CryptoBenchRow>& rows) {
    AddOurSignature("ECDSA " + group, curve, rows);
    const TheirKey key(EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", group.c_str()), EVP_PKEY_free);
    // Signing and verifying need a context each, since init binds a context to one operation. The
    // context holds its own reference to the key, which may therefore go when this function
    // returns.
    const auto start = [&](int (*init)(EVP_PKEY_CTX*)) {
        const std::shared_ptr<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(key.get(), nullptr),
                                                    EVP_PKEY_CTX_free);
        Require(init(context.get()) == 1);
        return context;
    };
    const auto signer = start(EVP_PKEY_sign_init), verifier = start(EVP_PKEY_verify_init);
    const auto signature = std::make_shared<std::string>();
    const auto sign = [=] {
        // Room for the longest signature here: DER for P-521 takes at most 139 bytes.
        // EVP_PKEY_sign reads length as the room and sets it to the bytes written; the second
        // resize cuts to that, since verifying uses size().
        signature->resize(200);
        std::size_t length = signature->size();
        Require(EVP_PKEY_sign(signer.get(), reinterpret_cast<unsigned char*>(signature->data()),
                              &length, kHashBytes, kHash.size()) == 1);
        signature->resize(length);
    };
    sign();
    rows[rows.size() - 2].theirs = sign;
    rows.back().theirs = [=] {
        Require(EVP_PKEY_verify(verifier.get(),
                                reinterpret_cast<const unsigned char*>(signature->data()),
                                signature->size(), kHashBytes, kHash.size()) == 1);
    };
}

void AddEd25519(std::vector<CryptoBenchRow>& rows) {
    AddOurSignature("Ed25519", CurveId::Ed25519, rows);
    const TheirKey key(EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519"), EVP_PKEY_free);
    const std::shared_ptr<EVP_MD_CTX> signer(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    const std::shared_ptr<EVP_MD_CTX> verifier(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // The digest is null because Ed25519 hashes the message within the scheme and takes the data
    // itself.
    Require(EVP_DigestSignInit(signer.get(), nullptr, nullptr, nullptr, key.get()) == 1);
    Require(EVP_DigestVerifyInit(verifier.get(), nullptr, nullptr, nullptr, key.get()) == 1);
    const auto signature = std::make_shared<std::string>(64, '\0');
    // Both functions keep this raw pointer, so the string must not be resized. They also capture
    // the shared pointer, which keeps the buffer alive. An Ed25519 signature always has 64 bytes,
    // so no resize is needed.
    const auto bytes = reinterpret_cast<unsigned char*>(signature->data());
    const auto sign = [=] {
        std::size_t length = signature->size();
        Require(EVP_DigestSign(signer.get(), bytes, &length, kHashBytes, kHash.size()) == 1);
    };
    sign();
    rows[rows.size() - 2].theirs = sign;
    rows.back().theirs = [=] {
        Require(EVP_DigestVerify(verifier.get(), bytes, signature->size(), kHashBytes,
                                 kHash.size()) == 1);
    };
}

// Gives one row with both sides set, as key agreement has no second step like verifying. Each side
// uses key pairs of its own, and only the computing of the secret is timed.
void AddX25519(std::vector<CryptoBenchRow>& rows) {
    const auto own = std::make_shared<EcKeyParts>(), peer = std::make_shared<EcKeyParts>();
    Require(own->GenerateKey(CurveId::X25519) == 0 && peer->GenerateKey(CurveId::X25519) == 0);
    const TheirKey key(EVP_PKEY_Q_keygen(nullptr, nullptr, "X25519"), EVP_PKEY_free);
    const TheirKey theirPeer(EVP_PKEY_Q_keygen(nullptr, nullptr, "X25519"), EVP_PKEY_free);
    const std::shared_ptr<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(key.get(), nullptr),
                                                EVP_PKEY_CTX_free);
    Require(EVP_PKEY_derive_init(context.get()) == 1);
    Require(EVP_PKEY_derive_set_peer(context.get(), theirPeer.get()) == 1);
    rows.push_back({"X25519", 0,
                    [=] {
                        SecretString secret;
                        Require(EcdhComputeSharedSecret(own->PrivateOctets.View(), *peer, secret) ==
                                0);
                    },
                    [=] {
                        unsigned char secret[32];
                        // Set anew on each call, since derive reads it as the room in the buffer
                        // and writes the length of the secret to it.
                        std::size_t length = sizeof secret;
                        Require(EVP_PKEY_derive(context.get(), secret, &length) == 1);
                    }});
}

}  // namespace

std::vector<CryptoBenchRow> CurveBenchRows() {
    std::vector<CryptoBenchRow> rows;
    AddEcdsa("P-256", CurveId::P256, rows);
    AddEcdsa("P-384", CurveId::P384, rows);
    AddEcdsa("P-521", CurveId::P521, rows);
    AddEd25519(rows);
    AddX25519(rows);
    return rows;
}
