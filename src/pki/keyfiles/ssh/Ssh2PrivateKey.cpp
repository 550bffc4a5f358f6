/*
 * Turns a key block into KeyMaterial in two stages. The outer packet gives a magic number, a
 * length, the key type, the cipher and one string of key data. The type picks a row of kLayouts,
 * and that row says how to read the data once it has been decrypted. Integers go straight into the
 * key in the order in which the file has them. The key's kind is set last, so a failure leaves it
 * as the caller passed it.
 */
#include "pki/keyfiles/ssh/Ssh2PrivateKey.h"

#include "crypto/symmetric/cipher/CipherErrors.h"
#include "pki/keyfiles/PasswordCipher.h"
#include "pki/keyfiles/ssh/SshKeyFields.h"
#include "runtime/codec/Base64.h"
#include "runtime/text/TextHelpers.h"

namespace {

using Kind = KeyMaterial::Kind;

constexpr std::uint32_t kMagic = 0x3F6FF9EB;

// Each behind the count of its bits.
int ReadIntegers(ByteReader& data, std::initializer_list<SecretString*> parts) {
    for (SecretString* part : parts) {
        // The count is widened to 64 bits before it is rounded up, so one near 2^32 can't wrap to
        // a small length. 1023 bits give (1023 + 7) / 8 = 128 bytes; 0 bits give none and are
        // refused.
        const std::string_view bytes = data.Bytes((std::uint64_t{data.U32()} + 7) / 8);
        RETURN_IF_ERROR(bytes.empty() ? kKeyFileMalformed : part->Replace(bytes));
    }
    return 0;
}

int ReadRsa(ByteReader& data, KeyMaterial& key) {
    // The file's coefficient inverts its first prime, ours the second.
    RsaKeyParts& rsa = key.rsa;
    return ReadIntegers(data, {&rsa.E, &rsa.D, &rsa.N, &rsa.InverseQ, &rsa.Q, &rsa.P});
}

int ReadDsa(ByteReader& data, KeyMaterial& key) {
    return ReadIntegers(data, {&key.dsa.P, &key.dsa.G, &key.dsa.Q, &key.dsa.Y, &key.dsa.X});
}

int ReadEc(ByteReader& data, KeyMaterial& key) {
    const std::string_view curveName = data.Text();
    SecretString scalar;
    RETURN_IF_ERROR(ReadIntegers(data, {&scalar}));
    key.ec.curveId = FindSshCurve(curveName);
    if (key.ec.curveId == CurveId::Unknown) {
        return kKeyFileMalformed;
    }
    // The file's integer may be shorter than the keys of the curve, so it is filled up in front to
    // their length.
    return LeftPadBytes(scalar.View(), CurveKeyLength(key.ec.curveId), key.ec.D);
}

struct Layout {
    std::string_view typePrefix;
    Kind kind;
    std::size_t skippedBytes;
    int (*read)(ByteReader& data, KeyMaterial& key);
};
constexpr Layout kLayouts[] = {
    {"if-modn{sign{rsa", Kind::Rsa, 4, ReadRsa},
    {"dl-modp{sign{dsa", Kind::Dsa, 8, ReadDsa},
    {"ec-modp", Kind::PrimeCurve, 8, ReadEc},
};

const Layout* FindLayout(std::string_view type) {
    for (const Layout& layout : kLayouts) {
        // Only the start has to match, so whatever follows the prefix in the file's type name is
        // ignored.
        if (EqualsNoCase(type.substr(0, layout.typePrefix.size()), layout.typePrefix)) {
            return &layout;
        }
    }
    return nullptr;
}

int ReadKeyData(const Layout& layout, std::string_view cipherName, SecretString& bytes,
                KeyFilePassword& password, KeyMaterial& key) {
    if (cipherName != "none") {
        const int code =
            DecryptWithPassword(cipherName, {}, ChainOrder::PasswordFirst, password, bytes);
        // A cipher that isn't known counts as a malformed file, while other codes of the
        // decryption reach the caller.
        RETURN_IF_ERROR(code == kUnknownCipher ? kKeyFileMalformed : code);
    }
    ByteReader data(bytes.View());
    data.Bytes(layout.skippedBytes);
    RETURN_IF_ERROR(layout.read(data, key));
    key.kind = layout.kind;
    return 0;
}

}  // namespace

int ReadSsh2PrivateKey(KeyMaterial& key, std::string_view body, KeyFilePassword& password) {
    SecretString file, bytes;
    RETURN_IF_ERROR(file.Assign(body));
    if (IsBase64Content(body)) {
        RETURN_IF_ERROR(file.Base64DecodeInPlace(false));
    }
    ByteReader packet(file.View());
    const std::uint32_t magic = packet.U32(), totalLength = packet.U32();
    const Layout* layout = FindLayout(packet.Text());
    const std::string_view cipherName = packet.Text();
    RETURN_IF_ERROR(ReadKeyParts(packet, {&bytes}));
    // FindLayout may have answered null, so this test must come before the layout is dereferenced
    // below.
    if (magic != kMagic || totalLength == 0 || layout == nullptr) {
        return kKeyFileMalformed;
    }
    return ReadKeyData(*layout, cipherName, bytes, password, key);
}
