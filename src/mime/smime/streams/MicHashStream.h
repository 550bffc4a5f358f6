// Gives an entity, its header block first, and hashes all that passes: the digest is what gets
// signed, and the MIC of AS2.
#pragma once

#include "mime/cms/ContentDigests.h"
#include "runtime/io/InputStream.h"

class MicHashStream : public InputStream {
public:
    ~MicHashStream() override { Close(); }

    // Takes the source in any case. Headers are completed to end with an empty line; none stay
    // none. With MicAlgorithm::None the bytes only pass; 780 for a number outside the six.
    [[nodiscard]] int Init(InputStream* source, std::string_view headers, MicAlgorithm algorithm,
                           bool owned = true);
    [[nodiscard]] int Read(void* buffer, std::int64_t& count) override;
    std::int64_t Available() override;
    int Close() override;

    MicAlgorithm Algorithm() const { return algorithm_; }
    // Before the first read: see ContentDigests.
    void AddTextForm() { digests_.AddTextForm(); }
    // Both are empty until a read has met the end.
    std::string_view GetDigest() const { return digests_.Get(algorithm_); }
    std::string_view GetDigestOfText() const { return digests_.GetOfText(algorithm_); }
    // Replaces the text; one line.
    [[nodiscard]] int GetDigestBase64(ByteString& text) const;

private:
    int SetAlgorithm(MicAlgorithm algorithm);
    int ReadNext(void* buffer, std::int64_t& count);

    MicAlgorithm algorithm_ = MicAlgorithm::None;
    ContentDigests digests_;
    BufferInputStream headers_;
    InputStream* source_ = nullptr;
    bool owned_ = false;
    bool ended_ = true;
};
