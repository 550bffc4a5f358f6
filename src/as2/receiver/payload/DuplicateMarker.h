// The file which says that a message with some id has been stored. It holds that message's MIC.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "runtime/io/FileLock.h"

class DuplicateMarker {
public:
    // Both are UTF-8, and the name is safe in a folder.
    DuplicateMarker(std::string_view folder, std::string_view name);

    const std::string& Path() const { return path_; }
    // The MIC, which may be empty; nothing when the message is new.
    std::optional<std::string> Find() const;
    // Waits for all who store messages beside this marker, and keeps them out.
    [[nodiscard]] int Lock();
    void Unlock() { lock_.Release(); }
    [[nodiscard]] int Write(std::string_view mic) const;

private:
    std::string folder_;
    std::string path_;
    FileLock lock_;
};
