// Where the transcript of a connection goes: to a file, to memory, or to both.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"
#include "runtime/io/File.h"

class Transcript {
public:
    // Starts afresh; with an empty path, without a file.
    [[nodiscard]] int Start(std::string_view path) {
        text_.Clear();
        CloseFile();
        return path.empty() ? 0 : file_.OpenWrite(path);
    }
    void CloseFile() { file_.Close(); }
    bool HasFile() const { return file_.IsOpen(); }

    [[nodiscard]] int Write(std::string_view text, bool toMemory) {
        RETURN_IF_ERROR(toMemory ? text_.Append(text) : 0);
        return HasFile() ? file_.Write(text) : 0;
    }
    std::string_view Text() const { return text_.View(); }

private:
    File file_;
    ByteString text_;
};
