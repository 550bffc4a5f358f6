// A temporary record for mail code.
#pragma once

#include <array>

#include "runtime/ByteString.h"

struct MailScratchRecord {
    void ClearTexts() { texts = {}; }

    std::array<ByteString, 9> texts;
    std::array<bool, 2> flags{true, true};
};
