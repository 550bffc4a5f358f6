// What the library asks of the operating system besides text, time and files.
//
// Failures are told to hosts as published system numbers, so this layer speaks them too: a
// function that can fail returns 0 or such a number, and leaves it in LastError() as well.
#pragma once

#include <cstddef>
#include <cstdint>

namespace platform {

inline constexpr std::uint32_t kFileNotFound = 2;
inline constexpr std::uint32_t kPathNotFound = 3;
inline constexpr std::uint32_t kTooManyOpenFiles = 4;
inline constexpr std::uint32_t kAccessDenied = 5;
inline constexpr std::uint32_t kNotEnoughMemory = 8;
inline constexpr std::uint32_t kNotSameVolume = 17;
inline constexpr std::uint32_t kWriteProtected = 19;
inline constexpr std::uint32_t kGeneralFailure = 31;
inline constexpr std::uint32_t kSharingViolation = 32;
inline constexpr std::uint32_t kFileExists = 80;  // an exclusive create found the name taken
inline constexpr std::uint32_t kInvalidParameter = 87;
inline constexpr std::uint32_t kDiskFull = 112;
inline constexpr std::uint32_t kBufferTooSmall = 122;
inline constexpr std::uint32_t kInvalidName = 123;
inline constexpr std::uint32_t kModuleNotFound = 126;
inline constexpr std::uint32_t kSymbolNotFound = 127;
inline constexpr std::uint32_t kFolderNotEmpty = 145;
inline constexpr std::uint32_t kBusy = 170;  // in use by the system, as a mount is
inline constexpr std::uint32_t kAlreadyExists = 183;
inline constexpr std::uint32_t kNoTranslation = 1113;  // a character has no counterpart

// The answer to every question for the "major version" of the system.
inline constexpr int kSystemGeneration = 10;

// The number of this thread's latest failure; success does not clear it.
std::uint32_t LastError();
void SetError(std::uint32_t code);

// The published number of an errno value; 0 for 0.
std::uint32_t FromErrno(int error);

// Cryptographically strong bytes, from the system call or, where that is refused, /dev/urandom.
// Ends the process when neither has any to give: going on with weak keys would be worse.
void FillRandom(void* out, std::size_t size);

// Milliseconds of a clock that never jumps; only differences mean anything.
std::uint64_t Ticks();

// Memory for much data that is filled from start to end, aligned and sized in whole large pages:
// the system then needs few of them, where each first touch of a small page costs more than filling
// it. Never null: throws std::bad_alloc like operator new.
inline constexpr std::size_t kLargePage = std::size_t{2} << 20;
void* AllocateLargePages(std::size_t size);
void FreeLargePages(void* memory);

// Loads a shared library by its file name, null when there is none. The caller keeps the handle
// and gives it back to CloseLibrary.
void* OpenLibrary(const char* name);
void* FindSymbol(void* library, const char* name);
void CloseLibrary(void* library);
template <class Function>
bool BindSymbol(void* library, const char* name, Function& function) {
    function = reinterpret_cast<Function>(FindSymbol(library, name));
    return function != nullptr;
}

}  // namespace platform
