/*
 * Writes the record header and the longer header that a MAC or tag covers, and picks the state
 * that protects one direction of a connection.
 */
#include "net/tls/engine/TlsCipherState.h"

#include "runtime/ByteOrder.h"

void WriteRecordHeader(ContentType type, TlsVersion version, std::size_t length,
                       std::uint8_t* out) {
    out[0] = static_cast<std::uint8_t>(type);
    StoreBig(out + 1, version);
    StoreBig(out + 3, static_cast<std::uint16_t>(length));
}

void TlsCipherState::WritePseudoHeader(ContentType type, TlsVersion version, std::size_t length,
                                       std::uint8_t* out) {
    // The first record gets number 0, and each call uses one up, so this must run exactly once per
    // record or the two sides lose step.
    StoreBig(out, sequence_++);
    WriteRecordHeader(type, version, length, out + kSequenceLength);
}

std::unique_ptr<TlsCipherState> MakeCipherState(const TlsCipherSuite& suite, TlsVersion version,
                                                const RecordKeys& keys, RecordDirection direction) {
    std::unique_ptr<TlsCipherState> state = MakeAeadState(suite.protection, keys);
    return state != nullptr ? std::move(state) : MakeMacState(suite, version, keys, direction);
}
