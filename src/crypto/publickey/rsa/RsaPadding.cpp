/*
 * Builds and checks the blocks that RSA raises to a power: PKCS#1 v1.5 for signatures and
 * encryption, PSS and OAEP. Encoders lay out a block as long as the modulus, and decoders take
 * apart what comes out of the power. PSS and OAEP hide their contents with ApplyMgf1, which XORs
 * in place, so the same call masks and unmasks. Code that handles decrypted blocks collects its
 * findings in masks of all ones or zero and branches late, while the PSS check may stop early
 * because a signature is public.
 */
#include "crypto/publickey/rsa/RsaPadding.h"

#include <algorithm>
#include <cstring>

#include "crypto/publickey/rsa/RsaKey.h"
#include "crypto/symmetric/ConstantTime.h"
#include "crypto/symmetric/hash/HashObject.h"
#include "platform/system.h"

namespace {

using std::string_view_literals::operator""sv;

// Names are in capitals because FindDigestInfo converts its argument before comparing. The sv
// suffix matters: the prefixes contain zero bytes, at which a view made from a plain C string
// would end.
constexpr struct {
    std::string_view name;
    DigestInfo info;
} kDigestInfos[] = {
    {"", {"\x30\x21\x30\x09\x06\x05\x2b\x0e\x03\x02\x1a\x05\x00\x04\x14"sv, 20}},
    {"SHA1", {"\x30\x21\x30\x09\x06\x05\x2b\x0e\x03\x02\x1a\x05\x00\x04\x14"sv, 20}},
    {"MD5", {"\x30\x20\x30\x0c\x06\x08\x2a\x86\x48\x86\xf7\x0d\x02\x05\x05\x00\x04\x10"sv, 16}},
    {"MD2", {"\x30\x20\x30\x0c\x06\x08\x2a\x86\x48\x86\xf7\x0d\x02\x02\x05\x00\x04\x10"sv, 16}},
    {"SHA256",
     {"\x30\x31\x30\x0d\x06\x09\x60\x86\x48\x01\x65\x03\x04\x02\x01\x05\x00\x04\x20"sv, 32}},
    {"SHA384",
     {"\x30\x41\x30\x0d\x06\x09\x60\x86\x48\x01\x65\x03\x04\x02\x02\x05\x00\x04\x30"sv, 48}},
    {"SHA512",
     {"\x30\x51\x30\x0d\x06\x09\x60\x86\x48\x01\x65\x03\x04\x02\x03\x05\x00\x04\x40"sv, 64}},
    {"SHA224",
     {"\x30\x2d\x30\x0d\x06\x09\x60\x86\x48\x01\x65\x03\x04\x02\x04\x05\x00\x04\x1c"sv, 28}},
    {"MD5SHA1", {""sv, 36}},
    {"RIPEMD160", {"\x30\x21\x30\x09\x06\x05\x2b\x24\x03\x02\x01\x05\x00\x04\x14"sv, 20}},
    {"RIPEMD-160", {"\x30\x21\x30\x09\x06\x05\x2b\x24\x03\x02\x01\x05\x00\x04\x14"sv, 20}},
};

// 00, the block type, at least 8 bytes of padding, 00
constexpr int kPkcs1Overhead = 11;

// The view owns nothing and shows later changes to the text, so it must be used before the bytes
// it covers are masked or reallocated.
std::string_view ViewOf(const ByteString& text, int from, int length) {
    return text.View().substr(static_cast<std::size_t>(from), static_cast<std::size_t>(length));
}

}  // namespace

// The result points into the static table and must not be freed. "sha256" finds its row, "SHA-256"
// finds none and gives nullptr.
const DigestInfo* FindDigestInfo(std::string_view hashName) {
    ByteString name(hashName);
    name.ToUpper();
    for (const auto& row : kDigestInfos) {
        if (name.Equals(row.name)) {
            return &row.info;
        }
    }
    return nullptr;
}

// For SHA256 the block needs 19 + 32 + 11 = 62 bytes.
bool FitsPkcs1(const DigestInfo& info, int blockLength) {
    return blockLength >= static_cast<int>(info.prefix.size()) + info.digestLength + kPkcs1Overhead;
}

// Laid out from the back. With 256 bytes and SHA256 the digest starts at 224, the prefix at 205,
// the zero stands at 204 and FF fills 2 to 203. Nothing is checked here: the caller must have
// asked FitsPkcs1 and pass a hash of the right length, or the pointers run out of the block.
void EncodePkcs1Signature(const DigestInfo& info, std::string_view hash, ByteString& block) {
    std::uint8_t* const end = block.Bytes() + block.Length();
    std::uint8_t* const digest = end - hash.size();
    std::uint8_t* const prefix = digest - info.prefix.size();
    std::fill(block.Bytes(), prefix, 0xFF);
    block.Bytes()[0] = 0;
    block.Bytes()[1] = 1;
    prefix[-1] = 0;
    std::copy(info.prefix.begin(), info.prefix.end(), prefix);
    std::copy(hash.begin(), hash.end(), digest);
}

// Each round hashes the seed and a big-endian counter and XORs the digest onto the target. 100
// bytes with SHA256 take four rounds, of 32, 32, 32 and 4 bytes. The seed is read again in each
// round, so it must not overlap the target. An unknown hash leaves the target untouched.
int ApplyMgf1(std::string_view hashName, std::string_view seed, std::uint8_t* target, int length) {
    const HashAlgorithm* const algorithm = FindHashAlgorithm(FindHashAlgorithmId(hashName));
    if (algorithm == nullptr) {
        return kUnknownAlgorithm;
    }
    HashState hash;
    std::uint8_t mask[kMaxDigestLength];
    for (std::uint32_t counter = 0; length > 0; counter++) {
        const std::uint8_t number[] = {
            static_cast<std::uint8_t>(counter >> 24), static_cast<std::uint8_t>(counter >> 16),
            static_cast<std::uint8_t>(counter >> 8), static_cast<std::uint8_t>(counter)};
        hash.Start(*algorithm);
        hash.Update(seed.data(), static_cast<std::int64_t>(seed.size()));
        hash.Update(number, sizeof number);
        hash.Final(mask);
        const int count = std::min(length, algorithm->digestLength);
        for (int i = 0; i < count; i++) {
            *target++ ^= mask[i];
        }
        length -= count;
    }
    // The mask would uncover what it hides. A plain memset could be dropped by the compiler, as
    // nothing reads these variables afterwards.
    explicit_bzero(&hash, sizeof hash);
    explicit_bzero(mask, sizeof mask);
    return 0;
}

// The block already has its final length and the message must leave at least 11 bytes of it free;
// that is not checked here. With 256 bytes and a message of 48, start is 208, the padding covers 2
// to 206 and the separator is at 207.
void EncodePkcs1Encryption(std::string_view message, ByteString& block) {
    std::uint8_t* const bytes = block.Bytes();
    const std::size_t start = static_cast<std::size_t>(block.Length()) - message.size();
    platform::FillRandom(bytes, start);
    // A zero among the random bytes would be taken for the end of the padding, so zeros become
    // ones. The real separator is therefore written after this.
    std::replace(bytes, bytes + start, std::uint8_t{0}, std::uint8_t{1});
    bytes[0] = 0;
    bytes[1] = 2;
    bytes[start - 1] = 0;
    std::copy(message.begin(), message.end(), bytes + start);
}

int DecodePkcs1Encryption(const SecretString& block, ByteString& message) {
    // The whole block is read, so that the time doesn't tell where the padding ends.
    const std::uint8_t* const bytes = block.Bytes();
    const auto length = static_cast<std::size_t>(block.Length());
    Limb found = 0, end = 0;
    for (std::size_t i = 2; i < length; i++) {
        // Only the first zero byte counts: once found is all ones, later zeros of the message no
        // longer move end.
        const Limb isEnd = MaskIfZero(bytes[i]) & ~found;
        end = Select(isEnd, i, end);
        found |= isEnd;
    }
    const Limb goodType = MaskIfZero(bytes[0]) & MaskIfLess(bytes[1], 3);
    // Later lines override earlier ones, so a bad block type wins over a missing end, and that
    // over short padding. Eight bytes of padding fill 2 to 9, so the separator may stand at 10 at
    // the earliest, which is kPkcs1Overhead - 1.
    Limb code = Select(found, RsaKey::kPaddingTooShort, RsaKey::kPaddingWithoutEnd);
    code = Select(found & ~MaskIfLess(end, kPkcs1Overhead - 1), 0, code);
    code = Select(goodType, code, RsaKey::kBadBlockType);
    if (code != 0) {
        return static_cast<int>(code);
    }
    // A separator in the last byte gives an empty message, which is no error.
    return message.Append(bytes + end + 1, static_cast<std::int64_t>(length - end - 1));
}

// The length of the message is known beforehand, so the separator has one possible place: 207 for
// 48 bytes in a block of 256. Zeros before it make the block bad. The result is a mask, all ones
// or 0; the early return depends on lengths alone.
Limb IsPkcs1Message(const SecretString& block, std::size_t messageLength) {
    const auto length = static_cast<std::size_t>(block.Length());
    if (length < messageLength + kPkcs1Overhead) {
        return 0;
    }
    const std::uint8_t* const bytes = block.Bytes();
    const std::size_t end = length - messageLength - 1;
    Limb good = MaskIfZero(bytes[0]) & MaskIfEqual(bytes[1], 2) & MaskIfZero(bytes[end]);
    for (std::size_t i = 2; i < end; i++) {
        good &= ~MaskIfZero(bytes[i]);
    }
    return good;
}

// Wanted is a mask too, by which the caller adds a condition of its own. Each byte of the secret
// is rewritten in either case, with itself if the block is bad, so the memory accesses are the
// same.
Limb TakePkcs1Message(const SecretString& block, Limb wanted, std::span<std::uint8_t> secret) {
    // Keeps the message pointer from landing in front of the block.
    if (block.View().size() < secret.size()) {
        return 0;
    }
    const std::uint8_t* const message = block.Bytes() + block.Length() - secret.size();
    const Limb good = IsPkcs1Message(block, secret.size()) & wanted;
    for (std::size_t i = 0; i < secret.size(); i++) {
        secret[i] = static_cast<std::uint8_t>(Select(good, message[i], secret[i]));
    }
    return good;
}

// PSS. The encoded message is one byte shorter than the modulus when that has a bit more than a
// whole number of bytes; the block starts with a zero byte then.

namespace {

// Positions for a given modulus. 2048 bits with a 32-byte hash give offset 0, length 256,
// maskedLength 223 and topMask 7F. 1025 bits give a block of 129 bytes with offset 1, length 128
// and topMask FF.
struct PssLayout {
    PssLayout(int modulusBits, int hashLength)
        : offset(modulusBits % 8 == 1 ? 1 : 0),
          length((modulusBits + 6) / 8),
          maskedLength(length - hashLength - 1),
          topMask(static_cast<std::uint8_t>(0xFF >> (8 * length - (modulusBits - 1)))) {}

    // Fields are initialised in the order of declaration, and maskedLength and topMask are
    // computed from length, so length must stay in front of them.
    int offset;        // of the encoded message in the block
    int length;        // of the encoded message
    int maskedLength;  // of the zeros, the byte 01 and the salt
    // Clears the bits above modulusBits - 1, so that the encoded number stays below the modulus.
    std::uint8_t topMask;
};

// The length of the digest, or the reason why these can't be used.
int CheckPssInputs(std::string_view hash, std::string_view hashName, int& hashLength) {
    const HashAlgorithm* const algorithm = FindHashAlgorithm(FindHashAlgorithmId(hashName));
    if (algorithm == nullptr) {
        return kUnknownAlgorithm;
    }
    // Set even when the hash turns out to have the wrong size, but not for an unknown algorithm.
    hashLength = algorithm->digestLength;
    return hash.size() == static_cast<std::size_t>(hashLength) ? 0 : RsaKey::kBadHashLength;
}

// PSS hashes eight zero bytes, the message hash and the salt, so the first Resize has to supply
// zeros.
int PssHash(std::string_view hash, std::string_view hashName, std::string_view salt,
            ByteString& out) {
    ByteString input;
    RETURN_IF_ERROR(input.Resize(8));
    RETURN_IF_ERROR(input.Append(hash));
    RETURN_IF_ERROR(input.Append(salt));
    return HashBufferByName(input.Data(), input.Length(), hashName, out);
}

}  // namespace

// With 2048 bits, SHA256 and a salt of 32 bytes, the 01 is at 190, the salt at 191 to 222, the
// digest at 223 to 254 and BC at 255.
int EncodePss(std::string_view hash, std::string_view hashName, int saltLength, int modulusBits,
              ByteString& block) {
    int hashLength = 0;
    RETURN_IF_ERROR(CheckPssInputs(hash, hashName, hashLength));
    const PssLayout layout(modulusBits, hashLength);
    saltLength = saltLength < 0 ? hashLength : saltLength;
    // One byte is kept for the 01, so the longest salt in that example has 222 bytes. A modulus
    // too small for the hash makes the limit negative and fails here even with no salt.
    if (saltLength > layout.maskedLength - 1) {
        return RsaKey::kModulusTooShort;
    }
    // Emptied first, so that nothing of an earlier content remains where PSS needs zeros.
    RETURN_IF_ERROR(block.SetLength(0));
    RETURN_IF_ERROR(block.Resize(layout.offset + layout.length));
    std::uint8_t* const masked = block.Bytes() + layout.offset;
    std::uint8_t* const salt = masked + layout.maskedLength - saltLength;
    platform::FillRandom(salt, static_cast<std::size_t>(saltLength));
    salt[-1] = 1;
    ByteString digest;
    // Must come before the masking, because it reads the salt in the clear from the block.
    RETURN_IF_ERROR(PssHash(
        hash, hashName, ViewOf(block, static_cast<int>(salt - block.Bytes()), saltLength), digest));
    RETURN_IF_ERROR(ApplyMgf1(hashName, digest.View(), masked, layout.maskedLength));
    // The mask has set bits at random in the first byte as well, so the top ones are cleared after
    // it.
    masked[0] &= layout.topMask;
    std::copy_n(digest.Bytes(), hashLength, masked + layout.maskedLength);
    masked[layout.length - 1] = 0xBC;
    return 0;
}

// Expects a block as long as the modulus and unmasks it in place, so its content is changed
// afterwards. A salt length other than the expected one fails, as the 01 then stands elsewhere.
int CheckPss(std::string_view hash, std::string_view hashName, int saltLength, int modulusBits,
             ByteString& block) {
    int hashLength = 0;
    RETURN_IF_ERROR(CheckPssInputs(hash, hashName, hashLength));
    const PssLayout layout(modulusBits, hashLength);
    saltLength = saltLength < 0 ? hashLength : saltLength;
    std::uint8_t* const masked = block.Bytes() + layout.offset;
    // The salt length is tested first, which also keeps marker below from becoming negative.
    if (saltLength > layout.maskedLength - 1 || (layout.offset == 1 && block.Bytes()[0] != 0) ||
        masked[layout.length - 1] != 0xBC || (masked[0] & ~layout.topMask) != 0) {
        return RsaKey::kBadPssSignature;
    }
    // Lies behind the masked part, so unmasking doesn't alter it and the view can still be
    // compared at the end.
    const std::string_view digest = ViewOf(block, layout.offset + layout.maskedLength, hashLength);
    RETURN_IF_ERROR(ApplyMgf1(hashName, digest, masked, layout.maskedLength));
    // The signer cleared these bits after masking. Unmasking sets some of them again, and they
    // must not count in the search for zeros.
    masked[0] &= layout.topMask;
    const int marker = layout.maskedLength - saltLength - 1;
    if (masked[marker] != 1 ||
        std::any_of(masked, masked + marker, [](std::uint8_t byte) { return byte != 0; })) {
        return RsaKey::kBadPssSignature;
    }
    ByteString expected;
    RETURN_IF_ERROR(
        PssHash(hash, hashName, ViewOf(block, layout.offset + marker + 1, saltLength), expected));
    return expected.Equals(digest) ? 0 : RsaKey::kBadPssSignature;
}

// OAEP: 00, the masked seed, and the masked rest: the hash of the label, zeros, 01, the message.

namespace {

// Applied to each name on its own: SHA256 for the label with an empty mgfHashName still masks with
// SHA-1.
std::string_view NameOrSha1(std::string_view name) {
    return name.empty() ? "SHA1" : name;
}

// An empty label is hashed like any other. The callers also take the hash length from the size of
// this result.
int HashLabel(const OaepParameters& parameters, ByteString& out) {
    return HashBufferByName(parameters.label.data(),
                            static_cast<std::int64_t>(parameters.label.size()),
                            NameOrSha1(parameters.hashName), out);
}

}  // namespace

// The caller gives the block the length of the modulus. With 256 bytes and SHA256 the message may
// have 256 - 64 - 2 = 190 bytes. The sum is signed, so a block that is too small gives a negative
// limit and refuses even an empty message.
int EncodeOaep(std::string_view message, const OaepParameters& parameters, ByteString& block) {
    ByteString labelHash;
    RETURN_IF_ERROR(HashLabel(parameters, labelHash));
    const int hashLength = labelHash.Length();
    const auto length = static_cast<std::int64_t>(message.size());
    if (length > block.Length() - 2 * hashLength - 2) {
        return RsaKey::kMessageTooLong;
    }
    std::uint8_t* const seed = block.Bytes() + 1;
    std::uint8_t* const masked = seed + hashLength;
    std::uint8_t* const end = block.Bytes() + block.Length();
    // Supplies the leading 00 and the zeros between the label hash and the 01. The longest message
    // leaves none of the latter.
    std::fill(block.Bytes(), end, 0);
    platform::FillRandom(seed, static_cast<std::size_t>(hashLength));
    std::copy_n(labelHash.Bytes(), hashLength, masked);
    std::copy(message.begin(), message.end(), end - length);
    end[-length - 1] = 1;
    const std::string_view mgfName = NameOrSha1(parameters.mgfHashName);
    const int maskedLength = static_cast<int>(end - masked);
    // The rest is masked with the plain seed first, then the seed with the masked rest. Swapped,
    // the decoder could not recover the seed.
    RETURN_IF_ERROR(ApplyMgf1(mgfName, ViewOf(block, 1, hashLength), masked, maskedLength));
    return ApplyMgf1(mgfName, ViewOf(block, 1 + hashLength, maskedLength), seed, hashLength);
}

// Undoes the masks in reverse order and in place, so the block holds the plain message afterwards.
// The seed comes first, as it is needed to unmask the rest.
int DecodeOaep(SecretString& block, const OaepParameters& parameters, ByteString& message) {
    ByteString labelHash;
    RETURN_IF_ERROR(HashLabel(parameters, labelHash));
    const int hashLength = labelHash.Length();
    // Room for 00, the seed, the label hash and the 01; it also keeps the lengths below from being
    // negative. The size of the block is public, so this may return at once.
    if (block.Length() < 2 * hashLength + 2) {
        return RsaKey::kModulusTooShort;
    }
    std::uint8_t* const seed = block.Bytes() + 1;
    std::uint8_t* const masked = seed + hashLength;
    const int maskedLength = block.Length() - 1 - hashLength;
    const std::string_view mgfName = NameOrSha1(parameters.mgfHashName);
    RETURN_IF_ERROR(
        ApplyMgf1(mgfName, ViewOf(block, 1 + hashLength, maskedLength), seed, hashLength));
    RETURN_IF_ERROR(ApplyMgf1(mgfName, ViewOf(block, 1, hashLength), masked, maskedLength));

    // One decision at the end, since knowing which check failed is enough to decrypt messages.
    Limb good = MaskIfZero(block.Bytes()[0]);
    for (int i = 0; i < hashLength; i++) {
        good &= MaskIfEqual(masked[i], labelHash.Bytes()[i]);
    }
    Limb found = 0, start = 0;
    // Behind the label hash only zeros may stand before the first 01. From then on found is all
    // ones and the bytes of the message pass whatever they are. In the round of the marker found
    // is still 0, hence isMarker in the test.
    for (int i = hashLength; i < maskedLength; i++) {
        const Limb isMarker = MaskIfEqual(masked[i], 1) & ~found;
        good &= found | isMarker | MaskIfZero(masked[i]);
        start = Select(isMarker, static_cast<Limb>(i) + 1, start);
        found |= isMarker;
    }
    // A block of zeros without a 01 keeps good set, so found has to be tested too.
    if ((good & found) == 0) {
        return RsaKey::kBadOaepBlock;
    }
    // With the marker in the last byte start equals maskedLength, and the message is empty.
    return message.Append(masked + start, maskedLength - static_cast<std::int64_t>(start));
}
