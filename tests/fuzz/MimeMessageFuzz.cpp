// Any bytes as a message, with every part decoded: a stream in small pieces gives what memory
// gives.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>

#include "mime/MimeMessage.h"

namespace {

// Hands its bytes out in pieces of 1 to 7, a size that follows from the length alone: 20 bytes
// give 1 + 20 % 7 = 7.
class TrickleStream : public HostStream {
public:
    explicit TrickleStream(std::string_view bytes) : bytes_(bytes) {}

    std::int64_t Read(void* buffer, std::int64_t count) override {
        const auto most = std::min<std::size_t>(count, 1 + bytes_.size() % 7);
        // At the end of the bytes this copies nothing, and the 0 returned marks the end of the
        // stream.
        const std::size_t copied = bytes_.copy(static_cast<char*>(buffer), most, position_);
        position_ += copied;
        return copied;
    }
    std::int64_t Write(const void*, std::int64_t) override { return -1; }
    void Close() override {}
    std::int64_t GetLength() override { return bytes_.size(); }
    std::int64_t Seek(std::int64_t offset, int origin) override {
        return position_ = offset + (origin == 1 ? position_ : 0);
    }

private:
    std::string_view bytes_;
    std::size_t position_ = 0;
};

// Joins every result code, header and content into one text, so that comparing two texts compares
// all of it.
std::string Describe(std::string_view input, MimeMode mode) {
    TrickleStream stream(input);
    MimeMessage mime;
    mime.message = ByteString(input);
    // Both sources are set in either mode, so the mode is the only difference between the two
    // runs.
    mime.sourceStream = &stream;
    mime.sanitizeFilename = true;
    // An even length turns both settings on. Both runs see the same length, hence the same
    // settings.
    mime.decodeMessageHeaders = mime.spaceAroundBoundary = input.size() % 2 == 0;
    std::string seen = std::to_string(mime.Encode(mode));
    seen += mime.messageHeaders.View();
    for (int i = 0; i < mime.PartCount(); ++i) {
        std::string_view content;
        const int code = mime.DecodePart(i, content);
        // A part that was counted must still be readable, and a sanitized name cannot lead into
        // another folder.
        if (code == kCannotReadMessage.code || mime.PartAt(i)->filename.Contains("/")) {
            std::abort();
        }
        seen += std::to_string(code).append(mime.PartAt(i)->headers.View()).append(content);
    }
    return seen;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    if (Describe(input, MimeMode::ParseMemory) != Describe(input, MimeMode::ParseStream)) {
        std::abort();
    }
    return 0;
}
