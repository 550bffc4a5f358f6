/*
 * Turns a file of test vectors into records and gives out their values as text, numbers or bytes.
 * ReadVectorFile collects lines in one current record and copies it to the result when it ends.
 * Names are stored in upper case, and the lookups convert the name they are asked for in the same
 * way. An unreadable file or a wrong hex digit fails the running test but does not stop the
 * reading.
 */
#include "crypto/VectorFile.h"

#include <fstream>

#include "runtime/text/TextHelpers.h"

namespace {

std::string UpperCase(std::string text) {
    for (char& character : text) {
        character = ToUpperAscii(character);
    }
    return text;
}

// Splits "NAME = value"; a line without "=" is a name alone.
std::pair<std::string, std::string> SplitLine(std::string_view line) {
    // Only the first "=" divides, so a value may hold others. Without one, `equals` is npos and
    // the name takes the whole line.
    const std::size_t equals = line.find('=');
    const std::string_view name = Trimmed(line.substr(0, equals));
    const std::string_view value =
        equals == std::string_view::npos ? std::string_view() : Trimmed(line.substr(equals + 1));
    return {UpperCase(std::string(name)), std::string(value)};
}

}  // namespace

bool VectorCase::Has(const std::string& name) const {
    return lines_.count(UpperCase(name)) > 0;
}

std::string VectorCase::Text(const std::string& name) const {
    const auto found = lines_.find(UpperCase(name));
    return found == lines_.end() ? std::string() : found->second;
}

int VectorCase::Number(const std::string& name) const {
    return StrToInt(Text(name).c_str());
}

std::string VectorCase::Bytes(const std::string& name) const {
    const std::string text = Text(name);
    // A single quote mark is both front and back; without the check of the size, size() - 2 would
    // wrap around.
    if (text.size() >= 2 && text.front() == '"' && text.back() == '"') {
        return text.substr(1, text.size() - 2);
    }
    std::string bytes;
    for (std::size_t i = 0; i + 1 < text.size(); i += 2) {
        const int high = HexDigitValue(text[i]), low = HexDigitValue(text[i + 1]);
        EXPECT_TRUE(high >= 0 && low >= 0) << place << ": " << name << " is not in hex";
        // The first digit of a pair is the upper half: "a1" gives the byte A1.
        bytes += static_cast<char>(high << 4 | low);
    }
    return bytes;
}

std::vector<VectorCase> ReadVectorFile(const std::string& path) {
    std::ifstream file(path.front() == '/' ? path : std::string(TEST_DATA "/") + path);
    EXPECT_TRUE(file.good()) << path;
    std::vector<VectorCase> cases;
    VectorCase current;
    std::map<std::string, std::string> lasting;
    std::string line;
    for (int number = 1; std::getline(file, line); number++) {
        const std::string_view text = Trimmed(line);
        const bool isHeader = text.starts_with('[');
        // An empty line or a header ends a record, but only if one has begun, so several empty
        // lines in a row add nothing.
        if ((text.empty() || isHeader) && !current.lines_.empty()) {
            cases.push_back(current);
            // The section stays, and holds for the next records.
            current.lines_.clear();
        }
        if (text.empty() || text.front() == '#') {
            continue;
        }
        if (isHeader) {
            // For "[KEYLEN = 128]" the bracket is found at 13, and the 12 characters before it
            // remain: "KEYLEN = 128".
            const std::string_view inside = text.substr(1, text.find(']') - 1);
            if (inside.find('=') == std::string_view::npos) {
                current.section = inside;
            } else {
                const auto [name, value] = SplitLine(inside);
                lasting[name] = value;
            }
            continue;
        }
        // The first line of a record brings in the lasting values, so the record's own lines can
        // overrule them. They are not added earlier, as an empty lines_ means that no record has
        // begun.
        if (current.lines_.empty()) {
            current.place = path + ":" + std::to_string(number);
            current.lines_ = lasting;
        }
        const auto [name, value] = SplitLine(text);
        current.lines_[name] = value;
    }
    // The last record may end with the file instead of an empty line.
    if (!current.lines_.empty()) {
        cases.push_back(current);
    }
    return cases;
}

std::string ToHex(std::string_view bytes) {
    ByteString hex;
    EXPECT_EQ(hex.AppendHexLower(bytes.data(), static_cast<std::int64_t>(bytes.size())), 0);
    return std::string(hex.View());
}

std::string NameOfKernels(const testing::TestParamInfo<CpuLimit>& info) {
    constexpr const char* kNames[] = {"All", "NoAvx512", "Portable"};
    // The value of the enum is the index, so the names have to keep its order.
    return kNames[static_cast<int>(info.param)];
}
