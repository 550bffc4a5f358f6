// The codes of the codecs and of their streams. Hosts see them with the texts of CodecErrorText.
#pragma once

#include <string>
#include <string_view>

inline constexpr int kCodecShortUuFile = 1;
inline constexpr int kCodecNoUuEnd = 2;
inline constexpr int kCodecCannotCreate = 3;
inline constexpr int kCodecCannotOpen = 4;
inline constexpr int kCodecReadFailed = 5;
inline constexpr int kCodecWriteFailed = 6;
inline constexpr int kCodecNoUuName = 7;
inline constexpr int kCodecFileExists = 8;
inline constexpr int kCodecOutputFull = 9;
inline constexpr int kCodecNameTooLong = 16;
inline constexpr int kCodecNoMoreParts = 17;  // the end, and no failure, for who reads part files
inline constexpr int kCodecNoUuBegin = 18;
inline constexpr int kCodecNoDecoding = 19;
inline constexpr int kCodecNoYencEnd = 22;
inline constexpr int kCodecYencEscapeAtEnd = 23;
inline constexpr int kCodecBadCrc = 24;
inline constexpr int kCodecUnknownFormat = 25;
inline constexpr int kCodecBadBase64 = 26;

// The text of a code above; the empty text for every other number.
const char* CodecErrorText(int code);
// The same for a stream that was opened by this name: a failure of the file names it, and the
// cause.
std::string CodecErrorText(int code, std::string_view fileName);
