// yEnc 1.3: every byte moved by 42, four characters escaped, and a CRC-32 at the end.
#include <zlib.h>

#include "runtime/codec/BlockCodec.h"
#include "runtime/codec/Codecs.h"
#include "runtime/codec/LineCodec.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr int kLineLength = 128;

std::uint32_t AddToCrc(std::uint32_t crc, std::string_view bytes) {
    return static_cast<std::uint32_t>(
        crc32_z(crc, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()));
}

// --- Encoding ---

class YencLines : public BlockCodec {
public:
    int Convert(Block& block) override {
        for (; block.in < block.end; ++block.in) {
            const char c = static_cast<char>(*block.in + 42);
            if (c == 0 || c == '\n' || c == '\r' || c == '=' || c == '.') {
                *block.out++ = '=';
                *block.out++ = static_cast<char>(c + 64);
                column_ += 2;
            } else {
                *block.out++ = c;
                ++column_;
            }
            if (column_ >= kLineLength) {
                EndLine(block);
            }
        }
        if (block.last && column_ > 0) {
            EndLine(block);
        }
        return 0;
    }
    std::int64_t MostOutput(std::int64_t inputSize) const override { return inputSize * 3 + 2; }

private:
    void EndLine(Block& block) {
        *block.out++ = '\r';
        *block.out++ = '\n';
        column_ = 0;
    }

    int column_ = 0;
};

class YencEncoder : public Codec {
public:
    YencEncoder(std::string_view fileName, std::uint64_t size)
        : fileName_(Trimmed(FileNameOf(fileName))), size_(static_cast<std::int64_t>(size)) {}

    int Update(std::string_view input, bool last, ByteString& output) override {
        if (!hasBegun_) {
            hasBegun_ = true;
            RETURN_IF_ERROR(AppendBegin(output));
        }
        crc_ = AddToCrc(crc_, input);
        RETURN_IF_ERROR(lines_.Update(input, last, output));
        if (!last) {
            return 0;
        }
        RETURN_IF_ERROR(output.Append("=yend size="));
        RETURN_IF_ERROR(output.AppendInt64(size_));
        return output.AppendFormat(" crc32=%x", crc_);
    }

private:
    int AppendBegin(ByteString& output) const {
        RETURN_IF_ERROR(output.AppendFormat("=ybegin line=%d size=", kLineLength));
        RETURN_IF_ERROR(output.AppendInt64(size_));
        if (!fileName_.IsEmpty()) {
            RETURN_IF_ERROR(output.Append(" name="));
            RETURN_IF_ERROR(output.AppendString(fileName_));
        }
        return output.Append("\r\n");
    }

    YencLines lines_;
    ByteString fileName_;
    std::int64_t size_;
    std::uint32_t crc_ = 0;
    bool hasBegun_ = false;
};

// --- Decoding ---

class YencDecoder : public LineCodec {
public:
    explicit YencDecoder(ByteString* fileName) : fileName_(fileName) {}

protected:
    int DecodeLine(std::string_view line, ByteString& output) override {
        switch (state_) {
            case State::Seeking:
                return line.find("=ybegin ") == std::string_view::npos ? 0 : ReadBegin(line);
            case State::PartHeader:
                if (line.find("=ypart ") != std::string_view::npos) {
                    state_ = State::Data;
                }
                return 0;
            case State::Data:
                break;
        }
        return line.starts_with("=yend ") ? ReadEnd(line) : DecodeData(line, output);
    }

    int Finish() override { return state_ == State::Seeking ? 0 : kCodecNoYencEnd; }

private:
    enum class State { Seeking, PartHeader, Data };

    int ReadBegin(std::string_view line) {
        constexpr std::string_view kName = " name=";
        const std::size_t name = line.find(kName);
        if (name != std::string_view::npos && fileName_ != nullptr) {
            RETURN_IF_ERROR(
                fileName_->Assign(Trimmed(FileNameOf(line.substr(name + kName.size())))));
        }
        const bool isPart = line.find(" part=") != std::string_view::npos;
        state_ = isPart ? State::PartHeader : State::Data;
        return 0;
    }

    int ReadEnd(std::string_view line) {
        const bool isPart = line.find(" part=") != std::string_view::npos;
        RETURN_IF_ERROR(isPart ? CheckCrc(line, " pcrc32=", partCrc_)
                               : CheckCrc(line, " crc32=", fileCrc_));
        partCrc_ = 0;
        state_ = State::Seeking;
        return 0;
    }

    // Encoders differ in leading zeros and in the case of the digits.
    static int CheckCrc(std::string_view line, std::string_view keyword, std::uint32_t crc) {
        const std::size_t found = line.find(keyword);
        if (found == std::string_view::npos) {
            return kCodecBadCrc;
        }
        std::string_view digits = line.substr(found + keyword.size());
        digits = digits.substr(0, digits.find_first_of(" \t"));
        std::uint64_t value = 0;
        for (const char c : digits) {
            if (!IsHexDigit(c) || value > UINT32_MAX) {
                return kCodecBadCrc;
            }
            value = value * 16 + static_cast<std::uint64_t>(HexDigitValue(c));
        }
        return !digits.empty() && value == crc ? 0 : kCodecBadCrc;
    }

    int DecodeData(std::string_view line, ByteString& output) {
        const int oldLength = output.Length();
        const char* noSource = nullptr;
        RETURN_IF_ERROR(output.Extend(static_cast<std::int64_t>(line.size()), noSource));
        char* const start = output.Data() + oldLength;
        char* out = start;
        bool isEscaped = false;
        for (const char c : line) {
            if (isEscaped) {
                *out++ = static_cast<char>(c - 64 - 42);
                isEscaped = false;
            } else if (c == '=') {
                isEscaped = true;
            } else if (c != '\r') {
                *out++ = static_cast<char>(c - 42);
            }
        }
        const std::string_view bytes(start, static_cast<std::size_t>(out - start));
        partCrc_ = AddToCrc(partCrc_, bytes);
        fileCrc_ = AddToCrc(fileCrc_, bytes);
        RETURN_IF_ERROR(output.SetLength(out - output.Data()));
        return isEscaped ? kCodecYencEscapeAtEnd : 0;
    }

    ByteString* fileName_;
    State state_ = State::Seeking;
    std::uint32_t partCrc_ = 0;
    std::uint32_t fileCrc_ = 0;
};

}  // namespace

std::unique_ptr<Codec> MakeYencEncoder(std::string_view fileName, std::uint64_t size) {
    return std::make_unique<YencEncoder>(fileName, size);
}

std::unique_ptr<Codec> MakeYencDecoder(ByteString* fileName) {
    return std::make_unique<YencDecoder>(fileName);
}
