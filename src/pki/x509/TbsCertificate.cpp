/*
 * Reads the signed part of a certificate field by field in the fixed order of its sequence, and
 * writes it again from the same structure. Names, serial number and public key are kept twice:
 * decoded for use, and as views of their encoding, which writing copies out unchanged. The parsed
 * bytes must therefore outlive the structure. Times, algorithm and extensions are encoded anew.
 */
#include "pki/x509/TbsCertificate.h"

#include "pki/x509/DistinguishedName.h"
#include "pki/x509/X509Time.h"

namespace {

constexpr std::uint8_t kVersionTag = DerTag::ContextConstructed(0);
constexpr std::uint8_t kExtensionsTag = DerTag::ContextConstructed(3);

int ReadVersionAndSerial(DerReader& fields, TbsCertificate& tbs) {
    // The version is optional, and without it the field keeps its 0, which means version 1. A0 03
    // 02 01 02 gives 2.
    if (fields.NextIs(kVersionTag)) {
        DerReader wrapper;
        RETURN_IF_ERROR(fields.Enter(kVersionTag, wrapper));
        RETURN_IF_ERROR(wrapper.ReadInteger(tbs.version));
    }
    DerElement serial;
    std::string_view magnitude;
    RETURN_IF_ERROR(fields.Read(serial));
    RETURN_IF_ERROR(serial.ToUnsignedInteger(magnitude));
    // The view spans tag, length and content, so the serial can be written back as it was. For 02
    // 02 00 C1 the hex text is "c1".
    tbs.serialElement = serial.encoding;
    return tbs.serialHex.AppendHexLower(magnitude.data(), std::ssize(magnitude));
}

int ReadName(DerReader& fields, std::string_view& der, ByteString& text) {
    DerElement name;
    RETURN_IF_ERROR(fields.Read(name));
    der = name.encoding;
    return DistinguishedNameToText(der, text);
}

int ReadValidity(DerReader& fields, TbsCertificate& tbs) {
    DerReader times;
    RETURN_IF_ERROR(fields.Enter(DerTag::kSequence, times));
    for (ByteString* text : {&tbs.notBefore, &tbs.notAfter}) {
        DerElement time;
        RETURN_IF_ERROR(times.Read(time));
        // The tag goes along because a time may be a UTCTime or a GeneralizedTime, with two or
        // four digits for the year.
        RETURN_IF_ERROR(ReadTimeValue(time.content, time.tag, *text));
    }
    return 0;
}

// Unique identifiers may stand before the extensions.
int ReadOptionalFields(DerReader& fields, ExtensionList& extensions) {
    for (DerElement element; !fields.AtEnd();) {
        RETURN_IF_ERROR(fields.Read(element));
        // Elements with another tag are read and skipped. The extensions are a sequence inside the
        // tagged element, hence the second Enter.
        if (element.tag == kExtensionsTag && !element.content.empty()) {
            DerReader list;
            RETURN_IF_ERROR(DerReader(element.content).Enter(DerTag::kSequence, list));
            RETURN_IF_ERROR(ReadExtensions(list, extensions));
        }
    }
    return 0;
}

}  // namespace

// Meant for a fresh object, as the serial's hex is appended. After an error the fields read so far
// stay filled.
int TbsCertificate::Parse(std::string_view der) {
    DerReader fields;
    DerElement key;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(ReadVersionAndSerial(fields, *this));
    RETURN_IF_ERROR(signatureAlgorithm.Read(fields));
    RETURN_IF_ERROR(ReadName(fields, issuerDer, issuer));
    RETURN_IF_ERROR(ReadValidity(fields, *this));
    RETURN_IF_ERROR(ReadName(fields, subjectDer, subject));
    RETURN_IF_ERROR(fields.Read(key));
    publicKeyDer = key.encoding;
    RETURN_IF_ERROR(ParsePublicKeyInfo(publicKeyDer, publicKey));
    return ReadOptionalFields(fields, extensions);
}

int EncodeSignatureAlgorithm(const AlgorithmIdentifier& algorithm, DerWriter& writer) {
    constexpr std::string_view kPkcs1 = "1.2.840.113549.1.1.";
    // RSA signature OIDs share this prefix: 1.2.840.113549.1.1.11 gets parameters even if none are
    // stored. For ECDSA with SHA-256, 1.2.840.10045.4.3.2, they are left out unless the algorithm
    // brought some.
    return algorithm.Encode(writer,
                            algorithm.oid.StartsWith(kPkcs1) || !algorithm.parameters.IsEmpty());
}

int EncodeTbsCertificate(const TbsCertificate& tbs, DerWriter& writer) {
    writer.DerOpenConstructed();
    writer.DerOpenConstructed(kVersionTag);
    writer.DerAppendInteger(tbs.version);
    writer.DerCloseConstructed();
    writer.Append(tbs.serialElement);
    EncodeSignatureAlgorithm(tbs.signatureAlgorithm, writer);
    writer.Append(tbs.issuerDer);
    writer.DerOpenConstructed();
    WriteTimeValue(tbs.notBefore.View(), writer);
    WriteTimeValue(tbs.notAfter.View(), writer);
    writer.DerCloseConstructed();
    writer.Append(tbs.subjectDer);
    writer.Append(tbs.publicKeyDer);
    // An empty list leaves out the whole tagged element, since the standard allows no empty
    // sequence of extensions.
    if (!tbs.extensions.empty()) {
        writer.DerOpenConstructed(kExtensionsTag);
        EncodeExtensions(tbs.extensions, writer);
        writer.DerCloseConstructed();
    }
    // The results of the calls above are not looked at; the caller learns of an error from this
    // last one.
    return writer.DerCloseConstructed();
}
