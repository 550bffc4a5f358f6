// The base of decoders whose input is a sequence of lines.
#pragma once

#include <string_view>

#include "runtime/codec/Codec.h"

class LineCodec : public Codec {
public:
    [[nodiscard]] int Update(std::string_view input, bool last, ByteString& output) final;

protected:
    // A line without its line end. Lines beyond kLongestLine come in pieces.
    [[nodiscard]] virtual int DecodeLine(std::string_view line, ByteString& output) = 0;
    // No line follows.
    [[nodiscard]] virtual int Finish() = 0;

private:
    static constexpr int kLongestLine = 65536;

    int EndLine(std::string_view line, ByteString& output);

    ByteString started_;  // a line whose end has not come
};
