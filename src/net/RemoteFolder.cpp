#include "net/RemoteFolder.h"

#include "runtime/text/TextHelpers.h"

std::string JoinFolder(std::string_view folder, std::string_view step) {
    if (folder.empty() || step.starts_with('/')) {
        return std::string(step);
    }
    std::string joined(folder);
    while (!step.empty()) {
        const std::string_view level = TakeUntil(step, '/');
        while (joined.size() > 1 && joined.ends_with('/')) {
            joined.pop_back();
        }
        const std::string last = joined.substr(joined.rfind('/') + 1);
        if (level == ".." && !last.empty() && last != "..") {
            joined.resize(joined.size() - last.size());
        } else if (!level.empty() && level != ".") {
            joined.append(joined.empty() || joined == "/" ? "" : "/").append(level);
        }
    }
    return joined;
}
