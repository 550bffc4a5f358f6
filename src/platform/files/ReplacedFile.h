// A file of the host that gets new content. The old content stays until the new one is whole and on
// the disk.
//
// The new file takes the name of the old one, with its rights and its owner; a link stays, and
// leads to the new file. Where that is impossible the content is written in place: the folder takes
// no new file, or not with that owner; the file has other names too, or is a mount of its own, as
// containers have them; or it is a pipe or a device.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/files/NamelessFile.h"
#include "platform/files/NativePath.h"

namespace platform {

class ReplacedFile {
public:
    // Fails when the file may not be written, or while somebody else writes to it. A missing one
    // will be created. A private one is its owner's alone from then on.
    [[nodiscard]] std::uint32_t Open(std::string_view path, FileAccess access, TakenName taken);
    // All of it, once. After a failure the file is as it was, unless it had to be written in place.
    [[nodiscard]] std::uint32_t Write(std::string_view content);

private:
    bool IsReplaceable() const;
    bool PassOnRights() const;
    std::uint32_t WriteInPlace(std::string_view content) const;

    std::string path_;  // behind all links
    FileAccess access_ = FileAccess::Usual;
    TakenName taken_ = TakenName::Fail;
    std::optional<Descriptor> old_;  // keeps other writers out
    bool isRegular_ = false;         // the old one: no pipe and no device
    NamelessFile new_;               // not open when the old one is written in place
};

}  // namespace platform
