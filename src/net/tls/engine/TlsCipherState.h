// The protection of one direction of a connection: its keys, and the number of its next record.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "net/tls/TlsCipherSuite.h"

struct RecordKeys {
    std::string_view key, iv, macKey;
};

enum class RecordDirection { Read, Write };

// What Open found. Until the caller has looked at `isAuthentic`, nothing has depended on a
// decrypted byte; and the peer must have its alert before anything depends on `hasGoodPadding`.
struct OpenedRecord {
    std::uint64_t isAuthentic = 0;  // masks: all ones, or zero
    std::uint64_t hasGoodPadding = ~std::uint64_t{0};
    bool isTooShortForTag = false;
    std::size_t offset = 0, length = 0;  // of the content, in the fragment
};

class TlsCipherState {
public:
    virtual ~TlsCipherState() = default;

    virtual std::size_t FragmentLength(std::size_t contentLength) const = 0;
    // Under TLS 1.3 the type goes in behind the content, and Open leaves it there.
    [[nodiscard]] virtual int Seal(ContentType type, std::string_view content,
                                   std::uint8_t* fragment) = 0;
    // In place. Type and version are those of the record's header.
    virtual OpenedRecord Open(ContentType type, TlsVersion version,
                              std::span<std::uint8_t> fragment) = 0;

    // Whether a record starts from the end of the one before, which everybody can see.
    virtual bool ChainsRecords() const { return false; }

protected:
    static constexpr std::size_t kSequenceLength = 8;
    static constexpr std::size_t kPseudoHeaderLength = kSequenceLength + kRecordHeaderLength;

    // What a MAC or a tag covers besides the content, up to TLS 1.2. Counts the record.
    void WritePseudoHeader(ContentType type, TlsVersion version, std::size_t length,
                           std::uint8_t* out);

    std::uint64_t sequence_ = 0;
};

void WriteRecordHeader(ContentType type, TlsVersion version, std::size_t length, std::uint8_t* out);

// The keys have the lengths that the suite calls for, and are copied.
std::unique_ptr<TlsCipherState> MakeCipherState(const TlsCipherSuite& suite, TlsVersion version,
                                                const RecordKeys& keys, RecordDirection direction);
using CipherStateFactory = decltype(&MakeCipherState);

// Its two halves; each gives null for what is the other's, and neither has a "default", so that no
// new kind of protection compiles without a state.
std::unique_ptr<TlsCipherState> MakeAeadState(RecordProtection protection, const RecordKeys& keys);
std::unique_ptr<TlsCipherState> MakeMacState(const TlsCipherSuite& suite, TlsVersion version,
                                             const RecordKeys& keys, RecordDirection direction);
