/*
 * Writes a digest with its algorithm as one line of MIC text and reads such text back, taking the
 * algorithm from the first known name that a line contains.
 */
#include "as2/sender/ContentMic.h"

#include <algorithm>

namespace {

constexpr std::string_view kEndings[] = {", sha1",    ", sha-1",   ", md5",    ", sha-224",
                                         ", sha-256", ", sha-384", ", sha-512"};

}  // namespace

std::string ContentMic::Format() const {
    const DigestRow* row = FindDigest(algorithm);
    return digest.empty() || row == nullptr ? digest
                                            : digest + ", " + std::string(row->micName) + "\r\n";
}

int ContentMic::Parse(std::string_view text, ObjectBase& owner) {
    textDigest.clear();
    if (text.empty()) {
        digest.clear();
    }
    while (!text.empty()) {
        const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
        // Removes the line and one character of its ending. For "abc=, sha-256" with CR LF the LF
        // remains, gives an empty line next and is passed over.
        text.remove_prefix(std::min(line.size() + 1, text.size()));
        const auto ending = std::ranges::find_if(
            kEndings, [&](std::string_view name) { return line.find(name) != line.npos; });
        if (ending != std::end(kEndings)) {
            // Skips the comma and the space, which belong to the search text so that a name is
            // found only behind a digest.
            algorithm = MicAlgorithmFromName(ending->substr(2));
            digest = line.substr(0, line.find(*ending));
        } else if (!line.empty()) {
            return owner.ReportFailure(
                kWrongMicAlgorithm,
                {"Unrecognized or absent hashing algorithm name in MIC value ", line});
        }
    }
    return 0;
}
