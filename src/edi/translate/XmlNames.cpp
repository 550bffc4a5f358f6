#include "edi/translate/XmlNames.h"

#include "runtime/TextHelpers.h"

int MakeXmlName(std::string_view name, char prefix, ByteString& out) {
    if (name.empty()) {
        return 0;
    }
    const char first = name.front();
    if (first != '_' && !IsAsciiLetter(first)) {
        RETURN_IF_ERROR(out.AppendChar(prefix));
    }
    const std::int64_t start = out.Length();
    RETURN_IF_ERROR(out.Append(name));
    char* text = out.Data() + start;
    for (std::size_t i = 0; i < name.size(); ++i) {
        const char byte = text[i];
        if (!IsAsciiLetter(byte) && !IsAsciiDigit(byte) && byte != '-' && byte != '.') {
            text[i] = '_';
        }
    }
    return 0;
}

int TransactionSetName(const SchemaTransactionSet* schema, ByteString& out) {
    if (schema == nullptr) {
        return out.Append("TX-NoSchema");
    }
    return out.Append("TX-" + schema->version + "-" + schema->docType);
}

int FindTransactionSetName(const SchemaNode* node, ByteString& out) {
    while (node != nullptr && node->Kind() != SchemaNodeKind::TransactionSet) {
        node = node->Parent();
    }
    return TransactionSetName(static_cast<const SchemaTransactionSet*>(node), out);
}
