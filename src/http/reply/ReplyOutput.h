// The file or host stream that takes the body of one reply.
#pragma once

#include <string_view>
#include <utility>

#include "runtime/io/StreamAdapter.h"

class ReplyOutput {
public:
    [[nodiscard]] int OpenFile(const DualString& name, bool append, int attributes) {
        RETURN_IF_ERROR(append ? file_.OpenAppendPath(name)
                               : file_.CreateWithAttributesPath(name, attributes));
        target_.file = &file_;
        return 0;
    }
    void OpenStream(HostStream* stream, bool closeAtEnd) {
        target_ = {.hostStream = stream, .owned = closeAtEnd};
    }
    bool IsOpen() const { return target_.file != nullptr || target_.hostStream != nullptr; }

    [[nodiscard]] int Write(std::string_view bytes) {
        return target_.WriteAll(bytes.data(), std::ssize(bytes));
    }
    // 7 when the system has lost some of the file.
    int Close() { return StreamAdapter(std::exchange(target_, {})).Close(); }

private:
    File file_;
    StreamAdapter target_;
};
