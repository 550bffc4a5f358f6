// The byte streams that codecs, the EDI reader and the schema loaders read and write.
//
// A stream counts its bytes and reports them as whole percentages. Failures stay in its error
// field, so that a loop can run to its end and ask once. In text mode a written LF becomes CR LF,
// and ReadLine gives a final CR LF as LF; Read never changes a byte.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "runtime/ByteString.h"
#include "runtime/File.h"
#include "runtime/codec/CodecErrors.h"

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

    // Bytes placed in the buffer; 0 at the end and, with the error field set, after a failure.
    virtual int Read(void* buffer, int count) = 0;
    // Reads through the next LF, or `count` bytes of a longer line. The buffer must hold one byte
    // more, for a NUL.
    virtual int ReadLine(char* buffer, int count);
    // Moves on to the next part file: 17 when there is none.
    [[nodiscard]] virtual int NextPart() { return 0; }

    // Both return 0, or the failure that the error field holds.
    virtual int WriteString(std::string_view bytes) = 0;
    int PutChar(char byte) { return WriteString({&byte, 1}); }
    // Writes what the stream has buffered and returns the error field. Nothing is known to be
    // stored before this returned 0.
    virtual int Flush() { return error_; }
    // Closes a source that the stream owns.
    virtual int CloseSource() { return 0; }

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
    // Counts the bytes and reports each percentage that they reach, once and in order.
    void ReportProgress(std::uint64_t count);
    int SetError(int code) { return error_ = code; }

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
    int Read(void* buffer, int count) override;
    int ReadLine(char* buffer, int count) override;
    [[nodiscard]] int NextPart() override;
    int WriteString(std::string_view bytes) override;
    int Flush() override;

private:
    int OpenForReading();
    int OpenPart();
    [[nodiscard]] int SetNamePattern(std::string_view name);
    [[nodiscard]] int PartName(ByteString& name) const;
    [[nodiscard]] int AllocateBuffer(std::int64_t size);
    bool Refill();
    int WriteBuffered();
    int WriteBytes(std::string_view bytes);

    CodecFileOptions options_;
    File file_;
    bool writing_ = false;
    ByteString name_;     // with part files, the text before the number
    int partDigits_ = 0;  // 0 for a single file
    std::uint32_t part_ = 0;
    ByteString buffer_;
    int position_ = 0;  // of the next byte to read in the buffer
    int filled_ = 0;    // bytes of the buffer that are read or wait to be written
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
    int Read(void* buffer, int count) override;
    int ReadLine(char* buffer, int count) override;
    int WriteString(std::string_view bytes) override;

private:
    std::string_view source_;
    char* block_ = nullptr;  // null when the stream only reads
    std::size_t position_ = 0;
};

// A string that the caller owns: reading starts at its first byte, writing appends.
class StringStream : public CodecStream {
public:
    explicit StringStream(ByteString& text, ProgressCallback progress = {}, int progressStep = 0);

    int Read(void* buffer, int count) override;
    int WriteString(std::string_view bytes) override;
    std::uint64_t GetTotalSize64() const override {
        return static_cast<std::uint64_t>(text_.Length());
    }

private:
    ByteString& text_;
};
