// The file to which a receiver appends its messages. Others may append to it too, so what has come
// of a message waits, in memory or in a nameless file, until it can be appended in one piece.
#pragma once

#include <string>
#include <string_view>

#include "runtime/ByteString.h"
#include "runtime/io/File.h"
#include "runtime/io/PendingFile.h"

// The codes are those of File, or 200.
class MllpOutputFile {
public:
    // Creates it if it is missing.
    [[nodiscard]] int Open(std::string_view path);
    bool IsOpen() const { return file_.IsOpen(); }
    [[nodiscard]] int Add(std::string_view content);
    // Appends all that was added. Needs no memory.
    [[nodiscard]] int Append();
    // The same to a new file when the host has taken the old one away, with others' messages.
    [[nodiscard]] int AppendWhole();
    [[nodiscard]] int Finish() { return file_.Finish(); }
    // Drops what is not appended yet.
    void Close();

private:
    bool CreateSpool();
    int AppendSpool();

    File file_;
    std::string path_;
    ByteString waiting_;
    PendingFile spool_;  // all of it, once that is large
};
