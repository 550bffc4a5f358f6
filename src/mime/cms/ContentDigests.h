// Hashes signed content while it passes: with the digest that was announced, or with all six.
#pragma once

#include <deque>

#include "mime/cms/MicAlgorithm.h"

class ContentDigests {
public:
    // Before the first content.
    [[nodiscard]] int Add(const DigestRow& digest);
    [[nodiscard]] int AddAll();

    [[nodiscard]] int HashContent(std::string_view bytes);
    // Once, behind the last content.
    [[nodiscard]] int FinishDigests();
    // Empty unless that digest has seen the content to its end.
    std::string_view Get(MicAlgorithm algorithm) const;

private:
    struct Entry {
        MicAlgorithm algorithm = MicAlgorithm::None;
        HashObject hash;
    };

    std::deque<Entry> entries_;
};
