#include "as2/receiver/payload/OpenedTexts.h"

#include <algorithm>

#include "as2/As2LogFile.h"
#include "as2/receiver/payload/DuplicateMarker.h"
#include "platform/forks.h"
#include "runtime/codec/Escapes.h"

namespace {

// No id gives a marker whose name begins with a dot.
DuplicateMarker MarkerOf(const ByteString& key, const std::string& folder) {
    return {folder, "." + HexText(key.View())};
}

}  // namespace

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

std::optional<std::string> OpenedTexts::Find(const ByteString& key,
                                             const std::string& folder) const {
    std::optional<std::string> ciphertext;
    {
        const std::lock_guard lock(mutex_);
        if (const auto known = ciphertexts_.find(CodeOf(key)); known != ciphertexts_.end()) {
            return known->second;
        }
    }
    // What can't be told now will be an error of Enter.
    (void)(folder.empty() ? 0 : MarkerOf(key, folder).Find(ciphertext));
    return ciphertext;
}

// Where other processes learn it too, their note comes first: what they refuse must not become the
// text that counts here.
Verdict OpenedTexts::Enter(const OpenedText& text, const std::string& folder) {
    const std::string ciphertext = HexText(text.ciphertext.View());
    for (const ByteString& key : text.keys) {
        std::optional<std::string> first = Find(key, "");
        if (!first && !folder.empty()) {
            DuplicateMarker marker = MarkerOf(key, folder);
            if (marker.Claim(ciphertext, first) != 0) {
                return Refusal{kAs2LogFailed, marker.DescribeFailure()};
            }
        }
        first = first ? first : EnterHere(key, ciphertext, text.mic);
        // A stranger may have added recipients to a known text. A note of theirs would shut out the
        // message that he has them from, if the partner uses its key again.
        if (first && &key == &text.keys.front()) {
            return first == ciphertext ? Verdict() : Refusal{kOtherText.code, kOtherText.text};
        }
    }
    return {};
}

std::optional<std::string> OpenedTexts::EnterHere(const ByteString& key,
                                                  const std::string& ciphertext,
                                                  const ByteString& mic) {
    const std::lock_guard lock(mutex_);
    std::map<Code, std::string> note{{CodeOf(key), ciphertext}};
    if (const auto known = ciphertexts_.find(CodeOf(key)); known != ciphertexts_.end()) {
        return known->second;
    }
    const Code micCode = CodeOf(mic);
    if (keys_[micCode].size() == kMostOfOneMic) {
        DropOldest(std::ranges::find(mics_, micCode));
    } else if (mics_.size() == kMost) {
        DropOldest(mics_.begin());
    }
    // Nothing may be thrown once one of the three has changed.
    std::vector<Code>& ofMic = keys_[micCode];
    ofMic.reserve(ofMic.size() + 1);
    mics_.push_back(micCode);
    ofMic.push_back(note.begin()->first);
    ciphertexts_.merge(note);
    return std::nullopt;
}

void OpenedTexts::DropOldest(std::deque<Code>::iterator ofMic) {
    const auto keys = keys_.find(*ofMic);
    ciphertexts_.erase(keys->second.front());
    keys->second.erase(keys->second.begin());
    if (keys->second.empty()) {
        keys_.erase(keys);
    }
    mics_.erase(ofMic);
}
