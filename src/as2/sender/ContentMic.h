// The message integrity check (MIC) of a message that was sent: the digest that its receipt
// repeats.
#pragma once

#include <string>
#include <string_view>

#include "mime/cms/MicAlgorithm.h"
#include "runtime/ObjectBase.h"

inline constexpr int kWrongMicAlgorithm = 524;

struct ContentMic {
    // "digest, sha-256" and CR LF; without an algorithm the digest alone.
    std::string Format() const;
    // Of several lines the last one counts. The empty text empties the digest.
    [[nodiscard]] int Parse(std::string_view text, ObjectBase& owner);

    bool IsDigest(std::string_view text) const {
        return text == digest || (!textDigest.empty() && text == textDigest);
    }

    std::string digest;  // base64
    MicAlgorithm algorithm = MicAlgorithm::None;
    // That of the form with CR LF for bare LFs, which a partner's system may have signed or hashed
    // where we have not called the content binary. Else empty.
    std::string textDigest{};
};
