#include "as2/receiver/payload/OpenedTexts.h"

#include <algorithm>

#include "platform/forks.h"

OpenedTexts& OpenedTexts::OfProcess() {
    static OpenedTexts texts;
    return texts;
}

// Registered when the library is loaded, since a fork may be under way at the first use.
const bool OpenedTexts::isFreeInChildren_ =
    platform::AroundForks([] { OfProcess().mutex_.lock(); }, [] { OfProcess().mutex_.unlock(); });

OpenedTexts::Code OpenedTexts::CodeOf(const ByteString& bytes) {
    Code code{};
    std::ranges::copy(bytes.View().substr(0, code.size()), code.begin());
    return code;
}

OpenedTexts::Known OpenedTexts::Find(const OpenedText& text) const {
    const std::lock_guard lock(mutex_);
    return FindUnlocked(text);
}

OpenedTexts::Known OpenedTexts::FindUnlocked(const OpenedText& text) const {
    const auto ofMic = notes_.find(CodeOf(text.mic));
    if (ofMic == notes_.end()) {
        return Known::Nothing;
    }
    const auto note = std::ranges::find(ofMic->second, CodeOf(text.key), &Note::key);
    if (note == ofMic->second.end()) {
        return Known::Nothing;
    }
    return note->ciphertext == CodeOf(text.ciphertext) ? Known::ThisText : Known::AnotherText;
}

OpenedTexts::Known OpenedTexts::Enter(const OpenedText& text) {
    const std::lock_guard lock(mutex_);
    if (const Known known = FindUnlocked(text); known != Known::Nothing) {
        return known;
    }
    const Code mic = CodeOf(text.mic);
    if (notes_[mic].size() == kMostOfOneMic) {
        DropOldest(std::ranges::find(mics_, mic));
    } else if (mics_.size() == kMost) {
        DropOldest(mics_.begin());
    }
    // Nothing may be thrown between the two.
    Notes& ofMic = notes_[mic];
    ofMic.reserve(ofMic.size() + 1);
    mics_.push_back(mic);
    ofMic.push_back({CodeOf(text.key), CodeOf(text.ciphertext)});
    return Known::Nothing;
}

void OpenedTexts::DropOldest(std::deque<Code>::iterator ofMic) {
    const auto notes = notes_.find(*ofMic);
    notes->second.erase(notes->second.begin());
    if (notes->second.empty()) {
        notes_.erase(notes);
    }
    mics_.erase(ofMic);
}
