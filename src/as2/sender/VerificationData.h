// What a sender keeps on the disk to check a receipt later, maybe in another process: in a file for
// each message whose receipt is to come by itself, and in the ".info" of a restart set.
#pragma once

#include <string>
#include <string_view>

#include "runtime/ObjectBase.h"

inline constexpr int kVerificationFileFailed = 614;

struct VerificationData {
    // The name is the message's id or its hash, and may be any text. The folder ends with a
    // separator. Failures leave their text with the owner.
    [[nodiscard]] int WriteFile(std::string_view folder, std::string_view name,
                                ObjectBase& owner) const;
    [[nodiscard]] int ReadFile(std::string_view folder, std::string_view name, ObjectBase& owner);

    std::string FormatRestartInfo() const;
    [[nodiscard]] bool ParseRestartInfo(const ByteString& text);

    // Only in a restart set. With the last, the partner has no byte of it yet; what it holds under
    // the same Etag is an older message, with another signing time or another content key.
    ByteString messageId, mdnTo;
    bool startsAtZero = false;
    ByteString mic;      // as ContentMic formats it
    ByteString textMic;  // its other digest, if it has one
    ByteString mdnOptions;
    ByteString customData;
};
