#include "http/http2/Http2Stream.h"

#include <algorithm>
#include <utility>

#include "http/HttpErrors.h"
#include "runtime/text/TextHelpers.h"

using enum Http2StreamState;

namespace {

// The fields become lines of text, to which none may add a line of its own.
bool IsSafeField(const HpackField& field) {
    return !field.name.empty() && IsSafeHeaderValue(field.name) && IsSafeHeaderValue(field.value);
}

bool IsPseudoField(const HpackField& field) {
    return field.name.starts_with(':');
}

}  // namespace

const char* Http2StateName(Http2StreamState state) {
    static constexpr const char* kNames[] = {"IDLE", "OPENED", "HALFCLOSED_REMOTE",
                                             "HALFCLOSED_LOCAL", "CLOSED"};
    static_assert(std::size(kNames) == static_cast<std::size_t>(Http2StreamState::Count));
    return kNames[static_cast<std::size_t>(state)];
}

void Http2Stream::EndSending() {
    state = state == Opened ? HalfClosedLocal : Closed;
}

int Http2Stream::TakeFields(const HpackFields& fields, bool endsStream) {
    if (!hasHead) {
        RETURN_IF_ERROR(TakeHead(fields));
    } else if (!endsStream) {
        return kHttpBadReply.code;  // only trailers may follow, and they are dropped
    }
    return endsStream ? EndReceiving() : 0;
}

int Http2Stream::TakeHead(const HpackFields& fields) {
    if (fields.empty() || fields.front().name != ":status" ||
        !std::ranges::all_of(fields, IsSafeField) ||
        std::any_of(fields.begin() + 1, fields.end(), IsPseudoField)) {
        return kHttpBadReply.code;
    }
    const int status = LeadingNumber(fields.front().value);
    if (IsInterimStatus(status)) {
        return sink->OnInterimReply();
    }
    hasHead = true;
    framing.SetStatus(status, answersHead);
    for (const HpackField& field : fields) {
        if (EqualsNoCase(field.name, "Content-Length") && !framing.SetLength(field.value)) {
            return kHttpBadReply.code;
        }
        RETURN_IF_ERROR(sink->OnHeader({field.name, field.value}, {}));
    }
    RETURN_IF_ERROR(sink->OnHeadersEnd(framing));
    return framing.hasBody ? 0 : EndResponse();
}

int Http2Stream::TakeData(std::string_view bytes, bool endsStream) {
    bodyBytes += std::ssize(bytes);
    if (!hasHead || (!isAnswered && framing.length >= 0 && bodyBytes > framing.length)) {
        return kHttpBadReply.code;
    }
    if (!isAnswered && !bytes.empty()) {
        RETURN_IF_ERROR(sink->OnResponseBody(bytes));
    }
    return endsStream ? EndReceiving() : 0;
}

int Http2Stream::EndReceiving() {
    state = state == Opened ? HalfClosedRemote : Closed;
    if (!hasHead || (!isAnswered && bodyBytes < framing.length)) {
        return kHttpBadReply.code;
    }
    return EndResponse();
}

int Http2Stream::EndResponse() {
    return std::exchange(isAnswered, true) ? 0 : sink->EndResponse();
}
