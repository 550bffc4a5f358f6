// The names under which payloads and attachments are stored. A partner chooses them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>

#include "as2/receiver/ReceiverOptions.h"

namespace payload_names {

struct PayloadName {
    std::string contentType;  // in lower case, with its parameters
    std::string name;         // sanitised; may be empty
    std::string nameOnDisk;   // that, or one made of the time
    bool isIllegal = false;   // sanitising has changed it
    bool isMissing = false;
};

[[nodiscard]] int ChoosePayloadFileName(std::string_view entityHeaders,
                                        std::string_view requestHeaders, FileNameSource source,
                                        std::uint32_t codePage, PayloadName& chosen);

// Only the last part of a path, without control bytes and ?<>:*|". Dots alone give the empty name.
std::string SanitizeFileName(std::string_view name);

// Attempt 0 is the name itself. The others put "-duplicate-" and a number before its first dot:
// their own up to 1,000, then a random one.
inline constexpr int kLastCountedDuplicate = 1000;
std::string MakeUniqueFileName(std::string_view name, int attempt);

// The attempt that gives a free name: the first one, unless files have left gaps. However many are
// taken, it asks for some twenty.
template <class IsTaken>
int FindFreeAttempt(IsTaken isTaken) {
    int taken = -1, free = 0;
    while (isTaken(free)) {
        taken = free;
        if (free == kLastCountedDuplicate) {
            return free + 1;
        }
        free = std::min(std::max(2 * free, 1), kLastCountedDuplicate);
    }
    while (free - taken > 1) {
        const int middle = taken + (free - taken) / 2;
        (isTaken(middle) ? taken : free) = middle;
    }
    return free;
}

// False also for a path that cannot be looked at: creating it will tell why.
bool IsTaken(std::string_view path, std::uint32_t codePage);

// For a name that is sanitised.
std::string InFolder(std::string_view folder, std::string_view name);

}  // namespace payload_names
