/*
 * Collects a message that arrives in pieces in one file, named after its entity tag, so that a
 * broken transfer can go on where it stopped. ContentRange reads where a piece belongs; AddPiece
 * opens the file at that place, writes the piece and cuts off what lies beyond the known end. A
 * length that cannot be held becomes kBeyondAnyFile, which still fits a signed 64-bit offset.
 */
#include "as2/receiver/RestartFile.h"

#include <algorithm>
#include <iterator>

#include "as2/As2Text.h"
#include "as2/BlockReading.h"
#include "as2/receiver/payload/PayloadNames.h"
#include "runtime/codec/Escapes.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::uint64_t kBeyondAnyFile = INT64_MAX;

// A number that is too long must not wrap into a small one.
std::optional<std::uint64_t> ReadLength(std::string_view text) {
    text = Trimmed(text);
    if (text.empty() || !std::ranges::all_of(text, IsAsciiDigit)) {
        return {};
    }
    // At least one digit stays, so "000" becomes "0". Leading zeros must not count towards the 18
    // digits below, which fit 64 bits whatever they are.
    text.remove_prefix(std::min(text.find_first_not_of('0'), text.size() - 1));
    std::uint64_t value = 0;
    return text.size() <= 18 && ParseDecimalU64(text, value) ? value : kBeyondAnyFile;
}

// Two tags never give one name: the bytes of two messages would be mixed.
std::string NameOf(std::string_view etag) {
    std::string_view tag = WithoutAngleBrackets(etag);
    if (tag.size() >= 2 && tag.starts_with('"') && tag.ends_with('"')) {
        tag = tag.substr(1, tag.size() - 2);
    }
    std::string name;
    for (const char c : tag) {
        if (IsAsciiLetter(c) || IsAsciiDigit(c) || c == '_' || c == '-') {
            name += c;
        } else {
            // The percent sign is escaped as well: "a b" becomes "a%20b", and a tag that already
            // reads "a%20b" becomes "a%2520b".
            char escape[3];
            name.append(escape, WriteEscape('%', c, escape));
        }
    }
    return name;
}

}  // namespace

ContentRange::ContentRange(std::string_view header) {
    constexpr std::string_view kUnit = "bytes";
    const std::size_t unit = header.find(kUnit);
    const std::size_t dash = header.rfind('-');
    if (unit != header.npos && dash != header.npos && dash > unit) {
        const std::size_t first = unit + kUnit.size();
        std::string_view text = Trimmed(header.substr(first, dash - first));
        text.remove_prefix(text.starts_with('=') ? 1 : 0);  // as in a Range header
        // An unreadable start must not become 0, at which OpenAt would delete what has been
        // collected. As kBeyondAnyFile it lies behind the end of the file and is refused.
        start =
            text.empty() ? 0 : static_cast<std::int64_t>(ReadLength(text).value_or(kBeyondAnyFile));
    }
    const std::size_t slash = header.rfind('/');
    // Without a slash, npos is greater than the dash, and the rest of the header is read as the
    // last position.
    if (dash != header.npos && dash < slash) {
        last = ReadLength(header.substr(dash + 1, slash - dash - 1));
    }
    if (slash != header.npos) {
        total = ReadLength(header.substr(slash + 1));
    }
}

std::uint64_t ContentRange::WholeLength(std::string_view contentLength) const {
    // Neither part exceeds INT64_MAX, so the unsigned sum cannot wrap.
    const auto end = static_cast<std::uint64_t>(start) + ReadLength(contentLength).value_or(0);
    return total.value_or(std::max(end, last ? *last + 1 : 0));
}

RestartFile::RestartFile(std::string_view folder, std::string_view etag, std::uint32_t codePage)
    : folder_(folder),
      path_(payload_names::InFolder(folder, NameOf(etag))),  // without a name it cannot be opened
      codePage_(codePage) {}

bool RestartFile::OpenAt(std::int64_t offset, File& file) const {
    ByteString path;
    if (CreateDirectoryTree(folder_, codePage_) != 0 || PathToUtf8(path_, codePage_, path) != 0) {
        return false;
    }
    if (offset == 0) {
        // Another request may still be reading the old one, and would take our bytes for its own.
        (void)DeleteFileByName(path_, codePage_);
        return file.CreatePrivate(path.View()) == 0;
    }
    // A piece may overwrite what is there or follow directly on it, but not leave a gap that no
    // request has filled.
    return file.OpenRewrite(path.View()) == 0 && offset <= file.GetSize() &&
           file.Seek(offset, 0) == offset;
}

Refusal RestartFile::NotWritten() const {
    return Refusal{kNotOpened, "Unable to open restart log file " + path_ + FileCauseInBrackets(),
                   processing_status::kNotWritten};
}

Verdict RestartFile::AddPiece(InputStream& piece, const ContentRange& range) const {
    File file;
    if (!OpenAt(range.start, file)) {
        return NotWritten();
    }
    std::int64_t end = range.start;
    int code = ForEachBlock(piece, [&](std::string_view block) {
        end += std::ssize(block);
        return file.Write(block);
    });
    // Without a total, the file ends with this piece: 100 bytes at 500 cut an old file of 800 to
    // 600. With a total of 1000, 150 bytes at 900 are cut to 1000, and the piece is refused below
    // because its end is 1050.
    const std::int64_t longest = range.total ? static_cast<std::int64_t>(*range.total) : end;
    if (const std::int64_t size = code == 0 ? file.GetSize() : 0; size < 0) {
        code = kFileReadFailed;
    } else if (size > longest) {
        code = file.Resize(longest);
    }
    code = code != 0 ? code : file.Finish();
    if (code != 0) {
        return Refusal{code, DescribeFileFailure("Unable to write log file", path_),
                       processing_status::kNotWritten};
    }
    // What was cut off is then no old tail, but a part of this very request.
    return end > longest ? NotWritten() : Verdict();
}
