#include "auth/NtlmBuffer.h"

#include <algorithm>

#include "runtime/ByteOrder.h"

std::string_view NtlmView::ReadBytes(std::size_t offset, std::size_t count) const {
    return offset <= Length() && count <= Length() - offset ? message_.substr(offset, count) : "";
}

std::uint32_t NtlmView::ReadLittleEndian(std::size_t offset, int size) const {
    const std::string_view bytes = ReadBytes(offset, size);
    return static_cast<std::uint32_t>(GetUInt64LE(
        reinterpret_cast<const std::uint8_t*>(bytes.data()), static_cast<int>(bytes.size())));
}

std::string_view NtlmView::ReadSecurityBuffer(std::size_t field) const {
    if (ReadBytes(field, 8).empty()) {
        return {};
    }
    const std::uint32_t length =
        std::min(ReadLittleEndian(field, 2), ReadLittleEndian(field + 2, 2));
    return ReadBytes(ReadLittleEndian(field + 4), length);
}

std::size_t NtlmView::PayloadStart(std::initializer_list<int> fields) const {
    std::size_t start = Length();
    for (const int field : fields) {
        if (!ReadSecurityBuffer(field).empty()) {
            start = std::min<std::size_t>(start, ReadLittleEndian(field + 4));
        }
    }
    return start;
}

int NtlmBuffer::WriteHead(NtlmMessageType type, int flagsOffset, std::uint32_t flags,
                          int versionOffset) {
    constexpr std::string_view kVersion("\0\0\0\0\0\0\0\x0F", 8);  // no system, revision 15
    RETURN_IF_ERROR(message_.Assign(kNtlmSignature));
    RETURN_IF_ERROR(message_.Resize(versionOffset));
    StoreLittle(message_.Data() + NtlmAt::kType, static_cast<std::uint32_t>(type));
    StoreLittle(message_.Data() + flagsOffset, flags);
    return message_.Append(kVersion);
}

int NtlmBuffer::WriteSecurityBuffer(std::string_view data, int field) {
    if (data.size() > 0xFFFF) {
        return kOverflow.code;
    }
    if (!data.empty()) {
        char* const at = message_.Data() + field;
        StoreLittle(at, static_cast<std::uint16_t>(data.size()));
        StoreLittle(at + 2, static_cast<std::uint16_t>(data.size()));
        StoreLittle(at + 4, static_cast<std::uint32_t>(message_.Length()));
    }
    return message_.Append(data);
}
