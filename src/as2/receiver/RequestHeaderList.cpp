/*
 * Turns a block of header lines into a list of names and values, and the list back into text. That
 * text is built on demand and kept in text_, where empty means that it has to be built again, so
 * whatever changes headers_ must clear it.
 */
#include "as2/receiver/RequestHeaderList.h"

#include <algorithm>

#include "as2/receiver/EntityText.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/text/TextHelpers.h"

namespace {

// A colon between quotes belongs to the name: in "a:b": c, with those quotes, the split comes
// after the second quote.
std::size_t FindColonOutsideQuotes(std::string_view line) {
    bool isQuoted = false;
    for (std::size_t at = 0; at < line.size(); ++at) {
        if (line[at] == ':' && !isQuoted) {
            return at;
        }
        isQuoted ^= line[at] == '"';
    }
    return std::string_view::npos;
}

}  // namespace

void RequestHeaderList::SetCount(int count) {
    headers_.resize(static_cast<std::size_t>(count));
    text_.clear();
}

// Write through the reference before Text is called again, or the kept text will miss the change.
RequestHeader& RequestHeaderList::Change(int index) {
    text_.clear();
    return headers_[static_cast<std::size_t>(index)];
}

void RequestHeaderList::ParseHeaderBlock(std::string_view block) {
    // The block may be our own text.
    RequestHeaderList parsed;
    std::string line;
    for (std::string_view piece; NextNonEmptyLine(block, piece); line += piece) {
        if (!IsBlankOrTab(piece.front())) {
            parsed.AddLine(line);
            line.clear();
        }
    }
    // The loop adds a line only when the next one begins, so the last is still waiting here.
    parsed.AddLine(line);
    *this = std::move(parsed);
}

void RequestHeaderList::AddLine(std::string_view line) {
    const std::size_t colon = FindColonOutsideQuotes(line);
    if (colon != std::string_view::npos) {
        headers_.push_back(
            {OneLine(line.substr(0, colon)), OneLine(Trimmed(line.substr(colon + 1)))});
    }
}

const std::string& RequestHeaderList::Text() {
    if (text_.empty()) {
        for (const auto& [name, value] : headers_) {
            text_ += OneLine(name) + (name.empty() ? " " : ": ") + OneLine(value) + "\r\n";
        }
    }
    return text_;
}

std::string_view RequestHeaderList::Get(std::string_view name) const {
    const auto found = std::ranges::find_if(
        headers_, [&](const RequestHeader& header) { return EqualsNoCase(header.name, name); });
    return found == headers_.end() ? std::string_view() : found->value;
}

std::string ExtractOptionValue(std::string_view options, std::string_view lowerCaseName) {
    const std::string text = LowerCased(options);
    const std::size_t name = text.find(lowerCaseName);
    const std::size_t equals =
        name == text.npos ? name : text.find_first_not_of(" \t", name + lowerCaseName.size());
    // Without an end mark the count is far too large, and substr stops at the end of the text.
    // Blanks behind the "=" stay in the value.
    return equals == text.npos || text[equals] != '='
               ? std::string()
               : text.substr(equals + 1, text.find_first_of(";\r", equals) - equals - 1);
}
