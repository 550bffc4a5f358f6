#pragma once

#include <cstdint>
#include <string>

namespace platform {

// What this system says of a published number, in English; empty for one that it has no words for.
std::string DescribeError(std::uint32_t code);
// The same as a sentence with a blank in front, for behind a text that has the number.
inline std::string SentenceAbout(std::uint32_t code) {
    const std::string words = DescribeError(code);
    return words.empty() ? words : " " + words + ".";
}

}  // namespace platform
