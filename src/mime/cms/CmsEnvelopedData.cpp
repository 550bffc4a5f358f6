/*
 * Turns the DER of enveloped data into records, and writes recipient records back as DER. ParseDer
 * walks the outer SEQUENCE in order and gives the elements of the recipient SET to AddRecipient,
 * which parses those of key transport and flags the others. For OAEP, parsing spreads the
 * algorithm's parameters over the hash, mask and label fields, and encoding builds the parameters
 * from these fields again. A change to the fields therefore reaches the output, while a change to
 * the stored parameters does not.
 */
#include "mime/cms/CmsEnvelopedData.h"

#include "mime/cms/AlgorithmNames.h"
#include "mime/cms/CmsOids.h"
#include "mime/cms/RsaParameterFields.h"

namespace {

constexpr std::uint8_t kLabelTag = DerTag::ContextConstructed(2);

// The parameters of the algorithm in a field of OAEP, which stay empty without that field.
int ReadInnerParameters(DerReader& fields, std::uint8_t tag, ByteString& parameters) {
    // An absent field is no error: the caller takes empty parameters as the sign to keep its
    // default.
    if (!fields.NextIs(tag)) {
        return 0;
    }
    DerReader field;
    AlgorithmIdentifier algorithm;
    // The context tag is explicit, so it is opened first and the AlgorithmIdentifier is read from
    // inside it.
    RETURN_IF_ERROR(fields.Enter(tag, field));
    RETURN_IF_ERROR(algorithm.Read(field));
    parameters = std::move(algorithm.parameters);
    return 0;
}

}  // namespace

bool KeyTransRecipientInfo::IsOaep() const {
    return keyEncryptionAlgorithm.oid.Equals(Oid::kRsaesOaep);
}

// Without parsed parameters this yields SHA-1 for both hashes and an empty label, the defaults of
// the fields.
OaepParameters KeyTransRecipientInfo::GetOaepParameters() const {
    return {oaepLabel.View(), OidToAlgorithmName(oaepHashAlgorithm.oid.View()),
            OidToAlgorithmName(oaepMaskHashAlgorithm.oid.View())};
}

int KeyTransRecipientInfo::Parse(std::string_view der) {
    *this = {};
    DerReader fields;
    std::string_view key;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.ReadInteger(version));
    // The base resets itself here, but only its own part, so the version read just before
    // survives.
    RETURN_IF_ERROR(CmsPartyId::Read(fields));
    RETURN_IF_ERROR(keyEncryptionAlgorithm.Read(fields));
    // This has to follow the reading of the algorithm, because both IsOaep and the parameters come
    // from it. For other algorithms the OAEP fields keep their defaults.
    RETURN_IF_ERROR(IsOaep() ? ParseOaepParameters() : 0);
    RETURN_IF_ERROR(fields.ReadContent(DerTag::kOctetString, key));
    return encryptedKey.Assign(key);
}

int KeyTransRecipientInfo::ParseOaepParameters() {
    DerReader fields(keyEncryptionAlgorithm.parameters.View());
    // Parameters that are absent or not a SEQUENCE leave SHA-1 and the empty label in force.
    if (!fields.NextIs(DerTag::kSequence)) {
        return 0;
    }
    // The reader is replaced by one for the content of the SEQUENCE. The three optional fields are
    // then taken in the order of their tags, 0, 1 and 2.
    RETURN_IF_ERROR(fields.Enter(DerTag::kSequence, fields));
    if (fields.NextIs(DerTag::ContextConstructed(0))) {
        DerReader field;
        RETURN_IF_ERROR(fields.Enter(DerTag::ContextConstructed(0), field));
        RETURN_IF_ERROR(oaepHashAlgorithm.Read(field));
    }
    ByteString mask, label;
    RETURN_IF_ERROR(ReadInnerParameters(fields, DerTag::ContextConstructed(1), mask));
    // The parameters of the mask algorithm are themselves an AlgorithmIdentifier, the one of the
    // hash, hence the second parse.
    RETURN_IF_ERROR(mask.IsEmpty() ? 0 : oaepMaskHashAlgorithm.ParseDer(mask.View()));
    RETURN_IF_ERROR(ReadInnerParameters(fields, kLabelTag, label));
    DerElement element;
    // The label sits in an OCTET STRING: from the parameters 04 02 AB CD the content AB CD is
    // kept. Without the field, element stays as constructed and the label becomes empty.
    RETURN_IF_ERROR(label.IsEmpty() ? 0 : DerReader(label.View()).Read(element));
    return oaepLabel.Assign(element.content);
}

int KeyTransRecipientInfo::Encode(DerWriter& writer) const {
    writer.DerOpenConstructed();
    writer.DerAppendInteger(version);
    CmsPartyId::Encode(writer);
    if (IsOaep()) {
        EncodeOaepAlgorithm(writer);
    } else {
        keyEncryptionAlgorithm.Encode(writer, true);
    }
    writer.DerAppendString(encryptedKey.View());
    return writer.DerCloseConstructed();
}

// An empty label is written although it is the default: partners have always got it.
void KeyTransRecipientInfo::EncodeOaepAlgorithm(DerWriter& writer) const {
    writer.DerOpenConstructed();
    writer.DerAppendOid(Oid::kRsaesOaep);
    writer.DerOpenConstructed();
    // SHA-1 is the default in the ASN.1 definition, and DER leaves defaults out. With SHA-1 for
    // both hashes the parameters hold just the label field.
    if (!oaepHashAlgorithm.oid.Equals(Oid::kSha1)) {
        WriteHashField(oaepHashAlgorithm.oid.View(), true, writer);
    }
    if (!oaepMaskHashAlgorithm.oid.Equals(Oid::kSha1)) {
        WriteMaskField(oaepMaskHashAlgorithm.oid.View(), writer);
    }
    writer.DerOpenConstructed(kLabelTag);
    writer.DerOpenConstructed();
    writer.DerAppendOid(Oid::kOaepLabel);
    writer.DerAppendString(oaepLabel.View());
    // Four levels are open here: the algorithm, its parameters, the label field and the
    // AlgorithmIdentifier inside that. The count must follow when the nesting changes.
    for (int open = 4; open > 0; --open) {
        writer.DerCloseConstructed();
    }
}

// The copies run one after another, so after an error the members before the failing one already
// hold the new values.
int KeyTransRecipientInfo::CopyFrom(const KeyTransRecipientInfo& source) {
    CmsPartyId::operator=(source);
    version = source.version;
    RETURN_IF_ERROR(keyEncryptionAlgorithm.CopyFrom(source.keyEncryptionAlgorithm));
    RETURN_IF_ERROR(encryptedKey.AssignString(source.encryptedKey));
    RETURN_IF_ERROR(oaepHashAlgorithm.CopyFrom(source.oaepHashAlgorithm));
    RETURN_IF_ERROR(oaepMaskHashAlgorithm.CopyFrom(source.oaepMaskHashAlgorithm));
    return oaepLabel.AssignString(source.oaepLabel);
}

int CmsEnvelopedData::AddRecipient(std::string_view der) {
    // In the CHOICE of recipient kinds key transport is the one without a context tag, so a plain
    // SEQUENCE identifies it.
    if (!DerReader(der).NextIs(DerTag::kSequence)) {
        hasOtherRecipients = true;
        return 0;
    }
    // The record joins the list before it is parsed, so after an error the last entry may be half
    // filled.
    return recipientInfos.emplace_back().Parse(der);
}

int CmsEnvelopedData::ParseDer(std::string_view der) {
    *this = {};
    DerReader fields, recipients;
    DerElement element;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, fields));
    // The elements are counted on a copy, which leaves fields standing before the version. A
    // fourth element, such as originator information or unprotected attributes, ends in
    // kDerMissing.
    DerReader behind = fields;
    RETURN_IF_ERROR(behind.Skip(3));
    RETURN_IF_ERROR(behind.AtEnd() ? 0 : kDerMissing);
    RETURN_IF_ERROR(fields.ReadInteger(version));
    RETURN_IF_ERROR(fields.Enter(DerTag::kSet, recipients));
    while (!recipients.AtEnd()) {
        RETURN_IF_ERROR(recipients.Read(element));
        // The whole encoding is passed on, since AddRecipient decides by the tag.
        RETURN_IF_ERROR(AddRecipient(element.encoding));
    }
    RETURN_IF_ERROR(fields.Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.ReadOid(contentType));
    RETURN_IF_ERROR(contentEncryptionAlgorithm.Read(fields));
    // The ciphertext has an implicit tag, so in the primitive form its content is the bytes
    // themselves, with no OCTET STRING header inside.
    RETURN_IF_ERROR(fields.Read(element));
    return encryptedContent.Assign(element.content);
}
