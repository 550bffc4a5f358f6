// Pull streams: the MIME, CMS and AS2 layers chain them into pipelines.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "runtime/LogSink.h"
#include "runtime/ObjectBase.h"
#include "runtime/io/File.h"

class InputStream : public ObjectBase {
public:
    // `count` is the number of bytes wanted, and becomes the number placed in the buffer: at least
    // 1, or -1 at the end, which is no error. The streams of this file take a null buffer, and then
    // skip the bytes.
    [[nodiscard]] virtual int Read(void* buffer, std::int64_t& count) = 0;
    // The bytes still to come where the stream knows it, else 0.
    virtual std::int64_t Available() { return 0; }
    virtual int Close() { return 0; }
    [[nodiscard]] virtual int Skip(std::uint64_t count);
    // 781 at the end.
    [[nodiscard]] virtual int ReadByte(std::uint8_t& byte);
    // No stream can go back.
    virtual bool MarkSupported() const { return false; }
    [[nodiscard]] virtual int Reset();

    // Passes a line to the log sink; 0 when none is attached. The sink is borrowed.
    virtual int ForwardLogLine(int level, const char* text, const char* category);
    LogSink* GetLogSink() const { return logSink_; }
    void SetLogSink(LogSink* sink) { logSink_ = sink; }

private:
    LogSink* logSink_ = nullptr;
};

// Reads a string that somebody else owns and that must outlive the stream.
class MemoryInputStream : public InputStream {
public:
    [[nodiscard]] bool SetSource(const ByteString* source);  // false for null
    [[nodiscard]] int Read(void* buffer, std::int64_t& count) override;
    std::int64_t Available() override;
    int Close() override;

private:
    const ByteString* source_ = nullptr;
    std::int64_t position_ = 0;
};

// Reads bytes of its own.
class BufferInputStream : public InputStream {
public:
    // Both replace the content and keep the position.
    [[nodiscard]] bool SetData(const void* bytes, std::int64_t count);
    [[nodiscard]] int FillFrom(InputStream& source);  // reads the source to its end
    [[nodiscard]] int Read(void* buffer, std::int64_t& count) override;
    std::int64_t Available() override { return data_.Length() - position_; }
    int Close() override;

private:
    ByteString data_;
    std::int64_t position_ = 0;
};

// Reads a file up to the size that it had when it was opened.
class FileInputStream : public InputStream {
public:
    [[nodiscard]] bool Open(std::string_view path);
    bool IsRegular() const { return file_.IsRegular(); }  // a pipe or a device reads as empty
    // 6 when the file cannot be read.
    [[nodiscard]] int Read(void* buffer, std::int64_t& count) override;
    std::int64_t Available() override { return size_ - position_; }
    int Close() override;

protected:
    // Names the file and the cause behind the text.
    int ReportFileFailure(int code, std::string_view text);

private:
    File file_;
    ByteString path_;
    std::int64_t position_ = 0;
    std::int64_t size_ = 0;
};

// Reads another stream and hands a copy of all that passes to a log sink.
class TeeInputStream : public InputStream {
public:
    ~TeeInputStream() override { Close(); }

    // Attaches once. The header reaches the listener before the first data, completed to end with
    // an empty line. An owned source is deleted by Close. False when nothing was attached; a header
    // that could not be logged leaves the stream attached, without owning the source.
    [[nodiscard]] bool Attach(InputStream* source, LogSink* listener, std::string_view suffix,
                              std::string_view header, bool owned);
    [[nodiscard]] int Read(void* buffer, std::int64_t& count) override;
    std::int64_t Available() override { return source_ == nullptr ? 0 : source_->Available(); }
    int Close() override;

private:
    int WriteHeader(std::string_view header);

    ByteString suffix_;
    LogSink* listener_ = nullptr;
    InputStream* source_ = nullptr;
    bool owned_ = false;
};

// Appends all that the stream still gives.
[[nodiscard]] int AppendStreamToString(InputStream& stream, ByteString& text);

// Decoded bytes of a filter stream that were not handed out yet.
struct PendingBytes {
    ByteString bytes;
    int offset = 0;
};
