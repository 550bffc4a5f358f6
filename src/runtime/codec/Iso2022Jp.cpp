/*
 * Converts Japanese text between Shift-JIS, where the byte values tell single from double bytes,
 * and ISO-2022-JP, where escape sequences switch the meaning of seven-bit bytes. On the way out,
 * the loop sorts bytes by range and hands them to JisWriter, which remembers the mode and writes
 * an escape only when it changes. On the way back, ReadEscape sets the mode by which the following
 * bytes are read. The codecs wrap both functions in WholeTextCodec, as the mode lives only as long
 * as one call.
 */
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

// IBM's characters at the end of Shift-JIS lie outside JIS, but all have a double in its rows.
constexpr struct {
    // A row maps `count` consecutive characters to as many consecutive doubles. The rows do not
    // overlap.
    std::uint16_t first;
    int count;
    std::uint16_t firstDouble;
} kIbmCharacters[] = {
    {0xFA40, 10, 0xEEEF}, {0xFA4A, 10, 0x8754}, {0xFA54, 1, 0x81CA},
    {0xFA55, 3, 0xEEFA},  {0xFA58, 1, 0x878A},  {0xFA59, 1, 0x8782},
    {0xFA5A, 1, 0x8784},  {0xFA5B, 1, 0x81E6},  {0xFA5C, 360, 0xED40},
};
constexpr std::uint16_t kGeta = 0x81AC;  // stands for what cannot be printed
constexpr int kTrailBytes = 188;         // 0x40 to 0xFC without 0x7F

// Numbers the pairs without the gaps between trail bytes, so that neighbours differ by one, also
// across leads: 0xECFC is directly before 0xED40. This lets a run in the table pass the end of a
// lead byte.
constexpr int PlaceOf(std::uint16_t pair) {
    const int trail = pair & 0xFF;
    return (pair >> 8) * kTrailBytes + trail - (trail < 0x7F ? 0x40 : 0x41);
}

void TakeDouble(std::uint8_t& lead, std::uint8_t& trail) {
    const int place = PlaceOf(static_cast<std::uint16_t>(lead << 8 | trail));
    // What no row covers stays a geta, for example 0xF040.
    int found = PlaceOf(kGeta);
    for (const auto& row : kIbmCharacters) {
        const int distance = place - PlaceOf(row.first);
        // 0xFA41 is 1 behind the first row's start, so it becomes the place after 0xEEEF, which is
        // 0xEEF0.
        found = distance >= 0 && distance < row.count ? PlaceOf(row.firstDouble) + distance : found;
    }
    // Undoes PlaceOf: cell 62 is trail byte 0x7E, and cell 63 is 0x80, as 0x7F is left out.
    const int cell = found % kTrailBytes;
    lead = static_cast<std::uint8_t>(found / kTrailBytes);
    trail = static_cast<std::uint8_t>(cell + (cell < 0x7F - 0x40 ? 0x40 : 0x41));
}

// Writes characters and the escapes between the two modes.
class JisWriter {
public:
    explicit JisWriter(ByteString& out) : out_(out) {}

    // Leaves JIS mode first, so that line ends too are written in ASCII mode.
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
    // Writes the escape only if JIS mode was on, so further calls add nothing.
    int End() {
        const bool wasJis = isJis_;
        isJis_ = false;
        return wasJis ? out_.Append(kAsciiEscape) : 0;
    }

private:
    ByteString& out_;
    bool isJis_ = false;
};

enum class Mode { Ascii, Jis, HalfWidthKana };

// The length of the escape sequence at the start of the text, and the mode that it sets.
std::size_t ReadEscape(std::string_view text, Mode& mode) {
    const char kind = text.size() > 1 ? text[1] : '\0';
    mode = kind == '$' || kind == 'K'   ? Mode::Jis
           : text.starts_with("\x1B(I") ? Mode::HalfWidthKana
                                        : Mode::Ascii;
    return kind == '$' || kind == '(' ? 3 : 2;
}

}  // namespace

int ShiftJisToIso2022Jp(ByteString& out, std::string_view text) {
    JisWriter writer(out);
    // The copy also makes the byte at i + 1 readable when i is the last index.
    const ByteString terminated(text);  // a katakana looks for a sound mark behind it
    for (int i = 0; i < terminated.Length(); ++i) {
        const std::uint8_t byte = terminated.Bytes()[i];
        std::uint8_t lead = byte;
        std::uint8_t trail = terminated.Bytes()[i + 1];
        if (IsIn(byte, 0xA1, 0xDF)) {
            // True means that the sound mark was joined to the katakana, so its byte is skipped as
            // well.
            i += HalfWidthKanaToFullWidth(terminated.PtrAt(i), lead, trail) ? 1 : 0;
            RETURN_IF_ERROR(writer.WritePair(lead, trail));
        } else if (!IsIn(byte, 0x81, 0x9F) && !IsIn(byte, 0xE0, 0xFC)) {
            RETURN_IF_ERROR(writer.WriteSingle(byte));
        } else if (++i < terminated.Length()) {
            // Has to come before WritePair, because leads from 0xF0 have no row in JIS.
            if (lead >= 0xF0 && IsIn(trail, 0x40, 0xFC)) {
                TakeDouble(lead, trail);
            }
            RETURN_IF_ERROR(IsIn(trail, 0x40, 0xFC) ? writer.WritePair(lead, trail)
                                                    : writer.WriteUnchanged(lead, trail));
        }
    }
    return writer.End();
}

int Iso2022JpToShiftJis(ByteString& out, std::string_view text) {
    // Accepts 0x21 to 0x7E whether char is signed or not: bytes from 0x80 are either negative or
    // too large.
    const auto isJisByte = [](char c) { return c > ' ' && c < 0x7F; };
    Mode mode = Mode::Ascii;
    while (!text.empty()) {
        if (text[0] == '\x1B') {
            text.remove_prefix(std::min(ReadEscape(text, mode), text.size()));
            continue;
        }
        if (mode == Mode::Jis && isJisByte(text[0])) {
            // A JIS byte without a partner is dropped alone, and the byte behind it is read
            // afresh. So an escape or line end there keeps its effect.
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
        // A line end returns to ASCII, so a lost escape spoils no more than its own line.
        mode = text[0] == '\r' || text[0] == '\n' ? Mode::Ascii : mode;
        // Seven-bit katakana differ from the Shift-JIS ones only in the top bit: 0x36 becomes
        // 0xB6.
        const int kanaBit = mode == Mode::HalfWidthKana && IsIn(text[0], 0x21, 0x5F) ? 0x80 : 0;
        RETURN_IF_ERROR(out.AppendChar(static_cast<char>(text[0] | kanaBit)));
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
