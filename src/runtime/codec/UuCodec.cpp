// Uuencode: lines of up to 45 bytes between "begin" and "end", maybe in numbered part files.
#include <algorithm>

#include "runtime/codec/Base64.h"
#include "runtime/codec/Codecs.h"
#include "runtime/codec/LineCodec.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::ptrdiff_t kBytesPerLine = 45;

// A grave accent stands for 0, since blanks at the end of a line get lost.
constexpr SixBitPairs kUuPairs =
    MakeSixBitPairs("`!\"#$%&'()*+,-./0123456789:;<=>?@ABCDEFGHIJKLMNOPQRSTUVWXYZ[\\]^_");

constexpr int ValueOf(char c) {
    return (c - ' ') & 63;
}

// --- Encoding ---

class UuLines : public BlockCodec {
public:
    int Convert(Block& block) override {
        while (block.end - block.in >= (block.last ? 1 : kBytesPerLine)) {
            const auto count = std::min(block.end - block.in, kBytesPerLine);
            char padded[kBytesPerLine] = {};
            std::copy_n(block.in, count, padded);
            *block.out++ = static_cast<char>(' ' + count);
            block.out = EncodeSixBitGroups(padded, (count + 2) / 3, kUuPairs, block.out);
            *block.out++ = '\r';
            *block.out++ = '\n';
            block.in += count;
        }
        return 0;
    }
    std::int64_t MostOutput(std::int64_t inputSize) const override {
        return (inputSize / kBytesPerLine + 1) * (kBytesPerLine / 3 * 4 + 3);
    }
};

class UuEncoder : public Codec {
public:
    UuEncoder(std::string_view fileName, std::string_view mode, int parts)
        : fileName_(fileName), mode_(mode), parts_(parts) {}

    int Update(std::string_view input, bool last, ByteString& output) override {
        if (part_ == 0) {
            RETURN_IF_ERROR(Begin(output));
        }
        RETURN_IF_ERROR(lines_.Update(input, last, output));
        if (!last) {
            return 0;
        }
        RETURN_IF_ERROR(output.Append("`\r\nend\r\n"));
        return parts_ > 0 ? AppendPartEnd(output) : 0;
    }

    int BreakPart(ByteString& trailer, ByteString& header) override {
        if (parts_ == 0) {
            return 0;
        }
        RETURN_IF_ERROR(AppendPartEnd(trailer));
        ++part_;
        return AppendPartStart(header);
    }

private:
    int Begin(ByteString& output) {
        if (fileName_.IsEmpty()) {
            return kCodecNoUuName;
        }
        part_ = 1;
        if (parts_ > 0) {
            RETURN_IF_ERROR(AppendPartStart(output));
        }
        for (const std::string_view text :
             {std::string_view("begin "), mode_.View(), std::string_view(" "), fileName_.View(),
              std::string_view("\r\n")}) {
            RETURN_IF_ERROR(output.Append(text));
        }
        return 0;
    }
    int AppendPartStart(ByteString& output) const {
        return output.AppendFormat("------------ Part %d of %d ------------\r\n", part_, parts_);
    }
    int AppendPartEnd(ByteString& output) const {
        return output.AppendFormat("-------- End of part %d of %d --------\r\n", part_, parts_);
    }

    UuLines lines_;
    ByteString fileName_;
    ByteString mode_;
    int parts_;
    int part_ = 0;  // the present one; 0 before the first line
};

// --- Decoding ---

class UuDecoder : public LineCodec {
public:
    UuDecoder(bool strictLines, ByteString* fileName, ByteString* mode)
        : strictLines_(strictLines), fileName_(fileName), mode_(mode) {}

protected:
    int DecodeLine(std::string_view line, ByteString& output) override {
        switch (state_) {
            case State::BeforeBegin:
                return line.starts_with("begin ") ? ReadBegin(line.substr(6)) : 0;
            case State::Data:
                return DecodeDataLine(line, output);
            case State::Ended:
                hasLineAfterEnd_ = true;
                break;
        }
        return 0;
    }

    int Finish() override {
        if (state_ == State::BeforeBegin) {
            return kCodecNoUuBegin;
        }
        if (state_ == State::Data) {
            return kCodecShortUuFile;
        }
        return hasLineAfterEnd_ ? 0 : kCodecNoUuEnd;
    }

private:
    enum class State { BeforeBegin, Data, Ended };

    int ReadBegin(std::string_view rest) {
        constexpr std::size_t kLongestMode = 11;
        const std::size_t modeEnd = std::min(rest.find_first_not_of("01234567"), rest.size());
        if (mode_ != nullptr) {
            RETURN_IF_ERROR(mode_->Assign(rest.substr(0, std::min(modeEnd, kLongestMode))));
        }
        if (fileName_ != nullptr) {
            RETURN_IF_ERROR(fileName_->Assign(Trimmed(FileNameOf(rest.substr(modeEnd)))));
        }
        state_ = State::Data;
        return 0;
    }

    int DecodeDataLine(std::string_view line, ByteString& output) {
        if (strictLines_ && line == "end") {
            state_ = State::Ended;
            hasLineAfterEnd_ = true;
            return 0;
        }
        const int count = line.empty() ? 0 : ValueOf(line[0]);
        if (strictLines_ && !IsDataLine(line, count)) {
            return 0;
        }
        if (count == 0) {
            state_ = State::Ended;
            return 0;
        }
        if (firstCount_ == 0) {
            firstCount_ = count;
        }
        hasShortLine_ = hasShortLine_ || count < firstCount_;
        return AppendBytes(line.substr(1), count, output);
    }

    // Tells data from part lines, blank lines and other text around them.
    bool IsDataLine(std::string_view line, int count) const {
        const auto isUuCharacter = [](char c) { return c >= 32 && c <= 96; };
        if (line.empty() || !std::all_of(line.begin(), line.end(), isUuCharacter)) {
            return false;
        }
        const bool isWhole = line.size() == static_cast<std::size_t>((count + 2) / 3 * 4 + 1);
        return (isWhole && line[0] != ' ') || (count == 0 && hasShortLine_);
    }

    // Characters that got lost at the end of the line were blanks.
    static int AppendBytes(std::string_view characters, int count, ByteString& output) {
        char bytes[63];
        for (int i = 0; i < count; i += 3) {
            const auto first = static_cast<std::size_t>(i / 3 * 4);
            int bits = 0;
            for (std::size_t at = first; at < first + 4; ++at) {
                bits = bits << 6 | (at < characters.size() ? ValueOf(characters[at]) : 0);
            }
            bytes[i] = static_cast<char>(bits >> 16);
            bytes[i + 1] = static_cast<char>(bits >> 8);
            bytes[i + 2] = static_cast<char>(bits);
        }
        return output.Append(bytes, count);
    }

    bool strictLines_;
    ByteString* fileName_;
    ByteString* mode_;
    State state_ = State::BeforeBegin;
    int firstCount_ = 0;         // of bytes on the first line, which full lines share
    bool hasShortLine_ = false;  // so a line of length 0 may end the data
    bool hasLineAfterEnd_ = false;
};

}  // namespace

std::unique_ptr<Codec> MakeUuEncoder(std::string_view fileName, std::string_view mode, int parts) {
    return std::make_unique<UuEncoder>(fileName, mode, parts);
}

std::unique_ptr<Codec> MakeUuDecoder(bool strictLines, ByteString* fileName, ByteString* mode) {
    return std::make_unique<UuDecoder>(strictLines, fileName, mode);
}
