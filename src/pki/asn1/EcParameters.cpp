/*
 * Turns the parameters element of an EC key into a curve id. An identifier is looked up directly;
 * a sequence of written-out numbers is gathered into a CurveParameters, compared with the known
 * curves and dropped, so that just the id reaches the key parts.
 */
#include "pki/asn1/EcParameters.h"

#include "crypto/publickey/curves/CurveParameters.h"
#include "pki/asn1/DerReader.h"

namespace {

int ReadNumber(DerReader& reader, std::uint8_t tag, ByteString& number) {
    std::string_view content;
    RETURN_IF_ERROR(reader.ReadContent(tag, content));
    return number.Assign(content);
}

int ReadDomain(DerReader domain, CurveParameters& curve) {
    DerReader field, coefficients;
    RETURN_IF_ERROR(domain.Skip());  // the version
    RETURN_IF_ERROR(domain.Enter(DerTag::kSequence, field));
    RETURN_IF_ERROR(field.Skip());  // its type
    RETURN_IF_ERROR(ReadNumber(field, DerTag::kInteger, curve.field));
    RETURN_IF_ERROR(domain.Enter(DerTag::kSequence, coefficients));
    RETURN_IF_ERROR(ReadNumber(coefficients, DerTag::kOctetString, curve.a));
    RETURN_IF_ERROR(ReadNumber(coefficients, DerTag::kOctetString, curve.b));

    std::string_view base;
    RETURN_IF_ERROR(domain.ReadContent(DerTag::kOctetString, base));
    // A first byte of 4 marks an uncompressed point in SEC 1. The test also turns away an empty
    // string, for which the size less one would wrap around.
    if (!base.starts_with('\x04')) {
        return kDerMalformed;
    }
    // A point of 65 bytes gives a width of 32: x is bytes 1 to 32, and y starts at byte 33.
    const std::size_t width = (base.size() - 1) / 2;
    RETURN_IF_ERROR(curve.baseX.Assign(base.substr(1, width)));
    RETURN_IF_ERROR(curve.baseY.Assign(base.substr(1 + width)));
    return ReadNumber(domain, DerTag::kInteger, curve.order);
}

}  // namespace

int DecodeEcParameters(std::string_view der, EcKeyParts& parts) {
    DerElement element;
    RETURN_IF_ERROR(DerReader(der).Read(element));
    if (element.tag == DerTag::kOid) {
        ByteString oid;
        RETURN_IF_ERROR(element.ToOidText(oid));
        return parts.SetCurveByOid(oid.View());
    }
    if (element.tag != DerTag::kSequence) {
        return 0;
    }
    CurveParameters curve;
    if (const int code = ReadDomain(DerReader(element.content), curve); code != 0) {
        // The outer sequence was whole, so a part lacking inside it counts as malformed.
        return code == kDerMissing ? kDerMalformed : code;
    }
    const auto id = static_cast<CurveId>(curve.Identify());  // the first rows are numbered alike
    if (!IsPrimeCurve(id)) {
        return kDerMalformed;
    }
    parts.curveId = id;
    return 0;
}
