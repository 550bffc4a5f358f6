// The code pages that the system's iconv converts.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/text/SingleByteMap.h"
#include "platform/text/TextOutput.h"

namespace platform {

struct SystemPage {
    std::uint32_t codePage;
    char reader[24];  // what iconv calls the page when it reads
    char writer[24];  // and when it writes
    bool readsByMap;
    bool writesByMap;
    SingleByteMap map;
};

// Null, with the error set, for a page that the system lacks. The page lives as long as the
// library.
const SystemPage* FindSystemPage(std::uint32_t codePage);

// False, with the error set, when the system cannot load its conversion.
bool ReadSystemPage(const SystemPage& page, std::string_view in, Utf16Output& out);
bool WriteSystemPage(const SystemPage& page, std::u16string_view in, ByteOutput& out);

}  // namespace platform
