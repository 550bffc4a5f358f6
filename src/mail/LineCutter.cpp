#include "mail/LineCutter.h"

#include <utility>

bool LineCutter::Cut(std::string_view window, std::size_t searchStart, Piece& piece) const {
    for (std::size_t end = window.find('\n', searchStart); end != window.npos;
         end = window.find('\n', end + 1)) {
        const bool followsCr = end > 0 && window[end - 1] == '\r';
        if (followsCr || lineEnd_ == LineEnd::AlsoLoneLf) {
            piece = {window.substr(0, followsCr ? end - 1 : end), window.substr(0, end + 1)};
            return true;
        }
    }
    piece = {window.substr(0, longestText_), window.substr(0, longestText_)};
    return window.size() == longestText_ + 2;
}

bool LineCutter::Next(std::string_view& input, Piece& piece) {
    if (given_ > 0) {
        held_.erase(0, std::exchange(given_, 0));
    }
    if (held_.empty() && Cut(input.substr(0, longestText_ + 2), 0, piece)) {
        input.remove_prefix(piece.bytes.size());
        return true;
    }
    while (!input.empty()) {
        const std::size_t searched = held_.size();
        std::string_view part = input.substr(0, longestText_ + 2 - searched);
        part = part.substr(0, std::min(part.find('\n'), part.size()) + 1);
        held_ += part;
        input.remove_prefix(part.size());
        if (Cut(held_, searched, piece)) {
            given_ = piece.bytes.size();
            return true;
        }
    }
    return false;
}

LineCutter::Piece LineCutter::TakeRest() {
    held_.erase(0, given_);
    given_ = held_.size();
    return {held_, held_};
}
