// The layout of NTLM messages: little-endian numbers, and fields in the head that point to their
// data in the payload behind it.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/ByteString.h"

inline constexpr std::string_view kNtlmSignature("NTLMSSP\0", 8);

enum class NtlmMessageType : std::uint32_t { Negotiate = 1, Challenge, Authenticate };

namespace NtlmFlag {
inline constexpr std::uint32_t kUnicode = 0x1, kOem = 0x2, kRequestTarget = 0x4, kNtlm = 0x200,
                               kNtOnly = 0x400, kDomainSupplied = 0x1000, kHasReserved = 0x4000,
                               kAlwaysSign = 0x8000, kSessionSecurity = 0x80000,
                               kTargetInfo = 0x800000, kVersion = 0x2000000, k128 = 0x20000000,
                               k56 = 0x80000000;
}  // namespace NtlmFlag

// Where things lie in the head of each message.
namespace NtlmAt {
inline constexpr int kType = 8;
namespace Negotiate {
inline constexpr int kFlags = 12, kDomain = 16, kWorkstation = 24, kVersion = 32;
}
namespace Challenge {
inline constexpr int kTargetName = 12, kFlags = 20, kChallenge = 24, kReserved = 32,
                     kTargetInfo = 40, kVersion = 48;
}
namespace Authenticate {
inline constexpr int kLmResponse = 12, kNtResponse = 20, kDomain = 28, kUser = 36,
                     kWorkstation = 44, kSessionKey = 52, kFlags = 60, kVersion = 64;
}
}  // namespace NtlmAt

// Reads a message that somebody else owns. What is not wholly inside it reads as empty, or as 0.
class NtlmView {
public:
    explicit NtlmView(std::string_view message) : message_(message) {}

    std::size_t Length() const { return message_.size(); }
    std::string_view ReadBytes(std::size_t offset, std::size_t count) const;
    std::uint32_t ReadLittleEndian(std::size_t offset, int size = 4) const;
    NtlmMessageType Type() const { return NtlmMessageType{ReadLittleEndian(NtlmAt::kType)}; }
    // The data that the field points to.
    std::string_view ReadSecurityBuffer(std::size_t field) const;
    // Where the first data of these fields begin; the length of the message when they have none.
    std::size_t PayloadStart(std::initializer_list<int> fields) const;

private:
    std::string_view message_;
};

// Builds a message.
class NtlmBuffer {
public:
    static constexpr Failure kOverflow{508, "Error in WriteInt: Attempt to overflow buffer."};

    // A head with empty fields that ends with the version.
    [[nodiscard]] int WriteHead(NtlmMessageType type, int flagsOffset, std::uint32_t flags,
                                int versionOffset);
    // Appends the data and points the field of the head to them; nothing for empty data.
    // kOverflow for more than its 16 bits can count.
    [[nodiscard]] int WriteSecurityBuffer(std::string_view data, int field);

    std::string_view View() const { return message_.View(); }

private:
    ByteString message_;
};
