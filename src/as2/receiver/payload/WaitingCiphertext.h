// Ciphertext that nobody decrypts before all of it was compared: in a nameless file, and in memory
// what gets no room there.
#pragma once

#include "as2/receiver/payload/PayloadContent.h"

class WaitingCiphertext final : public HostStream {
public:
    WaitingCiphertext(std::string_view folder, std::uint32_t codePage) {
        front_.MoveToFolder(folder, codePage);
    }

    std::int64_t Read(void* buffer, std::int64_t count) override {
        const std::int64_t got = frontReader_.Read(buffer, count);
        // The payload may need the room. Each time may wait for the disk, so they are few.
        const std::int64_t position = frontReader_.Seek(0, 1);
        if (position - freed_ > frontReader_.GetLength() / 16) {
            front_.FreeBefore(freed_ = position);
        }
        return got != 0 ? got : restReader_.Read(buffer, count);
    }
    std::int64_t Write(const void* buffer, std::int64_t count) override {
        const std::string_view bytes(static_cast<const char*>(buffer),
                                     static_cast<std::size_t>(count));
        return front_.WriteString(bytes) == 0 || rest_.WriteString(bytes) == 0 ? count : -1;
    }
    void Close() override {}
    std::int64_t GetLength() override { return frontReader_.GetLength() + restReader_.GetLength(); }
    std::int64_t Seek(std::int64_t, int) override { return -1; }

private:
    PayloadContent front_, rest_;
    PayloadContent::Reader frontReader_{front_}, restReader_{rest_};
    std::int64_t freed_ = 0;
};
