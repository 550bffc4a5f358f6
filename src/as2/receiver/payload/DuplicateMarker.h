// The file which says that a message with some id has been stored. It holds that message's MIC.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "runtime/io/FileLock.h"
#include "runtime/io/PendingFile.h"

class DuplicateMarker {
public:
    // Both are UTF-8, and the name is safe in a folder.
    DuplicateMarker(std::string_view folder, std::string_view name);

    // The MIC, which may be empty; nothing when the message is new. 3 when that can't be told.
    [[nodiscard]] int Find(std::optional<std::string>& mic) const;
    // Waits for all who store messages beside this marker, and keeps them out.
    [[nodiscard]] int Lock();
    void Unlock() { lock_.Release(); }

    // Writes the marker without its name, which it gets when the payload has its own: whatever can
    // go wrong first does so before.
    [[nodiscard]] int Prepare(std::string_view mic);
    // 4 on failure.
    [[nodiscard]] int Publish() { return file_.PublishNew(path_); }
    // Both in one step, without the lock, where there is no marker yet; else gives its text.
    [[nodiscard]] int Claim(std::string_view text, std::optional<std::string>& first);

    // Both are about the latest failure. A useless name is too long, or that of a log.
    std::string DescribeFailure() const;
    static bool IsNameUseless();

private:
    std::string folder_;
    std::string path_;
    FileLock lock_;
    PendingFile file_;
};
