// Cuts bytes into lines: LF ends one, and a CR before it is dropped. The owner sets the limit.
#pragma once

#include <string>
#include <string_view>

class LineSplitter {
public:
    void Add(std::string_view bytes);
    // False when no whole line is left. The line is valid until the next call of Add.
    bool Next(std::string_view& line);
    // What has not been handed out; after Next has said false, that is the start of one line.
    std::string_view Rest() const { return std::string_view(bytes_).substr(start_); }

private:
    std::string bytes_;
    std::size_t start_ = 0;
    std::size_t searched_ = 0;  // so that a long line is not searched again with every block
};
