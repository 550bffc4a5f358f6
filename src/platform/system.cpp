/*
 * Wraps the Linux calls for errors, random bytes, large pages, time and shared libraries. One
 * table translates errno values into the program's own codes and leads back from a code to its
 * words. The last error belongs to the thread that set it, and a later success does not clear it,
 * so it means something only right after a failure.
 */
#include "platform/system.h"

#include <cerrno>
#include <clocale>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <new>

#include <dlfcn.h>
#include <fcntl.h>
#include <malloc.h>
#include <sys/mman.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/error_words.h"
#include "platform/files/NativePath.h"
#include "platform/files/file.h"
#include "platform/large_pages.h"

namespace platform {

namespace {

thread_local constinit std::uint32_t lastError = 0;

constexpr std::uint32_t kFileTooLarge = 223;  // for its words alone

// Searched from both sides, and the first match wins, so the order of rows matters. ENOENT becomes
// kFileNotFound, as its first row says, while kPathNotFound gets the words of ENOENT because that
// row stands before ENOTDIR.
constexpr struct {
    int error;
    std::uint32_t code;
} kErrorCodes[] = {
    {0, 0},
    {ENOENT, kFileNotFound},
    {ENOENT, kPathNotFound},  // only for its words
    {ENOTDIR, kPathNotFound},
    {EMFILE, kTooManyOpenFiles},
    {ENFILE, kTooManyOpenFiles},
    {EACCES, kAccessDenied},
    {EPERM, kAccessDenied},
    {EISDIR, kAccessDenied},
    {ENOMEM, kNotEnoughMemory},
    {EXDEV, kNotSameVolume},
    {EROFS, kWriteProtected},
    {EWOULDBLOCK, kSharingViolation},
    {ETXTBSY, kSharingViolation},
    {EINVAL, kInvalidParameter},
    {ENOSPC, kDiskFull},
    {EDQUOT, kDiskFull},
    {E2BIG, kBufferTooSmall},  // iconv's answer to a full buffer
    {ENAMETOOLONG, kInvalidName},
    {ENOTEMPTY, kFolderNotEmpty},
    {EBUSY, kBusy},
    {EEXIST, kAlreadyExists},
    {EFBIG, kFileTooLarge},
    {EILSEQ, kNoTranslation},
};

// Some sandboxes refuse the call and have the device.
void ReadRandomDevice(void* out, std::size_t size) {
    const Descriptor device(OpenDescriptor("/dev/urandom", O_RDONLY, 0));
    struct stat status {};
    // An ordinary file in the device's place is refused. Since FillRandom reports no failure,
    // ending the process is the one way not to return with bytes unfilled.
    if (fstat(device.Get(), &status) != 0 || !S_ISCHR(status.st_mode) ||
        ReadFully(device.Get(), out, size) != static_cast<std::int64_t>(size)) {
        std::abort();
    }
}

}  // namespace

std::uint32_t LastError() {
    return lastError;
}

void SetError(std::uint32_t code) {
    lastError = code;
}

std::uint32_t FromErrno(int error) {
    for (const auto& row : kErrorCodes) {
        if (row.error == error) {
            return row.code;
        }
    }
    return kGeneralFailure;
}

std::string DescribeError(std::uint32_t code) {
    for (const auto& row : kErrorCodes) {
        if (row.code == code && code != 0) {
            // The "C" locale gives the same English words whatever language the user has set. They
            // are copied into a string before the locale is freed.
            const locale_t english = newlocale(LC_ALL_MASK, "C", nullptr);
            std::string words = english == nullptr ? "" : strerror_l(row.error, english);
            if (english != nullptr) {
                freelocale(english);
            }
            return words;
        }
    }
    return {};
}

void FillRandom(void* out, std::size_t size) {
    auto* at = static_cast<unsigned char*>(out);
    while (size > 0) {
        // May deliver less than asked: of 1000 bytes, a first 256 leave 744 for the next round. An
        // interrupted call is repeated, and another error leaves just the remaining bytes to the
        // device.
        const ssize_t count = getrandom(at, size, 0);
        if (count < 0 && errno != EINTR) {
            return ReadRandomDevice(at, size);
        }
        if (count > 0) {
            at += count;
            size -= static_cast<std::size_t>(count);
        }
    }
}

void* AllocateLargePages(std::size_t size) {
    // The alignment lets the kernel back the block with large pages from its first byte. Memory
    // from here must go back through FreeLargePages, which passes the same alignment. Throws when
    // there is no memory.
    void* const memory = ::operator new (size, std::align_val_t{kLargePage});
    // Without them the memory is merely slower.
    (void)madvise(memory, size, MADV_HUGEPAGE);
    return memory;
}

// The whole mapping gets the advice: split in two, realloc could no longer move it without a copy.
void PreferLargePages(void* block) {
    const auto address = reinterpret_cast<std::uintptr_t>(block);
    // madvise needs an address at the start of a page, but malloc's header stands before the
    // block. With 4096-byte pages, a block at 0x200010 has a lead of 0x10, so the advice starts at
    // 0x200000 and is 0x10 longer.
    const std::size_t lead = address % static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
    (void)madvise(reinterpret_cast<void*>(address - lead), lead + malloc_usable_size(block),
                  MADV_HUGEPAGE);
}

void FreeLargePages(void* memory) {
    ::operator delete (memory, std::align_val_t{kLargePage});
}

// Milliseconds that changes of the wall clock do not move, so they suit deadlines and differences
// but are no date: 5 s and 250,000,000 ns give 5250.
std::uint64_t Ticks() {
    timespec now{};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return static_cast<std::uint64_t>(now.tv_sec) * 1000 +
           static_cast<std::uint64_t>(now.tv_nsec) / 1'000'000;
}

void* OpenLibrary(const char* name) {
    // RTLD_NOW makes a library with unresolved functions fail here, not at the first call of one.
    // RTLD_LOCAL keeps its symbols out of the lookups of libraries loaded later.
    void* library = dlopen(name, RTLD_NOW | RTLD_LOCAL);
    if (library == nullptr) {
        SetError(kModuleNotFound);
    }
    return library;
}

void* FindSymbol(void* library, const char* name) {
    void* symbol = dlsym(library, name);
    if (symbol == nullptr) {
        SetError(kSymbolNotFound);
    }
    return symbol;
}

void CloseLibrary(void* library) {
    if (library != nullptr) {
        dlclose(library);
    }
}

}  // namespace platform
