// MD2 (RFC 1319), which old key files and certificates still name. Plain data, as the other
// contexts.
#pragma once

#include <cstdint>

class Md2Context {
public:
    static constexpr int kDigestLength = 16;

    Md2Context() { Init(); }

    void Init();
    void Update(const void* data, std::int64_t length);
    // The digest lies in the context until the next Init.
    const std::uint8_t* Final();

private:
    void Compress(const std::uint8_t* block);

    std::uint8_t state_[16];
    std::uint8_t checksum_[16];
    std::uint8_t buffer_[16];
    int buffered_;
};
