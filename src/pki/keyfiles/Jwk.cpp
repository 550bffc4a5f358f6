/*
 * Converts keys between KeyMaterial and JSON text. One table, kKeyMembers, ties each JSON name to
 * a part of the key and serves both directions, so a part added there is read, normalised and
 * written. Reading finds the key type first, fills the parts, then checks curve, presence and
 * width; members it doesn't know become attributes. Writing works on a completed copy and puts the
 * key members first, the attributes after them.
 */
#include "pki/keyfiles/Jwk.h"

#include <algorithm>

#include "json/JsonDocument.h"
#include "pki/keyfiles/KeyCompletion.h"
#include "pki/keyfiles/KeyFileErrors.h"
#include "runtime/codec/Base64.h"

namespace {

using Kind = KeyMaterial::Kind;

constexpr std::string_view kAttributePrefix = "JWK_";
// Four characters of prefix, one digit and the second underscore: in "JWK_1_kid" the name starts
// at index 6. A JsonKind of two digits would break this.
constexpr std::size_t kAttributeNameStart = 6;

// Empty names mark kinds that have no type here. A search for an empty "kty" stops at index 0,
// which ReadDocument refuses along with -1, so index 2 is never found.
constexpr std::string_view kKeyTypes[] = {"", "RSA", "", "EC", "OKP"};  // in the order of Kind
static_assert(std::size(kKeyTypes) == KeyMaterial::kKindCount);
// ReadMember casts an index in this list to CurveId and AppendKeyMembers does the reverse; the
// assertion below checks the count but not the order.
constexpr std::string_view kCurveNames[] = {"P-256", "P-384",  "P-521", "Ed25519",
                                            "Ed448", "X25519", "X448"};  // in the order of CurveId
static_assert(std::size(kCurveNames) == std::size(kCurveIds));

template <auto kParts, auto kPart>
SecretString& PartOf(KeyMaterial& key) {
    return key.*kParts.*kPart;
}

struct KeyMember {
    Kind kind;
    std::string_view name;
    bool isPrivate;
    SecretString& (*part)(KeyMaterial& key);
};
constexpr KeyMember kKeyMembers[] = {
    {Kind::Rsa, "n", false, PartOf<&KeyMaterial::rsa, &RsaKeyParts::N>},
    {Kind::Rsa, "e", false, PartOf<&KeyMaterial::rsa, &RsaKeyParts::E>},
    {Kind::Rsa, "d", true, PartOf<&KeyMaterial::rsa, &RsaKeyParts::D>},
    {Kind::Rsa, "p", true, PartOf<&KeyMaterial::rsa, &RsaKeyParts::P>},
    {Kind::Rsa, "q", true, PartOf<&KeyMaterial::rsa, &RsaKeyParts::Q>},
    {Kind::Rsa, "dp", true, PartOf<&KeyMaterial::rsa, &RsaKeyParts::DP>},
    {Kind::Rsa, "dq", true, PartOf<&KeyMaterial::rsa, &RsaKeyParts::DQ>},
    {Kind::Rsa, "qi", true, PartOf<&KeyMaterial::rsa, &RsaKeyParts::InverseQ>},
    {Kind::PrimeCurve, "x", false, PartOf<&KeyMaterial::ec, &EcKeyParts::X>},
    {Kind::PrimeCurve, "y", false, PartOf<&KeyMaterial::ec, &EcKeyParts::Y>},
    {Kind::PrimeCurve, "d", true, PartOf<&KeyMaterial::ec, &EcKeyParts::D>},
    {Kind::OctetCurve, "x", false, PartOf<&KeyMaterial::okp, &EcKeyParts::PublicOctets>},
    {Kind::OctetCurve, "d", true, PartOf<&KeyMaterial::okp, &EcKeyParts::PrivateOctets>},
};

const KeyMember* FindKeyMember(Kind kind, std::string_view name) {
    for (const KeyMember& member : kKeyMembers) {
        if (member.kind == kind && member.name == name) {
            return &member;
        }
    }
    return nullptr;
}

// -1 when the name is not there.
template <std::size_t kCount>
int IndexOf(const std::string_view (&names)[kCount], std::string_view name) {
    const auto* found = std::find(names, names + kCount, name);
    return found == names + kCount ? -1 : static_cast<int>(found - names);
}

CurveId& CurveOf(KeyMaterial& key) {
    return (key.kind == Kind::PrimeCurve ? key.ec : key.okp).curveId;
}

// Refuses an unknown curve, and also a known one under the wrong type, such as "Ed25519" with
// "kty":"EC". CurveOf picks ec or okp by kind alone, so the kind has to be set before.
bool HasFittingCurve(KeyMaterial& key) {
    return IsKnownCurve(CurveOf(key)) &&
           IsPrimeCurve(CurveOf(key)) == (key.kind == Kind::PrimeCurve);
}

// Gives the parts of a curve key their full width, and those of an RSA key none of their zeros.
int NormaliseParts(KeyMaterial& key) {
    // Zero stands for no fixed width, as RSA has none. For a curve the width depends on curveId,
    // so both callers check the curve first. With P-256 it is 32: a 31-byte "x" gets a zero in
    // front, while one of 33 significant bytes is refused below.
    const int width = key.IsEllipticCurve() ? key.GetKeyLength() : 0;
    for (const KeyMember& member : kKeyMembers) {
        if (SecretString& part = member.part(key); member.kind == key.kind && !part.IsEmpty()) {
            SecretString padded;
            RETURN_IF_ERROR(LeftPadBytes(part.View(), width, padded));
            RETURN_IF_ERROR(part.Replace(padded.View()));
            if (width != 0 && part.Length() != width) {
                return kKeyFileRefused;
            }
        }
    }
    return 0;
}

// --- Reading ---

int AddMemberAttribute(const JsonNode& node, std::string_view text, KeyMaterial& key) {
    ByteString name;
    RETURN_IF_ERROR(name.Format("JWK_%d_", static_cast<int>(node.kind)));
    RETURN_IF_ERROR(name.AppendString(node.name));
    if (node.kind != JsonKind::Object && node.kind != JsonKind::Array) {
        return key.AddAttribute(name.View(), node.value.View());
    }
    // Objects and arrays are kept as raw JSON, cut out by the node's offsets, so `text` must be
    // the one that was parsed.
    return key.AddAttribute(name.View(),
                            text.substr(static_cast<std::size_t>(node.start),
                                        static_cast<std::size_t>(node.end - node.start)));
}

int ReadMember(const JsonNode& node, std::string_view text, KeyMaterial& key) {
    // The name is looked up under the key's own kind: "d" fills rsa.D, ec.D or okp.PrivateOctets.
    // A null leaves the part empty, as if the member were missing.
    if (const KeyMember* member = FindKeyMember(key.kind, node.name.View())) {
        SecretString& part = member->part(key);
        RETURN_IF_ERROR(part.Replace(node.kind == JsonKind::Null ? "" : node.value.View()));
        return DecodeWholeBase64(part);
    }
    if (key.IsEllipticCurve() && node.name.Equals("crv")) {
        CurveOf(key) = static_cast<CurveId>(IndexOf(kCurveNames, node.value.View()));
        return 0;
    }
    // Further primes are secret, and without them the others give wrong results.
    if (key.kind == Kind::Rsa && node.name.Equals("oth")) {
        return kKeyFileRefused;
    }
    // Members with no role of their own land here, "kty" among them; AppendAttribute drops that
    // one again on writing.
    return AddMemberAttribute(node, text, key);
}

bool IsUsable(KeyMaterial& key) {
    if (key.kind == Kind::Rsa) {
        return !key.rsa.N.IsEmpty() && !key.rsa.E.IsEmpty();
    }
    return HasFittingCurve(key) &&
           (key.kind == Kind::PrimeCurve ? key.ec.HasPublicKey()
                                         : key.okp.HasPublicKey() || key.okp.HasPrivateKey());
}

int ReadDocument(JsonParser& parser, std::string_view text, KeyMaterial& key) {
    RETURN_IF_ERROR(parser.ParseText(text));
    if (!parser.IsComplete() || parser.Root() == nullptr) {
        return kKeyFileRefused;
    }
    // JSON members may come in any order, so "kty" is looked for first among the direct children;
    // ReadMember can't place "x" or "d" before the kind is known.
    const JsonNode* type = parser.Root()->firstChild;
    while (type != nullptr && !type->name.Equals("kty")) {
        type = type->nextSibling;
    }
    const int kind = type == nullptr ? -1 : IndexOf(kKeyTypes, type->value.View());
    if (kind < 1) {
        return kKeyFileRefused;
    }
    key.kind = static_cast<Kind>(kind);
    for (auto* node = parser.Root()->firstChild; node != nullptr; node = node->nextSibling) {
        RETURN_IF_ERROR(ReadMember(*node, text, key));
    }
    RETURN_IF_ERROR(IsUsable(key) ? 0 : kKeyFileRefused);
    RETURN_IF_ERROR(NormaliseParts(key));
    const EcKeyParts& curveKey = key.kind == Kind::PrimeCurve ? key.ec : key.okp;
    return key.IsEllipticCurve() && !curveKey.Check(true) ? kKeyFileRefused : 0;
}

// --- Writing ---

int AppendString(std::string_view text, ByteString& out) {
    RETURN_IF_ERROR(out.AppendChar('"'));
    RETURN_IF_ERROR(JsonDocument::EscapeString(text, 0, false, out));
    return out.AppendChar('"');
}

int AppendName(std::string_view name, ByteString& out) {
    RETURN_IF_ERROR(out.AppendChar(','));
    RETURN_IF_ERROR(AppendString(name, out));
    return out.AppendChar(':');
}

int AppendAttribute(Kind kind, std::string_view attribute, std::string_view value,
                    ByteString& out) {
    if (!attribute.starts_with(kAttributePrefix) || attribute.size() < kAttributeNameStart) {
        return 0;
    }
    const std::string_view name = attribute.substr(kAttributeNameStart);
    // Names of the key's own members are dropped, which prevents duplicates and keeps a "d" held
    // as an attribute out of a public key.
    if (name == "kty" || (name == "crv" && kind != Kind::Rsa) || FindKeyMember(kind, name)) {
        return 0;
    }
    RETURN_IF_ERROR(AppendName(name, out));
    const int type = attribute[kAttributePrefix.size()] - '0';
    if (type == static_cast<int>(JsonKind::String)) {
        return AppendString(value, out);
    }
    // Numbers, booleans, objects and arrays go out as the JSON text they were stored with; an
    // empty value would leave nothing after the colon, so null takes its place.
    return out.Append(type == static_cast<int>(JsonKind::Null) || value.empty() ? "null" : value);
}

int AppendAttributes(const KeyMaterial& key, ByteString& out) {
    auto value = key.AttributeValues().begin();
    for (const std::string_view name : key.AttributeNames()) {
        RETURN_IF_ERROR(AppendAttribute(key.kind, name, *value, out));
        ++value;
    }
    return 0;
}

int AppendKeyMembers(KeyMaterial& key, bool includePrivate, ByteString& out) {
    // "kty" comes first without a comma. AppendName puts one before each later name, so the
    // attributes, built separately, can be joined on directly.
    RETURN_IF_ERROR(out.Append("\"kty\":"));
    RETURN_IF_ERROR(AppendString(kKeyTypes[static_cast<int>(key.kind)], out));
    if (key.IsEllipticCurve()) {
        RETURN_IF_ERROR(AppendName("crv", out));
        RETURN_IF_ERROR(AppendString(kCurveNames[static_cast<int>(CurveOf(key))], out));
    }
    for (const KeyMember& member : kKeyMembers) {
        if (member.kind == key.kind && (includePrivate || !member.isPrivate)) {
            const SecretString& part = member.part(key);
            RETURN_IF_ERROR(AppendName(member.name, out));
            RETURN_IF_ERROR(out.AppendChar('"'));
            RETURN_IF_ERROR(out.AppendBase64(part.Data(), part.Length(), false, 0, true));
            RETURN_IF_ERROR(out.AppendChar('"'));
        }
    }
    return 0;
}

}  // namespace

int ReadJwk(KeyMaterial& key, std::string_view text) {
    JsonParser parser;
    parser.settings.buildDom = true;
    parser.settings.stringProcessingOptions =
        JsonParserSettings::kStripQuotes | JsonParserSettings::kDecodeEscapes;
    const int code = ReadDocument(parser, text, key);
    // Runs on failure too, since the parser may hold private values by then.
    parser.Wipe();
    return code;
}

int WriteJwk(const KeyMaterial& key, bool includePrivate, SecretString& out) {
    KeyMaterial copy;
    RETURN_IF_ERROR(CopyCompleted(key, copy));
    if (copy.IsEllipticCurve() ? !HasFittingCurve(copy) : copy.kind != Kind::Rsa) {
        return kKeyFileOtherForm;
    }
    // Attributes are built first because their length is part of the reservation, which has to
    // precede the first private byte. They come from `key`, while the parts come from the
    // normalised copy.
    ByteString attributes;
    RETURN_IF_ERROR(NormaliseParts(copy));
    RETURN_IF_ERROR(AppendAttributes(key, attributes));
    out.Wipe();
    RETURN_IF_ERROR(out.Reserve(RoomForKey(copy) + attributes.Length()));
    RETURN_IF_ERROR(out.AppendChar('{'));
    RETURN_IF_ERROR(AppendKeyMembers(copy, includePrivate, out));
    RETURN_IF_ERROR(out.AppendString(attributes));
    return out.AppendChar('}');
}
