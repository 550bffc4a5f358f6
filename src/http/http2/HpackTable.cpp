#include "http/http2/HpackTable.h"

namespace {

// RFC 7541, Appendix A.
constexpr HeaderLine kStaticTable[] = {
    {":authority", ""},
    {":method", "GET"},
    {":method", "POST"},
    {":path", "/"},
    {":path", "/index.html"},
    {":scheme", "http"},
    {":scheme", "https"},
    {":status", "200"},
    {":status", "204"},
    {":status", "206"},
    {":status", "304"},
    {":status", "400"},
    {":status", "404"},
    {":status", "500"},
    {"accept-charset", ""},
    {"accept-encoding", "gzip, deflate"},
    {"accept-language", ""},
    {"accept-ranges", ""},
    {"accept", ""},
    {"access-control-allow-origin", ""},
    {"age", ""},
    {"allow", ""},
    {"authorization", ""},
    {"cache-control", ""},
    {"content-disposition", ""},
    {"content-encoding", ""},
    {"content-language", ""},
    {"content-length", ""},
    {"content-location", ""},
    {"content-range", ""},
    {"content-type", ""},
    {"cookie", ""},
    {"date", ""},
    {"etag", ""},
    {"expect", ""},
    {"expires", ""},
    {"from", ""},
    {"host", ""},
    {"if-match", ""},
    {"if-modified-since", ""},
    {"if-none-match", ""},
    {"if-range", ""},
    {"if-unmodified-since", ""},
    {"last-modified", ""},
    {"link", ""},
    {"location", ""},
    {"max-forwards", ""},
    {"proxy-authenticate", ""},
    {"proxy-authorization", ""},
    {"range", ""},
    {"referer", ""},
    {"refresh", ""},
    {"retry-after", ""},
    {"server", ""},
    {"set-cookie", ""},
    {"strict-transport-security", ""},
    {"transfer-encoding", ""},
    {"user-agent", ""},
    {"vary", ""},
    {"via", ""},
    {"www-authenticate", ""},
};

}  // namespace

std::size_t HpackTable::Count() const {
    return std::size(kStaticTable) + entries_.size();
}

HeaderLine HpackTable::At(std::size_t index) const {
    if (index <= std::size(kStaticTable)) {
        return kStaticTable[index - 1];
    }
    const HpackField& entry = entries_[index - 1 - std::size(kStaticTable)];
    return {entry.name, entry.value};
}

HpackTable::Match HpackTable::Find(const HpackField& field) const {
    Match match;
    for (std::size_t index = 1; index <= Count(); ++index) {
        if (const HeaderLine entry = At(index); entry.name == field.name) {
            if (entry.value == field.value) {
                return {index, true};
            }
            match.index = match.index == 0 ? index : match.index;
        }
    }
    return match;
}

// A field that is larger than the table empties it.
void HpackTable::Insert(const HpackField& field) {
    size_ += field.Size();
    entries_.push_front(field);
    SetCapacity(capacity_);
}

void HpackTable::SetCapacity(std::size_t bytes) {
    for (capacity_ = bytes; size_ > capacity_; entries_.pop_back()) {
        size_ -= entries_.back().Size();
    }
}
