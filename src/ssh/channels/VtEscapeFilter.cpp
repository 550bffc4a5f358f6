/*
 * Drops each ESC and the bytes after it up to a final one; the state lives in members, so a
 * sequence may span blocks.
 */
#include "ssh/channels/VtEscapeFilter.h"

#include <utility>

std::string VtEscapeFilter::Filter(std::string_view block) {
    constexpr std::string_view kFinalBytes = "cnRhl()HABCDfsurMgKJipm";
    std::string text;
    for (const char byte : block) {
        if (!inSequence_) {
            inSequence_ = isFirstOfSequence_ = byte == '\x1B';
            text.append(inSequence_ ? 0 : 1, byte);
            continue;
        }
        const bool isShortForm =
            std::exchange(isFirstOfSequence_, false) && (byte == '7' || byte == '8');
        // Quoted text may contain final bytes, so no sequence ends inside it.
        inQuotes_ ^= byte == '"';
        inSequence_ = inQuotes_ || !(isShortForm || kFinalBytes.find(byte) != kFinalBytes.npos);
    }
    return text;
}
