// The digest interface of the whole library: any of eighteen algorithms, chosen by id or by name.
// A new object hashes with SHA-1.
#pragma once

#include <cstdint>
#include <string_view>

#include "crypto/symmetric/hash/HashState.h"
#include "runtime/ByteString.h"

class HashObject {
public:
    HashObject() { SetAlgorithm(0); }
    ~HashObject();
    HashObject(const HashObject&) = delete;
    HashObject& operator=(const HashObject&) = delete;

    // Starts a new message, also when the algorithm stays the same. After an id outside the table
    // Update and Final answer 2001.
    void SetAlgorithm(int id);
    // 2001 for an unknown name, and then nothing changes. Letter case does not matter.
    [[nodiscard]] int SetAlgorithmByName(std::string_view name);
    int Algorithm() const { return algorithm_; }

    // Starts a new message.
    void Reset() { SetAlgorithm(algorithm_); }
    // Takes over the algorithm and the message so far, and leaves `digest` alone: handshakes need
    // the digest of a transcript that goes on growing.
    void ContinueFrom(const HashObject& other);

    [[nodiscard]] int Update(const void* data, std::int64_t length);
    // Leaves the result in `digest`. The next message begins with Reset or SetAlgorithm.
    [[nodiscard]] int Final();
    // A whole message at once.
    [[nodiscard]] int Digest(const void* data, std::int64_t length, ByteString& out);

    ByteString digest;  // of the last Final

private:
    bool IsSelected() const { return FindHashAlgorithm(algorithm_) != nullptr; }

    int algorithm_;
    HashState state_;
};

// A whole message at once; 2001 for an unknown name.
[[nodiscard]] int HashBufferByName(const void* data, std::int64_t length, std::string_view name,
                                   ByteString& out);

// The content of `out` becomes the digest. The data may lie in `out` itself.
[[nodiscard]] int Md4Digest(ByteString& out, const void* data, std::int64_t length);
[[nodiscard]] int Md5Digest(ByteString& out, const void* data, std::int64_t length);
[[nodiscard]] int Sha1Digest(ByteString& out, const void* data, std::int64_t length);
[[nodiscard]] int Sha256Digest(ByteString& out, const void* data, std::int64_t length);
[[nodiscard]] int Sha384Digest(ByteString& out, const void* data, std::int64_t length);
[[nodiscard]] int Sha512Digest(ByteString& out, const void* data, std::int64_t length);
[[nodiscard]] inline int Md5DigestInPlace(ByteString& text) {
    return Md5Digest(text, text.Data(), text.Length());
}
