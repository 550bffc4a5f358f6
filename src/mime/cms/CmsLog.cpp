/*
 * Formats certificates, signers and recipients as labelled lines and passes them to a LogSink. The
 * public dump functions build a Dump from the sink and the category and ask IsOn before they
 * format anything; the printing helpers in the unnamed namespace rely on that check. Lines end up
 * in LogText, which joins the pieces and drops the line for a null sink or a failed join, so
 * callers learn of no failure. LogEnvelope goes without the check of IsOn, and LogStageData hands
 * raw bytes to the sink instead of lines.
 */
#include "mime/cms/CmsLog.h"

#include "mime/cms/AlgorithmNames.h"
#include "mime/cms/CmsOids.h"
#include "runtime/codec/Escapes.h"

namespace {

using std::to_string;

constexpr int kDumpLevel = 2;
constexpr int kDataLevel = 3;

// Writes the lines of one dump.
struct Dump {
    LogSink* sink;
    const char* category;

    // Asked once at the start of a dump, because turning certificates and signatures into
    // hexadecimal costs time even if the sink then drops the lines. The null test comes first, as
    // the other two call the sink.
    bool IsOn() const {
        return sink != nullptr && sink->GetLogLevel() >= kDumpLevel && sink->IsDataLogOn();
    }
    // This does not ask IsOn itself. The pieces may view temporary strings, such as those of
    // to_string: they live until the end of the calling statement, and LogText has joined them by
    // then.
    void operator()(std::initializer_list<std::string_view> pieces) const {
        LogText(sink, kDumpLevel, pieces, category);
    }
};

// Walks the fields of the signed part until the one with the tag [1]. The result is a view into
// the bytes of the certificate, and is empty if the field is absent or the encoding cannot be
// read.
std::string_view FindIssuerUniqueId(const X509Certificate& certificate) {
    DerReader fields;
    DerElement field;
    bool reads = DerReader(certificate.tbsEncoded).Enter(DerTag::kSequence, fields) == 0;
    // The test runs before the first read, on a freshly constructed element. A failing read, also
    // the one behind the last field, ends the search.
    while (reads && field.tag != DerTag::Context(1)) {
        reads = fields.Read(field) == 0;
    }
    // The field is an implicitly tagged BIT STRING, so its content starts with the count of unused
    // bits: 81 03 00 AB CD gives 00 AB CD.
    return reads ? field.content : "";
}

void DumpExtendedCertificate(const Dump& dump, const ExtendedCertificate& extended) {
    dump({"CertInfoType ExtendedCertificate"});
    dump({"CMSVersion      : ", to_string(extended.version)});
    // DumpCertificate takes the sink and the category, not the Dump, and asks IsOn once more.
    DumpCertificate(dump.sink, dump.category, *extended.certificate);
    for (std::size_t index = 0; index < extended.attributes.size(); ++index) {
        const X509Extension& attribute = extended.attributes[index];
        // An attribute takes two lines with the same label, first its identifier and then its
        // value.
        dump({"UnauthAttrAlg ", to_string(index), "  : ", attribute.oid.View()});
        dump({"UnauthAttrAlg ", to_string(index), "  : ", HexText(attribute.value.View())});
    }
    dump({"SignatureAlg    : ", DescribeAlgorithm(extended.signatureAlgorithm.oid.View())});
    dump({"SignatureVal    : ", DescribeBytes(extended.signature.View())});
}

void DumpAttributes(const Dump& dump, const std::vector<CmsAttribute>& attributes, bool areSigned) {
    for (std::size_t index = 0; index < attributes.size(); ++index) {
        const CmsAttribute& attribute = attributes[index];
        // Just the first value of an attribute is logged, even if its set holds more.
        const std::string value = HexText(attribute.values.ViewAt(0));
        // The digest gets a label of its own, but still counts in the numbering. If it is the
        // third attribute, SignedAttr 0 and 1 are followed by the digest and then by SignedAttr 3.
        if (areSigned && attribute.type.Equals(Oid::kMessageDigest)) {
            dump({"Signed digest: ", value});
        } else {
            dump({areSigned ? "SignedAttr " : "UnsignedAttr ", to_string(index), " : (",
                  attribute.type.View(), ") ", value});
        }
    }
}

void DumpSignerInfo(const Dump& dump, const CmsSignerInfo& signer) {
    dump({"CMSVersion   : ", to_string(signer.version)});
    // A party is named either by issuer and serial number or by its key identifier, and an empty
    // key identifier means the former.
    if (signer.subjectKeyId.empty()) {
        // The issuer appears in its normalized form, so the line is blank behind the label if the
        // text is not a readable name.
        dump({"Issuer       : ", NormalizedName(signer.issuerText)});
        dump({"SerialNumber : ", HexText(signer.serialDer)});
    } else {
        dump({"SubjectKeyIdentifier : ", HexText(signer.subjectKeyId)});
    }
    dump({"DigestAlg    : ", DescribeAlgorithm(signer.digestAlgorithm.oid.View())});
    DumpAttributes(dump, signer.signedAttributes, true);
    dump({"SignatureAlg : ", DescribeAlgorithm(signer.signatureAlgorithm.oid.View())});
    RsassaPssParams pss;
    // The identifier is tested first, so parameters of other algorithms are never parsed as PSS.
    // If the parsing fails, the three lines are left out and the dump goes on.
    if (signer.signatureAlgorithm.oid.Equals(Oid::kRsassaPss) &&
        ParseRsassaPssParams(signer.signatureAlgorithm.parameters.View(), pss) == 0) {
        dump({"PSS sigAlgorithm:     ", pss.hashAlgorithm.oid.View()});
        dump({"PSS maskGenAlgorithm: ", pss.maskGenerationAlgorithm.View()});
        dump({"PSS saltLength:       ", to_string(pss.saltLength)});
    }
    dump({"SignatureVal : ", DescribeBytes(signer.signature.View())});
    DumpAttributes(dump, signer.unsignedAttributes, false);
}

}  // namespace

void LogText(LogSink* sink, int level, std::initializer_list<std::string_view> pieces,
             const char* category) {
    ByteString line;
    // The pieces become one string first, so the sink gets a whole line in a single call. If the
    // joining fails, the line is lost without notice.
    if (sink != nullptr && line.AppendAll(pieces) == 0) {
        sink->LogLine(level, line.Data(), category);
    }
}

void LogStageData(LogSink* sink, const char* suffix, std::string_view bytes) {
    // Empty data is not passed on, so a stage without bytes leaves no trace in the sink.
    if (sink != nullptr && !bytes.empty() && sink->IsDataLogOn()) {
        sink->LogData(suffix, bytes.data(), static_cast<int>(bytes.size()));
    }
}

std::string DescribeAlgorithm(std::string_view oid) {
    return std::string(oid).append(" (").append(OidToAlgorithmName(oid)).append(")");
}

std::string DescribeBytes(std::string_view bytes, std::string_view separator) {
    std::string text = "(";
    return text.append(to_string(bytes.size())).append(" bytes)").append(separator) +
           HexText(bytes);
}

// IsOn is not asked, so these two lines go to the sink even when it wants no data. The count
// covers the parsed recipients of key transport; kinds that were passed over show only in
// hasOtherRecipients.
void LogEnvelope(LogSink* sink, const char* category, const CmsEnvelopedData& envelope) {
    const Dump dump{sink, category};
    dump({"RecipientInfo count: ", to_string(envelope.recipientInfos.size())});
    dump({"ContentEncryptionAlg: ",
          DescribeAlgorithm(envelope.contentEncryptionAlgorithm.oid.View()), " "});
}

void DumpSignedDataCertificates(LogSink* sink, const char* category,
                                const CmsSignedData& signedData) {
    const Dump dump{sink, category};
    if (!dump.IsOn()) {
        return;
    }
    dump({"Certificate count: ", to_string(signedData.certificates.size())});
    for (std::size_t index = 0; index < signedData.certificates.size(); ++index) {
        const CertificateChainEntry& entry = signedData.certificates[index];
        dump({"-----BEGIN Certificate ", to_string(index), "-----"});
        // An entry with neither kind of certificate still gets its BEGIN and END lines, which
        // keeps the numbers in step with the list.
        if (entry.certificate != nullptr) {
            dump({"CertInfoType Certificate"});
            DumpCertificate(sink, category, *entry.certificate);
        } else if (entry.extended != nullptr) {
            DumpExtendedCertificate(dump, *entry.extended);
        }
        dump({"-----END Certificate ", to_string(index), "-----"});
    }
}

void DumpSignerInfos(LogSink* sink, const char* category, const CmsSignedData& signedData) {
    const Dump dump{sink, category};
    if (!dump.IsOn()) {
        return;
    }
    dump({"SignerInfo count : ", to_string(signedData.signerInfos.size())});
    for (std::size_t index = 0; index < signedData.signerInfos.size(); ++index) {
        dump({"-----BEGIN SignerInfo ", to_string(index), "-----"});
        DumpSignerInfo(dump, signedData.signerInfos[index]);
        dump({"-----END SignerInfo ", to_string(index), "-----"});
    }
}

// Serves callers from outside as well as the dumps of signed data above, so it has to ask IsOn
// itself.
void DumpCertificate(LogSink* sink, const char* category, const X509Certificate& certificate) {
    const Dump dump{sink, category};
    if (!dump.IsOn()) {
        return;
    }
    const TbsCertificate& tbs = certificate.tbs;
    dump({"Version          : ", to_string(tbs.version)});
    // The issuer is normalized and the subject is not, so the same name can look different in the
    // two lines of a self-signed certificate.
    dump({"Issuer           : ", NormalizedName(tbs.issuer.View())});
    dump({"SerialNumber     : ", tbs.serialHex.View()});
    dump({"Subject          : ", tbs.subject.View()});
    dump({"ValidityFrom     : ", tbs.notBefore.View()});
    dump({"ValidityTo       : ", tbs.notAfter.View()});
    dump({"PublicKeyAlg     : ", DescribeAlgorithm(tbs.publicKey.algorithm.oid.View())});
    if (const std::string_view uniqueId = FindIssuerUniqueId(certificate); !uniqueId.empty()) {
        dump({"IssuerUniqueID   : ", HexText(uniqueId)});
    }
    // The extensions are encoded again from the parsed records, one behind the other, and logged
    // as a single value without a SEQUENCE around them.
    DerWriter extensions;
    for (const X509Extension& extension : tbs.extensions) {
        EncodeExtension(extension, extensions);
    }
    if (!tbs.extensions.empty()) {
        dump({"Extensions       : ", HexText(extensions.View())});
    }
    dump({"SignatureAlg     : ", DescribeAlgorithm(certificate.signatureAlgorithm.oid.View())});
    dump({"SignatureVal     : ", DescribeBytes(certificate.signature)});
}

void DumpRecipientInfo(LogSink* sink, const char* category, const KeyTransRecipientInfo& recipient,
                       std::size_t index) {
    const Dump dump{sink, category};
    if (!dump.IsOn()) {
        return;
    }
    dump({"-----BEGIN RecipientInfo ", to_string(index), "-----"});
    dump({"CMSVersion      : ", to_string(recipient.version)});
    if (recipient.subjectKeyId.empty()) {
        // Unlike in the dump of a signer, the issuer is logged as the record holds it, without
        // normalizing.
        dump({"Issuer          : ", recipient.issuerText});
        dump({"SerialNumber    : ", HexText(recipient.serialDer)});
    } else {
        dump({"SubjectKeyIdentifier   : ", HexText(recipient.subjectKeyId)});
    }
    dump({"KeyEncryptionAlg: ", DescribeAlgorithm(recipient.keyEncryptionAlgorithm.oid.View())});
    // This line has level 3 while its neighbours have 2, so it bypasses the Dump. The empty
    // separator puts the hexadecimal text directly behind the closing bracket.
    LogText(sink, kDataLevel,
            {"EncryptedKey    : ", DescribeBytes(recipient.encryptedKey.View(), "")}, category);
    dump({"-----END RecipientInfo ", to_string(index), "-----"});
}
