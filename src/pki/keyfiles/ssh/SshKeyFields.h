// What the SSH key formats share: the table of key types, and keys as fields of a packet.
// Readers answer 280 for whatever is wrong.
#pragma once

#include <initializer_list>
#include <string_view>

#include "crypto/publickey/KeyMaterial.h"
#include "runtime/ByteReader.h"
#include "runtime/PacketBuffer.h"

struct SshKeyType {
    std::string_view name;
    KeyMaterial::Kind kind;
    CurveId curve;
    std::string_view curveName;      // of ECDSA
    std::string_view commentPrefix;  // of the comment that a PuTTY file gets by default
};

// Null for a key that SSH has no type for.
const SshKeyType* FindSshKeyType(const KeyMaterial& key);
// Null for an unknown name. Every ECDSA name counts, since a field of the key names the curve.
const SshKeyType* FindSshKeyType(std::string_view name);
// In any letter case; CurveId::Unknown for other names.
CurveId FindSshCurve(std::string_view curveName);

// The type and a completed copy of a key that goes into a private key file. 1424 when it has no
// type; 290 when a private part is missing, as the primes of an RSA key may be.
[[nodiscard]] int PrepareSshPrivateKey(const KeyMaterial& key, KeyMaterial& complete,
                                       const SshKeyType*& type);

// Strings that are not empty, with their bytes as they stand.
[[nodiscard]] int ReadKeyParts(ByteReader& packet, std::initializer_list<SecretString*> parts);
// The fields that follow the type's name in a public key.
[[nodiscard]] int ReadPublicFields(ByteReader& packet, const SshKeyType& type, KeyMaterial& key);

// A packet to write, which may hold a private key. Reserve its length first.
class SshKeyPacket : public PacketBuffer {
public:
    SshKeyPacket() = default;
    ~SshKeyPacket() { Wipe(); }

    std::string_view View() const { return {Data(), static_cast<std::size_t>(Length())}; }

    [[nodiscard]] int WriteText(std::string_view text);
    // In the shortest form, as RFC 4251 demands.
    [[nodiscard]] int WriteMpints(std::initializer_list<const SecretString*> parts);
    [[nodiscard]] int WritePublicFields(const SshKeyType& type, const KeyMaterial& key);
};

// Line breaks become blanks: they would start a new header, or a new authorised key.
[[nodiscard]] int AppendCommentLine(std::string_view comment, ByteString& out);
