// The text behind a getter that works it out and answers a pointer. The pointer stays valid until
// the getter has another text to give.
#pragma once

#include <string>
#include <utility>

class KeptText {
public:
    const char* Keep(std::string text) {
        if (text_ != text) {
            text_ = std::move(text);
        }
        return text_.c_str();
    }

private:
    std::string text_;
};
