/*
 * Maps keys to SSH's type names and back through one table, and moves their parts between
 * KeyMaterial and the fields of a packet. ReadPublicFields and WritePublicFields must keep the
 * same order of fields for each kind, since the packet has no labels. PrepareSshPrivateKey gives a
 * writer of private keys both the table row and a completed copy of the key. Pointers to rows stay
 * valid while the program runs, as the table is a constant.
 */
#include "pki/keyfiles/ssh/SshKeyFields.h"

#include <algorithm>

#include "pki/keyfiles/KeyCompletion.h"
#include "pki/keyfiles/KeyFileErrors.h"
#include "runtime/text/TextHelpers.h"

namespace {

using Kind = KeyMaterial::Kind;

// The order matters for ECDSA: a name that has no row of its own gets the first row of that kind.
// An empty curve name marks the types whose packets carry no curve field.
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

int ReadCurvePoint(ByteReader& packet, EcKeyParts& parts) {
    const std::string_view curveName = packet.Text(), point = packet.Text();
    parts.curveId = FindSshCurve(curveName);
    // The order of these tests counts: the curve has to be known before the point can be decoded,
    // and the point decoded before it can be checked.
    const bool isOnCurve = !packet.HasFailed() && IsPrimeCurve(parts.curveId) &&
                           parts.DecodePublicPoint(SignificantBytes(point)) == 0 &&
                           parts.Check(true);
    return isOnCurve ? 0 : kKeyFileMalformed;
}

}  // namespace

const SshKeyType* FindSshKeyType(const KeyMaterial& key) {
    // RSA and DSA keys get the curve of okp here, which the test below ignores, as it compares
    // curves only for elliptic keys.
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
    // Such a row stands for ECDSA as a whole and its curve says nothing: "ecdsa-sha2-x" gets the
    // row of P256, and ReadCurvePoint then takes the real curve from the packet.
    return FindType([](const SshKeyType& type) { return type.kind == Kind::PrimeCurve; });
}

CurveId FindSshCurve(std::string_view curveName) {
    const SshKeyType* found = FindType([&](const SshKeyType& type) {
        // The kind is tested too because the other rows have an empty curve name, which an empty
        // input would match.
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
    // This looks at the caller's key before anything is completed, so an RSA key with no more than
    // N, E and D is refused.
    if (key.kind == Kind::Rsa && (rsa.P.IsEmpty() || rsa.Q.IsEmpty())) {
        return kKeyNotPrivate;
    }
    return CopyCompletedPrivate(key, complete);
}

int ReadKeyParts(ByteReader& packet, std::initializer_list<SecretString*> parts) {
    for (SecretString* part : parts) {
        const std::string_view bytes = packet.Text();
        RETURN_IF_ERROR(bytes.empty() ? kKeyFileMalformed : part->Replace(bytes));
    }
    return 0;
}

int ReadPublicFields(ByteReader& packet, const SshKeyType& type, KeyMaterial& key) {
    // The kind is set before the fields are read, so after a failure the key looks typed but may
    // be incomplete. The caller has to undo that, as ReadSshKeyBlob does.
    key.kind = type.kind;
    switch (type.kind) {
        case Kind::Rsa:
            // Clearing drops the private parts of an earlier key, which would not belong to the
            // new public ones.
            key.rsa.Clear();
            return ReadKeyParts(packet, {&key.rsa.E, &key.rsa.N});
        case Kind::Dsa:
            key.dsa.Clear();
            return ReadKeyParts(packet, {&key.dsa.P, &key.dsa.Q, &key.dsa.G, &key.dsa.Y});
        case Kind::PrimeCurve:
            key.ec.Clear();
            return ReadCurvePoint(packet, key.ec);
        default:
            key.okp.Clear();
            // These packets have no curve field: the type's name has settled the curve, and it
            // must be in place before Check.
            key.okp.curveId = type.curve;
            RETURN_IF_ERROR(ReadKeyParts(packet, {&key.okp.PublicOctets}));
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
            // The curve's name comes from the row, so the type must be the one found for this key,
            // not one found by an ECDSA name.
            RETURN_IF_ERROR(WriteText(type.curveName));
            return WriteByteString(point);
        }
        default:
            return WriteByteString(key.okp.PublicOctets);
    }
}

int AppendCommentLine(std::string_view comment, ByteString& out) {
    // Only the text from here on is changed, so line breaks that were in the output before stay.
    // Each character is replaced singly: "a\r\nb" becomes "a", two blanks and "b".
    const int start = out.Length();
    RETURN_IF_ERROR(out.Append(comment));
    std::replace_if(
        out.Data() + start, out.Data() + out.Length(),
        [](char c) { return c == '\r' || c == '\n'; }, ' ');
    return 0;
}
