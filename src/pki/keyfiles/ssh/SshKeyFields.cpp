#include "pki/keyfiles/ssh/SshKeyFields.h"

#include <algorithm>

#include "pki/keyfiles/KeyCompletion.h"
#include "pki/keyfiles/KeyFileErrors.h"
#include "runtime/text/TextHelpers.h"

namespace {

using Kind = KeyMaterial::Kind;

constexpr SshKeyType kSshKeyTypes[] = {
    {"ssh-rsa", Kind::Rsa, CurveId::Unknown, "", "rsa-key-"},
    {"ssh-dss", Kind::Dsa, CurveId::Unknown, "", "dsa-key-"},
    {"ecdsa-sha2-nistp256", Kind::PrimeCurve, CurveId::P256, "nistp256", "ecdsa-key-"},
    {"ecdsa-sha2-nistp384", Kind::PrimeCurve, CurveId::P384, "nistp384", "ecdsa-key-"},
    {"ecdsa-sha2-nistp521", Kind::PrimeCurve, CurveId::P521, "nistp521", "ecdsa-key-"},
    {"ssh-ed25519", Kind::OctetCurve, CurveId::Ed25519, "", "ed25519-key-"},
    {"ssh-ed448", Kind::OctetCurve, CurveId::Ed448, "", "ed448-key-"},
};

template <class Test>
const SshKeyType* FindType(Test test) {
    const auto* found = std::find_if(std::begin(kSshKeyTypes), std::end(kSshKeyTypes), test);
    return found == std::end(kSshKeyTypes) ? nullptr : found;
}

int ReadCurvePoint(SshKeyPacket& packet, EcKeyParts& parts) {
    std::string_view curveName, point;
    RETURN_IF_ERROR(packet.ReadText(curveName));
    RETURN_IF_ERROR(packet.ReadText(point));
    parts.curveId = FindSshCurve(curveName);
    const bool isOnCurve = IsPrimeCurve(parts.curveId) &&
                           parts.DecodePublicPoint(SignificantBytes(point)) == 0 &&
                           parts.Check(true);
    return isOnCurve ? 0 : kKeyFileMalformed;
}

}  // namespace

const SshKeyType* FindSshKeyType(const KeyMaterial& key) {
    const CurveId curve = (key.kind == Kind::PrimeCurve ? key.ec : key.okp).curveId;
    return FindType([&](const SshKeyType& type) {
        return type.kind == key.kind && (!key.IsEllipticCurve() || type.curve == curve);
    });
}

const SshKeyType* FindSshKeyType(std::string_view name) {
    const SshKeyType* exact = FindType([&](const SshKeyType& type) { return type.name == name; });
    if (exact != nullptr || !name.starts_with("ecdsa-sha2-")) {
        return exact;
    }
    return FindType([](const SshKeyType& type) { return type.kind == Kind::PrimeCurve; });
}

CurveId FindSshCurve(std::string_view curveName) {
    const SshKeyType* found = FindType([&](const SshKeyType& type) {
        return type.kind == Kind::PrimeCurve && EqualsNoCase(type.curveName, curveName);
    });
    return found == nullptr ? CurveId::Unknown : found->curve;
}

int PrepareSshPrivateKey(const KeyMaterial& key, KeyMaterial& complete, const SshKeyType*& type) {
    type = FindSshKeyType(key);
    if (type == nullptr) {
        return kKeyFileOtherForm;
    }
    const RsaKeyParts& rsa = key.rsa;
    if (key.kind == Kind::Rsa && (rsa.P.IsEmpty() || rsa.Q.IsEmpty())) {
        return kKeyNotPrivate;
    }
    return CopyCompletedPrivate(key, complete);
}

int SshKeyPacket::ReadNumber(std::uint32_t& value) {
    return ReadU32(value) == 0 ? 0 : kKeyFileMalformed;
}

int SshKeyPacket::ReadText(std::string_view& text) {
    const char* bytes = nullptr;
    const int count = ReadStringPtr(bytes);
    if (count < 0) {
        return kKeyFileMalformed;
    }
    text = {bytes, static_cast<std::size_t>(count)};
    return 0;
}

int SshKeyPacket::ReadParts(std::initializer_list<SecretString*> parts) {
    for (SecretString* part : parts) {
        std::string_view bytes;
        if (ReadText(bytes) != 0 || bytes.empty()) {
            return kKeyFileMalformed;
        }
        RETURN_IF_ERROR(part->Replace(bytes));
    }
    return 0;
}

int SshKeyPacket::ReadPublicFields(const SshKeyType& type, KeyMaterial& key) {
    key.kind = type.kind;
    switch (type.kind) {
        case Kind::Rsa:
            key.rsa.Clear();
            return ReadParts({&key.rsa.E, &key.rsa.N});
        case Kind::Dsa:
            key.dsa.Clear();
            return ReadParts({&key.dsa.P, &key.dsa.Q, &key.dsa.G, &key.dsa.Y});
        case Kind::PrimeCurve:
            key.ec.Clear();
            return ReadCurvePoint(*this, key.ec);
        default:
            key.okp.Clear();
            key.okp.curveId = type.curve;
            RETURN_IF_ERROR(ReadParts({&key.okp.PublicOctets}));
            return key.okp.Check(false) ? 0 : kKeyFileMalformed;
    }
}

int SshKeyPacket::WriteText(std::string_view text) {
    return WriteString(text.data(), static_cast<int>(text.size()));
}

int SshKeyPacket::WriteMpints(std::initializer_list<const SecretString*> parts) {
    for (const SecretString* part : parts) {
        const std::string_view number = SignificantBytes(part->View());
        RETURN_IF_ERROR(WriteMpint(number.data(), static_cast<int>(number.size())));
    }
    return 0;
}

int SshKeyPacket::WritePublicFields(const SshKeyType& type, const KeyMaterial& key) {
    switch (type.kind) {
        case Kind::Rsa:
            return WriteMpints({&key.rsa.E, &key.rsa.N});
        case Kind::Dsa:
            return WriteMpints({&key.dsa.P, &key.dsa.Q, &key.dsa.G, &key.dsa.Y});
        case Kind::PrimeCurve: {
            ByteString point;
            RETURN_IF_ERROR(key.ec.EncodePublicPoint(false, point));
            RETURN_IF_ERROR(WriteText(type.curveName));
            return WriteByteString(point);
        }
        default:
            return WriteByteString(key.okp.PublicOctets);
    }
}

int AppendCommentLine(std::string_view comment, ByteString& out) {
    const int start = out.Length();
    RETURN_IF_ERROR(out.Append(comment));
    std::replace_if(
        out.Data() + start, out.Data() + out.Length(),
        [](char c) { return c == '\r' || c == '\n'; }, ' ');
    return 0;
}
