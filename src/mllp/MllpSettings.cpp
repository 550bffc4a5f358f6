/*
 * Checks and stores the protocol version, the special bytes and the other options, and lists the
 * named ones in a table with their defaults. The bytes share one template, which parses the text,
 * stores the byte and leaves the text to ConfigValue.
 */
#include "mllp/MllpSettings.h"

#include <charconv>
#include <cstdint>
#include <optional>
#include <string_view>

#include "runtime/SettingTable.h"

namespace {

constexpr Failure kNoNumber{kBadArgument, "The value must be a number, such as 0x0B or 11."};

// The low eight bits of any number.
std::optional<char> ReadByte(std::string_view text) {
    // "0x0B" loses its prefix and is read in base 16, "11" in base 10, and both give 11.
    const bool isHex = text.starts_with("0x") || text.starts_with("0X");
    text.remove_prefix(isHex ? 2 : 0);
    std::uint64_t number = 0;
    const char* const end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, number, isHex ? 16 : 10);
    // The whole text must be a number: "11x" stops early and fails, as do an empty text and a
    // minus sign. 0x10B is accepted and gives 0x0B.
    const bool isRead = result.ec == std::errc() && result.ptr == end;
    return isRead ? std::optional(static_cast<char>(number)) : std::nullopt;
}

}  // namespace

int MllpSettings::SetVersion(int version, ObjectBase& component) {
    if (version != 1 && version != 2) {
        return component.ReportFailure(
            202, "Invalid value for Version; must be 1 (Version 1) or 2 (Version 2).");
    }
    values.version = version;
    return 0;
}

template <auto kByte>
int MllpSettings::ConfigByte(const ConfigSetting& request, ByteString& reply) {
    // A text that is no number returns before anything is stored, so the byte and its text stay as
    // they were.
    if (!request.isQuery) {
        const std::optional<char> byte = ReadByte(request.value.View());
        if (!byte) {
            return ReportFailure(kNoNumber);
        }
        (values.*kByte).value = *byte;
    }
    return ConfigValue((values.*kByte).text, request, reply);
}

const SettingTable& MllpSettings::GetSettingTable() const {
    using T = MllpSettings;
    // The member pointer is a template argument, so each row gets a function of its own that knows
    // its byte. The rows are static because the table, which lives on, is built over them.
    static constexpr SettingRow kRows[] = {
        FunctionSetting<&T::ConfigByte<&Values::ack>>(
            "ACKChar", "0x06", "The byte of a positive commit acknowledgement"),
        FunctionSetting<&T::ConfigByte<&Values::endBlock>>(
            "EndBlockChar", "0x1C", "The byte that ends the content of a frame"),
        FunctionSetting<&T::ConfigByte<&Values::eol>>("EOLChar", "0x0D",
                                                      "The byte behind the end block"),
        FieldSetting<&T::values, &Values::logLevel>(
            "LogLevel", "1",
            "Log events up to this level are raised: 0 none, 1 information, 2 verbose"),
        FunctionSetting<&T::ConfigByte<&Values::nak>>(
            "NAKChar", "0x15", "The byte of a negative commit acknowledgement"),
        FieldSetting<&T::values, &Values::receiveTimeoutSeconds>(
            "ReceiveTimeout", "0",
            "Seconds of silence inside a frame after which DoEvents abandons it; 0 for no limit"),
        FunctionSetting<&T::ConfigByte<&Values::startBlock>>("StartBlockChar", "0x0B",
                                                             "The byte that starts a frame"),
    };
    static const SettingTable kTable{"MLLP components", kRows, nullptr};
    return kTable;
}
