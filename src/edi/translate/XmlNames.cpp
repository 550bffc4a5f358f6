/*
 * Makes XML names of the tags and ids of EDI and its schemas, and recognizes those names when they
 * come back. One table of bytes serves the check, the replacement and the comparison, so the three
 * agree on what a name may hold. The conversion loses information, since different ids can give
 * one name.
 */
#include "edi/translate/XmlNames.h"

#include <algorithm>
#include <array>

#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::array<bool, 256> MakeNameBytes() {
    std::array<bool, 256> bytes{};
    for (int c = 0; c < 256; ++c) {
        const char byte = static_cast<char>(c);
        // The colon is left out, since XML readers take it as the end of a namespace prefix.
        bytes[c] =
            IsAsciiLetter(byte) || IsAsciiDigit(byte) || byte == '-' || byte == '_' || byte == '.';
    }
    return bytes;
}
constexpr std::array<bool, 256> kNameBytes = MakeNameBytes();

bool IsNameByte(char byte) {
    return kNameBytes[static_cast<unsigned char>(byte)];
}
bool IsNameStart(char byte) {
    return byte == '_' || IsAsciiLetter(byte);
}

}  // namespace

bool IsXmlName(std::string_view name) {
    return !name.empty() && IsNameStart(name.front()) &&
           std::all_of(name.begin(), name.end(), IsNameByte);
}

int MakeXmlName(std::string_view name, char prefix, ByteString& out) {
    if (name.empty()) {
        return 0;
    }
    // The prefix comes in front and replaces nothing: with S, 9A becomes S9A and #1 becomes S_1.
    if (!IsNameStart(name.front())) {
        RETURN_IF_ERROR(out.AppendChar(prefix));
    }
    // Only the new part is changed, as the text may already hold markup.
    const std::int64_t start = out.Length();
    RETURN_IF_ERROR(out.Append(name));
    std::replace_if(
        out.Data() + start, out.Data() + out.Length(), [](char c) { return !IsNameByte(c); }, '_');
    return 0;
}

int UseXmlName(std::string_view& name, char prefix, ByteString& buffer) {
    if (IsXmlName(name)) {
        return 0;
    }
    buffer.Clear();
    RETURN_IF_ERROR(MakeXmlName(name, prefix, buffer));
    name = buffer.View();
    return 0;
}

bool IsElementNameOf(std::string_view name, std::string_view id) {
    if (id.empty()) {
        return false;
    }
    // Drops the prefix that MakeXmlName put in front, so _0100 matches the id 0100.
    if (!IsNameStart(id.front()) && name.size() > id.size() && name.front() == kElementNamePrefix) {
        name.remove_prefix(1);
    }
    return std::equal(name.begin(), name.end(), id.begin(), id.end(), [](char shown, char own) {
        return shown == own || (shown == '_' && !IsNameByte(own));
    });
}

int TransactionSetName(const SchemaTransactionSet* schema, ByteString& out) {
    if (schema == nullptr) {
        return out.Append("TX-NoSchema");
    }
    return MakeXmlName("TX-" + schema->version + "-" + schema->docType, kElementNamePrefix, out);
}

int FindTransactionSetName(const SchemaNode* node, ByteString& out) {
    while (node != nullptr && node->Kind() != SchemaNodeKind::TransactionSet) {
        // Without a transaction set above it the node ends as null, which gives TX-NoSchema.
        node = node->Parent();
    }
    return TransactionSetName(static_cast<const SchemaTransactionSet*>(node), out);
}
