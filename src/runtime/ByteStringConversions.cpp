// The code page conversions of ByteString. Each converts into a new string first: the source may
// be the content itself, and a failure leaves the content as it was.
#include <utility>

#include "platform/text/text.h"
#include "runtime/ByteString.h"

int ByteString::AssignFromWide(const char16_t* text, std::uint32_t codePage) {
    const std::u16string_view units = text == nullptr ? std::u16string_view() : text;
    RETURN_IF_ERROR(
        AssignFromWideN(units.data(), static_cast<std::int64_t>(units.size()), codePage));
    return AppendChar('\0');
}

int ByteString::AssignFromWideN(const char16_t* text, std::int64_t count, std::uint32_t codePage) {
    if (text == nullptr || count < 1) {
        return SetLength(0);
    }
    const std::u16string_view units(text, static_cast<std::size_t>(count));
    const std::size_t size = platform::FromUtf16(codePage, units, nullptr, 0);
    if (size == 0) {
        return kConversionFailed;
    }
    ByteString converted;
    RETURN_IF_ERROR(converted.SetLength(static_cast<std::int64_t>(size)));
    if (platform::FromUtf16(codePage, units, converted.Data(), size) != size) {
        return kConversionFailed;
    }
    *this = std::move(converted);
    return 0;
}

int ByteString::AssignAsWide(const char* text, std::uint32_t codePage) {
    RETURN_IF_ERROR(AssignAsWideN(ViewOf(text), codePage));
    return Append(kEmptyWideText, sizeof kEmptyWideText);
}

int ByteString::AssignAsWideN(std::string_view text, std::uint32_t codePage) {
    if (text.empty()) {
        return SetLength(0);
    }
    const std::size_t units = platform::ToUtf16(codePage, text, nullptr, 0);
    if (units == 0) {
        return kConversionFailed;
    }
    ByteString converted;
    RETURN_IF_ERROR(converted.SetLength(static_cast<std::int64_t>(units) * 2));
    auto* out = reinterpret_cast<char16_t*>(converted.Data());
    if (platform::ToUtf16(codePage, text, out, units) != units) {
        return kConversionFailed;
    }
    *this = std::move(converted);
    return 0;
}

int ByteString::Utf16LeToUtf8() {
    const std::u16string_view units = WideView();
    if (Length() % 2 != 0 || platform::ValidUtf16Length(units) != units.size()) {
        return kConversionFailed;
    }
    return AssignFromWideN(units.data(), static_cast<std::int64_t>(units.size()),
                           platform::kUtf8CodePage);
}

int ByteString::Utf16BeToUtf8() {
    SwapBytePairs();
    return Utf16LeToUtf8();
}

int ByteString::Utf8ToUtf16Le() {
    if (platform::ValidUtf8Length(View()) != View().size()) {
        return kConversionFailed;
    }
    return AssignAsWideN(View(), platform::kUtf8CodePage);
}

int ByteString::SwapPairsThenUtf8ToUtf16() {
    SwapBytePairs();
    return Utf8ToUtf16Le();
}

int ByteString::Utf8ToLatin1() {
    RETURN_IF_ERROR(Utf8ToUtf16Le());
    const int count = Length() / 2;
    for (int i = 0; i < count; ++i) {
        Data()[i] = Data()[2 * i];
    }
    return SetLength(count);
}

int ByteString::AppendAnsiAsUtf8(const char* text) {
    const std::string_view ansi = ViewOf(text);
    if (platform::ValidUtf8Length(ansi) == ansi.size()) {
        return Append(ansi);
    }
    ByteString wide;
    RETURN_IF_ERROR(wide.AssignAsWideN(ansi, 0));
    ByteString utf8;
    RETURN_IF_ERROR(
        utf8.AssignFromWideN(wide.WideView().data(), wide.Length() / 2, platform::kUtf8CodePage));
    return AppendString(utf8);
}
