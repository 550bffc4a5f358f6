/*
 * Converts public keys between KeyMaterial and the DER of a SubjectPublicKeyInfo, which is a
 * sequence of an algorithm and a bit string. Reading takes the algorithm first, because its OID
 * selects how the bits are understood and, for DSA and prime curves, its parameters are needed as
 * well. Writing goes by the kind of the key and works on copies wherever a missing public part may
 * have to be derived. Errors while writing are gathered in the DerWriter and come out when the
 * outer sequence is closed.
 */
#include "pki/x509/PublicKeyInfo.h"

#include "pki/asn1/EcParameters.h"
#include "pki/keyfiles/Pem.h"

namespace {

// Fills the numbers in the order of the list, which must be that of the encoding. The content is
// stored as it stands: 02 02 00 C1 gives 00 C1, with the sign byte.
int ReadNumbers(std::string_view der, std::initializer_list<SecretString*> numbers) {
    DerReader fields;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, fields));
    for (SecretString* number : numbers) {
        std::string_view content;
        RETURN_IF_ERROR(fields.ReadContent(DerTag::kInteger, content));
        RETURN_IF_ERROR(number->Assign(content));
    }
    return 0;
}

// P, Q and G come from the parameters of the algorithm, and only Y from the bit string.
int ReadDsaKey(std::string_view parameters, std::string_view bits, DsaKeyParts& key) {
    RETURN_IF_ERROR(ReadNumbers(parameters, {&key.P, &key.Q, &key.G}));
    std::string_view y;
    RETURN_IF_ERROR(DerReader(bits).ReadUnsignedInteger(y));
    return key.Y.Assign(y);
}

int ReadPoint(std::string_view parameters, std::string_view bits, EcKeyParts& key) {
    // Reset first, so that a curve left in the key from before can't pass the test below.
    key.curveId = CurveId::Unknown;
    const int code = DecodeEcParameters(parameters, key);
    // The curve decides, not the code: decoding may report something and still have found a usable
    // curve. Without one, a positive code is passed on, and anything else becomes kDerMalformed.
    if (!IsPrimeCurve(key.curveId)) {
        return code > 0 ? code : kDerMalformed;
    }
    return key.DecodePublicPoint(bits);
}

int ReadOctets(std::string_view oid, std::string_view bits, EcKeyParts& key) {
    RETURN_IF_ERROR(key.SetCurveByOid(oid));
    // These keys have no inner structure, so the length is the only check of their form. For
    // Ed25519 it is 32 bytes.
    if (std::ssize(bits) != CurveKeyLength(key.curveId)) {
        return EcKeyParts::kBadCurveOrKey;
    }
    return key.PublicOctets.Assign(bits);
}

int ReadKey(const AlgorithmIdentifier& algorithm, std::string_view bits, KeyMaterial& key) {
    key.kind = PublicKeyOidToKind(algorithm.oid.View());
    switch (key.kind) {
        case KeyMaterial::Kind::Rsa:
            return ReadNumbers(bits, {&key.rsa.N, &key.rsa.E});
        case KeyMaterial::Kind::Dsa:
            return ReadDsaKey(algorithm.parameters.View(), bits, key.dsa);
        case KeyMaterial::Kind::PrimeCurve:
            return ReadPoint(algorithm.parameters.View(), bits, key.ec);
        case KeyMaterial::Kind::OctetCurve:
            return ReadOctets(algorithm.oid.View(), bits, key.okp);
        // The caller still gets the algorithm, and can tell from the kind that the key was not
        // read.
        case KeyMaterial::Kind::None:
            break;
    }
    return 0;
}

void WriteNumbers(std::initializer_list<const SecretString*> numbers, DerWriter& writer) {
    writer.DerOpenConstructed();
    for (const SecretString* number : numbers) {
        writer.DerAppendUnsignedInteger(number->View());
    }
    writer.DerCloseConstructed();
}

// These write the algorithm and the key.

int WriteRsaKey(const RsaKeyParts& key, DerWriter& writer) {
    // The flag asks for the NULL parameters that an RSA key's algorithm carries.
    AlgorithmIdentifier{ByteString(Oid::kRsa), {}}.Encode(writer, true);
    writer.OpenBitString();
    WriteNumbers({&key.N, &key.E}, writer);
    return writer.DerCloseConstructed();
}

int WriteDsaKey(const DsaKeyParts& parts, DerWriter& writer) {
    // Deriving Y changes the key, and the caller's is const, so this is done on a copy.
    DsaKeyParts key;
    RETURN_IF_ERROR(key.CopyFrom(parts));
    RETURN_IF_ERROR(key.DerivePublicKey());
    writer.DerOpenConstructed();
    writer.DerAppendOid(Oid::kDsa);
    WriteNumbers({&key.P, &key.Q, &key.G}, writer);
    writer.DerCloseConstructed();
    writer.OpenBitString();
    writer.DerAppendUnsignedInteger(key.Y.View());
    return writer.DerCloseConstructed();
}

int WriteCurveKey(const EcKeyParts& parts, DerWriter& writer) {
    const bool isPoint = IsPrimeCurve(parts.curveId);
    // X25519 and X448 are neither, and are turned away before anything is written.
    if (!isPoint && !IsEdwardsCurve(parts.curveId)) {
        return KeyMaterial::kOtherKind;
    }
    EcKeyParts key;
    RETURN_IF_ERROR(key.CopyAll(parts));
    RETURN_IF_ERROR(key.DerivePublicKey());
    // Deriving can succeed without yielding a key, for instance when there is no private part to
    // start from.
    if (!key.HasPublicKey()) {
        return EcKeyParts::kBadCurveOrKey;
    }
    ByteString point;
    writer.DerOpenConstructed();
    // A prime curve is named by two OIDs, the general one for EC keys and then the curve as its
    // parameter. An Edwards curve has its own OID as the algorithm and no parameters.
    if (isPoint) {
        RETURN_IF_ERROR(key.EncodePublicPoint(false, point));
        writer.DerAppendOid(Oid::kEcPublicKey);
    }
    writer.DerAppendOid(OidFromCurveId(key.curveId));
    writer.DerCloseConstructed();
    return writer.DerAppendBitString(isPoint ? point.View() : key.PublicOctets.View());
}

int WriteKey(const KeyMaterial& key, DerWriter& writer) {
    switch (key.kind) {
        case KeyMaterial::Kind::Rsa:
            return WriteRsaKey(key.rsa, writer);
        case KeyMaterial::Kind::Dsa:
            return WriteDsaKey(key.dsa, writer);
        case KeyMaterial::Kind::PrimeCurve:
            return WriteCurveKey(key.ec, writer);
        case KeyMaterial::Kind::OctetCurve:
            return WriteCurveKey(key.okp, writer);
        case KeyMaterial::Kind::None:
            break;
    }
    return KeyMaterial::kOtherKind;
}

}  // namespace

int PublicKeyInfo::CopyFrom(const PublicKeyInfo& source) {
    RETURN_IF_ERROR(algorithm.CopyFrom(source.algorithm));
    return key.CopyFrom(source.key);
}

int ParsePublicKeyInfo(std::string_view der, PublicKeyInfo& info) {
    DerReader fields;
    std::string_view bits;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(info.algorithm.Read(fields));
    RETURN_IF_ERROR(fields.ReadBitString(bits));
    // Anything after the bit string is refused before the key is read; by then the algorithm has
    // been filled in.
    return fields.AtEnd() ? ReadKey(info.algorithm, bits, info.key) : kDerMissing;
}

int EncodePublicKeyInfo(const KeyMaterial& key, DerWriter& writer) {
    writer.DerOpenConstructed();
    // The code goes to the writer instead of being returned here, so closing the sequence reports
    // it.
    writer.Fail(WriteKey(key, writer));
    return writer.DerCloseConstructed();
}

int EncodePublicKey(const KeyMaterial& key, ByteString& out, bool asPem) {
    DerWriter writer;
    RETURN_IF_ERROR(EncodePublicKeyInfo(key, writer));
    return asPem ? WritePem(writer.View(), "PUBLIC KEY", out) : writer.Finish(out);
}
