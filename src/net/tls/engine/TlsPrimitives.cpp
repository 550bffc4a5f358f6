/*
 * Fills buffers with random bytes and hashes joined pieces. The string form of MakeRandom hands
 * its buffer to the span form, so both stamp the time alike.
 */
#include "net/tls/engine/TlsPrimitives.h"

#include "crypto/publickey/Wiped.h"
#include "crypto/symmetric/hash/HashState.h"
#include "platform/clock.h"
#include "platform/system.h"
#include "runtime/ByteOrder.h"

void MakeRandom(std::span<std::uint8_t> out) {
    platform::FillRandom(out.data(), out.size());
    // A buffer of exactly four bytes stays wholly random, while one of 32 keeps 28 random bytes
    // after the stamp.
    if (out.size() > sizeof(std::uint32_t)) {
        StoreBig(out.data(), static_cast<std::uint32_t>(platform::NowMillis() / 1000));
    }
}

std::string MakeRandom(std::size_t length) {
    std::string bytes(length, '\0');
    MakeRandom({reinterpret_cast<std::uint8_t*>(bytes.data()), length});
    return bytes;
}

int HashData(TlsHash hash, std::initializer_list<std::string_view> pieces, ByteString& out) {
    Wiped<HashState> state;
    state.Start(*FindHashAlgorithm(static_cast<int>(hash)));
    for (const std::string_view piece : pieces) {
        state.Update(piece.data(), std::ssize(piece));
    }
    RETURN_IF_ERROR(out.SetLength(DigestLength(hash)));
    state.Final(out.Bytes());
    return 0;
}
