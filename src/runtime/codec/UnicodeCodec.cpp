// Texts of a code page as UTF-8 and as UTF-7 (RFC 2152, and the mailbox names of RFC 3501).
#include <algorithm>
#include <string>

#include "platform/text/text.h"
#include "runtime/codec/Base64.h"
#include "runtime/codec/Codecs.h"
#include "runtime/codec/WholeTextCodec.h"
#include "runtime/text/TextHelpers.h"

namespace {

int ConvertCodePage(std::string_view text, std::uint32_t from, std::uint32_t to, ByteString& out) {
    ByteString wide;
    ByteString converted;
    RETURN_IF_ERROR(wide.AssignAsWideN(text, from));
    RETURN_IF_ERROR(converted.AssignFromWideN(wide.WideView().data(), wide.Length() / 2, to));
    return out.AppendString(converted);
}

// One of the two forms of UTF-7.
struct Utf7Form {
    bool isModified;
    char shift;

    bool IsDirect(char16_t unit) const {
        if (isModified) {
            return unit >= 32 && unit <= 126;
        }
        const char c = static_cast<char>(unit);
        return unit < 128 &&
               (IsAsciiLetter(c) || IsAsciiDigit(c) ||
                std::string_view("'(),-./:? \t\r\n").find(c) != std::string_view::npos);
    }
    // The modified form has "," in place of "/".
    void SwapSlash(ByteString& run, char from, char to) const {
        if (isModified) {
            std::replace(run.Data(), run.Data() + run.Length(), from, to);
        }
    }
};

constexpr Utf7Form FormOf(bool modified) {
    return {modified, modified ? '&' : '+'};
}

// --- Encoding ---

// Every run is closed with "-", so that whatever follows cannot join it.
int AppendRun(const Utf7Form& form, std::u16string_view units, ByteString& out) {
    if (units.empty()) {
        return 0;
    }
    ByteString bytes;
    ByteString run;
    RETURN_IF_ERROR(bytes.Assign(units.data(), static_cast<std::int64_t>(units.size() * 2)));
    bytes.SwapBytePairs();
    RETURN_IF_ERROR(run.AppendBase64(bytes.Data(), bytes.Length()));
    run.StripChar('=');
    form.SwapSlash(run, '/', ',');
    RETURN_IF_ERROR(out.AppendChar(form.shift));
    RETURN_IF_ERROR(out.AppendString(run));
    return out.AppendChar('-');
}

int EncodeUtf7(const Utf7Form& form, std::uint32_t codePage, std::string_view text,
               ByteString& out) {
    ByteString wide;
    RETURN_IF_ERROR(wide.AssignAsWideN(text, codePage));
    const std::u16string_view units = wide.WideView();
    std::size_t runStart = 0;
    for (std::size_t i = 0; i < units.size(); ++i) {
        const bool isShift = units[i] == static_cast<char16_t>(form.shift);
        if (!isShift && !form.IsDirect(units[i])) {
            continue;
        }
        RETURN_IF_ERROR(AppendRun(form, units.substr(runStart, i - runStart), out));
        runStart = i + 1;
        RETURN_IF_ERROR(out.AppendChar(static_cast<char>(units[i])));
        if (isShift) {
            RETURN_IF_ERROR(out.AppendChar('-'));
        }
    }
    return AppendRun(form, units.substr(runStart), out);
}

// --- Decoding ---

int DecodeRun(const Utf7Form& form, std::string_view characters, std::u16string& units) {
    ByteString run(characters);
    ByteString bytes;
    form.SwapSlash(run, ',', '/');
    RETURN_IF_ERROR(run.Append("=="));  // the mark at its end tells that it is whole
    BaseDecoder decoder(kBase64Alphabet, true);
    RETURN_IF_ERROR(decoder.Update(run.View(), true, bytes));
    for (int i = 0; i + 1 < bytes.Length(); i += 2) {
        units.push_back(static_cast<char16_t>(bytes.Bytes()[i] << 8 | bytes.Bytes()[i + 1]));
    }
    return 0;
}

// Where the run ends. Any character outside base64 ends one of the standard form; one of the
// modified form needs its "-".
std::size_t FindRunEnd(const Utf7Form& form, std::string_view text) {
    if (form.isModified) {
        return text.find('-');
    }
    const auto isOutside = [](char c) {
        return kBase64Alphabet.values[static_cast<unsigned char>(c)] == 0xFF;
    };
    return static_cast<std::size_t>(std::find_if(text.begin(), text.end(), isOutside) -
                                    text.begin());
}

int DecodeUtf7(const Utf7Form& form, std::uint32_t codePage, std::string_view text,
               ByteString& out) {
    std::u16string units;
    while (!text.empty()) {
        const char c = static_cast<char>(text[0] & 0x7F);
        text.remove_prefix(1);
        if (c != form.shift) {
            units.push_back(static_cast<char16_t>(c));
            continue;
        }
        const std::size_t end = FindRunEnd(form, text);
        if (end == std::string_view::npos) {
            break;
        }
        if (end == 0) {
            units.push_back(static_cast<char16_t>(form.shift));
        } else {
            RETURN_IF_ERROR(DecodeRun(form, text.substr(0, end), units));
        }
        text.remove_prefix(end < text.size() && text[end] == '-' ? end + 1 : end);
    }
    ByteString converted;
    RETURN_IF_ERROR(
        converted.AssignFromWideN(units.data(), static_cast<std::int64_t>(units.size()), codePage));
    return out.AppendString(converted);
}

}  // namespace

std::unique_ptr<Codec> MakeUtf8Encoder(std::uint32_t codePage) {
    return std::make_unique<WholeTextCodec>([codePage](std::string_view text, ByteString& out) {
        return ConvertCodePage(text, codePage, platform::kUtf8CodePage, out);
    });
}

std::unique_ptr<Codec> MakeUtf8Decoder(std::uint32_t codePage) {
    return std::make_unique<WholeTextCodec>([codePage](std::string_view text, ByteString& out) {
        return ConvertCodePage(text, platform::kUtf8CodePage, codePage, out);
    });
}

std::unique_ptr<Codec> MakeUtf7Encoder(bool modified, std::uint32_t codePage) {
    return std::make_unique<WholeTextCodec>([=](std::string_view text, ByteString& out) {
        return EncodeUtf7(FormOf(modified), codePage, text, out);
    });
}

std::unique_ptr<Codec> MakeUtf7Decoder(bool modified, std::uint32_t codePage) {
    return std::make_unique<WholeTextCodec>([=](std::string_view text, ByteString& out) {
        return DecodeUtf7(FormOf(modified), codePage, text, out);
    });
}
