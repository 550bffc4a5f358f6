// The main function of a fuzz target outside libFuzzer: gives it each of the named files, and every
// file below the named folders, once. It searches for nothing, so its result is always the same.
#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

namespace fs = std::filesystem;

namespace {

// A target that has kept no input has no folder for them.
void Collect(const fs::path& path, std::vector<fs::path>& files) {
    if (fs::is_regular_file(path)) {
        files.push_back(path);
    } else if (fs::is_directory(path)) {
        for (const fs::directory_entry& entry : fs::directory_iterator(path)) {
            Collect(entry.path(), files);
        }
    }
}

bool Replay(const fs::path& path) {
    // First, so that a crash stands below the name of its input.
    std::fprintf(stderr, "%s\n", path.c_str());
    // A block of just this size, for the sanitizer to see every read behind it. Never null.
    const std::size_t size = fs::file_size(path);
    std::vector<char> input(std::max<std::size_t>(size, 1));
    if (!std::ifstream(path, std::ios::binary).read(input.data(), std::streamsize(size))) {
        return false;
    }
    LLVMFuzzerTestOneInput(reinterpret_cast<const std::uint8_t*>(input.data()), size);
    return true;
}

}  // namespace

int main(int argc, char** argv) {
    std::vector<fs::path> files;
    for (int i = 1; i < argc; ++i) {
        Collect(argv[i], files);
    }
    if (files.empty()) {
        std::fputs("No input to replay: the target needs seeds or kept inputs.\n", stderr);
        return 1;
    }
    std::ranges::sort(files);
    return std::ranges::all_of(files, Replay) ? 0 : 1;
}
