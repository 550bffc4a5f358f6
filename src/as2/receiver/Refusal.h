// Why a request is not accepted: what the host hears, and the bits that its receipt reports.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "as2/receiver/ProcessingStatus.h"
#include "runtime/ObjectBase.h"

struct Refusal {
    int code;
    std::string text;
    std::uint32_t bits = processing_status::kUnexpectedError;
    // For the host's own log: a stranger who learns it can have a captured message decrypted.
    std::string hiddenCause{};
};

// Empty when the request has passed.
using Verdict = std::optional<Refusal>;

// For the result of an object that keeps the text of its failures.
inline Verdict FailureOf(const ObjectBase& source, int code) {
    return code == 0 ? Verdict() : Refusal{code, source.LastErrorText()};
}
