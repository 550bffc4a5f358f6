// The folders of file servers.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// A folder, and then the way that `name` goes on from there; one that begins with "/" counts alone.
// ".." stays for the server, which alone knows where it leads behind a symbolic link.
std::string JoinRemotePath(std::string_view folder, std::string_view name, bool backslashSeparates);

// Where the host has gone step by step, so that the next logon leads there again.
class RemoteFolder {
public:
    RemoteFolder() = default;
    explicit RemoteFolder(std::string_view text) : text_(text), place_(text) {}

    // Whether the server is to be asked where a step has led.
    static bool IsUpward(std::string_view step) { return step.find("..") != step.npos; }
    // `place` is what it says then; empty for nothing.
    void Go(std::string_view step, std::string_view place);
    // They are those of one account.
    void ForgetPlaces();

    // The way from any account's home folder: "a" and "b/c" give "a/b/c".
    const std::string& Text() const { return text_; }
    // The way from the last place that is known.
    const std::string& Place() const { return place_; }

private:
    struct Known {
        std::string place;
        std::size_t textLength;  // of the way up to there
    };

    std::string text_;
    std::string place_;
    std::vector<Known> known_;
};
