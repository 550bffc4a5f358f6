/*
 * Splits a parameter list into items and turns whatever is said about one name, in however many
 * RFC 2231 sections, into a single value. NextHeaderParameter cuts the items, SectionName reads
 * the marks of a name, and Sections collects views of the raw texts until Join unquotes, decodes
 * and converts them. Single lookups and the rewriting of a whole list both go through Sections, so
 * they agree on which duplicate counts. The views need the caller's text to stay unchanged until
 * Join has run.
 */
#include "mime/headers/HeaderParameters.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "mime/headers/EncodedWords.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/codec/Escapes.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::size_t kNone = std::string_view::npos;

bool StartsWithEscape(std::string_view text) {
    return text.starts_with("\\\"") || text.starts_with("\\\\");
}

// Cuts at the first separator outside quotes and drops it from the text: `a="x;y";b=1` gives
// `a="x;y"` and leaves `b=1`. Without a closing quote the item runs to the end.
std::string_view TakeItem(std::string_view& text, char separator) {
    bool quoted = false;
    std::size_t end = 0;
    while (end < text.size() && (quoted || text[end] != separator)) {
        quoted = quoted != (text[end] == '"');
        // Inside quotes an escape is stepped over whole, so that the quote in \" does not end the
        // string.
        end += quoted && StartsWithEscape(text.substr(end)) ? 2 : 1;
    }
    const std::string_view item = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    return item;
}

// The text starts behind the opening quote, and may lack the closing one.
int AppendQuotedValue(ByteString& value, std::string_view text) {
    for (std::size_t at = 0; at < text.size() && text[at] != '"'; ++at) {
        // Steps onto the escaped character, which is then appended without being tested as a
        // closing quote.
        at += StartsWithEscape(text.substr(at)) ? 1 : 0;
        if (text[at] != '\r' && text[at] != '\n') {
            RETURN_IF_ERROR(value.AppendChar(text[at]));
        }
    }
    return 0;
}

// Takes charset'language' from the front of an extended value, if it is there.
void TakeCharset(std::string_view& text, int& codePage) {
    const std::size_t first = text.find('\'');
    const std::size_t second = first == kNone ? kNone : text.find('\'', first + 1);
    if (second == kNone) {
        return;
    }
    // An unknown charset leaves `codePage` as it was, yet its prefix is removed all the same,
    // together with the language.
    if (const int named = CodePageOfCharset(text.substr(0, first)); named >= 0) {
        codePage = named;
    }
    text.remove_prefix(second + 1);
}

int AppendPercentDecoded(ByteString& out, std::string_view text) {
    for (std::size_t at = 0; at < text.size(); ++at) {
        // A "%" without two hex digits behind it is kept as text, so "100%" stays "100%".
        const bool mayBeEscape = text[at] == '%' && text.size() - at > 2;
        const int byte = mayBeEscape ? HexPairToByte(text[at + 1], text[at + 2]) : -1;
        RETURN_IF_ERROR(out.AppendChar(byte < 0 ? text[at] : static_cast<char>(byte)));
        at += byte < 0 ? 0 : 2;
    }
    return 0;
}

// "name", "name*", "name*2" or "name*2*".
struct SectionName {
    // "name*2*" loses its last star and becomes extended, then gives the base "name" and the
    // number 2; "name*" gets the number 0. A tail that is not a number of one to four digits stays
    // in the base, so "name*12345" is a name of its own.
    explicit SectionName(std::string_view name) : base(name) {
        constexpr std::size_t kMostDigits = 4;
        isExtended = base.ends_with('*');
        if (isExtended) {
            base.remove_suffix(1);
            number = 0;
        }
        const std::size_t star = base.rfind('*');
        // Without the test for kNone, `star + 1` would wrap to 0 and a name made of digits would
        // pass for a section number.
        const std::string_view digits = star == kNone ? std::string_view() : base.substr(star + 1);
        std::uint64_t parsed = 0;
        if (!digits.empty() && digits.size() <= kMostDigits && ParseDecimalU64(digits, parsed)) {
            base = base.substr(0, star);
            number = static_cast<int>(parsed);
        }
    }

    std::string_view base;
    std::optional<int> number;  // none for a plain parameter
    bool isExtended;
};

// All that a list says about one name.
class Sections {
public:
    void Add(const SectionName& name, std::string_view text) {
        if (name.number) {
            // The first section of a number wins, as the first plain text does below. "name*" and
            // "name*0" both have number 0 and compete for one place.
            sections_.try_emplace(*name.number, Section{text, name.isExtended});
        } else if (!plain_) {
            plain_ = text;
        }
    }

    int Join(int codePage, UnquotedValue unquoted, ParameterValue& value) const {
        value.isRfc2231 = !sections_.empty();
        value.found = value.isRfc2231 || plain_.has_value();
        if (!value.isRfc2231) {
            return TakeParameterValue(plain_.value_or(""), value.text, unquoted);
        }
        ByteString joined;
        ByteString piece;
        int source = kNoCodePage;
        // The map yields the sections by number, so they join in sequence even when written out of
        // order. Only the first can carry a charset; apostrophes in later ones are data.
        for (const auto& [number, section] : sections_) {
            RETURN_IF_ERROR(TakeParameterValue(section.text, piece, unquoted));
            std::string_view text = piece.View();
            if (section.isExtended && number == sections_.begin()->first) {
                TakeCharset(text, source);
            }
            RETURN_IF_ERROR(section.isExtended ? AppendPercentDecoded(joined, text)
                                               : joined.Append(text));
        }
        // Converted once, after joining, because a multibyte character may be split between two
        // sections.
        return ConvertCodePage(joined.View(), source, codePage, value.text);
    }

private:
    struct Section {
        std::string_view text;
        bool isExtended;
    };

    std::optional<std::string_view> plain_;
    std::map<int, Section> sections_;
};

}  // namespace

bool NextHeaderParameter(std::string_view& text, HeaderParameter& parameter, char separator) {
    while (!text.empty()) {
        const std::string_view item = TakeItem(text, separator);
        const std::size_t equals = item.find_first_of("=\"");
        // Passes over an item that has no "=", nothing before it, or a quote first, as an "="
        // inside a quoted string separates nothing. It also makes sure that `item[equals - 1]`
        // exists below.
        if (equals == kNone || equals == 0 || item[equals] != '=') {
            continue;
        }
        parameter.name = Trimmed(item.substr(0, equals));
        parameter.text = item.substr(equals + 1);
        parameter.hasBlankAtEquals = IsBlankOrTab(item[equals - 1]) ||
                                     (!parameter.text.empty() && IsBlankOrTab(parameter.text[0]));
        return true;
    }
    return false;
}

int TakeParameterValue(std::string_view text, ByteString& value, UnquotedValue unquoted) {
    text = Trimmed(text);
    ByteString taken;
    if (text.starts_with('"')) {
        RETURN_IF_ERROR(AppendQuotedValue(taken, text.substr(1)));
    } else {
        const auto end = std::find_if(text.begin(), text.end(), [unquoted](char c) {
            const bool isKept = unquoted == UnquotedValue::KeepsBlanks && IsFoldChar(c);
            // The cast keeps bytes above 127 from being negative and ending the value like control
            // characters. The ";" can still turn up here when the list was cut at another
            // separator.
            return c == ';' || (static_cast<unsigned char>(c) <= ' ' && !isKept);
        });
        RETURN_IF_ERROR(AppendUnfolded(taken, Trimmed({text.begin(), end})));
    }
    // Assigned last, so that `text` may point into `value` and a failure leaves it unchanged.
    value = std::move(taken);
    return 0;
}

int FindHeaderParameter(std::string_view parameters, std::string_view name, ParameterValue& value,
                        int codePage, UnquotedValue unquoted) {
    Sections sections;
    for (HeaderParameter parameter; NextHeaderParameter(parameters, parameter);) {
        if (const SectionName section(parameter.name); EqualsNoCase(section.base, name)) {
            sections.Add(section, parameter.text);
        }
    }
    return sections.Join(codePage, unquoted, value);
}

int FindDecodedParameter(std::string_view parameters, std::string_view name, int codePage,
                         ByteString& value) {
    ParameterValue found;
    RETURN_IF_ERROR(FindHeaderParameter(parameters, name, found, codePage));
    if (!found.found) {
        return 0;
    }
    // An RFC 2231 value is already decoded; a second decoding would alter text that merely looks
    // like an encoded word.
    return found.isRfc2231 ? value.AssignString(found.text)
                           : DecodeWordsInto(value, found.text.View(), codePage);
}

int FindBoundary(std::string_view parameters, bool allowBlanks, ByteString& boundary) {
    // A copy, because the lookup below needs the whole list again. One "boundary" with a blank at
    // its "=" empties the result, even behind another that has none.
    std::string_view rest = parameters;
    for (HeaderParameter parameter; !allowBlanks && NextHeaderParameter(rest, parameter);) {
        if (parameter.hasBlankAtEquals && EqualsNoCase(parameter.name, "boundary")) {
            boundary.Clear();
            return 0;
        }
    }
    ParameterValue found;
    RETURN_IF_ERROR(FindHeaderParameter(parameters, "boundary", found));
    BlankLineEnds(found.text);
    boundary = std::move(found.text);
    return 0;
}

int DecodeContinuedParameters(std::string_view parameters, ByteString& out, int codePage,
                              bool& isRfc2231, char separator) {
    std::vector<std::pair<std::string_view, Sections>> named;
    std::map<std::string, std::size_t> places;
    for (HeaderParameter parameter; NextHeaderParameter(parameters, parameter, separator);) {
        const SectionName section(parameter.name);
        // `places` maps the lower-cased name to its index in `named`, which keeps the order and
        // spelling of the first appearance: `a*1=y; b=2; A*0=x` becomes `a="xy"; b="2"`.
        const auto [place, isNew] = places.try_emplace(LowerCased(section.base), named.size());
        if (isNew) {
            named.emplace_back(section.base, Sections());
        }
        named[place->second].second.Add(section, parameter.text);
    }
    ByteString rewritten;
    isRfc2231 = false;
    for (const auto& [name, sections] : named) {
        ParameterValue value;
        RETURN_IF_ERROR(sections.Join(codePage, UnquotedValue::KeepsBlanks, value));
        isRfc2231 = isRfc2231 || value.isRfc2231;
        RETURN_IF_ERROR(rewritten.AppendAll({rewritten.IsEmpty() ? "" : "; ", name, "="}));
        RETURN_IF_ERROR(AppendQuotedString(rewritten, value.text.View()));
    }
    out = std::move(rewritten);
    return 0;
}

int DecodeRfc2231Value(ByteString& text, int targetCodePage, int& sourceCodePage) {
    std::string_view encoded = text.View();
    TakeCharset(encoded, sourceCodePage);
    // Collected apart, since `encoded` points into `text`, which the conversion overwrites.
    ByteString bytes;
    RETURN_IF_ERROR(AppendPercentDecoded(bytes, encoded));
    return ConvertCodePage(bytes.View(), sourceCodePage, targetCodePage, text);
}
