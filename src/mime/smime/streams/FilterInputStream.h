// The base of the stages of S/MIME: a pull stream that fills a buffer from its source, one block at
// a time, and lets its reader look ahead. No stage notices where a block of its source ends.
//
// The first failure sticks, with the text of the stage below if it came from there.
#pragma once

#include "runtime/io/InputStream.h"

class FilterInputStream : public InputStream {
public:
    static constexpr int kBlockSize = 65536;

    ~FilterInputStream() override { Close(); }

    // Once; Close deletes a source that is owned.
    bool SetSource(InputStream* source, bool owned);
    [[nodiscard]] int Read(void* buffer, std::int64_t& count) override;
    std::int64_t Available() override;
    int Close() override;

    // All that is buffered: at least `count` bytes unless the end comes first. Views last until
    // the next call that may fill.
    [[nodiscard]] int Peek(std::size_t count, std::string_view& bytes);
    void Consume(std::size_t count) { position_ += count; }
    // The next bytes, without a copy; none at the end.
    [[nodiscard]] int Take(std::string_view& block);
    // Reads to the end and drops it all.
    [[nodiscard]] int Drain();

    bool HasFailed() const { return failure_ != 0; }
    std::int64_t SourceBytesRead() const { return sourceBytesRead_; }

protected:
    // Appends to Buffer, maybe nothing, or calls MarkEnd. This one passes the source on.
    virtual int Fill();
    // While true, Read lets the source write straight into the caller's buffer.
    virtual bool PassesThrough() const { return false; }

    ByteString& Buffer() { return buffer_; }
    void MarkEnd(bool ended = true) { ended_ = ended; }
    // Appends one block; `gotAny` is false at the end of the source.
    int AppendFromSource(ByteString& target, bool& gotAny);
    // For the result of another object, whose text is taken over.
    int Relay(const ObjectBase& from, int code);
    // Copies of all output go to the log sink under this suffix.
    void LogOutputAs(const char* suffix) { logSuffix_ = suffix; }

private:
    std::string_view Unread() const { return buffer_.View().substr(position_); }
    int ReadSource(void* buffer, std::int64_t& count);
    int Refill();

    InputStream* source_ = nullptr;
    bool owned_ = false;
    bool sourceEnded_ = false;
    std::int64_t sourceBytesRead_ = 0;
    ByteString buffer_;
    std::size_t position_ = 0;
    bool ended_ = false;
    int failure_ = 0;
    const char* logSuffix_ = nullptr;
};

// Adds nothing to its source but the look-ahead.
class PassThroughStream final : public FilterInputStream {
private:
    bool PassesThrough() const override { return true; }
};
