// The local file of a download, written in place. It is opened before the server is asked, so that
// nothing is fetched that cannot be stored, and emptied only when there is something to replace its
// content. A pipe or a device is never emptied or removed. The codes are those of File.
#pragma once

#include <string>
#include <string_view>

#include "runtime/io/File.h"

class DownloadFile {
public:
    enum class Mode {
        CreateNew,  // the name must be free
        Replace,
        Append,  // at the end of the file, which is created if it is missing
        Resume,  // an existing file, from the offset on
    };

    // The name is UTF-8.
    [[nodiscard]] int Open(std::string_view name, Mode mode, std::int64_t offset = 0);
    bool IsOpen() const { return file_.IsOpen(); }
    const std::string& Name() const { return name_; }  // also when it is closed
    [[nodiscard]] int Write(std::string_view bytes);
    // After a download that has succeeded, with or without a byte.
    [[nodiscard]] int Finish();
    // After one that has not: the file keeps what it has.
    void Close() { file_.Close(); }
    // Closes and deletes it; the owner decides when, by these three.
    void Remove();
    bool WasCreated() const { return created_; }
    bool WasEmptied() const { return emptied_; }
    bool WasWritten() const { return written_; }

private:
    int OpenOld(Mode mode);
    int EmptyOnce();

    File file_;
    std::string name_;
    bool regular_ = false;
    bool toBeEmptied_ = false;
    bool created_ = false;
    bool emptied_ = false;
    bool written_ = false;
};
