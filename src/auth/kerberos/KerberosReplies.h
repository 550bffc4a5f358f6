// What a Kerberos client reads of the KDC's messages (RFC 4120). The records are views into the
// message; failures are those of the DER reader.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

// By their first byte.
enum class KdcReplyKind : std::uint8_t { AsReply = 0x6B, TgsReply = 0x6D, Error = 0x7E };

struct KdcReply {
    std::string_view paData;  // a list, or nothing
    std::string_view ticket;
    std::string_view cipherText;

    [[nodiscard]] int Parse(std::string_view message);
};

// The decrypted part of a KdcReply.
struct KdcReplyPart {
    std::int32_t keyType = 0;
    std::string_view key;
    std::int32_t nonce = 0;

    [[nodiscard]] int Parse(std::string_view plain);
};

struct KrbError {
    std::int32_t code = 0;
    std::string_view data;  // empty when there are none, or none that can be read

    [[nodiscard]] int Parse(std::string_view message);
};

struct PaData {
    std::int32_t type = 0;
    std::string_view value;
};

// An entry of ETYPE-INFO or ETYPE-INFO2.
struct EncTypeInfo {
    std::int32_t type = 0;
    std::optional<std::string_view> salt;
    std::optional<std::string_view> parameters;
};

// After a failure the entries before it are there.
[[nodiscard]] int ParsePaDataList(std::string_view der, std::vector<PaData>& entries);
[[nodiscard]] int ParseEncTypeInfoList(std::string_view der, std::vector<EncTypeInfo>& entries);
