/*
 * Goes through the bytes one at a time, because a line or a frame may be cut anywhere: what was
 * learnt so far stays in the object between calls, so the pieces must come in order. In text, the
 * name before the colon decides about the rest of the line; in HTTP/2, the head of a frame decides
 * about its payload.
 */
#include "http/reply/TranscriptMask.h"

#include "http/HttpText.h"
#include "http/http2/Http2Frame.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::size_t kLongestName = 64;  // longer ones are no secrets

}  // namespace

std::string TranscriptMask::Mask(std::string_view bytes, bool isHttp2) {
    std::string masked(bytes);
    for (char& c : masked) {
        c = isHttp2 ? MaskFrame(c) : MaskText(c);
    }
    return masked;
}

// Bodies too: only a line that looks like a secret header changes there.
char TranscriptMask::MaskText(char c) {
    // isSecret_ outlives the line end, so that a continuation line is masked like the header it
    // belongs to.
    if (c == '\n') {
        start_.clear();
        isInStart_ = true;
    } else if (!isInStart_) {
        return isSecret_ && c != ' ' && c != '\r' ? 'x' : c;
    } else if (c == ':') {
        isSecret_ = IsSecretHeader(Trimmed(start_));
        isInStart_ = false;
    } else if (start_.empty() && (c == ' ' || c == '\t')) {
        isInStart_ = false;  // the line continues the one before it
    } else if (start_.size() < kLongestName) {
        start_ += c;
    }
    return c;
}

char TranscriptMask::MaskFrame(char c) {
    if (frameLeft_ > 0) {
        --frameLeft_;
        return isSecret_ ? 'x' : c;
    }
    start_ += c;
    if (start_.size() == Http2Frame::kHeadSize) {
        // The length is big-endian: 00 01 05 gives 261. frameLeft_ is 0 here, so no old bits get
        // in.
        for (const char digit : start_.substr(0, 3)) {
            frameLeft_ = frameLeft_ << 8 | static_cast<unsigned char>(digit);
        }
        const auto type = static_cast<Http2FrameType>(start_[3]);
        isSecret_ = type == Http2FrameType::Headers || type == Http2FrameType::PushPromise ||
                    type == Http2FrameType::Continuation;
        start_.clear();
    }
    return c;
}
