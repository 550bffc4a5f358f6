// Reads and writes the fields of SSH messages for hosts, by names and by letters for their types.
#pragma once

#include <string>
#include <string_view>

#include "runtime/Errors.h"

class SshParamCodec {
public:
    // Both give null and leave their result, or give what is wrong. The payload may be the result
    // of the call before.

    // The types: "s" string, "sb" string from hex, "l" and "i" numbers of 64 and 32 bits, "b" byte,
    // "f" flag.
    const Failure* AppendField(std::string_view payload, std::string_view type, const char* value);
    // The name is that of a field of a channel request, or "%" and the types of all fields up to
    // the wanted one, separated by commas.
    const Failure* ReadField(std::string_view payload, std::string_view name);

    const std::string& Result() const { return result_; }

private:
    std::string result_;
};
