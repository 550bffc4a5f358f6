#include "net/RemoteFolder.h"

#include <algorithm>

#include "runtime/text/TextHelpers.h"

std::string JoinRemotePath(std::string_view folder, std::string_view name,
                           bool backslashSeparates) {
    std::string relative(name);
    if (name.starts_with('/')) {
        return relative;
    }
    if (backslashSeparates) {
        std::ranges::replace(relative, '\\', '/');
    }
    std::string path(folder);
    for (std::string_view rest = relative; !rest.empty();) {
        const std::string_view part = TakeUntil(rest, '/');
        if (!part.empty() && part != ".") {
            path.append(path.empty() || path.ends_with('/') ? "" : "/") += part;
        }
    }
    if (path.size() > 1 && path.ends_with('/')) {
        path.pop_back();
    }
    return path.empty() ? "." : path;
}

void RemoteFolder::Go(std::string_view step, std::string_view place) {
    if (step.starts_with('/')) {
        *this = RemoteFolder(step);
    } else {
        text_ = JoinRemotePath(text_, step, false);
        place_ = JoinRemotePath(place_, step, false);
    }
    if (place.empty()) {
        return;
    }
    place_ = place;
    const auto seen = std::ranges::find(known_, place, &Known::place);
    if (seen == known_.end()) {
        known_.push_back({place_, text_.size()});
    } else {  // who goes to and fro all day is still on a short way
        text_.resize(seen->textLength);
        known_.erase(seen + 1, known_.end());
    }
}

void RemoteFolder::ForgetPlaces() {
    place_ = text_;
    known_.clear();
}
