// The file or host stream that takes the body of one reply.
#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "runtime/io/FileHelpers.h"
#include "runtime/io/StreamAdapter.h"

class ReplyOutput {
public:
    [[nodiscard]] int OpenFile(const DualString& name, bool append, int attributes) {
        fileName_ = name.GetUtf8();
        RETURN_IF_ERROR(append ? file_.OpenAppendPath(name)
                               : file_.CreateWithAttributesPath(name, attributes));
        target_.file = &file_;
        return 0;
    }
    void OpenStream(HostStream* stream, bool closeAtEnd) {
        fileName_.clear();
        target_ = {.hostStream = stream, .owned = closeAtEnd};
    }
    bool IsOpen() const { return target_.file != nullptr || target_.hostStream != nullptr; }

    [[nodiscard]] int Write(std::string_view bytes) {
        return target_.WriteAll(bytes.data(), std::ssize(bytes));
    }
    // 7 when the system has lost some of the file.
    int Close() { return StreamAdapter(std::exchange(target_, {})).Close(); }
    // The text of a failure with the file and the cause behind it.
    std::string DescribeFailure(std::string_view text) const {
        return DescribeFileFailure(text, fileName_);
    }

private:
    std::string fileName_;  // empty for a stream
    File file_;
    StreamAdapter target_;
};
