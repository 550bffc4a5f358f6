#include "component/EventString.h"

#include <algorithm>
#include <iterator>
#include <string>

#include "platform/system.h"
#include "platform/text/text.h"

namespace {

// Texts end at their first NUL, and UTF-16 and UTF-32 have one in every letter of ASCII.
bool HoldsTexts(std::uint32_t codePage) {
    static constexpr std::uint32_t kWidePages[] = {1200, 1201, 12000, 12001};
    return std::ranges::find(kWidePages, codePage) == std::end(kWidePages);
}

}  // namespace

void EventString::Clear() {
    error_ = 0;
    ansi_ = nullptr;
    wide_ = nullptr;
    ownedAnsi_.Clear();
    ownedWide_.Clear();
}

std::uint32_t EventString::Fail(std::uint32_t error) {
    Clear();
    error_ = error == 0 ? platform::kGeneralFailure : error;
    return error_;
}

void EventString::CopyAnsi(const char* text) {
    // The text may be the record's own: copy first, clear after.
    ByteString copy;
    const bool copied = copy.AssignStr(text) == 0;
    Clear();
    if (!copied) {
        Fail(platform::kNotEnoughMemory);
    } else if (text != nullptr) {
        ownedAnsi_ = std::move(copy);
        ansi_ = ownedAnsi_.Data();
        ansiLength_ = ownedAnsi_.View().size();
    }
}

void EventString::CopyWide(const char16_t* text) {
    ByteString copy;
    const std::size_t units = text == nullptr ? 0 : std::char_traits<char16_t>::length(text) + 1;
    const bool copied = copy.Assign(text, static_cast<std::int64_t>(units * 2)) == 0;
    Clear();
    if (!copied) {
        Fail(platform::kNotEnoughMemory);
    } else if (text != nullptr) {
        ownedWide_ = std::move(copy);
        wide_ = reinterpret_cast<const char16_t*>(ownedWide_.Data());
    }
}

void EventString::AttachAnsi(const char* text) {
    AttachAnsi(text == nullptr ? std::string_view() : std::string_view(text));
}

void EventString::AttachAnsi(std::string_view text) {
    Clear();
    ansi_ = text.data();
    ansiLength_ = text.size();
}

void EventString::AttachWide(const char16_t* text) {
    Clear();
    wide_ = text;
}

const char* EventString::GetAnsi() {
    if (error_ != 0 || ansi_ != nullptr || wide_ == nullptr) {
        return error_ != 0 ? nullptr : ansi_;
    }
    const std::u16string_view text(wide_);
    if (text.empty()) {
        return kEmptyText;
    }
    if (!HoldsTexts(codePage_)) {
        Fail(platform::kInvalidParameter);
        return nullptr;
    }
    const std::size_t needed = platform::FromUtf16(codePage_, text, nullptr, 0);
    if (needed == 0) {
        Fail(platform::LastError());
        return nullptr;
    }
    if (ownedAnsi_.SetLength(static_cast<std::int64_t>(needed)) != 0) {
        Fail(platform::kNotEnoughMemory);
        return nullptr;
    }
    if (platform::FromUtf16(codePage_, text, ownedAnsi_.Data(), needed) == 0) {
        Fail(platform::LastError());
        return nullptr;
    }
    ansi_ = ownedAnsi_.Data();
    ansiLength_ = ownedAnsi_.View().size();
    return ansi_;
}

const char16_t* EventString::GetWide() {
    if (error_ != 0 || wide_ != nullptr || ansi_ == nullptr) {
        return error_ != 0 ? nullptr : wide_;
    }
    if (ansiLength_ == 0) {
        return kEmptyWideText;
    }
    platform::SetError(0);
    const char16_t* converted = ConvertToWide({ansi_, ansiLength_}, codePage_, ownedWide_);
    if (converted == nullptr || WideLength() == 0) {
        Fail(converted == nullptr ? platform::kNotEnoughMemory : platform::LastError());
        return nullptr;
    }
    wide_ = converted;
    return wide_;
}

const char16_t* ConvertToWide(std::string_view text, std::uint32_t codePage, ByteString& out) {
    // No code page makes more than one unit of a byte.
    const std::size_t capacity = text.size();
    if (text.empty() || out.SetLength(static_cast<std::int64_t>(capacity + 1) * 2) != 0) {
        out.Clear();
        return text.empty() ? kEmptyWideText : nullptr;
    }
    auto* wide = reinterpret_cast<char16_t*>(out.Data());
    std::size_t units = 0;
    if (HoldsTexts(codePage)) {
        units = platform::ToUtf16(codePage, text, wide, capacity);
    } else {
        platform::SetError(platform::kInvalidParameter);
    }
    wide[units] = 0;
    // Cannot fail: it only shortens.
    (void)out.SetLength(static_cast<std::int64_t>(units + 1) * 2);
    return wide;
}
