#include "pki/keyfiles/ssh/Ssh2PrivateKey.h"

#include "crypto/symmetric/cipher/CipherErrors.h"
#include "pki/keyfiles/PasswordCipher.h"
#include "pki/keyfiles/ssh/SshKeyFields.h"
#include "runtime/codec/Base64.h"
#include "runtime/text/TextHelpers.h"

namespace {

using Kind = KeyMaterial::Kind;

constexpr std::uint32_t kMagic = 0x3F6FF9EB;

int ReadIntegers(SshKeyPacket& data, std::initializer_list<SecretString*> parts) {
    for (SecretString* part : parts) {
        part->Wipe();
        if (data.ReadBitCounted(*part) != 0 || part->IsEmpty()) {
            return kKeyFileMalformed;
        }
    }
    return 0;
}

int ReadRsa(SshKeyPacket& data, KeyMaterial& key) {
    // The file's coefficient inverts its first prime, ours the second.
    RsaKeyParts& rsa = key.rsa;
    return ReadIntegers(data, {&rsa.E, &rsa.D, &rsa.N, &rsa.InverseQ, &rsa.Q, &rsa.P});
}

int ReadDsa(SshKeyPacket& data, KeyMaterial& key) {
    return ReadIntegers(data, {&key.dsa.P, &key.dsa.G, &key.dsa.Q, &key.dsa.Y, &key.dsa.X});
}

int ReadEc(SshKeyPacket& data, KeyMaterial& key) {
    std::string_view curveName;
    SecretString scalar;
    RETURN_IF_ERROR(data.ReadText(curveName));
    RETURN_IF_ERROR(ReadIntegers(data, {&scalar}));
    key.ec.curveId = FindSshCurve(curveName);
    if (key.ec.curveId == CurveId::Unknown) {
        return kKeyFileMalformed;
    }
    return LeftPadBytes(scalar.View(), CurveKeyLength(key.ec.curveId), key.ec.D);
}

struct Layout {
    std::string_view typePrefix;
    Kind kind;
    int skippedBytes;
    int (*read)(SshKeyPacket& data, KeyMaterial& key);
};
constexpr Layout kLayouts[] = {
    {"if-modn{sign{rsa", Kind::Rsa, 4, ReadRsa},
    {"dl-modp{sign{dsa", Kind::Dsa, 8, ReadDsa},
    {"ec-modp", Kind::PrimeCurve, 8, ReadEc},
};

const Layout* FindLayout(std::string_view type) {
    for (const Layout& layout : kLayouts) {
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
        RETURN_IF_ERROR(code == kUnknownCipher ? kKeyFileMalformed : code);
    }
    SshKeyPacket data;
    RETURN_IF_ERROR(data.Assign(bytes.View()));
    data.Skip(layout.skippedBytes);
    RETURN_IF_ERROR(layout.read(data, key));
    key.kind = layout.kind;
    return 0;
}

}  // namespace

int ReadSsh2PrivateKey(KeyMaterial& key, std::string_view body, KeyFilePassword& password) {
    SecretString bytes;
    RETURN_IF_ERROR(bytes.Assign(body));
    if (IsBase64Content(body)) {
        RETURN_IF_ERROR(bytes.Base64DecodeInPlace(false));
    }
    SshKeyPacket packet;
    RETURN_IF_ERROR(packet.Assign(bytes.View()));
    std::uint32_t magic = 0, totalLength = 0;
    std::string_view type, cipherName;
    RETURN_IF_ERROR(packet.ReadNumber(magic));
    RETURN_IF_ERROR(packet.ReadNumber(totalLength));
    RETURN_IF_ERROR(packet.ReadText(type));
    RETURN_IF_ERROR(packet.ReadText(cipherName));
    RETURN_IF_ERROR(packet.ReadParts({&bytes}));
    const Layout* layout = FindLayout(type);
    if (magic != kMagic || totalLength == 0 || layout == nullptr) {
        return kKeyFileMalformed;
    }
    return ReadKeyData(*layout, cipherName, bytes, password, key);
}
