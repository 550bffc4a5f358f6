// What each content key has opened: one text, the first that passed.
//
// Encryption alone has no integrity. Whoever could post a captured message with changes of his own
// until some have passed would learn from them what it says, block by block.
#pragma once

#include <array>
#include <cstddef>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "as2/receiver/Refusal.h"
#include "mime/smime/SmimeDecodeChain.h"

class OpenedTexts {
public:
    static constexpr Failure kOtherText{
        712, "The key of this message has decrypted another text before."};

    // Older notes go. Whoever sees one signed text can encrypt it as often as he likes, and would
    // push out all others but for the second limit. A partner who gets no answer sends one text
    // under a new key each time: with more copies than are noted, each could push out the next.
    static constexpr std::size_t kMost = 16'384;
    static constexpr std::size_t kMostOfOneMic = 256;

    static OpenedTexts& OfProcess();

    // In a folder, if it has a name, are the notes of all processes. Codes are those of OpenedText,
    // that of the ciphertext in hexadecimal; nothing for a new key.
    std::optional<std::string> Find(const ByteString& key, const std::string& folder) const;
    // Refuses another text than the first.
    Verdict Enter(const OpenedText& text, const std::string& folder);

private:
    using Code = std::array<char, 16>;  // the front of a longer one

    static Code CodeOf(const ByteString& bytes);
    std::optional<std::string> EnterHere(const ByteString& key, const std::string& ciphertext,
                                         const ByteString& mic);
    void DropOldest(std::deque<Code>::iterator ofMic);

    static const bool isFreeInChildren_;

    mutable std::mutex mutex_;
    std::map<Code, std::string> ciphertexts_;  // by their key
    std::map<Code, std::vector<Code>> keys_;   // by their MIC, the oldest first
    std::deque<Code> mics_;                    // that of each key, the oldest first
};
