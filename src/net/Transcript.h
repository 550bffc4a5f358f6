// Where the transcript of a connection goes: to a file, to memory, or to both.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"
#include "runtime/io/File.h"

// Each byte as two digits and a blank, with a line end in place of every 32nd blank.
[[nodiscard]] inline int AppendHexRows(std::string_view bytes, ByteString& text) {
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        RETURN_IF_ERROR(text.AppendFormat(i % 32 == 31 ? "%02X\r\n" : "%02X ",
                                          static_cast<unsigned char>(bytes[i])));
    }
    return 0;
}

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
