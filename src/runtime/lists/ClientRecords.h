// Two plain records for the network clients.
#pragma once

#include <array>
#include <cstdint>

#include "runtime/ByteString.h"

// What the system's TLS is asked when it is to find credentials.
struct CredentialRequest {
    ByteString firstText;
    std::array<std::uint32_t, 4> numbers{};
    ByteString secondText;
    bool flag = false;
    std::array<std::uint32_t, 2> words{};

    // The numbers stay as they were when a text finds no memory.
    [[nodiscard]] int Assign(const std::array<std::uint32_t, 4>& newNumbers, std::string_view first,
                             std::string_view second, bool newFlag,
                             const std::array<std::uint32_t, 2>& newWords) {
        RETURN_IF_ERROR(firstText.Assign(first));
        RETURN_IF_ERROR(secondText.Assign(second));
        numbers = newNumbers;
        flag = newFlag;
        words = newWords;
        return 0;
    }
};

struct ClientSettingsRecord {
    ByteString text;
    ByteString shortText;
};
