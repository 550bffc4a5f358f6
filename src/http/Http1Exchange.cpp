#include "http/Http1Exchange.h"

#include <algorithm>
#include <charconv>

int Http1Exchange::Begin(std::string_view method, bool withBody) {
    Log(3, {"Sending Headers"});
    isChunked_ = SendsBody() && client_.Order().options.useChunkedEncoding;
    RETURN_IF_ERROR(client_.BuildRequestHead(method, withBody, !withBody, head_));
    if (client_.Order().options.keepsTranscript && SentHeaders().Replace(head_.View()) != 0) {
        return client_.ReportFailure(kOutOfMemory);
    }
    Trace(head_.View());
    if (Logs(3)) {
        // A request line holds no password, and would pass for a header where it has a colon.
        const std::size_t lineEnd = head_.View().find('\n') + 1;
        Log(3, {head_.View().substr(0, lineEnd), MaskHeaderLines(head_.View().substr(lineEnd))},
            "RequestHeaders");
    }
    return 0;
}

int Http1Exchange::SendBlock(std::string_view block, bool isLast) {
    if (!head_.IsEmpty() && client_.IsRecording()) {
        RETURN_IF_ERROR(SendAll(head_.View(), {}, MaskHeaderLines(head_.View())));
        head_.Wipe();
    }
    RETURN_IF_ERROR(SendAll(head_.View(), isChunked_ ? FrameChunks(block, isLast) : block));
    head_.Wipe();
    RETURN_IF_ERROR(isLast ? WaitUntilSent() : 0);
    return ReportProgress(block.size(), PieceSize());
}

std::string_view Http1Exchange::FrameChunks(std::string_view block, bool isLast) {
    chunks_.clear();
    while (!block.empty()) {
        const std::string_view piece = block.substr(0, PieceSize());
        block.remove_prefix(piece.size());
        char digits[2 * sizeof(std::size_t)];
        chunks_.append(digits, std::to_chars(digits, std::end(digits), piece.size(), 16).ptr);
        chunks_.append("\r\n").append(piece).append("\r\n");
    }
    return chunks_.append(isLast ? "0\r\n\r\n" : "");
}

int Http1Exchange::SendAll(std::string_view first, std::string_view second, MaskedCopy masked) {
    std::string_view pieces[] = {first, second};
    while (!pieces[0].empty() || !pieces[1].empty()) {
        RETURN_IF_ERROR(WaitToSend([&] { return client_.IsReadyToSend(); }));
        std::size_t sent = 0;
        const int code = client_.SendOnce(pieces, sent, masked);
        if (code != 0 && code != kWouldBlock) {
            return StopUploadAfterSend(code);
        }
        if (masked && sent > 0) {
            masked = std::string_view();  // recorded whole, with the first part
        }
        for (std::string_view& piece : pieces) {
            const std::size_t taken = std::min(sent, piece.size());
            piece.remove_prefix(taken);
            sent -= taken;
        }
    }
    return 0;
}

int Http1Exchange::Parse(std::string_view bytes) {
    const int code = parser_.Feed(bytes);
    return code == 0 ? 0 : FailReply(kHttpBadReply.code, kHttpBadReply.text);
}
