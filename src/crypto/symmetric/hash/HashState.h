// The eighteen hash algorithms of the library, and a running hash of any of them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// One row of the table. The functions work on a context that HashState holds.
struct HashAlgorithm {
    std::string_view names[3];  // in upper case
    int digestLength;
    int macBlockLength;  // what HMAC fills the key up to
    void (*init)(void* context);
    void (*update)(void* context, const void* data, std::int64_t length);
    void (*final)(void* context, std::uint8_t* digest);
};

inline constexpr int kUnknownAlgorithm = 2001;  // an id or a name outside the table

inline constexpr int kHashAlgorithms = 18;
inline constexpr int kMaxDigestLength = 64;
inline constexpr int kMaxMacBlockLength = 128;

// The row of an algorithm id; null outside 0 to 17.
const HashAlgorithm* FindHashAlgorithm(int id);
// The id for a name in any letter case; -1 for an unknown one.
int FindHashAlgorithmId(std::string_view name);

// The digest length in bytes; 0 for an id outside 0 to 17.
int HashDigestLength(int id);

// Plain data, so a copy goes on from the same point. Its owner wipes it when it has hashed secrets.
class HashState {
public:
    void Start(const HashAlgorithm& algorithm) {
        algorithm_ = &algorithm;
        algorithm.init(context_);
    }
    // Nothing happens for a length below 1.
    void Update(const void* data, std::int64_t length) {
        algorithm_->update(context_, data, length);
    }
    // Writes as many bytes as the digest has. The next message begins with Start.
    void Final(std::uint8_t* digest) { algorithm_->final(context_, digest); }

    const HashAlgorithm& Algorithm() const { return *algorithm_; }

    static constexpr std::size_t kContextSize = 240;

private:
    const HashAlgorithm* algorithm_;
    alignas(8) std::uint8_t context_[kContextSize];
};
