/*
 * Turns one line of a directory listing into an entry with name, size, time and directory flag.
 * The form chooses the parser, and for long listings the first character does. The parsers take
 * words off the front of a view, so their calls must follow the order of the columns, and what
 * remains is the name, blanks included. No line is rejected: an unreadable size becomes 0, and a
 * Unix line with too few columns becomes a name as a whole.
 */
#include "ftp/FtpListing.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "runtime/text/TextHelpers.h"

namespace {

void SkipBlanks(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
}

// Takes the next word and the blanks around it.
std::string_view TakeWord(std::string_view& text) {
    SkipBlanks(text);
    const std::string_view word = text.substr(0, text.find_first_of(" \t"));
    text.remove_prefix(word.size());
    SkipBlanks(text);
    return word;
}

// Runs of blanks between the words shrink to one: "Jan   5  2021" becomes "Jan 5 2021". At least
// one word is taken, even for a count of 0.
std::string TakeWords(std::string_view& text, int count) {
    std::string words(TakeWord(text));
    while (--count > 0) {
        words.append(" ").append(TakeWord(text));
    }
    return words;
}

bool IsNumber(std::string_view word) {
    return !word.empty() && std::ranges::all_of(word, IsAsciiDigit);
}

// "1,234" is exact. "1.2K" is rounded, and may have either point.
std::int64_t SizeOf(std::string_view word) {
    constexpr std::string_view kUnits = "KMGTP";
    const bool isSize = !word.empty() && IsAsciiDigit(word[0]);
    const std::size_t unit = isSize ? kUnits.find(ToUpperAscii(word.back())) : word.npos;
    std::string digits(word);
    // Without a unit both signs can only group digits. A word such as "<DIR>" has no leading digit
    // and gives 0.
    if (unit == word.npos) {
        std::erase_if(digits, [](char c) { return c == ',' || c == '.'; });
        std::int64_t size = 0;
        std::from_chars(digits.data(), digits.data() + digits.size(), size);
        return size;
    }
    std::ranges::replace(digits, ',', '.');
    double size = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), size, std::chars_format::fixed);
    // The place in kUnits gives the power of 1024: "1,5K" becomes 1.5 * 2^10 = 1536.
    size = std::ldexp(size, 10 * (static_cast<int>(unit) + 1));
    // Converting a double of 2^63 or more would be undefined, so such sizes become INT64_MAX.
    return size < 0x1p63 ? static_cast<std::int64_t>(size) : INT64_MAX;
}

bool StartsWithNoCase(std::string_view line, std::string_view prefix) {
    return EqualsNoCase(line.substr(0, prefix.size()), prefix);
}

void ParseFacts(std::string_view text, ListingEntry& entry) {
    // A blank ends the facts, so a semicolon in the name is left alone: "type=file;size=12; a;b"
    // gives the name "a;b".
    for (std::size_t end = 0; !text.starts_with(' ') && (end = text.find(';')) != text.npos;) {
        const std::string_view fact = text.substr(0, end);
        const std::string_view value = fact.substr(fact.find('=') + 1);
        text.remove_prefix(end + 1);
        if (StartsWithNoCase(fact, "type=")) {
            // Only "dir" counts; "cdir" and "pdir", the listed folder and its parent, do not.
            entry.isDirectory = EqualsNoCase(value, "dir");
        } else if (StartsWithNoCase(fact, "modify=")) {
            entry.time = value;
        } else if (StartsWithNoCase(fact, "size=")) {
            entry.size = SizeOf(value);
        }
    }
    // If there is no blank, npos + 1 wraps to 0 and the whole rest is the name.
    entry.name = text.substr(text.find(' ') + 1);
}

void ParseDos(std::string_view text, ListingEntry& entry) {
    entry.time = TakeWords(text, 2);
    const std::string_view size = TakeWord(text);
    entry.isDirectory = size.starts_with('<');
    entry.size = SizeOf(size);
    entry.name = text;
}

// How many words a date takes at the start of the text, in any language; 0 when there is none.
int CountDateWords(std::string_view text) {
    const auto isDay = [](std::string_view word) {
        word.remove_suffix(word.ends_with('.') || word.ends_with(',') ? 1 : 0);
        return IsNumber(word) && word.size() <= 2;
    };
    const auto isTimeOrYear = [](std::string_view word) {
        return word.size() >= 4 && word.find_first_not_of("0123456789:") == word.npos;
    };
    const std::string_view first = TakeWord(text), second = TakeWord(text), third = TakeWord(text);
    // The month is known only as the word that is no number, which makes "Jan 5" and "5. Jan" work
    // alike in other languages.
    const bool isDayAndMonth =
        (isDay(second) && !IsNumber(first)) || (isDay(first) && !IsNumber(second));
    if (isDayAndMonth && isTimeOrYear(third)) {
        return 3;
    }
    return first.size() == 10 && first[4] == '-' && isTimeOrYear(second) ? 2 : 0;  // 2021-01-05
}

// "1.2K" and "1,234" as well.
bool IsSize(std::string_view word) {
    const std::size_t digits = std::min(word.find_first_not_of("0123456789.,"), word.size());
    return !word.empty() && IsAsciiDigit(word[0]) && word.size() - digits <= 1;
}

// Owner and group may hold blanks, or be missing; but behind them comes a size, and then the date.
void ParseUnix(std::string_view text, ListingEntry& entry) {
    entry.isDirectory = text.starts_with('d');
    TakeWords(text, 2);  // rights and links
    std::string_view size, rest = text;
    int dateWords = 0;
    // In "-rw-r--r-- 1 domain users 4096 Jan 5 10:30 a.txt" the words "domain" and "users" are
    // passed over, and 4096 is the first size with a date behind it. `rest` then stands at the
    // date, which CountDateWords reads from a copy.
    while (dateWords == 0 && !rest.empty()) {
        size = TakeWord(rest);
        dateWords = IsSize(size) ? CountDateWords(rest) : 0;
    }
    if (dateWords == 0) {  // a date in another form: the usual columns
        dateWords = 3;
        rest = text;
        TakeWord(rest);  // the owner
        size = TakeWord(rest);
        // Decides whether the group is missing. In "ftp 100 4096" the 100 is followed by a number,
        // so it is the group and 4096 the size; a number followed by a word is itself the size.
        if (std::string_view ahead = rest; !IsNumber(size) || IsNumber(TakeWord(ahead))) {
            size = TakeWord(rest);
        }
    }
    std::string time = TakeWords(rest, dateWords);
    // Nothing is left for a name, so the columns were misread; size and time stay unset.
    if (rest.empty()) {
        entry.name = entry.line;
        return;
    }
    entry.size = SizeOf(size);
    entry.time = std::move(time);
    entry.name = rest;
}

}  // namespace

ListingEntry ParseListingLine(std::string_view line, ListingForm form) {
    ListingEntry entry{.line = std::string(line)};
    if (form == ListingForm::Names) {
        entry.name = line;
    } else if (form == ListingForm::Facts) {
        ParseFacts(line, entry);
    } else if (!line.empty() && IsAsciiDigit(line[0])) {
        ParseDos(line, entry);
    } else {
        ParseUnix(line, entry);
    }
    return entry;
}

bool ListingFilter::Skips(std::string_view line, ListingForm form) const {
    const auto isPrefix = [&](std::string_view prefix) { return StartsWithNoCase(line, prefix); };
    // An empty string among ignoredPrefixes matches every line and would hide the whole listing.
    return line.empty() || std::ranges::any_of(ignoredPrefixes, isPrefix) ||
           (form == ListingForm::Long && checkTotalEntry && isPrefix("to"));
}
