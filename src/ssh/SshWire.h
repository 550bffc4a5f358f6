// Writes the field types of SSH (RFC 4251, section 5), which ByteReader reads.
#pragma once

#include <string.h>

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/ByteReader.h"

// Wipes what it holds, since messages carry passwords and shared secrets.
class SshWriter {
public:
    SshWriter() = default;
    explicit SshWriter(std::uint8_t type) { U8(type); }
    SshWriter(const SshWriter&) = default;
    SshWriter(SshWriter&&) = default;
    ~SshWriter() { Clear(); }

    std::string_view View() const { return bytes_; }
    void Clear() {
        explicit_bzero(bytes_.data(), bytes_.size());
        bytes_.clear();
    }

    SshWriter& Raw(std::string_view bytes);
    SshWriter& U8(std::uint8_t value) { return Raw({reinterpret_cast<char*>(&value), 1}); }
    SshWriter& Flag(bool value) { return U8(value ? 1 : 0); }
    SshWriter& U32(std::uint32_t value) { return Number(value); }
    SshWriter& U64(std::uint64_t value) { return Number(value); }
    SshWriter& Text(std::string_view bytes) {
        return U32(static_cast<std::uint32_t>(bytes.size())).Raw(bytes);
    }
    // An unsigned big-endian number, in its shortest form.
    SshWriter& Mpint(std::string_view magnitude);

private:
    template <class Word>
    SshWriter& Number(Word value) {
        char bytes[sizeof value];
        StoreBig(bytes, value);
        return Raw({bytes, sizeof bytes});
    }

    std::string bytes_;
};

// The items as they stand, empty ones included; none for the empty text.
std::vector<std::string_view> SplitList(std::string_view list, std::string_view separator = ",");
bool ListHolds(std::string_view list, std::string_view name);
bool ListHoldsNoCase(std::string_view list, std::string_view name);
