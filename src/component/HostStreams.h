// The two kinds of streams that a host can give to a component.
#pragma once

#include <cstdint>

#include "quorveledi.h"
#include "runtime/io/HostStream.h"

// Turns each stream operation into a call of the host's event callback with a reserved event id, so
// that a host without objects can serve a stream. Entry 0 of the parameters points at the stream
// id, the method that attached the stream: one callback can serve several.
class CallbackStream : public HostStream {
public:
    CallbackStream(void* callbackParameter, QuorvelEDI_Callback callback, int streamId)
        : callbackParameter_(callbackParameter), callback_(callback), streamId_(streamId) {}
    ~CallbackStream() override { Close(); }

    // Closes the stream and never calls the host again.
    void Detach();

    std::int64_t Read(void* buffer, std::int64_t count) override;
    std::int64_t Write(const void* buffer, std::int64_t count) override;
    void Close() override;
    std::int64_t GetLength() override;
    std::int64_t Seek(std::int64_t offset, int origin) override;

private:
    std::int64_t Transfer(int event, void* buffer, std::int64_t count);
    int Call(int event, void* first, int& length, void* second);
    int Ask(int event, void* first, void* second);

    void* callbackParameter_;
    QuorvelEDI_Callback callback_;
    int streamId_;
};

// A stream object of the host. The host keeps it; it must outlive its use.
class HostObjectStream : public HostStream {
public:
    explicit HostObjectStream(QuorvelEDI_HostStream* stream) : stream_(stream) {}

    std::int64_t Read(void* buffer, std::int64_t count) override;
    std::int64_t Write(const void* buffer, std::int64_t count) override;
    void Close() override { stream_->table->close(stream_); }
    std::int64_t GetLength() override { return stream_->table->length(stream_); }
    std::int64_t Seek(std::int64_t offset, int origin) override {
        return stream_->table->seek(stream_, offset, origin);
    }

private:
    QuorvelEDI_HostStream* stream_;
};
