// Error codes travel as plain ints, 0 for success; the failing object keeps code and text.
#pragma once

// One failure: its code and its text, written down once.
struct Failure {
    int code;
    const char* text;
};

inline constexpr Failure kOutOfMemory{200, "Out of memory."};
inline constexpr int kBadArgument = 432;       // bad index or argument
inline constexpr int kEmptyList = 433;         // removal from an empty list
inline constexpr int kConversionFailed = 434;  // code-page or UTF conversion

// Passes a failure of the expression up unchanged.
#define RETURN_IF_ERROR(expression)                           \
    do {                                                      \
        if (const int failed_ = (expression); failed_ != 0) { \
            return failed_;                                   \
        }                                                     \
    } while (false)
