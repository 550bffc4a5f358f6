// A stage of a pipeline: a pull stream that encodes or decodes what it reads from its source.
#pragma once

#include <cstdint>
#include <memory>

#include "runtime/codec/Codec.h"
#include "runtime/io/InputStream.h"

class CodecInputStream : public InputStream {
public:
    using CodecFactory = std::unique_ptr<Codec> (*)();

    explicit CodecInputStream(CodecFactory makeCodec) : makeCodec_(makeCodec) {}
    ~CodecInputStream() override { Close(); }

    // Starts afresh. Close and the next source delete a source that is owned. Returns true.
    bool SetSource(InputStream* source, bool owned = true);
    // Fills the whole buffer unless the end comes first. A failure of the source keeps its code and
    // text.
    [[nodiscard]] int Read(void* buffer, std::int64_t& count) override;
    // What the source still has, and what waits here.
    std::int64_t Available() override;
    int Close() override;

private:
    int Fill();

    CodecFactory makeCodec_;
    std::unique_ptr<Codec> codec_;  // null at the end of the output
    InputStream* source_ = nullptr;
    bool owned_ = false;
    ByteString input_;
    ByteString output_;
    int position_ = 0;  // of the first byte of the output that nobody has read
};

// The transfer encodings of message bodies, in lines of 76 characters.
class Base64EncodeInputStream : public CodecInputStream {
public:
    Base64EncodeInputStream();
};
class QpEncodeInputStream : public CodecInputStream {
public:
    QpEncodeInputStream();
};
