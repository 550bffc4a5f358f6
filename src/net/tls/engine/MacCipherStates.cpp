// Records that get a MAC and are encrypted then: under RC4, or under a block cipher in CBC mode.
#include <algorithm>
#include <array>

#include "crypto/publickey/Wiped.h"
#include "crypto/symmetric/ByteHelpers.h"
#include "crypto/symmetric/ConstantTime.h"
#include "crypto/symmetric/cipher/CipherEngines.h"
#include "crypto/symmetric/hash/BlockHash.h"
#include "crypto/symmetric/stream/Rc4.h"
#include "net/tls/engine/TlsCipherState.h"
#include "net/tls/engine/TlsPrimitives.h"

namespace {

constexpr std::size_t kMaxPadding = 256;  // with the byte that tells its length

// HMAC and the MAC of SSL 3.0 are both hash(outer key, hash(inner key, header, content)). They are
// not left to HmacObject, which cannot hide the length of the content.
template <class Hash>
class MacState : public TlsCipherState {
protected:
    static constexpr std::size_t kMacLength = Hash::kDigestLength;
    using Mac = std::array<std::uint8_t, kMacLength>;

    MacState(TlsVersion version, std::string_view macKey) : version_(version) {
        StartWithKey(macKey, kInnerPad, inner_);
        StartWithKey(macKey, kOuterPad, outer_);
    }

    Mac ComputeRecordMac(ContentType type, std::string_view content) {
        Wiped<Hash> hash = StartRecord(type, content.size());
        hash.Update(content.data(), std::ssize(content));
        return Finish(hash.Final());
    }

    // The content has `least` to `most` bytes; how many is a secret.
    Mac ComputeRecordMac(ContentType type, const std::uint8_t* content, std::uint64_t length,
                         std::size_t least, std::size_t most) {
        Wiped<Hash> hash = StartRecord(type, length);
        hash.Update(content, static_cast<std::int64_t>(least));
        return Finish(hash.FinalWithSecretLength(content + least, length - least, most - least));
    }

    Wiped<Hash> StartRecord(ContentType type, std::uint64_t length) {
        std::uint8_t header[kPseudoHeaderLength];
        WritePseudoHeader(type, version_, length, header);
        Wiped<Hash> hash = inner_;
        hash.Update(header, kSequenceLength + 1);
        const std::size_t rest = version_ == kSsl30 ? 2 : 4;  // SSL 3.0 leaves out the version
        hash.Update(std::end(header) - rest, static_cast<std::int64_t>(rest));
        return hash;
    }

    Mac Finish(const std::uint8_t* innerDigest) const {
        Wiped<Hash> hash = outer_;
        hash.Update(innerDigest, kMacLength);
        Mac mac;
        std::memcpy(mac.data(), hash.Final(), kMacLength);
        return mac;
    }

    const TlsVersion version_;

private:
    void StartWithKey(std::string_view key, std::uint8_t pad, Hash& hash) const {
        constexpr std::size_t kBlockLength = kMacLength > 32 ? 128 : 64;
        Wiped<std::array<std::uint8_t, kBlockLength>> block;
        block.fill(pad);
        if (version_ == kSsl30) {
            hash.Update(key.data(), std::ssize(key));
            hash.Update(block.data(), Ssl3PadLength(kMacLength));
        } else {
            XorBytes(block.data(), BytesOf(key), key.size());
            hash.Update(block.data(), kBlockLength);
        }
    }

    Wiped<Hash> inner_, outer_;
};

template <class Hash>
class Rc4State final : public MacState<Hash> {
public:
    using MacState<Hash>::kMacLength;

    Rc4State(TlsVersion version, const RecordKeys& keys) : MacState<Hash>(version, keys.macKey) {
        cipher_.SetKey(BytesOf(keys.key), static_cast<int>(keys.key.size()));
    }

    std::size_t FragmentLength(std::size_t contentLength) const override {
        return contentLength + kMacLength;
    }

    int Seal(ContentType type, std::string_view content, std::uint8_t* fragment) override {
        cipher_.Crypt(BytesOf(content), fragment, content.size());
        cipher_.Crypt(this->ComputeRecordMac(type, content).data(), fragment + content.size(),
                      kMacLength);
        return 0;
    }

    OpenedRecord Open(ContentType type, TlsVersion, std::span<std::uint8_t> fragment) override {
        if (fragment.size() < kMacLength) {
            return {};
        }
        cipher_.Crypt(fragment.data(), fragment.data(), fragment.size());
        const std::size_t length = fragment.size() - kMacLength;
        const auto mac = this->ComputeRecordMac(type, TextOf(fragment.first(length)));
        const bool isEqual = EqualConstantTime(mac.data(), fragment.data() + length, kMacLength);
        return {.isAuthentic = MaskOfBit(isEqual), .length = length};
    }

private:
    Wiped<Rc4> cipher_;
};

// CBC in place, with a chain that runs on from record to record.
class CbcChain {
public:
    CbcChain(const TlsCipherSuite& suite, const RecordKeys& keys, RecordDirection direction)
        : engine_(*FindCipher(suite.cipher)->blocks), blockLength_(keys.iv.size()) {
        const bool isForward = direction == RecordDirection::Write;
        engine_.setKey(state_, {BytesOf(keys.key), static_cast<int>(keys.key.size()),
                                static_cast<int>(blockLength_),
                                isForward ? KeySchedule::Forward : KeySchedule::Inverse});
        std::memcpy(last_, keys.iv.data(), blockLength_);
    }

    std::size_t BlockLength() const { return blockLength_; }

    // Whole blocks; in and out may be the same.
    void Encrypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
        if (length > 0) {
            engine_.encryptChain(state_, last_, in, out, length / blockLength_);
            std::memcpy(last_, out + length - blockLength_, blockLength_);
        }
    }

    void Decrypt(std::uint8_t* bytes, std::size_t length) {
        constexpr std::size_t kGroupLength = 4096;
        alignas(64) std::uint8_t previous[sizeof last_ + kGroupLength];
        for (std::size_t done = 0; done < length; done += kGroupLength) {
            std::uint8_t* const group = bytes + done;
            const std::size_t count = std::min(kGroupLength, length - done);
            std::memcpy(previous, last_, blockLength_);
            std::memcpy(previous + blockLength_, group, count);
            std::memcpy(last_, previous + count, blockLength_);
            engine_.decryptBlocks(state_, group, group, count / blockLength_);
            XorBytes(group, previous, count);
        }
    }

private:
    const BlockEngine& engine_;
    const std::size_t blockLength_;
    Wiped<CipherState> state_;
    std::uint8_t last_[16];
};

// Whether the last `padding` bytes all hold padding - 1, by looking at as many as there could be.
std::uint64_t MaskIfPaddingRepeats(std::span<const std::uint8_t> text, std::uint64_t padding) {
    std::uint64_t difference = 0;
    for (std::size_t i = 0; i < std::min(kMaxPadding, text.size()); i++) {
        difference |=
            MaskIfLess(HideFromOptimizer(i), padding) & (text[text.size() - 1 - i] ^ (padding - 1));
    }
    return MaskIfZero(difference);
}

// Whether the MAC stands at a secret place of the window. The bytes there are gathered as a ring,
// which is then turned to its start by one step for each bit of the distance.
template <std::size_t kLength>
std::uint64_t MaskIfMacAt(std::span<const std::uint8_t> window, std::uint64_t place,
                          const std::array<std::uint8_t, kLength>& mac) {
    std::array<std::uint8_t, kLength> ring{};
    std::uint64_t distance = 0;
    for (std::size_t i = 0, slot = 0; i < window.size(); i++, slot = (slot + 1) % kLength) {
        const std::uint64_t inMac = HideFromOptimizer(i) - place;
        ring[slot] |= static_cast<std::uint8_t>(window[i] & MaskIfLess(inMac, kLength));
        distance |= slot & MaskIfZero(inMac);
    }
    for (std::size_t step = 1; step < kLength; step *= 2, distance >>= 1) {
        const std::uint64_t turns = MaskOfBit(distance & 1);
        const auto before = ring;
        for (std::size_t i = 0; i < kLength; i++) {
            ring[i] =
                static_cast<std::uint8_t>(Select(turns, before[(i + step) % kLength], before[i]));
        }
    }
    std::uint64_t difference = 0;
    for (std::size_t i = 0; i < kLength; i++) {
        difference |= static_cast<std::uint8_t>(ring[i] ^ mac[i]);
    }
    return MaskIfZero(difference);
}

template <class Hash>
class CbcState final : public MacState<Hash> {
public:
    using MacState<Hash>::kMacLength;

    CbcState(const TlsCipherSuite& suite, TlsVersion version, const RecordKeys& keys,
             RecordDirection direction)
        : MacState<Hash>(version, keys.macKey),
          chain_(suite, keys, direction),
          ivLength_(version >= kTls11 ? chain_.BlockLength() : 0) {}

    std::size_t FragmentLength(std::size_t contentLength) const override {
        return ivLength_ +
               ((contentLength + kMacLength) / chain_.BlockLength() + 1) * chain_.BlockLength();
    }

    bool ChainsRecords() const override { return ivLength_ == 0; }

    // A random block that is encrypted with the rest serves as the explicit IV.
    int Seal(ContentType type, std::string_view content, std::uint8_t* fragment) override {
        MakeRandom({fragment, ivLength_});
        chain_.Encrypt(fragment, fragment, ivLength_);
        std::uint8_t* const text = fragment + ivLength_;
        Wiped<Hash> hash = this->StartRecord(type, content.size());
        const std::size_t done = HashAndEncrypt(hash, content, text);

        std::uint8_t* end = std::copy(content.begin() + done, content.end(), text + done);
        end = std::copy_n(this->Finish(hash.Final()).data(), kMacLength, end);
        std::uint8_t* const paddedEnd = fragment + FragmentLength(content.size());
        std::fill(end, paddedEnd, static_cast<std::uint8_t>(paddedEnd - end - 1));
        chain_.Encrypt(text + done, text + done, static_cast<std::size_t>(paddedEnd - text) - done);
        return 0;
    }

    // No branch and no index depends on a decrypted byte: the time of a refusal would tell an
    // attacker about the padding, and with it about any block that he puts at the end.
    OpenedRecord Open(ContentType type, TlsVersion, std::span<std::uint8_t> fragment) override {
        if (fragment.size() % chain_.BlockLength() != 0 ||
            fragment.size() <= ivLength_ + kMacLength) {
            return {};
        }
        chain_.Decrypt(fragment.data(), fragment.size());
        const std::uint64_t padding = fragment.back() + 1u;
        std::uint64_t hasGoodPadding = ~MaskIfLess(fragment.size(), padding);
        if (this->version_ != kSsl30) {
            hasGoodPadding &= MaskIfPaddingRepeats(fragment, padding);
        }

        const std::span<const std::uint8_t> text = fragment.subspan(ivLength_);
        const std::size_t most = text.size() - kMacLength;
        const std::size_t least = most - std::min(most, kMaxPadding);
        const std::uint64_t isUsable = hasGoodPadding & ~MaskIfLess(most, padding);
        const std::uint64_t length = most - (padding & isUsable);
        const auto mac = this->ComputeRecordMac(type, text.data(), length, least, most);
        return {.isAuthentic = isUsable & MaskIfMacAt(text.subspan(least), length - least, mac),
                .hasGoodPadding = hasGoodPadding,
                .offset = ivLength_,
                .length = length};
    }

private:
    // Hashes all of the content and encrypts most of it; returns how much. Hash and chain both wait
    // for their own last result, so in small turns the processor runs one beside the other.
    std::size_t HashAndEncrypt(Hash& hash, std::string_view content, std::uint8_t* out) {
        constexpr std::size_t kTurn = 192;  // by measurement
        // With this lead the hash takes whole blocks where they lie.
        const std::size_t lead = std::min(content.size(), 128 - this->kPseudoHeaderLength);
        hash.Update(content.data(), static_cast<std::int64_t>(lead));
        std::size_t done = 0;
        for (; content.size() - lead - done >= kTurn; done += kTurn) {
            hash.Update(content.data() + lead + done, kTurn);
            chain_.Encrypt(BytesOf(content) + done, out + done, kTurn);
        }
        hash.Update(content.data() + lead + done,
                    static_cast<std::int64_t>(content.size() - lead - done));
        return done;
    }

    CbcChain chain_;
    const std::size_t ivLength_;
};

}  // namespace

std::unique_ptr<TlsCipherState> MakeMacState(const TlsCipherSuite& suite, TlsVersion version,
                                             const RecordKeys& keys, RecordDirection direction) {
    switch (suite.protection) {
        case RecordProtection::Rc4Md5:
            return std::make_unique<Rc4State<Md5Context>>(version, keys);
        case RecordProtection::Rc4Sha1:
            return std::make_unique<Rc4State<Sha1Context>>(version, keys);
        case RecordProtection::CbcSha1:
            return std::make_unique<CbcState<Sha1Context>>(suite, version, keys, direction);
        case RecordProtection::CbcSha256:
            return std::make_unique<CbcState<Sha256>>(suite, version, keys, direction);
        case RecordProtection::CbcSha384:
            return std::make_unique<CbcState<Sha384>>(suite, version, keys, direction);
        case RecordProtection::Tls12Gcm:
        case RecordProtection::Tls13Gcm:
        case RecordProtection::Tls13ChaCha:
            break;
    }
    return nullptr;
}
