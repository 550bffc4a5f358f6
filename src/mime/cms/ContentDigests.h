// Hashes signed content while it passes: with the digest that was announced, or with all six.
#pragma once

#include <deque>
#include <string>

#include "mime/cms/MicAlgorithm.h"

class ContentDigests {
public:
    // Before the first content. The second forgets the last content.
    [[nodiscard]] int Add(const DigestRow& digest);
    [[nodiscard]] int AddAll();
    void Clear();
    // Also before it: the content may be text whose lines end otherwise where it was signed, so it
    // is hashed with CR LF for its bare LFs too. A NUL shows that it is none.
    void AddTextForm() { mayBeText_ = true; }

    [[nodiscard]] int HashContent(std::string_view bytes);
    // Once, behind the last content.
    [[nodiscard]] int FinishDigests();
    // Empty unless that digest has seen the content to its end.
    std::string_view Get(MicAlgorithm algorithm) const;
    // Empty as well where that form is the same.
    std::string_view GetOfText(MicAlgorithm algorithm) const;

private:
    struct Entry {
        MicAlgorithm algorithm = MicAlgorithm::None;
        HashObject hash, textHash;
    };

    const Entry* Find(MicAlgorithm algorithm) const;
    int Hash(HashObject Entry::*hash, std::string_view bytes);
    int HashText(std::string_view bytes);

    std::deque<Entry> entries_;
    bool mayBeText_ = false;
    bool hasBareLf_ = false;  // until the first one, both forms are the same
    bool followsCr_ = false;
    std::string text_;
};
