#include "pki/x509/CertificateChainEntry.h"

namespace {

constexpr std::uint8_t kExtendedTag = DerTag::ContextConstructed(0);

int ReadExtendedCertificate(DerReader fields, ExtendedCertificate& extended) {
    std::string_view info, signature;
    RETURN_IF_ERROR(ReadSignedFields(fields, info, extended.signatureAlgorithm, signature));
    RETURN_IF_ERROR(extended.signature.Assign(signature));

    DerElement certificate;
    RETURN_IF_ERROR(DerReader(info).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.ReadInteger(extended.version));
    RETURN_IF_ERROR(fields.Read(certificate));
    RETURN_IF_ERROR(X509Certificate::ParseBytes(certificate.encoding, extended.certificate));
    RETURN_IF_ERROR(fields.Enter(DerTag::kSet, fields));
    return ReadExtensions(fields, extended.attributes);
}

}  // namespace

int EncodeExtendedCertificateInfo(const ExtendedCertificate& extended, DerWriter& writer) {
    if (extended.certificate == nullptr) {
        return writer.Fail(kDerCannotEncode);
    }
    writer.DerOpenConstructed();
    writer.DerAppendInteger(extended.version);
    EncodeCertificate(*extended.certificate, writer);
    EncodeExtensions(extended.attributes, writer, DerTag::kSet);
    return writer.DerCloseConstructed();
}

int EncodeExtendedCertificate(const ExtendedCertificate& extended, DerWriter& writer,
                              std::uint8_t tag) {
    writer.DerOpenConstructed(tag);
    EncodeExtendedCertificateInfo(extended, writer);
    EncodeSignatureAlgorithm(extended.signatureAlgorithm, writer);
    writer.DerAppendBitString(extended.signature.View());
    return writer.DerCloseConstructed();
}

int CertificateChainEntry::Parse(std::string_view der) {
    *this = {};
    DerReader reader(der);
    if (reader.NextIs(DerTag::kSequence)) {
        return X509Certificate::ParseBytes(der, certificate);
    }
    if (reader.NextIs(kExtendedTag)) {
        auto parsed = std::make_shared<ExtendedCertificate>();
        RETURN_IF_ERROR(reader.Enter(kExtendedTag, reader));
        RETURN_IF_ERROR(ReadExtendedCertificate(reader, *parsed));
        extended = std::move(parsed);
    }
    return 0;
}

int CertificateChainEntry::Encode(DerWriter& writer) const {
    if (certificate != nullptr) {
        return EncodeCertificate(*certificate, writer);
    }
    return extended != nullptr ? EncodeExtendedCertificate(*extended, writer, kExtendedTag)
                               : writer.Status();
}
