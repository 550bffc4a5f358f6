/*
 * Reads and writes the OpenSSH private key format: an envelope with the cipher, the key
 * derivation, the public key and a private section that may be encrypted. Reading splits the
 * envelope into views, takes the public key, decrypts the section and then fills the key from it.
 * Writing builds the padded section first, encrypts it if there is a password, and wraps it last.
 * The order of fields in WriteKeyFields and ReadKeyFields must stay the same, and so must the key
 * derivation on both sides.
 */
#include "pki/keyfiles/ssh/OpenSshKey.h"

#include <algorithm>

#include "crypto/symmetric/Random.h"
#include "crypto/symmetric/kdf/BcryptPbkdf.h"
#include "pki/keyfiles/KeyCompletion.h"
#include "pki/keyfiles/PasswordCipher.h"
#include "pki/keyfiles/Pem.h"
#include "pki/keyfiles/ssh/SshKeyFields.h"
#include "pki/keyfiles/ssh/SshPublicKey.h"
#include "runtime/text/TextHelpers.h"

namespace {

using Kind = KeyMaterial::Kind;

constexpr char kMagic[] = "openssh-key-v1";  // with its NUL
// Used for writing. A file that is read brings its own number.
constexpr std::uint32_t kRounds = 16;
// So the most rounds that one key may have are about all that a whole store may have.
constexpr std::int64_t kIterationsPerRound = 150;
constexpr int kSaltLength = 16;
// The AES block. Plain sections are padded to it as well.
constexpr int kBlockLength = 16;

// --- Reading ---

struct Envelope {
    // Owns nothing: the views point into the body when reading and into the caller's buffers when
    // writing, and those must outlive it.
    std::string_view cipherName, kdfName, kdfOptions, publicKey, privateSection;
};

int ReadEnvelope(std::string_view body, Envelope& envelope) {
    ByteReader packet(body);
    // Steps over 15 bytes, the 14 characters and the NUL.
    packet.Bytes(sizeof kMagic);
    envelope.cipherName = packet.Text();
    envelope.kdfName = packet.Text();
    envelope.kdfOptions = packet.Text();
    packet.U32();  // the number of keys
    envelope.publicKey = packet.Text();
    envelope.privateSection = packet.Text();
    // One test at the end is enough for all the reads above, as the reader keeps a failure in
    // mind.
    return packet.HasFailed() ? kKeyFileMalformed : 0;
}

int DecryptSection(const Envelope& envelope, KeyFilePassword& password, SecretString& section) {
    // An unencrypted section is copied without the password being asked for or charged.
    if (EqualsNoCase(envelope.kdfName, "none")) {
        return section.Assign(envelope.privateSection);
    }
    const bool isCbc = EqualsNoCase(envelope.cipherName, "aes256-cbc");
    if (!EqualsNoCase(envelope.kdfName, "bcrypt") ||
        (!isCbc && !EqualsNoCase(envelope.cipherName, "aes256-ctr"))) {
        return kKeyFileMalformed;
    }
    ByteReader options(envelope.kdfOptions);
    const std::string_view salt = options.Text();
    const std::uint32_t rounds = options.U32();
    RETURN_IF_ERROR(options.HasFailed() ? kKeyFileMalformed : 0);
    // Charged before the derivation, so a file with a huge number of rounds can be turned down
    // before the work is done. 16 rounds cost 2400. The product is formed in 64 bits, where even
    // the largest 32-bit count fits.
    RETURN_IF_ERROR(password.Spend(rounds * kIterationsPerRound));
    SecretString key, iv;
    // The IV comes out of the derivation together with the key, so the file holds just the salt
    // and the rounds.
    RETURN_IF_ERROR(BcryptPbkdf(password.Text(), "bcrypt", salt, rounds, key, iv));
    const KeyedCipher cipher{CipherId::Aes, isCbc ? CipherMode::Cbc : CipherMode::Ctr, key.View(),
                             iv.View()};
    RETURN_IF_ERROR(cipher.Decrypt(envelope.privateSection, section));
    password.NoteDecryption();
    return 0;
}

// The secret is stored as the private octets followed by the public ones. Their length is that of
// the public octets, so ReadPublicFields must have run before. For Ed25519 the pair has 64 bytes
// and the first 32 are kept.
int ReadEdwardsSecret(ByteReader& section, KeyMaterial& key) {
    const std::string_view pair = section.Text(), comment = section.Text();
    const std::size_t length = key.okp.PublicOctets.View().size();
    if (section.HasFailed() || pair.size() < length) {
        return kKeyFileMalformed;
    }
    RETURN_IF_ERROR(key.okp.PrivateOctets.Replace(pair.substr(0, length)));
    return key.SetAttribute("Comment", comment);
}

int ReadKeyFields(ByteReader& section, const SshKeyType& type, KeyMaterial& key) {
    // RSA has a path of its own because N stands before E here, while the public blob of SSH has E
    // first.
    if (type.kind == Kind::Rsa) {
        RsaKeyParts& rsa = key.rsa;
        key.kind = Kind::Rsa;
        return ReadKeyParts(section, {&rsa.N, &rsa.E, &rsa.D, &rsa.InverseQ, &rsa.P, &rsa.Q});
    }
    RETURN_IF_ERROR(ReadPublicFields(section, type, key));
    if (type.kind == Kind::OctetCurve) {
        return ReadEdwardsSecret(section, key);
    }
    return ReadKeyParts(section, {type.kind == Kind::Dsa ? &key.dsa.X : &key.ec.D});
}

int ReadPrivateSection(std::string_view bytes, KeyMaterial& key) {
    ByteReader section(bytes);
    // The same random number was written twice. After decryption with a wrong password the two
    // will hardly agree, which is how such a password shows.
    const std::uint32_t check = section.U32(), checkAgain = section.U32();
    const SshKeyType* type = FindSshKeyType(LowerCased(section.Text()));
    if (check != checkAgain || type == nullptr) {
        return kKeyFileMalformed;
    }
    // What follows the secret, such as the padding, is left unread.
    RETURN_IF_ERROR(ReadKeyFields(section, *type, key));
    return CompleteReadKey(key);
}

int ReadBody(KeyMaterial& key, std::string_view body, KeyFilePassword& password) {
    Envelope envelope;
    SecretString section;
    RETURN_IF_ERROR(ReadEnvelope(body, envelope));
    // First, so that a key of an unknown type doesn't look like a wrong password.
    RETURN_IF_ERROR(ReadSshKeyBlob(envelope.publicKey, key));
    RETURN_IF_ERROR(DecryptSection(envelope, password, section));
    return ReadPrivateSection(section.View(), key);
}

// --- Writing ---

int WriteKeyFields(const SshKeyType& type, const KeyMaterial& key, SshKeyPacket& section) {
    if (type.kind == Kind::Rsa) {
        const RsaKeyParts& rsa = key.rsa;
        return section.WriteMpints({&rsa.N, &rsa.E, &rsa.D, &rsa.InverseQ, &rsa.P, &rsa.Q});
    }
    RETURN_IF_ERROR(section.WritePublicFields(type, key));
    if (type.kind != Kind::OctetCurve) {
        return section.WriteMpints({type.kind == Kind::Dsa ? &key.dsa.X : &key.ec.D});
    }
    // The two halves share one length field, so they are written raw behind their sum: 32 and 32
    // bytes give 64. ReadEdwardsSecret splits them again.
    const int length = key.okp.PrivateOctets.Length() + key.okp.PublicOctets.Length();
    RETURN_IF_ERROR(section.WriteU32(static_cast<std::uint32_t>(length)));
    RETURN_IF_ERROR(section.WriteRawString(key.okp.PrivateOctets));
    return section.WriteRawString(key.okp.PublicOctets);
}

int WritePrivateSection(const SshKeyType& type, const KeyMaterial& key, std::string_view comment,
                        SshKeyPacket& section) {
    ByteString check;
    RETURN_IF_ERROR(RandomBytes(4, check));
    RETURN_IF_ERROR(section.Reserve(RoomForKey(key) + std::ssize(comment)));
    // Written twice on purpose, for the comparison in ReadPrivateSection.
    RETURN_IF_ERROR(section.WriteRawString(check));
    RETURN_IF_ERROR(section.WriteRawString(check));
    RETURN_IF_ERROR(section.WriteText(type.name));
    RETURN_IF_ERROR(WriteKeyFields(type, key, section));
    RETURN_IF_ERROR(section.WriteText(comment));
    // The padding bytes count up from 1, and at least one is added. A section of 130 bytes gets 14
    // and one of 128 gets 16, both ending at 144.
    std::uint8_t padding = 0;
    do {
        RETURN_IF_ERROR(section.WriteByte(++padding));
    } while (section.Length() % kBlockLength != 0);
    return 0;
}

// Encrypts `section` in place and leaves in `options` the salt and the rounds, in the order in
// which DecryptSection reads them.
int EncryptSection(std::string_view password, SshKeyPacket& options, SecretString& section) {
    ByteString salt;
    SecretString key, iv;
    RETURN_IF_ERROR(RandomBytes(kSaltLength, salt));
    RETURN_IF_ERROR(options.WriteByteString(salt));
    RETURN_IF_ERROR(options.WriteU32(kRounds));
    RETURN_IF_ERROR(BcryptPbkdf(password, "bcrypt", salt.View(), kRounds, key, iv));
    const KeyedCipher cipher{CipherId::Aes, CipherMode::Cbc, key.View(), iv.View()};
    // The cipher adds no padding, so the section must already be a multiple of the block, as
    // WritePrivateSection leaves it.
    return cipher.Encrypt(section.View(), CipherPadding::None, section);
}

int WriteEnvelope(const Envelope& envelope, SecretString& out) {
    SshKeyPacket packet;
    RETURN_IF_ERROR(
        packet.Reserve(std::ssize(envelope.publicKey) + std::ssize(envelope.privateSection) + 128));
    RETURN_IF_ERROR(packet.WriteRaw(kMagic, sizeof kMagic));
    RETURN_IF_ERROR(packet.WriteText(envelope.cipherName));
    RETURN_IF_ERROR(packet.WriteText(envelope.kdfName));
    RETURN_IF_ERROR(packet.WriteText(envelope.kdfOptions));
    RETURN_IF_ERROR(packet.WriteU32(1));
    RETURN_IF_ERROR(packet.WriteText(envelope.publicKey));
    RETURN_IF_ERROR(packet.WriteText(envelope.privateSection));
    return out.Replace(packet.View());
}

}  // namespace

int ReadOpenSshPrivateKey(KeyMaterial& key, std::string_view body, KeyFilePassword& password) {
    return ReadBody(key, body, password) == 0 ? 0 : kKeyFileMalformed;
}

int WriteOpenSshPrivateKey(const KeyMaterial& key, std::string_view password,
                           std::string_view comment, SecretString& out) {
    KeyMaterial complete;
    const SshKeyType* type = nullptr;
    RETURN_IF_ERROR(PrepareSshPrivateKey(key, complete, type));
    ByteString publicKey;
    SshKeyPacket plain, options;
    SecretString section;
    RETURN_IF_ERROR(WriteSshKeyBlob(complete, publicKey));
    RETURN_IF_ERROR(WritePrivateSection(*type, complete, comment, plain));
    // The envelope below holds views of these locals, which live until it has been written.
    RETURN_IF_ERROR(section.Assign(plain.View()));
    if (password.empty()) {
        return WriteEnvelope({"none", "none", "", publicKey.View(), section.View()}, out);
    }
    RETURN_IF_ERROR(EncryptSection(password, options, section));
    return WriteEnvelope({"aes256-cbc", "bcrypt", options.View(), publicKey.View(), section.View()},
                         out);
}

int ExportOpenSshPrivateKey(const KeyMaterial& key, std::string_view password,
                            std::string_view comment, SecretString& out) {
    SecretString body;
    RETURN_IF_ERROR(WriteOpenSshPrivateKey(key, password, comment, body));
    RETURN_IF_ERROR(WritePem(body.View(), "OPENSSH PRIVATE KEY", out));
    // std::remove moves the kept characters forward and returns their new end, and SetLength cuts
    // off what is left behind. "a\r\nb" shrinks from 4 characters to 3.
    return out.SetLength(std::remove(out.Data(), out.Data() + out.Length(), '\r') - out.Data());
}
