#include <algorithm>
#include <string>
#include <vector>

#include "pki/x509/DistinguishedName.h"
#include "runtime/text/TextHelpers.h"

namespace {

struct Attribute {
    std::string key;
    std::string_view value;
};

void SkipSpaces(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
}

bool TakeSeparator(std::string_view& text, char separator) {
    SkipSpaces(text);
    if (!text.starts_with(separator)) {
        return false;
    }
    text.remove_prefix(1);
    return true;
}

// A key or a value, which may be empty; a quoted one keeps its quotes.
std::string_view TakeWord(std::string_view& text) {
    SkipSpaces(text);
    const bool quoted = text.starts_with('"');
    const std::string_view ends = quoted ? "\"" : ",=";
    std::size_t end = text.find_first_of(ends, quoted ? 1 : 0);
    while (end != std::string_view::npos && end > 0 && text[end - 1] == '\\') {
        end = text.find_first_of(ends, end + 1);
    }
    const std::string_view word = text.substr(0, quoted && end < text.size() ? end + 1 : end);
    text.remove_prefix(word.size());
    return word.substr(0, word.find_last_not_of(' ') + 1);
}

std::string NormalKey(std::string_view word) {
    const std::string_view oid = AttributeShortNameToOid(word);
    std::string key = UpperCased(AttributeOidToShortName(oid));
    return key == "S" ? "ST" : oid == AttributeShortNameToOid("DC") ? "DC" : key;
}

bool ReadAttributes(std::string_view text, std::vector<Attribute>& attributes) {
    for (SkipSpaces(text); !text.empty(); SkipSpaces(text)) {
        const std::string_view key = TakeWord(text);
        if (key.empty() || !TakeSeparator(text, '=')) {
            return false;
        }
        attributes.push_back({NormalKey(key), TakeWord(text)});
        if (!TakeSeparator(text, ',') && !text.empty()) {
            return false;
        }
    }
    return true;
}

// As in a dictionary: case only decides between equal words, and then lower case comes first.
bool ComesBefore(const Attribute& a, const Attribute& b) {
    if (a.key != b.key) {
        return a.key < b.key;
    }
    if (EqualsNoCase(a.value, b.value)) {
        return a.value > b.value;
    }
    return std::lexicographical_compare(a.value.begin(), a.value.end(), b.value.begin(),
                                        b.value.end(), [](char x, char y) {
                                            return static_cast<std::uint8_t>(ToLowerAscii(x)) <
                                                   static_cast<std::uint8_t>(ToLowerAscii(y));
                                        });
}

}  // namespace

int NormalizeDistinguishedName(std::string_view text, ByteString& out) {
    std::vector<Attribute> attributes;
    if (!ReadAttributes(text, attributes)) {
        attributes.clear();
    }
    std::sort(attributes.begin(), attributes.end(), ComesBefore);
    ByteString joined;  // the text may lie in `out`
    for (const Attribute& attribute : attributes) {
        RETURN_IF_ERROR(joined.Append(joined.IsEmpty() ? "" : ","));
        RETURN_IF_ERROR(joined.Append(attribute.key));
        RETURN_IF_ERROR(joined.AppendChar('='));
        RETURN_IF_ERROR(joined.Append(attribute.value));
    }
    out = std::move(joined);
    return 0;
}
