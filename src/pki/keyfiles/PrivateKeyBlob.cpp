/*
 * Lays out an RSA or DSA private key as a fixed header, the bit lengths, and then its numbers,
 * least significant byte first. WritePrivateKeyBlob makes room and picks the layout; the layouts
 * work out the widths and pass their fields to AppendFields. Nothing separates the fields, so
 * their order and widths are all that a reader has to go by. After a failure, what was already
 * appended stays in the output.
 */
#include "pki/keyfiles/PrivateKeyBlob.h"

#include <algorithm>
#include <initializer_list>

#include "pki/keyfiles/KeyCompletion.h"
#include "pki/keyfiles/KeyFileErrors.h"
#include "runtime/ByteOrder.h"

namespace {

using namespace std::string_view_literals;

// Type, version, two reserved bytes, algorithm, and the magic of the key.
constexpr std::string_view kRsaHeader = "\x07\x02\0\0\0\xA4\0\0RSA2"sv;
constexpr std::string_view kDsaHeader = "\x07\x03\0\0\0\x22\0\0DSS4"sv;
constexpr int kSeedLength = 20;

struct Field {
    const ByteString& number;
    int width;
};

int AppendFields(std::initializer_list<Field> fields, ByteString& out) {
    for (const Field& field : fields) {
        // Must be tested first, since AppendLittleEndian would drop the high bytes of a longer
        // number without a word.
        if (std::ssize(SignificantBytes(field.number.View())) > field.width) {
            return kKeyFileOtherForm;
        }
        RETURN_IF_ERROR(AppendLittleEndian(out, field.number.View(), field.width, true));
    }
    return 0;
}

int AppendBitCounts(std::initializer_list<int> widths, ByteString& out) {
    for (const int width : widths) {
        char bytes[4];
        // Widths are in bytes and the blob wants bits: 256 becomes 2048, stored as 00 08 00 00.
        StoreLittle(bytes, static_cast<std::uint32_t>(width) * 8);
        RETURN_IF_ERROR(out.Append(bytes, sizeof bytes));
    }
    return 0;
}

// A multiple of 8 bytes, so that a zero byte in front doesn't count.
int RoundedWidth(const ByteString& number) {
    // 257 bytes with a leading zero and 256 without one both give 256, and 255 is rounded up to
    // 256.
    return (number.Length() + 1) / 8 * 8;
}

int UnsignedWidth(const ByteString& number) {
    return number.Length() - (number.StartsWith("\0"sv) ? 1 : 0);
}

int AppendRsaBlob(const RsaKeyParts& rsa, ByteString& out) {
    const int width = RoundedWidth(rsa.N), half = width / 2;
    RETURN_IF_ERROR(out.Append(kRsaHeader));
    RETURN_IF_ERROR(AppendBitCounts({width}, out));
    // For a modulus of 256 bytes, the primes, both exponents and the coefficient get 128 each, and
    // D gets 256.
    RETURN_IF_ERROR(AppendFields({{rsa.E, 4}, {rsa.N, width}, {rsa.P, half}, {rsa.Q, half}}, out));
    return AppendFields({{rsa.DP, half}, {rsa.DQ, half}, {rsa.InverseQ, half}, {rsa.D, width}},
                        out);
}

int AppendDsaBlob(const DsaKeyParts& dsa, ByteString& out) {
    const int p = UnsignedWidth(dsa.P), q = UnsignedWidth(dsa.Q), x = UnsignedWidth(dsa.X);
    const int width = RoundedWidth(dsa.P);
    RETURN_IF_ERROR(out.Append(kDsaHeader));
    RETURN_IF_ERROR(AppendBitCounts({p, q, 0, x}, out));  // there is no J
    RETURN_IF_ERROR(out.AppendRepeat(4, '\xFF'));         // and no counter for the seed
    RETURN_IF_ERROR(out.AppendRepeat(kSeedLength, 0));
    // G and Y are numbers modulo P and may be shorter, so they are filled up to its width.
    return AppendFields({{dsa.P, p}, {dsa.Q, q}, {dsa.G, width}, {dsa.Y, width}, {dsa.X, x}}, out);
}

}  // namespace

int WritePrivateKeyBlob(const KeyMaterial& key, SecretString& out) {
    // Appending must not make the buffer grow midway, which could leave parts of the key in memory
    // that was given back.
    RETURN_IF_ERROR(out.Reserve(out.Length() + RoomForKey(key)));
    if (key.kind == KeyMaterial::Kind::Rsa) {
        return AppendRsaBlob(key.rsa, out);
    }
    return key.kind == KeyMaterial::Kind::Dsa ? AppendDsaBlob(key.dsa, out) : 0;
}

int AppendLittleEndian(ByteString& out, std::string_view number, int width, bool pad) {
    // The number is cut or filled up to the width: 12 34 56 becomes 56 34 12 00 for a padded width
    // of 4, and 56 34 for a width of 2. A negative width counts as 0.
    const int count = static_cast<int>(std::clamp<std::int64_t>(width, 0, std::ssize(number)));
    RETURN_IF_ERROR(out.Append(number.substr(number.size() - static_cast<std::size_t>(count))));
    ReverseBytes(out.Bytes() + out.Length() - count, count);
    return out.AppendRepeat(pad ? width - count : 0, 0);
}
