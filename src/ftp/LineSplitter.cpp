#include "ftp/LineSplitter.h"

void LineSplitter::Add(std::string_view bytes) {
    bytes_.erase(0, start_);
    searched_ -= start_;
    start_ = 0;
    bytes_ += bytes;
}

bool LineSplitter::Next(std::string_view& line) {
    const std::size_t end = bytes_.find('\n', searched_);
    if (end == bytes_.npos) {
        searched_ = bytes_.size();
        return false;
    }
    line = Rest().substr(0, end - start_);
    line.remove_suffix(line.ends_with('\r') ? 1 : 0);
    start_ = searched_ = end + 1;
    return true;
}
