/*
 * Prints a parsed certificate request as indented text, in the order version, subject, public key,
 * attributes, signature. DumpRequest drives it; each helper appends its section to the same buffer
 * and hands back the first failing code, so after an error the buffer may hold the text up to that
 * point. Only the public bits of a curve key are read from DER here.
 */
#include "pki/certmgr/CertificateRequest.h"
#include "pki/keyfiles/KeyGeneration.h"
#include "pki/x509/Dumps.h"

namespace {

std::string_view Indent(std::size_t width) {
    // substr clamps, so a width beyond the literal gives the whole literal and no more; a deeper
    // level needs a longer one.
    return std::string_view("                    ").substr(0, width);
}

int DumpAlgorithm(std::string_view heading, const AlgorithmIdentifier& algorithm, ByteString& out) {
    return out.AppendAll(
        {heading, OidToName(algorithm.oid.View()), " (", algorithm.oid.View(), ")\n"});
}

int DumpNumber(std::string_view name, std::string_view bytes, ByteString& out) {
    RETURN_IF_ERROR(out.AppendAll({Indent(16), name, ":\n"}));
    return HexDump(bytes, {Indent(20)}, out);
}

int DumpExponent(std::string_view bytes, ByteString& out) {
    unsigned long long exponent = 0;
    // More than eight bytes don't fit the integer, so such an exponent is dumped as hex. DumpKey
    // strips leading zeros first, which keeps padding from counting here.
    if (bytes.size() > sizeof exponent) {
        return DumpNumber("Exponent", bytes, out);
    }
    for (const char byte : bytes) {
        // Big-endian: 01 00 01 grows from 1 to 256 to 65537. The cast keeps bytes from 0x80 up
        // from being sign-extended into the higher bits.
        exponent = exponent << 8 | static_cast<std::uint8_t>(byte);
    }
    return out.AppendFormat("                Exponent: %llu (0x%llx)\n", exponent, exponent);
}

int DumpKey(const CertificateRequest& request, ByteString& out) {
    const KeyMaterial& key = request.publicKey.key;
    RETURN_IF_ERROR(out.AppendFormat("                Public-Key: (%d bit)\n", KeySizeInBits(key)));
    if (key.kind == KeyMaterial::Kind::Rsa) {
        RETURN_IF_ERROR(DumpNumber("Modulus", key.rsa.N.View(), out));
        return DumpExponent(SignificantBytes(key.rsa.E.View()), out);
    }
    if (key.kind == KeyMaterial::Kind::Dsa) {
        RETURN_IF_ERROR(DumpNumber("pub", key.dsa.Y.View(), out));
        RETURN_IF_ERROR(DumpNumber("P", key.dsa.P.View(), out));
        RETURN_IF_ERROR(DumpNumber("Q", key.dsa.Q.View(), out));
        return DumpNumber("G", key.dsa.G.View(), out);
    }
    // Any other kind is shown by its encoded public bits: the outer SEQUENCE is entered, the
    // algorithm is skipped, and the BIT STRING after it is dumped.
    DerReader fields;
    std::string_view bits;
    RETURN_IF_ERROR(DerReader(request.publicKeyDer).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.Skip());
    RETURN_IF_ERROR(fields.ReadBitString(bits));
    return DumpNumber("pub", bits, out);
}

int DumpAttributes(const CertificateRequest& request, ByteString& out) {
    RETURN_IF_ERROR(out.Append("        Attributes:\n"));
    // Two passes put the requested extensions first, wherever they stand among the attributes; the
    // second prints the rest as raw hex.
    for (const auto& attribute : request.attributes) {
        if (attribute.oid.Equals(Oid::kExtensionRequest)) {
            RETURN_IF_ERROR(DumpRequestedExtensions(false, Indent(8), attribute.value, out));
        }
    }
    for (const auto& attribute : request.attributes) {
        if (!attribute.oid.Equals(Oid::kExtensionRequest)) {
            RETURN_IF_ERROR(out.AppendAll({Indent(8), attribute.oid.View(), "\n"}));
            RETURN_IF_ERROR(HexDump(attribute.value, {Indent(12)}, out));
        }
    }
    return 0;
}

}  // namespace

int DumpRequest(const CertificateRequest& request, ByteString& out) {
    RETURN_IF_ERROR(out.Format("Certificate Request:\n    Data:\n        Version: %d (0x%x)\n",
                               request.version, static_cast<unsigned>(request.version)));
    RETURN_IF_ERROR(out.AppendAll(
        {"        Subject: ", request.subject.View(), "\n        Subject Public Key Info:\n"}));
    RETURN_IF_ERROR(
        DumpAlgorithm("            Public Key Algorithm: ", request.publicKey.algorithm, out));
    RETURN_IF_ERROR(DumpKey(request, out));
    RETURN_IF_ERROR(DumpAttributes(request, out));
    RETURN_IF_ERROR(DumpAlgorithm("    Signature Algorithm: ", request.signatureAlgorithm, out));
    return HexDump(request.signature, {Indent(8)}, out);
}
