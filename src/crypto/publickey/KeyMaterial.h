// A key of any family on its way between key files, certificates, stores and protocols, with named
// attributes such as its comment.
#pragma once

#include <cstddef>
#include <string_view>

#include "crypto/publickey/KeyParts.h"
#include "runtime/lists/PackedStringList.h"

class KeyMaterial {
public:
    enum class Kind {
        None = 0,
        Rsa = 1,
        Dsa = 2,
        PrimeCurve = 3,
        OctetCurve = 4,
        Last = OctetCurve,
    };
    static constexpr std::size_t kKindCount = static_cast<std::size_t>(Kind::Last) + 1;
    static constexpr int kOtherKind = -1;  // the key is not of the family that was asked for

    Kind kind = Kind::None;  // says which of the parts count
    RsaKeyParts rsa;
    DsaKeyParts dsa;
    EcKeyParts ec;
    EcKeyParts okp;  // of Ed25519, Ed448, X25519 and X448

    [[nodiscard]] int CopyFrom(const KeyMaterial& source);

    // Computes what is missing but follows from the other parts.
    [[nodiscard]] int CompletePublicParts();
    bool HasPrivateKey() const;
    // In bytes: of the modulus or of a coordinate; 0 without a key.
    int GetKeyLength() const;
    bool IsEllipticCurve() const { return kind == Kind::PrimeCurve || kind == Kind::OctetCurve; }

    // Copies of the parts, completed first. -1 for another kind, and then `out` stays.
    [[nodiscard]] int GetRsaParts(RsaKeyParts& out, bool publicOnly = false);
    [[nodiscard]] int GetDsaParts(DsaKeyParts& out, bool publicOnly = false);
    [[nodiscard]] int GetEcParts(EcKeyParts& out, bool publicOnly = false);

    // Names are compared letter for letter, and of equal names the first one counts.
    [[nodiscard]] int AddAttribute(std::string_view name, std::string_view value);
    [[nodiscard]] int SetAttribute(std::string_view name, std::string_view value);
    std::string_view GetAttribute(std::string_view name) const;
    const PackedStringList& AttributeNames() const { return attributeNames_; }
    const PackedStringList& AttributeValues() const { return attributeValues_; }

private:
    PackedStringList attributeNames_, attributeValues_;
};

// A key with a label, as containers of several keys deliver it.
struct NamedKey {
    int id = 0;
    ByteString name;
    KeyMaterial key;

    [[nodiscard]] int CopyFrom(const NamedKey& source);
};
