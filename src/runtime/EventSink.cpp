#include "runtime/EventSink.h"

void EventArgument::StoreNumber(std::int64_t value) {
    number_ = value;
    if (integerOut_ != nullptr) {
        *integerOut_ = static_cast<int>(value);
    }
    if (booleanOut_ != nullptr) {
        *booleanOut_ = value != 0;
    }
}

int EventArgument::StoreText(const char* text) {
    return textOut_ == nullptr ? 0 : textOut_->AssignStr(text);
}
