// The byte streams that codecs, the EDI reader and the schema loaders read and write.
//
// A stream counts its bytes and reports them as whole percentages. Failures stay in its error
// field, so that a loop can run to its end and ask once. In text mode a written LF becomes CR LF,
// and ReadLine gives a final CR LF as LF; Read and Peek never change a byte.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>
#include <utility>

#include "runtime/ByteString.h"
#include "runtime/codec/CodecErrors.h"
#include "runtime/io/File.h"

using ProgressCallback = std::function<void(int percentage)>;

enum class CodecAccess { Read, Write };

class CodecStream {
public:
    // A step of 0 reports nothing.
    explicit CodecStream(ProgressCallback progress = {}, int progressStep = 0)
        : progress_(std::move(progress)), progressStep_(progressStep) {}
    CodecStream(const CodecStream&) = delete;
    CodecStream& operator=(const CodecStream&) = delete;
    virtual ~CodecStream();

    [[nodiscard]] virtual int Open(std::string_view name, CodecAccess access, bool binary,
                                   std::int64_t bufferHint = 0);

    // Bytes placed in the buffer, fewer than asked for only at the end; 0 at the end and, with the
    // error field set, after a failure.
    virtual int Read(void* buffer, int count);
    // Reads through the next LF, or `count` bytes of a longer line. The buffer must hold one byte
    // more, for a NUL.
    virtual int ReadLine(char* buffer, int count);
    // The same without a copy: the next bytes, as many as are at hand, valid until the next call of
    // the stream. Consume tells how many of them were used.
    std::string_view Peek() {
        if (ready_.empty()) {
            Refill();
        }
        return ready_;
    }
    void Consume(std::size_t count) {
        ready_.remove_prefix(count);
        ReportProgress(count);
    }
    // Moves on to the next part file: 17 when there is none.
    [[nodiscard]] virtual int NextPart() { return 0; }

    // Both return 0, or the failure that the error field holds.
    virtual int WriteString(std::string_view bytes) = 0;
    int PutChar(char byte) { return WriteString({&byte, 1}); }
    // Writes what the stream has buffered and returns the error field. Nothing is known to be
    // stored before this returned 0.
    virtual int Flush() { return error_; }
    // Closes what the stream owns and returns the error field.
    virtual int CloseSource() { return Flush(); }

    virtual std::uint64_t GetTotalSize64() const { return totalSize_; }
    std::uint64_t BytesDone() const { return bytesDone_; }
    bool AtEnd() const { return bytesDone_ >= GetTotalSize64(); }

    int Error() const { return error_; }
    int TakeError() { return std::exchange(error_, 0); }

    bool IsBinary() const { return binary_; }
    void SetBinary(bool binary) { binary_ = binary; }
    // A codec marks its input while it runs, and takes the mark back when it fails.
    void SetRunning(bool running) { running_ = running; }
    // Destruction then reports the percentages up to 100 that are still missing after a success.
    void SetFinalReport(bool report) { finalReport_ = report; }

protected:
    // Points `ready_`, which is empty, at the next bytes; leaves it empty at the end.
    virtual void Refill() {}
    // Counts the bytes and reports each percentage that they reach, once and in order.
    void ReportProgress(std::uint64_t count);
    int SetError(int code) { return error_ = code; }

    std::string_view ready_;
    std::uint64_t totalSize_ = 0;
    std::uint64_t bytesDone_ = 0;
    bool binary_ = true;

private:
    ProgressCallback progress_;
    int progressStep_;
    int nextPercentage_ = 0;
    int error_ = 0;
    bool finalReport_ = false;
    bool running_ = false;
};

struct CodecFileOptions {
    bool overwrite = false;      // an existing file may be replaced
    bool numberedParts = false;  // "?" in the name stand for the number of the part file
    int format = 0;              // the Encoder's format: part files get its extension
    std::uint32_t codePage = 0;  // of the name
};

// A buffered file, or numbered part files that are read and written as one.
class CodecFileStream : public CodecStream {
public:
    explicit CodecFileStream(const CodecFileOptions& options = {}, ProgressCallback progress = {},
                             int progressStep = 0);
    ~CodecFileStream() override;

    [[nodiscard]] int Open(std::string_view name, CodecAccess access, bool binary = true,
                           std::int64_t bufferHint = 0) override;
    [[nodiscard]] int NextPart() override;
    int WriteString(std::string_view bytes) override;
    int Flush() override;
    // Writes what is left; only now are written files known to be whole.
    int CloseSource() override;

protected:
    void Refill() override;

private:
    void SetNamePattern(std::string_view name);
    ByteString PartName(int part) const;
    [[nodiscard]] int CreatePart();
    // Adds up all part files and leaves the first one open.
    [[nodiscard]] int OpenForReading();
    [[nodiscard]] int AllocateBuffer(std::int64_t size);
    void WriteBytes(std::string_view bytes);
    void WriteBuffered();
    void WriteToFile(std::string_view bytes);

    CodecFileOptions options_;
    File file_;
    bool writing_ = false;
    ByteString name_;     // of part files, the text before the number
    int partDigits_ = 0;  // 0 for a single file
    int part_ = 0;
    ByteString buffer_;
    int buffered_ = 0;  // bytes of the buffer that wait to be written
};

// A block that the caller owns: it never grows, and a full one answers 9.
class CodecMemoryStream : public CodecStream {
public:
    explicit CodecMemoryStream(std::string_view source, ProgressCallback progress = {},
                               int progressStep = 0);
    CodecMemoryStream(char* block, std::int64_t size, ProgressCallback progress = {},
                      int progressStep = 0);

    [[nodiscard]] int Open(std::string_view name, CodecAccess access, bool binary,
                           std::int64_t bufferHint = 0) override;
    int WriteString(std::string_view bytes) override;

private:
    bool Store(std::string_view bytes);

    char* block_ = nullptr;  // null when the stream only reads
};

// A string that the caller owns: reading starts at its first byte, writing appends.
class StringStream : public CodecStream {
public:
    explicit StringStream(ByteString& text, ProgressCallback progress = {}, int progressStep = 0);

    int WriteString(std::string_view bytes) override;
    std::uint64_t GetTotalSize64() const override {
        return static_cast<std::uint64_t>(text_.Length());
    }

protected:
    void Refill() override;

private:
    ByteString& text_;
};
