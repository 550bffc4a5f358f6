/*
 * Runs a HashState behind an algorithm id and answers an unknown id with an error code. A message
 * goes from SetAlgorithm through the Update calls to Final, which fills `digest`; Digest does all
 * of this in one call. The free functions for fixed algorithms go past the table and use a context
 * on the stack.
 */
#include "crypto/symmetric/hash/HashObject.h"

#include <cstring>

#include "crypto/symmetric/hash/BlockHash.h"

HashObject::~HashObject() {
    explicit_bzero(&state_, sizeof state_);
    digest.Wipe();
}

void HashObject::SetAlgorithm(int id) {
    algorithm_ = id;
    // An unknown id is kept in algorithm_ without starting state_; the same test then stops Update
    // and Final from using a state that belongs to another algorithm.
    if (IsSelected()) {
        state_.Start(*FindHashAlgorithm(id));
    }
}

int HashObject::SetAlgorithmByName(std::string_view name) {
    const int id = FindHashAlgorithmId(name);
    if (id < 0) {
        return kUnknownAlgorithm;
    }
    SetAlgorithm(id);
    return 0;
}

void HashObject::ContinueFrom(const HashObject& other) {
    algorithm_ = other.algorithm_;
    state_ = other.state_;
}

int HashObject::Update(const void* data, std::int64_t length) {
    if (!IsSelected()) {
        return kUnknownAlgorithm;
    }
    state_.Update(data, length);
    return 0;
}

int HashObject::Final() {
    if (!IsSelected()) {
        return kUnknownAlgorithm;
    }
    // The length comes first because state_.Final writes straight into these bytes, 20 of them for
    // SHA-1.
    RETURN_IF_ERROR(digest.SetLength(HashDigestLength(algorithm_)));
    state_.Final(digest.Bytes());
    return 0;
}

int HashObject::Digest(const void* data, std::int64_t length, ByteString& out) {
    Reset();
    RETURN_IF_ERROR(Update(data, length));
    RETURN_IF_ERROR(Final());
    return out.AssignString(digest);
}

int HashBufferByName(const void* data, std::int64_t length, std::string_view name,
                     ByteString& out) {
    HashObject hash;
    RETURN_IF_ERROR(hash.SetAlgorithmByName(name));
    return hash.Digest(data, length, out);
}

namespace {

template <class Context>
int OneShot(ByteString& out, const void* data, std::int64_t length) {
    Context context;
    context.Update(data, length);
    // The digest may lie in the context, so it goes to `out` before the wipe. Holding back the
    // code lets the wipe run also when Assign fails.
    const int code = out.Assign(context.Final(), Context::kDigestLength);
    explicit_bzero(&context, sizeof context);
    return code;
}

}  // namespace

int Md4Digest(ByteString& out, const void* data, std::int64_t length) {
    return OneShot<Md4Context>(out, data, length);
}

int Md5Digest(ByteString& out, const void* data, std::int64_t length) {
    return OneShot<Md5Context>(out, data, length);
}

int Sha1Digest(ByteString& out, const void* data, std::int64_t length) {
    return OneShot<Sha1Context>(out, data, length);
}

int Sha256Digest(ByteString& out, const void* data, std::int64_t length) {
    return OneShot<Sha256>(out, data, length);
}

int Sha384Digest(ByteString& out, const void* data, std::int64_t length) {
    return OneShot<Sha384>(out, data, length);
}

int Sha512Digest(ByteString& out, const void* data, std::int64_t length) {
    return OneShot<Sha512>(out, data, length);
}
