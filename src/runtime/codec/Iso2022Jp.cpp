#include "runtime/codec/Iso2022Jp.h"

#include <algorithm>

#include "runtime/codec/Codecs.h"
#include "runtime/codec/WholeTextCodec.h"
#include "runtime/text/CharacterSets.h"

namespace {

constexpr std::string_view kJisEscape = "\x1B$B";
constexpr std::string_view kAsciiEscape = "\x1B(B";

constexpr bool IsIn(std::uint8_t byte, int first, int last) {
    return byte >= first && byte <= last;
}

// Writes characters and the escapes between the two modes.
class JisWriter {
public:
    explicit JisWriter(ByteString& out) : out_(out) {}

    int WriteSingle(std::uint8_t byte) {
        RETURN_IF_ERROR(End());
        return out_.AppendChar(static_cast<char>(byte));
    }
    // The pair is Shift-JIS.
    int WritePair(std::uint8_t lead, std::uint8_t trail) {
        if (!isJis_) {
            RETURN_IF_ERROR(out_.Append(kJisEscape));
            isJis_ = true;
        }
        ShiftJisPairToJis(lead, trail);
        return WriteUnchanged(lead, trail);
    }
    int WriteUnchanged(std::uint8_t first, std::uint8_t second) {
        const std::uint8_t pair[] = {first, second};
        return out_.Append(pair, sizeof pair);
    }
    int End() {
        const bool wasJis = isJis_;
        isJis_ = false;
        return wasJis ? out_.Append(kAsciiEscape) : 0;
    }

private:
    ByteString& out_;
    bool isJis_ = false;
};

// The length of the escape sequence at the start of the text, and the mode that it sets.
std::size_t ReadEscape(std::string_view text, bool& isJis) {
    const char kind = text.size() > 1 ? text[1] : '\0';
    isJis = kind == '$' || kind == 'K';
    return kind == '$' || kind == '(' ? 3 : 2;
}

}  // namespace

int ShiftJisToIso2022Jp(ByteString& out, std::string_view text) {
    JisWriter writer(out);
    const ByteString terminated(text);  // a katakana looks for a sound mark behind it
    for (int i = 0; i < terminated.Length(); ++i) {
        const std::uint8_t byte = terminated.Bytes()[i];
        std::uint8_t lead = byte;
        std::uint8_t trail = terminated.Bytes()[i + 1];
        if (IsIn(byte, 0xA1, 0xDF)) {
            i += HalfWidthKanaToFullWidth(terminated.PtrAt(i), lead, trail) ? 1 : 0;
            RETURN_IF_ERROR(writer.WritePair(lead, trail));
        } else if (!IsIn(byte, 0x81, 0x9F) && !IsIn(byte, 0xE0, 0xEF)) {
            RETURN_IF_ERROR(writer.WriteSingle(byte));
        } else if (++i < terminated.Length()) {
            RETURN_IF_ERROR(IsIn(trail, 0x40, 0xFC) ? writer.WritePair(lead, trail)
                                                    : writer.WriteUnchanged(lead, trail));
        }
    }
    return writer.End();
}

int Iso2022JpToShiftJis(ByteString& out, std::string_view text) {
    const auto isJisByte = [](char c) { return c > ' ' && c < 0x7F; };
    bool isJis = false;
    while (!text.empty()) {
        if (text[0] == '\x1B') {
            text.remove_prefix(std::min(ReadEscape(text, isJis), text.size()));
            continue;
        }
        if (isJis && isJisByte(text[0])) {
            if (text.size() > 1 && isJisByte(text[1])) {
                auto row = static_cast<std::uint8_t>(text[0]);
                auto cell = static_cast<std::uint8_t>(text[1]);
                JisPairToShiftJis(row, cell);
                const std::uint8_t pair[] = {row, cell};
                RETURN_IF_ERROR(out.Append(pair, sizeof pair));
                text.remove_prefix(1);
            }
            text.remove_prefix(1);
            continue;
        }
        isJis = isJis && text[0] != '\r' && text[0] != '\n';
        RETURN_IF_ERROR(out.AppendChar(text[0]));
        text.remove_prefix(1);
    }
    return 0;
}

std::unique_ptr<Codec> MakeJisEncoder() {
    return std::make_unique<WholeTextCodec>(
        [](std::string_view text, ByteString& out) { return ShiftJisToIso2022Jp(out, text); });
}

std::unique_ptr<Codec> MakeJisDecoder() {
    return std::make_unique<WholeTextCodec>(
        [](std::string_view text, ByteString& out) { return Iso2022JpToShiftJis(out, text); });
}
