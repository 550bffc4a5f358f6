// A host stream as a codec stream. A read that fails leaves 5 in the error field and a write 6, so
// that neither passes for the end. Reading runs ahead of what is handed out.
#pragma once

#include "runtime/encoder/CodecStream.h"
#include "runtime/io/StreamAdapter.h"

class MimePartStream : public CodecStream {
public:
    // CloseSource closes an owned host stream.
    MimePartStream(HostStream* stream, bool owned, ProgressCallback progress = {},
                   int progressStep = 0);

    [[nodiscard]] int Open(std::string_view, CodecAccess, bool, std::int64_t) override {
        return -1;
    }
    [[nodiscard]] int NextPart() override { return -1; }
    int WriteString(std::string_view bytes) override;
    int CloseSource() override;

protected:
    void Refill() override;

private:
    StreamAdapter host_;
    ByteString buffer_;
    bool ended_ = false;
};
