// The lines of directory listings: bare names, the long forms of Unix and DOS, and the facts of
// MLSD and MLST (RFC 3659). All texts are the server's own, and no local path is ever made from
// one.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

enum class ListingForm : std::uint8_t { Names, Long, Facts };

struct ListingEntry {
    std::string line{};
    std::string name{};
    std::string time{};  // as the line has it
    std::int64_t size = 0;
    bool isDirectory = false;
};

ListingEntry ParseListingLine(std::string_view line, ListingForm form);

// Which lines are no entries.
struct ListingFilter {
    std::vector<std::string> ignoredPrefixes;
    bool checkTotalEntry = true;

    bool Skips(std::string_view line, ListingForm form) const;
};
