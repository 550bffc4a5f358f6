// One text between its 8-bit and its UTF-16 form: how texts cross the interface both ways.
// The host reads and writes such a record through QuorvelEDI_EvtStr. Each form is owned or
// borrowed; the missing one is made when it is asked for.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/ByteString.h"

// Converts a text of the code page to UTF-16 in `out` and returns it: the empty text when there is
// nothing to convert or it fails, null when memory runs out. `out` counts the closing NUL.
const char16_t* ConvertToWide(std::string_view text, std::uint32_t codePage, ByteString& out);
// The units of such a conversion.
inline int WideLength(const ByteString& converted) {
    return converted.IsEmpty() ? 0 : converted.Length() / 2 - 1;
}

class EventString {
public:
    explicit EventString(std::uint32_t codePage = 0) : codePage_(codePage) {}

    // Forgets the texts; later conversions use the code page.
    void Init(std::uint32_t codePage) {
        Clear();
        codePage_ = codePage;
    }
    void Clear();
    void CopyAnsi(const char* text);
    void CopyWide(const char16_t* text);
    // Borrowed texts must outlive the record's use.
    void AttachAnsi(const char* text);
    void AttachAnsi(std::string_view text);  // with the NULs that it holds
    void AttachWide(const char16_t* text);

    // Null after a failed conversion, and while there is no text at all.
    const char* GetAnsi();
    const char16_t* GetWide();
    // The units of the UTF-16 form that was made.
    int WideLength() const { return ::WideLength(ownedWide_); }
    // The system's number of the failed conversion; 0 when there was none.
    std::uint32_t Error() const { return error_; }

private:
    std::uint32_t Fail(std::uint32_t error);

    std::uint32_t error_ = 0;
    std::uint32_t codePage_;
    const char* ansi_ = nullptr;
    std::size_t ansiLength_ = 0;
    const char16_t* wide_ = nullptr;
    ByteString ownedAnsi_;
    ByteString ownedWide_;
};
