/*
 * Joins each block to the tail kept from the last one, replaces in one pass and keeps what is
 * undecided.
 */
#include "ssh/sftp/LineEndConverter.h"

#include <algorithm>

std::string_view LineEndConverter::Convert(std::string_view block, bool isLast) {
    if (!IsActive()) {
        return block;
    }
    input_ += block;
    output_.clear();
    std::string_view rest = input_;
    for (std::size_t at; (at = rest.find(from_)) != rest.npos;) {
        output_.append(rest.substr(0, at)).append(to_);
        rest.remove_prefix(at + from_.size());
    }
    // With "\r\n" as from_, a rest of "ab\r" gives held 1: "ab" goes out, "\r" waits.
    std::size_t held = isLast ? 0 : std::min(rest.size(), from_.size() - 1);
    while (held > 0 && !from_.starts_with(rest.substr(rest.size() - held))) {
        --held;
    }
    output_ += rest.substr(0, rest.size() - held);
    input_.erase(0, input_.size() - held);
    return output_;
}
