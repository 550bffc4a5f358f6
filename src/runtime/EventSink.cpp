#include "runtime/EventSink.h"

void EventArgument::StoreNumber(std::int64_t value) {
    if (outKind_ == OutKind::Integer) {
        *static_cast<int*>(out_) = static_cast<int>(value);
    } else if (outKind_ == OutKind::Boolean) {
        *static_cast<bool*>(out_) = value != 0;
    }
}

int EventArgument::StoreText(std::string_view text) {
    return outKind_ == OutKind::Text ? static_cast<ByteString*>(out_)->Assign(text) : 0;
}
