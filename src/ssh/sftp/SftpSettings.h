// What the host has set for SFTP. Reset restores the last two only.
#pragma once

#include <cstdint>
#include <string>

// Plain values with defaults. A transfer keeps its own copy in its order, so a change made here
// later does not reach it.
struct SftpSettings {
    static constexpr int kMostOutstanding = 128;
    static constexpr int kDefaultFileData = 32768;

    std::string fileTimeFormat;
    std::string fileMaskDelimiter;
    std::string localEol = "\r\n";
    std::string serverEol = "\r\n";
    std::int64_t transferredDataLimit = 0;
    int protocolVersion = 3;
    int realPathControl = 1;
    int maxOutstanding = 8;
    int simultaneousTransfers = 5;
    int realTimeAgeSeconds = 1;
    bool textMode = false;
    bool pipelines = true;
    bool preservesFileTime = false;
    bool uploadsInRealTime = false;
    bool disablesRealPath = false;
    bool masksIgnoreCase = true;
    bool usesServerFileTime = false;
    bool allowsBackslash = false;

    // LimitDepth divides by this, so it must stay above zero. An upload reads and writes blocks of
    // at most this size.
    int maxFileData = kDefaultFileData;
    bool getsSymlinkAttributes = false;
};
