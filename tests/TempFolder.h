// An empty folder for one test, removed with all that it holds.
#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include <gtest/gtest.h>

#include "platform/files/file.h"

// Gives a test a folder of its own: it takes a fresh temporary name, removes the file behind it
// and makes a folder in its place. Copies are forbidden because each would remove the same folder.
class TempFolder {
public:
    TempFolder() {
        EXPECT_EQ(platform::MakeTempFile("", "test-", &path_), 0u);
        EXPECT_EQ(platform::RemoveFile(path_), 0u);
        EXPECT_EQ(platform::MakeFolder(path_), 0u);
    }
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;
    ~TempFolder() { std::filesystem::remove_all(path_); }

    const std::string& Path() const { return path_; }
    std::string At(std::string_view name) const { return path_ + "/" + std::string(name); }

    // Creates a file and returns its path.
    std::string Put(std::string_view name, std::string_view content) const {
        // The unnamed stream closes at the end of this statement, so the content is written out
        // before the path is returned.
        std::ofstream(At(name), std::ios::binary) << content;
        return At(name);
    }
    std::string Content(std::string_view name) const {
        std::ifstream file(At(name), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

private:
    std::string path_;
};
