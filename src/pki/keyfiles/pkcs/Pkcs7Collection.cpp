/*
 * Reads certificates out of PKCS#7 signed data and writes a list of them back in the same
 * structure. Read decodes base64 where it finds it; ReadCertificates then lets OpenSignedData step
 * down to the signed data and gathers the entries of its certificate field. The writer builds the
 * form that merely carries certificates, with neither content nor signers.
 */
#include "pki/keyfiles/pkcs/Pkcs7Collection.h"

#include "pki/asn1/DerReader.h"
#include "pki/asn1/DerWriter.h"
#include "pki/x509/CertificateChainEntry.h"
#include "runtime/codec/Base64.h"

namespace {

constexpr std::string_view kDataOid = "1.2.840.113549.1.7.1";
constexpr std::string_view kSignedDataOid = "1.2.840.113549.1.7.2";
constexpr std::uint8_t kFirstField = DerTag::ContextConstructed(0);

// Checks the type and leaves `fields` at the version. The reader is entered in place, so whatever
// follows in the outer structures is not looked at.
int OpenSignedData(std::string_view der, DerReader& fields) {
    ByteString type;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.ReadOid(type));
    RETURN_IF_ERROR(type.Equals(kSignedDataOid) ? 0 : kDerMalformed);
    RETURN_IF_ERROR(fields.Enter(kFirstField, fields));
    return fields.Enter(DerTag::kSequence, fields);
}

int ReadCertificates(std::string_view der, std::vector<CertificatePtr>& certificates) {
    DerReader fields;
    DerElement list;
    RETURN_IF_ERROR(OpenSignedData(der, fields));
    RETURN_IF_ERROR(fields.Skip(3));  // version, digest algorithms and content
    // The certificate field is optional. If it is missing, this reads the field after it, and the
    // tag check below refuses that.
    RETURN_IF_ERROR(fields.Read(list));
    RETURN_IF_ERROR(fields.Skip());  // the signers at least must follow
    if (list.tag != kFirstField) {
        return kDerMalformed;
    }
    for (DerReader choices(list.content); !choices.AtEnd();) {
        DerElement choice;
        CertificateChainEntry entry;
        RETURN_IF_ERROR(choices.Read(choice));
        RETURN_IF_ERROR(entry.Parse(choice.encoding));
        // An entry with neither pointer set adds nothing, and a list of such entries alone fails
        // at the end.
        if (entry.extended != nullptr) {
            certificates.push_back(entry.extended->certificate);
        } else if (entry.certificate != nullptr) {
            certificates.push_back(entry.certificate);
        }
    }
    return certificates.empty() ? kDerMalformed : 0;
}

}  // namespace

int Pkcs7Collection::Read(std::string_view bytes) {
    const bool isBase64 = IsBase64Content(bytes);
    ByteString decoded;
    if (isBase64) {
        RETURN_IF_ERROR(decoded.Assign(bytes));
        RETURN_IF_ERROR(decoded.Base64DecodeInPlace(false));
    }
    // Filled aside, so input that fails to parse leaves the earlier list and bytes in place.
    std::vector<CertificatePtr> certificates;
    RETURN_IF_ERROR(ReadCertificates(isBase64 ? decoded.View() : bytes, certificates));
    RETURN_IF_ERROR(bytes_.Assign(bytes));
    certificates_ = std::move(certificates);
    return 0;
}

int WritePkcs7Certificates(std::span<const CertificatePtr> certificates, ByteString& out) {
    DerWriter writer;
    writer.DerOpenConstructed();
    writer.DerAppendOid(kSignedDataOid);
    writer.DerOpenConstructed(kFirstField);
    writer.DerOpenConstructed();
    writer.DerAppendInteger(1);
    writer.DerAppendEmpty(DerTag::kSet);  // no digest algorithms
    writer.DerOpenConstructed();
    writer.DerAppendOid(kDataOid);
    writer.DerCloseConstructed();
    // An empty list leaves the whole optional field out. Read refuses such a file.
    if (!certificates.empty()) {
        writer.DerOpenConstructed(kFirstField);
        for (const CertificatePtr& certificate : certificates) {
            writer.Append(certificate->encoded.View());
        }
        writer.DerCloseConstructed();
    }
    writer.DerAppendEmpty(DerTag::kSet);  // no signers
    writer.DerCloseConstructed();
    writer.DerCloseConstructed();
    writer.DerCloseConstructed();
    return writer.Finish(out);
}
