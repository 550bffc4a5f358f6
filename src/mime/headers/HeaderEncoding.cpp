#include "mime/headers/HeaderEncoding.h"

#include <algorithm>

#include "mime/headers/AddressTokens.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/text/CharacterSets.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::string_view kWhiteSpace = " \t\r\n";
constexpr std::size_t kNeverFold = std::string_view::npos;

std::string_view TakeWhiteSpace(std::string_view& text) {
    const std::string_view space = text.substr(0, text.find_first_not_of(kWhiteSpace));
    text.remove_prefix(space.size());
    return space;
}

// The length of the words at the start that are not plain, with the white space between them.
std::size_t RunLength(std::string_view text) {
    std::size_t length = 0;
    for (std::size_t start = 0; start < text.size();
         start = text.find_first_not_of(kWhiteSpace, length)) {
        const std::size_t end = std::min(text.find_first_of(kWhiteSpace, start), text.size());
        if (IsPlainHeaderText(text.substr(start, end - start))) {
            break;
        }
        length = end;
    }
    return length;
}

// Writes one value, and starts encoded words on a new line when theirs is long already.
class RunWriter {
public:
    RunWriter(ByteString& out, const WordStyle& style, std::size_t longestLead)
        : out_(out),
          style_(style),
          codePage_(style.CodePage()),
          longestLead_(longestLead),
          start_(out.View().size()) {}

    int WriteText(std::string_view text) {
        while (!text.empty()) {
            const std::string_view space = TakeWhiteSpace(text);
            const std::string_view run = text.substr(0, RunLength(text));
            const std::string_view taken =
                run.empty() ? text.substr(0, text.find_first_of(kWhiteSpace)) : run;
            RETURN_IF_ERROR(run.empty() ? out_.AppendAll({space, taken}) : WriteRun(space, run));
            text.remove_prefix(taken.size());
        }
        return 0;
    }

    int WriteAddresses(std::string_view text) {
        while (!text.empty()) {
            RETURN_IF_ERROR(WritePhrase(text));
            if (!text.empty()) {
                RETURN_IF_ERROR(WriteToken(TakeAddressToken(text, codePage_)));
            }
        }
        return 0;
    }

private:
    int WriteRun(std::string_view space, std::string_view run) {
        RETURN_IF_ERROR(out_.Append(NeedsFold(space) ? "\r\n" : ""));
        RETURN_IF_ERROR(out_.Append(space));
        ByteString unfolded;
        RETURN_IF_ERROR(AppendUnfolded(unfolded, run));
        return AppendWords(out_, unfolded.View(), style_);
    }

    bool NeedsFold(std::string_view space) const {
        const std::string_view written = out_.View().substr(start_);
        return !space.empty() && space.find('\n') == std::string_view::npos &&
               written.size() > longestLead_ &&
               written.find('\n', written.size() - longestLead_ - 1) == std::string_view::npos;
    }

    // Takes the words and quoted strings at the start: a display name, or a bare address.
    int WritePhrase(std::string_view& text) {
        const std::string_view whole = text;
        ByteString unquoted;
        bool hasQuotes = false;
        bool hasAtSign = false;
        for (std::string_view after = text; !after.empty(); text = after) {
            const AddressToken token = TakeAddressToken(after, codePage_);
            if (token.kind != AddressToken::Kind::Plain &&
                token.kind != AddressToken::Kind::Quoted) {
                break;
            }
            hasQuotes = hasQuotes || token.kind == AddressToken::Kind::Quoted;
            hasAtSign = hasAtSign || token.hasAtSign;
            RETURN_IF_ERROR(token.AppendContent(unquoted, codePage_));
        }
        std::string_view phrase = whole.substr(0, whole.size() - text.size());
        if (IsPlainHeaderText(phrase) || (hasAtSign && !text.starts_with('<'))) {
            return out_.Append(phrase);
        }
        // White space must stand on both sides of a word, also where the text has none.
        std::string_view lead = TakeWhiteSpace(phrase);
        const std::string_view name = Trimmed(phrase);
        const std::string_view trail = phrase.substr(name.size());
        if (lead.empty() && out_.View().size() > start_) {
            lead = " ";
        }
        if (hasQuotes) {
            RETURN_IF_ERROR(WriteRun(lead, Trimmed(unquoted.View())));
        } else {
            ByteString words;
            RETURN_IF_ERROR(words.AppendAll({lead, name}));
            RETURN_IF_ERROR(WriteText(words.View()));
        }
        return out_.Append(trail.empty() && !text.empty() ? " " : trail);
    }

    int WriteToken(const AddressToken& token) {
        if (token.kind != AddressToken::Kind::Comment || IsPlainHeaderText(token.text)) {
            return out_.Append(token.text);
        }
        ByteString comment;
        RETURN_IF_ERROR(token.AppendContent(comment, codePage_));
        RETURN_IF_ERROR(out_.AppendChar('('));
        RETURN_IF_ERROR(AppendWords(out_, comment.View(), style_));
        return out_.AppendChar(')');
    }

    ByteString& out_;
    const WordStyle& style_;
    int codePage_;
    std::size_t longestLead_;
    std::size_t start_;
};

}  // namespace

int EncodeTextRuns(ByteString& out, std::string_view text, const WordStyle& style,
                   std::size_t longestLead) {
    return RunWriter(out, style, longestLead).WriteText(text);
}

int EncodeAddressRuns(ByteString& out, std::string_view text, const WordStyle& style,
                      std::size_t longestLead) {
    return RunWriter(out, style, longestLead).WriteAddresses(text);
}

int EncodeHeaderTextJp(ByteString& out, std::string_view text, int width, bool japanese,
                       std::string_view charset) {
    if (!japanese || IsSevenBit(text)) {
        return EncodeHeaderWords(out, text, width, charset);
    }
    WordStyle style = WordStyle::Japanese();
    style.separator = " ";
    ByteString oneLine;
    RETURN_IF_ERROR(AppendHeaderText(oneLine, text));
    ByteString encoded;
    RETURN_IF_ERROR(EncodeAddressRuns(encoded, oneLine.View(), style, kNeverFold));
    return FoldHeaderText(out, encoded.View(), width);
}

int EncodeSubjectTextJp(ByteString& out, std::string_view text, int width, bool japanese,
                        std::string_view charset) {
    if (!japanese || IsSevenBit(text)) {
        return EncodeHeaderWords(out, text, width, charset);
    }
    // A word takes double-byte characters until it has passed the limit, and two escapes.
    const int pieceLimit = width < 51 ? 10 : width - 50;
    const int chunkSize = std::min(pieceLimit / 2 * 2 + 2 + 6, WordStyle::kLongestJapaneseChunk);
    ByteString folded;
    RETURN_IF_ERROR(FoldHeaderText(folded, text, width));
    return EncodeTextRuns(out, folded.View(), WordStyle::Japanese(chunkSize),
                          static_cast<std::size_t>(pieceLimit));
}
