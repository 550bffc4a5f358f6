// The one way out for everything behind DATA, to the socket or to a queue file. It gathers blocks,
// so that a small mail is one send, and knows across its calls where a line starts.
#pragma once

#include <functional>
#include <string>

#include "runtime/Errors.h"

class MessageWriter {
public:
    using Output = std::function<int(std::string_view bytes)>;

    explicit MessageWriter(Output output) : output_(std::move(output)) {}

    // Both are done with the bytes before they call the output, which may run handlers.
    [[nodiscard]] int Write(std::string_view wireForm) {
        Gather(wireForm);
        return FlushIfFull();
    }
    // Doubles every full stop at the start of a line.
    [[nodiscard]] int WriteStuffed(std::string_view bytes) {
        while (!bytes.empty()) {
            if (atLineStart_ && bytes.front() == '.') {
                block_ += '.';
            }
            const std::string_view line =
                bytes.substr(0, std::min(bytes.find('\n'), bytes.size()) + 1);
            Gather(line);
            bytes.remove_prefix(line.size());
        }
        return FlushIfFull();
    }
    [[nodiscard]] int Flush() {
        RETURN_IF_ERROR(block_.empty() ? 0 : output_(block_));
        block_.clear();
        return 0;
    }

private:
    static constexpr std::size_t kBlockSize = 64 * 1024;

    void Gather(std::string_view bytes) {
        block_ += bytes;
        atLineStart_ = bytes.empty() ? atLineStart_ : bytes.back() == '\n';
    }
    int FlushIfFull() { return block_.size() >= kBlockSize ? Flush() : 0; }

    Output output_;
    std::string block_;
    bool atLineStart_ = true;
};
