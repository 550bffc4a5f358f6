#include "runtime/text/DualString.h"

#include "platform/text/text.h"

void DualString::Clear() {
    wide_.Clear();
    narrow_.Clear();
    wideValue_ = false;
}

int DualString::SetAnsi(const char* text) {
    RETURN_IF_ERROR(narrow_.AssignStr(text));
    wide_.Clear();
    wideValue_ = false;
    return 0;
}

int DualString::SetWide(const char16_t* text) {
    const std::u16string_view units = text == nullptr ? std::u16string_view(kEmptyWideText) : text;
    const auto size = static_cast<std::int64_t>(units.size() + 1) * 2;
    RETURN_IF_ERROR(wide_.Assign(units.data(), size));
    narrow_.Clear();
    wideValue_ = true;
    return 0;
}

const char* DualString::GetAnsi(std::uint32_t codePage) const {
    if (wideValue_ && narrow_.IsEmpty()) {
        // A failure leaves the empty text, which says as much as a getter can.
        (void)narrow_.AssignFromWide(wide_.WideView().data(), codePage);
    }
    return narrow_.Data();
}

const char* DualString::GetUtf8() const {
    return GetAnsi(platform::kUtf8CodePage);
}

const char16_t* DualString::GetWide(std::uint32_t codePage) const {
    if (!wideValue_ && wide_.IsEmpty()) {
        (void)wide_.AssignAsWide(narrow_.Data(), codePage);
    }
    return wide_.IsEmpty() ? kEmptyWideText : wide_.WideView().data();
}

int DualString::Length() const {
    return wideValue_ ? wide_.Length() / 2 - 1 : narrow_.Length();
}
