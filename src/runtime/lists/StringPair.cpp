#include "runtime/lists/StringPair.h"

namespace {

// The first pair from index 1 on that matches; -1 when there is none.
template <class Matches>
int FindPair(const PtrArray<NameValuePair>& pairs, Matches matches) {
    for (int i = 1; i < pairs.Count(); ++i) {
        const NameValuePair* pair = pairs.At(i);
        if (pair != nullptr && matches(*pair)) {
            return i;
        }
    }
    return -1;
}

}  // namespace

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

int IndexOfPair(const PtrArray<NameValuePair>& pairs, std::string_view name,
                std::string_view value) {
    return FindPair(pairs, [&](const NameValuePair& pair) {
        return pair.first.Equals(name) && pair.second.Equals(value);
    });
}

int IndexOfName(const PtrArray<NameValuePair>& pairs, std::string_view name) {
    return FindPair(pairs, [&](const NameValuePair& pair) { return pair.first.Equals(name); });
}
