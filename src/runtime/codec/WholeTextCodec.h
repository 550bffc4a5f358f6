// A codec that needs its whole text at once: one that changes the code page, or whose output
// depends on every character.
#pragma once

#include <functional>
#include <string_view>

#include "runtime/codec/Codec.h"

class WholeTextCodec : public Codec {
public:
    using Conversion = std::function<int(std::string_view text, ByteString& output)>;

    // The conversion appends to the output.
    explicit WholeTextCodec(Conversion conversion) : conversion_(std::move(conversion)) {}

    [[nodiscard]] int Update(std::string_view input, bool last, ByteString& output) override {
        if (last && text_.IsEmpty()) {
            return conversion_(input, output);
        }
        RETURN_IF_ERROR(text_.Append(input));
        return last ? conversion_(text_.View(), output) : 0;
    }

private:
    Conversion conversion_;
    ByteString text_;
};
