#include "auth/kerberos/KerberosReplies.h"

#include "auth/TaggedFields.h"

namespace {

// Whatever kind of string it is: the two lists differ in that.
int ReadOptional(const TaggedFields& fields, int number, std::optional<std::string_view>& content) {
    if (fields.Has(number)) {
        DerElement element;
        RETURN_IF_ERROR(DerReader(fields.Element(number)).Read(element));
        content = element.content;
    }
    return 0;
}

int ReadEntry(const TaggedFields& fields, PaData& entry) {
    RETURN_IF_ERROR(fields.GetInteger(1, entry.type));
    return fields.GetOctets(2, entry.value);
}

int ReadEntry(const TaggedFields& fields, EncTypeInfo& entry) {
    RETURN_IF_ERROR(fields.GetInteger(0, entry.type));
    RETURN_IF_ERROR(ReadOptional(fields, 1, entry.salt));
    return ReadOptional(fields, 2, entry.parameters);
}

template <class Entry>
int ParseList(std::string_view der, std::vector<Entry>& entries) {
    DerReader items;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, items));
    while (!items.AtEnd()) {
        TaggedFields fields;
        Entry entry;
        RETURN_IF_ERROR(fields.Read(items));
        RETURN_IF_ERROR(ReadEntry(fields, entry));
        entries.push_back(entry);
    }
    return 0;
}

}  // namespace

int KdcReply::Parse(std::string_view message) {
    TaggedFields fields, encrypted;
    RETURN_IF_ERROR(fields.Parse(message));
    paData = fields.Element(2);
    DerElement element;
    RETURN_IF_ERROR(DerReader(fields.Element(5)).Read(element));
    ticket = element.encoding;
    RETURN_IF_ERROR(fields.GetFields(6, encrypted));
    return encrypted.GetOctets(2, cipherText);
}

int KdcReplyPart::Parse(std::string_view plain) {
    TaggedFields fields, keyFields;
    RETURN_IF_ERROR(fields.Parse(plain));
    RETURN_IF_ERROR(fields.GetFields(0, keyFields));
    RETURN_IF_ERROR(keyFields.GetInteger(0, keyType));
    RETURN_IF_ERROR(keyFields.GetOctets(1, key));
    return fields.GetInteger(2, nonce);
}

int KrbError::Parse(std::string_view message) {
    TaggedFields fields;
    RETURN_IF_ERROR(fields.Parse(message));
    if (fields.GetOctets(12, data) != 0) {
        data = {};
    }
    return fields.GetInteger(6, code);
}

int ParsePaDataList(std::string_view der, std::vector<PaData>& entries) {
    return ParseList(der, entries);
}

int ParseEncTypeInfoList(std::string_view der, std::vector<EncTypeInfo>& entries) {
    return ParseList(der, entries);
}
