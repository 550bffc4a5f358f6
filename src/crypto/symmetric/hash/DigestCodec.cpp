/*
 * Turns a plain hash or an HMAC into a streaming codec, which absorbs the input piece by piece and
 * gives its result with the last piece.
 */
#include "crypto/symmetric/hash/DigestCodec.h"

#include "crypto/symmetric/hash/HashObject.h"
#include "crypto/symmetric/hash/HmacObject.h"

namespace {

template <class Digester>
class DigestCodec : public Codec {
public:
    [[nodiscard]] int Update(std::string_view input, bool last, ByteString& output) override {
        RETURN_IF_ERROR(digester.Update(input.data(), static_cast<std::int64_t>(input.size())));
        if (!last) {
            return 0;
        }
        // Earlier pieces leave `output` alone; the digest goes behind what it already holds.
        RETURN_IF_ERROR(digester.Final());
        return output.AppendString(digester.digest);
    }

    Digester digester;
};

}  // namespace

std::unique_ptr<Codec> MakeDigestCodec(int algorithm, const ByteString* hmacKey) {
    if (hmacKey == nullptr) {
        auto codec = std::make_unique<DigestCodec<HashObject>>();
        codec->digester.SetAlgorithm(algorithm);
        return codec;
    }
    // A key of length 0 still comes here, since the pointer decides.
    auto codec = std::make_unique<DigestCodec<HmacObject>>();
    codec->digester.Init(algorithm, hmacKey->Data(), hmacKey->Length());
    return codec;
}
