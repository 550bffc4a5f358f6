#include "mail/imap/ImapResponseReader.h"

#include <algorithm>
#include <charconv>
#include <utility>

namespace {

constexpr std::string_view kStatusWords[] = {"OK", "NO", "BAD", "BYE", "PREAUTH"};

// -1 for a line that does not end with "{digits}".
std::int64_t AnnouncedLength(std::string_view line) {
    const std::size_t brace = line.ends_with('}') ? line.rfind('{') : line.npos;
    if (brace == line.npos) {
        return -1;
    }
    const std::string_view digits = line.substr(brace + 1, line.size() - brace - 2);
    if (digits.empty() || digits.find_first_not_of("0123456789") != digits.npos) {
        return -1;
    }
    std::int64_t length = INT64_MAX;  // stays for a larger number
    std::from_chars(digits.data(), digits.data() + digits.size(), length);
    return length;
}

}  // namespace

ImapResponseReader::Step ImapResponseReader::Next(std::string_view& input) {
    return inLiteral_ ? ReadLiteral(input) : ReadLine(input);
}

// Other responses end with free text, which may quote anything.
bool ImapResponseReader::CarriesData() const {
    ImapCursor words(line_);
    const bool isUntagged = words.Next().Is("*");
    const ImapValue keyword = words.Next();
    return isUntagged && std::ranges::none_of(
                             kStatusWords, [&](std::string_view word) { return keyword.Is(word); });
}

bool ImapResponseReader::IsNestedTooDeeply(std::string_view response) {
    ImapCursor values(response);
    while (values.Next()) {
    }
    return values.DeepestNesting() > kDeepestNesting;
}

ImapResponseReader::Step ImapResponseReader::ReadLine(std::string_view& input) {
    LineCutter::Piece piece;
    if (!lines_.Next(input, piece)) {
        return Step::NeedsInput;
    }
    line_ = piece.text;
    if (std::exchange(startsResponse_, false)) {
        response_.clear();
        carriesData_ = CarriesData();
    }
    if (!piece.EndsLine() || response_.size() + line_.size() > kLargestResponse) {
        return Step::TooLarge;
    }
    response_ += line_;
    literalLength_ = carriesData_ ? AnnouncedLength(line_) : -1;
    if (literalLength_ < 0) {
        startsResponse_ = true;
        return carriesData_ && IsNestedTooDeeply(response_) ? Step::TooLarge : Step::Response;
    }
    response_ += "\r\n";
    inLiteral_ = gathersLiteral_ = true;
    literalTaken_ = literalGiven_ = 0;
    return Step::LiteralStart;
}

void ImapResponseReader::PassLiteralThrough() {
    gathersLiteral_ = false;
    response_.resize(response_.rfind('{'));
    response_ += "{0}\r\n";
}

ImapResponseReader::Step ImapResponseReader::ReadLiteral(std::string_view& input) {
    const auto missing = static_cast<std::size_t>(literalLength_ - literalGiven_);
    if (missing == 0) {
        inLiteral_ = false;
        return Step::LiteralEnd;
    }
    if (gathersLiteral_ && response_.size() + missing > kLargestResponse) {
        return Step::TooLarge;
    }
    std::string_view own =
        input.substr(0, static_cast<std::size_t>(literalLength_ - literalTaken_));
    const std::size_t offered = own.size();
    const bool isCut = literalLines_.Next(own, piece_);
    input.remove_prefix(offered - own.size());
    literalTaken_ += static_cast<std::int64_t>(offered - own.size());
    if (!isCut && literalTaken_ < literalLength_) {
        return Step::NeedsInput;
    }
    if (!isCut) {
        piece_ = literalLines_.TakeRest();
    }
    literalGiven_ += std::ssize(piece_.bytes);
    if (gathersLiteral_) {
        response_ += piece_.bytes;
    }
    return Step::LiteralPiece;
}
