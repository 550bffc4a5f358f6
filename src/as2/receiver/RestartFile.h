// Where the pieces of a post that was cut off and resumed are put together.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "as2/receiver/Refusal.h"
#include "runtime/io/InputStream.h"

// "bytes 1000-1999/5000". Without the header it starts at 0 and has no total.
struct ContentRange {
    explicit ContentRange(std::string_view header);
    // How long the whole body is at least; 0 when the headers don't tell.
    std::uint64_t WholeLength(std::string_view contentLength) const;

    std::int64_t start = 0;
    std::optional<std::uint64_t> last;
    std::optional<std::uint64_t> total;
};

class RestartFile {
public:
    static constexpr int kNotOpened = 775;

    // Both are texts of the code page. The file bears the name of the tag, in which all but
    // letters, digits, "_" and "-" is percent-encoded.
    RestartFile(std::string_view folder, std::string_view etag, std::uint32_t codePage);

    const std::string& Path() const { return path_; }
    // Leaves neither a hole before the piece nor old bytes behind the end of the body. A piece
    // that starts outside the file, or ends behind the total, gives 775.
    [[nodiscard]] Verdict AddPiece(InputStream& piece, const ContentRange& range) const;

private:
    bool OpenAt(std::int64_t offset, File& file) const;
    Refusal NotWritten() const;

    std::string folder_;
    std::string path_;
    std::uint32_t codePage_;
};
