#include "runtime/lists/StringPair.h"

void StringPair::Clear() {
    first.Clear();
    second.Clear();
}

int StringPair::CopyFrom(const StringPair& other) {
    RETURN_IF_ERROR(first.AssignString(other.first));
    return second.AssignString(other.second);
}

const char16_t* StringPair::ToWide(std::uint32_t codePage) {
    if (first.IsEmpty() || second.AssignAsWideN(first.View(), codePage) != 0 ||
        second.Append(kEmptyWideText, sizeof kEmptyWideText) != 0) {
        second.Clear();
        return kEmptyWideText;
    }
    return second.WideView().data();
}
