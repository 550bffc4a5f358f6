// Where an archive's bytes come from and go to. The codes are those of File; sizes and positions
// are -1 after a failure.
#pragma once

#include <cstdint>
#include <string_view>

#include "mime/compress/DeflateState.h"
#include "runtime/ByteString.h"
#include "runtime/io/StreamAdapter.h"

class ArchiveBase;

// The base holds nothing and takes everything.
class ArchiveChannel {
public:
    ArchiveChannel() = default;
    ArchiveChannel(const ArchiveChannel&) = delete;
    ArchiveChannel& operator=(const ArchiveChannel&) = delete;
    virtual ~ArchiveChannel() = default;

    [[nodiscard]] virtual int OpenRead() { return 0; }
    [[nodiscard]] virtual int OpenWrite(bool /*append*/) { return 0; }
    // Only its result tells that all was stored.
    [[nodiscard]] virtual int Close() { return 0; }
    virtual std::int64_t GetSize() { return 0; }
    virtual std::int64_t Tell() { return 0; }
    virtual std::int64_t SeekSet(std::int64_t /*position*/) { return 0; }
    std::int64_t SeekCurrent(std::int64_t offset) { return SeekFrom(Tell(), offset); }
    std::int64_t SeekEnd(std::int64_t offset) { return SeekFrom(GetSize(), offset); }
    // Exactly so many bytes, or 10.
    [[nodiscard]] virtual int Read(void* /*buffer*/, std::int64_t /*count*/) { return 0; }
    [[nodiscard]] virtual int Write(std::string_view /*bytes*/) { return 0; }
    [[nodiscard]] virtual int Flush() { return 0; }

    // -1 at the end.
    int ReadByte() { return static_cast<int>(ReadLittle(1)); }
    int ReadUInt16LE() { return static_cast<int>(ReadLittle(2)); }
    std::int64_t ReadUInt32LE() { return ReadLittle(4); }
    [[nodiscard]] int WriteByte(char byte) { return Write({&byte, 1}); }

private:
    std::int64_t SeekFrom(std::int64_t origin, std::int64_t offset);
    std::int64_t ReadLittle(int count);
};

// Over a file or a host stream that is open already.
class StreamChannel : public ArchiveChannel {
public:
    explicit StreamChannel(const StreamAdapter& stream) : stream_(stream) {}

    [[nodiscard]] int Close() override { return stream_.Close(); }
    std::int64_t GetSize() override { return stream_.GetSize(); }
    std::int64_t Tell() override { return stream_.Seek(0, 1); }
    std::int64_t SeekSet(std::int64_t position) override { return stream_.Seek(position, 0); }
    [[nodiscard]] int Read(void* buffer, std::int64_t count) override;
    [[nodiscard]] int Write(std::string_view bytes) override;

protected:
    StreamAdapter stream_;
};

class FileChannel : public StreamChannel {
public:
    FileChannel(std::string_view path, std::uint32_t codePage)
        : StreamChannel({}), path_(path), codePage_(codePage) {}

    [[nodiscard]] int OpenRead() override;
    [[nodiscard]] int OpenWrite(bool append) override;

private:
    int Prepare(ByteString& utf8);

    ByteString path_;
    std::uint32_t codePage_;
    File file_;
};

// Over a borrowed string, which grows only at its end: a write elsewhere gives -99.
class MemoryChannel : public ArchiveChannel {
public:
    explicit MemoryChannel(ByteString& bytes) : bytes_(bytes) {}

    [[nodiscard]] int OpenWrite(bool append) override;
    std::int64_t GetSize() override { return bytes_.Length(); }
    std::int64_t Tell() override { return position_; }
    std::int64_t SeekSet(std::int64_t position) override;
    [[nodiscard]] int Read(void* buffer, std::int64_t count) override;
    [[nodiscard]] int Write(std::string_view bytes) override;

private:
    ByteString& bytes_;
    std::int64_t position_ = 0;
};

// Writes raw deflate data into a borrowed channel, which it leaves open.
class DeflateChannel : public ArchiveChannel {
public:
    DeflateChannel(ArchiveChannel& inner, int level) : inner_(inner), level_(level) {}

    // Starts the stream.
    [[nodiscard]] int Reset() { return state_.Start(level_, DeflateFormat::Gzip); }
    const DataCheck& Check() const { return state_.Check(); }

    [[nodiscard]] int Close() override;
    std::int64_t GetSize() override { return inner_.GetSize(); }
    std::int64_t Tell() override { return inner_.Tell(); }
    std::int64_t SeekSet(std::int64_t) override { return -1; }
    [[nodiscard]] int Read(void*, std::int64_t) override { return -1; }
    [[nodiscard]] int Write(std::string_view bytes) override {
        return Deflate(bytes, DeflateFlush::None);
    }
    // Ends the stream.
    [[nodiscard]] int Flush() override { return Deflate({}, DeflateFlush::Finish); }

private:
    int Deflate(std::string_view bytes, DeflateFlush flush);

    ArchiveChannel& inner_;
    int level_;
    DeflateState state_;
};

// Tells the archive of every write to a borrowed channel.
class ProgressChannel : public ArchiveChannel {
public:
    ProgressChannel(ArchiveChannel& inner, ArchiveBase& archive)
        : inner_(inner), archive_(archive) {}

    [[nodiscard]] int OpenRead() override { return inner_.OpenRead(); }
    [[nodiscard]] int OpenWrite(bool append) override { return inner_.OpenWrite(append); }
    [[nodiscard]] int Close() override { return inner_.Close(); }
    std::int64_t GetSize() override { return inner_.GetSize(); }
    std::int64_t Tell() override { return inner_.Tell(); }
    std::int64_t SeekSet(std::int64_t position) override { return inner_.SeekSet(position); }
    [[nodiscard]] int Read(void* buffer, std::int64_t count) override {
        return inner_.Read(buffer, count);
    }
    [[nodiscard]] int Write(std::string_view bytes) override;
    [[nodiscard]] int Flush() override { return inner_.Flush(); }

private:
    ArchiveChannel& inner_;
    ArchiveBase& archive_;
};
