// What each content key has opened in this process: one text, the first that passed.
//
// Encryption alone has no integrity. Whoever could post a captured message with changes of his own
// until some have passed would learn from them what it says, block by block.
#pragma once

#include <array>
#include <cstddef>
#include <deque>
#include <map>
#include <mutex>
#include <vector>

#include "mime/smime/SmimeDecodeChain.h"

class OpenedTexts {
public:
    enum class Known { Nothing, ThisText, AnotherText };

    // Older notes go. Whoever sees one signed text can encrypt it as often as he likes, and would
    // push out all others but for the second limit. A partner who gets no answer sends one text
    // under a new key each time: with more copies than are noted, each could push out the next.
    static constexpr std::size_t kMost = 16'384;
    static constexpr std::size_t kMostOfOneMic = 256;

    static OpenedTexts& OfProcess();

    // What the key of this text has opened.
    Known Find(const OpenedText& text) const;
    // The same, in one step with noting the text where that was nothing.
    Known Enter(const OpenedText& text);

private:
    using Code = std::array<char, 16>;  // the front of a longer one
    struct Note {
        Code key, ciphertext;
    };
    using Notes = std::vector<Note>;  // the oldest first

    static Code CodeOf(const ByteString& bytes);
    Known FindUnlocked(const OpenedText& text) const;
    void DropOldest(std::deque<Code>::iterator ofMic);

    static const bool isFreeInChildren_;

    mutable std::mutex mutex_;
    std::map<Code, Notes> notes_;  // by their MIC
    std::deque<Code> mics_;        // that of each note, the oldest first
};
