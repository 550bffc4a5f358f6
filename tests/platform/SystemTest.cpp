/*
 * Checks the error numbers that the other platform calls report, and the loading of libraries by
 * name. FromErrno maps errno values to these numbers, while SetError and LastError keep one number
 * per thread.
 */
#include "platform/system.h"

#include <cerrno>
#include <thread>

#include <gtest/gtest.h>

namespace {

TEST(SystemTest, TellsErrorsAsPublishedNumbers) {
    // Several errors may share a number, as EACCES, EPERM and EISDIR share 5, so the mapping
    // cannot be reversed.
    static constexpr struct {
        int error;
        std::uint32_t code;
    } kCases[] = {
        {0, 0},       {ENOENT, 2},         {ENOTDIR, 3},     {EMFILE, 4},   {EACCES, 5},
        {EPERM, 5},   {EISDIR, 5},         {ENOMEM, 8},      {EXDEV, 17},   {EROFS, 19},
        {EAGAIN, 32}, {ETXTBSY, 32},       {EINVAL, 87},     {ENOSPC, 112}, {EDQUOT, 112},
        {E2BIG, 122}, {ENAMETOOLONG, 123}, {ENOTEMPTY, 145}, {EEXIST, 183}, {EILSEQ, 1113},
        {EBUSY, 170}, {EFBIG, 223},        {EIO, 31},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(platform::FromErrno(c.error), c.code) << "errno " << c.error;
    }
}

TEST(SystemTest, KeepsTheLastErrorPerThread) {
    platform::SetError(5);
    // A new thread starts at 0. Joining first makes sure its 2 was set before this thread looks
    // for its own 5.
    std::thread([] {
        EXPECT_EQ(platform::LastError(), 0u);
        platform::SetError(2);
    }).join();
    EXPECT_EQ(platform::LastError(), 5u);
}

TEST(SystemTest, LoadsLibrariesAtRunTime) {
    EXPECT_EQ(platform::OpenLibrary("libquorveledi-none.so"), nullptr);
    EXPECT_EQ(platform::LastError(), platform::kModuleNotFound);
    void* library = platform::OpenLibrary("libz.so.1");
    ASSERT_NE(library, nullptr);
    EXPECT_NE(platform::FindSymbol(library, "inflate"), nullptr);
    EXPECT_EQ(platform::FindSymbol(library, "no_such_function"), nullptr);
    EXPECT_EQ(platform::LastError(), platform::kSymbolNotFound);
    platform::CloseLibrary(library);
}

}  // namespace
