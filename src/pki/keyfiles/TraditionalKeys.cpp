/*
 * Reads and writes RSA, DSA and prime curve keys as bare DER structures. Reading enters the outer
 * sequence, skips the version of a private key and takes RSA and DSA numbers strictly by position;
 * the DSA and EC readers first look at the next tag to see whether a PKCS#8 wrapper has to be
 * opened. Both families are written through one routine for numbers, which ends in
 * FinishKeyStructure, where the DER may become PEM. The two exports complete a copy of the key
 * before they write it, and handle RSA and DSA only.
 */
#include "pki/keyfiles/TraditionalKeys.h"

#include <initializer_list>

#include "crypto/symmetric/Random.h"
#include "pki/asn1/AlgorithmIdentifier.h"
#include "pki/asn1/EcParameters.h"
#include "pki/keyfiles/KeyCompletion.h"
#include "pki/keyfiles/PasswordCipher.h"
#include "pki/keyfiles/Pem.h"

namespace {

using Kind = KeyMaterial::Kind;

// Position alone decides which part gets which number, so the list must follow the order of the
// structure. When a number fails, the parts before it keep their new values.
int ReadNumbers(DerReader& fields, std::initializer_list<SecretString*> parts) {
    for (SecretString* part : parts) {
        DerElement number;
        std::string_view magnitude;
        RETURN_IF_ERROR(fields.Read(number));
        RETURN_IF_ERROR(number.ToUnsignedInteger(magnitude));
        // An INTEGER without content bytes is malformed, since even zero takes one byte in DER.
        RETURN_IF_ERROR(number.content.empty() ? kDerMalformed : part->Replace(magnitude));
    }
    return 0;
}

int ReadNumberSequence(std::string_view der, std::initializer_list<SecretString*> parts) {
    DerReader fields;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, fields));
    return ReadNumbers(fields, parts);
}

// Leaves `fields` behind the version.
int OpenPrivateKey(std::string_view der, DerReader& fields) {
    // The version is passed over whatever its value. The DSA and EC readers tell their two forms
    // apart by the tag behind it.
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, fields));
    return fields.Skip();
}

// Expects the reader behind the version. The optional fields are known by their tags, [0] for the
// curve and [1] for the public point; others are skipped.
int ReadSec1Fields(DerReader& fields, EcKeyParts& parts) {
    std::string_view scalar, point;
    RETURN_IF_ERROR(fields.ReadContent(DerTag::kOctetString, scalar));
    while (!fields.AtEnd()) {
        DerElement field;
        RETURN_IF_ERROR(fields.Read(field));
        if (field.tag == DerTag::ContextConstructed(0)) {
            RETURN_IF_ERROR(DecodeEcParameters(field.content, parts));
        } else if (field.tag == DerTag::ContextConstructed(1)) {
            RETURN_IF_ERROR(DerReader(field.content).ReadBitString(point));
            // The point is decoded with the curve held in `parts`, so a curve in [0] has to be
            // read before it, which is the order of SEC 1.
            RETURN_IF_ERROR(parts.DecodePublicPoint(point));
        }
    }
    // D is set only here, after the curve is known. A structure that names no curve passes only if
    // the caller had set a prime curve beforehand.
    return scalar.empty() || !IsPrimeCurve(parts.curveId) ? kDerMalformed : parts.D.Replace(scalar);
}

// The private structure starts with version 0, the public one has no version.
int WriteNumbers(bool isPrivate, std::initializer_list<const SecretString*> parts, bool armour,
                 std::string_view tag, SecretString& out) {
    DerWriter writer;
    writer.DerOpenConstructed();
    if (isPrivate) {
        writer.DerAppendInteger(0);
    }
    for (const SecretString* part : parts) {
        // A part left out leaves no gap, and ReadNumbers goes by position, so an empty part in the
        // middle would shift all that follow. An empty X at the end simply turns the DSA list into
        // the public one.
        if (!part->IsEmpty()) {
            writer.DerAppendUnsignedInteger(part->View());
        }
    }
    writer.DerCloseConstructed();
    return FinishKeyStructure(writer, armour, tag, out);
}

int WriteKey(const KeyMaterial& key, bool armour, SecretString& out) {
    if (key.kind == Kind::Rsa) {
        return WriteRsaKey(key.rsa, armour, out);
    }
    return key.kind == Kind::Dsa ? WriteDsaKey(key.dsa, armour, out) : kKeyFileOtherForm;
}

// The header has room for one value only, so the same 8 random bytes serve as IV and as salt of
// the key derivation.
int WriteEncryptedTraditionalPem(std::string_view der, std::string_view tag,
                                 std::string_view password, SecretString& out) {
    ByteString iv, headers("Proc-Type: 4,ENCRYPTED\r\nDEK-Info: DES-EDE3-CBC,");
    SecretString encrypted;
    RETURN_IF_ERROR(RandomBytes(8, iv));
    RETURN_IF_ERROR(
        EncryptWithParameters(der, password, {.salt = iv.View(), .iv = iv.View()}, encrypted));
    // Only after the encryption, which needs the raw bytes: the 8 bytes become 16 hex digits in
    // the same buffer.
    RETURN_IF_ERROR(iv.HexEncodeInPlace(false));
    RETURN_IF_ERROR(headers.AppendString(iv));
    return WritePemWithHeaders(encrypted.View(), tag, 5, 64, headers.View(), out);
}

}  // namespace

int ReadRsaPrivateKey(std::string_view der, RsaKeyParts& parts) {
    DerReader fields;
    RETURN_IF_ERROR(OpenPrivateKey(der, fields));
    RETURN_IF_ERROR(ReadNumbers(fields, {&parts.N, &parts.E, &parts.D, &parts.P, &parts.Q,
                                         &parts.DP, &parts.DQ, &parts.InverseQ}));
    // What follows are further primes. Written without them, the key would be worthless.
    return fields.AtEnd() ? 0 : kKeyFileRefused;
}

int ReadRsaPublicKey(std::string_view der, RsaKeyParts& parts) {
    return ReadNumberSequence(der, {&parts.N, &parts.E});
}

int ReadDsaPrivateKey(std::string_view der, DsaKeyParts& parts) {
    DerReader fields;
    RETURN_IF_ERROR(OpenPrivateKey(der, fields));
    // The plain structure goes on with the INTEGER P. A SEQUENCE here is the algorithm of PKCS#8,
    // with P, Q and G as its parameters and X alone in an OCTET STRING.
    if (!fields.NextIs(DerTag::kSequence)) {
        return ReadNumbers(fields, {&parts.P, &parts.Q, &parts.G, &parts.Y, &parts.X});
    }
    AlgorithmIdentifier algorithm;
    RETURN_IF_ERROR(algorithm.Read(fields));
    RETURN_IF_ERROR(
        ReadNumberSequence(algorithm.parameters.View(), {&parts.P, &parts.Q, &parts.G}));
    // The reader is its own target: from here on it stands inside the OCTET STRING.
    RETURN_IF_ERROR(fields.Enter(DerTag::kOctetString, fields));
    RETURN_IF_ERROR(ReadNumbers(fields, {&parts.X}));
    // PKCS#8 carries no Y. A value left in `parts` from before must not pass for the one that
    // belongs to this X.
    parts.Y.Wipe();
    return CompleteReadKey(parts);
}

int ReadDsaPublicKey(std::string_view der, DsaKeyParts& parts) {
    return ReadNumberSequence(der, {&parts.P, &parts.Q, &parts.G, &parts.Y});
}

int ReadEcPrivateKey(std::string_view der, EcKeyParts& parts) {
    DerReader fields;
    RETURN_IF_ERROR(OpenPrivateKey(der, fields));
    // SEC 1 has the scalar's OCTET STRING here, PKCS#8 its algorithm. The wrapped structure has a
    // version of its own, so after the second OpenPrivateKey both forms stand at the scalar.
    if (fields.NextIs(DerTag::kSequence)) {
        AlgorithmIdentifier algorithm;
        std::string_view inner;
        RETURN_IF_ERROR(algorithm.Read(fields));
        RETURN_IF_ERROR(DecodeEcParameters(algorithm.parameters.View(), parts));
        RETURN_IF_ERROR(fields.ReadContent(DerTag::kOctetString, inner));
        RETURN_IF_ERROR(OpenPrivateKey(inner, fields));
    }
    return ReadSec1Fields(fields, parts);
}

int WriteRsaKey(const RsaKeyParts& parts, bool armour, SecretString& out) {
    if (!parts.HasPrivateKey()) {
        return WriteNumbers(false, {&parts.N, &parts.E}, armour, "RSA PUBLIC KEY", out);
    }
    return WriteNumbers(
        true,
        {&parts.N, &parts.E, &parts.D, &parts.P, &parts.Q, &parts.DP, &parts.DQ, &parts.InverseQ},
        armour, "RSA PRIVATE KEY", out);
}

int WriteDsaKey(const DsaKeyParts& parts, bool armour, SecretString& out) {
    // Y is derived in a copy, as the caller's parts are const.
    DsaKeyParts dsa;
    RETURN_IF_ERROR(dsa.CopyFrom(parts));
    RETURN_IF_ERROR(dsa.DerivePublicKey());
    const bool isPrivate = !dsa.X.IsEmpty();
    return WriteNumbers(isPrivate, {&dsa.P, &dsa.Q, &dsa.G, &dsa.Y, &dsa.X}, armour,
                        isPrivate ? "DSA PRIVATE KEY" : "DSA PUBLIC KEY", out);
}

int ExportTraditionalPrivateKey(const KeyMaterial& key, std::string_view password,
                                SecretString& out) {
    KeyMaterial complete;
    RETURN_IF_ERROR(CopyCompletedPrivate(key, complete));
    if (password.empty()) {
        return WriteKey(complete, true, out);
    }
    SecretString der;
    RETURN_IF_ERROR(WriteKey(complete, false, der));
    // WriteKey has already turned away kinds other than RSA and DSA, so whatever isn't RSA is DSA
    // here. The bytes to encrypt are the DER, not its PEM form.
    return WriteEncryptedTraditionalPem(
        der.View(), key.kind == Kind::Rsa ? "RSA PRIVATE KEY" : "DSA PRIVATE KEY", password, out);
}

int ExportTraditionalPublicKey(const KeyMaterial& key, ByteString& out) {
    KeyMaterial publicKey;
    SecretString text;
    RETURN_IF_ERROR(CopyCompleted(key, publicKey));
    // The writers choose the public structure by the absence of private parts. These go only after
    // CopyCompleted, since a missing Y can't be derived once X is wiped.
    publicKey.rsa.ClearPrivateParts();
    publicKey.dsa.X.Wipe();
    RETURN_IF_ERROR(WriteKey(publicKey, true, text));
    return out.AssignString(text);
}

int FinishKeyStructure(DerWriter& writer, bool armour, std::string_view tag, SecretString& out) {
    RETURN_IF_ERROR(writer.Finish(out));
    return armour ? WritePem(out.View(), tag, out) : 0;
}
