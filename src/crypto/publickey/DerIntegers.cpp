/*
 * Reads and writes the pair of integers that makes up a DSA or ECDSA signature. Reading moves one
 * view forward, header by header, so the results point into the caller's bytes and live no longer
 * than those. Writing builds the integers first, because the header of the sequence needs their
 * total length.
 */
#include "crypto/publickey/DerIntegers.h"

#include "crypto/publickey/KeyParts.h"

namespace {

constexpr char kSequence = 0x30;
constexpr char kInteger = 0x02;

// Takes a tag and its length off the front. Only a sequence may have a length of several bytes.
bool ReadHeader(std::string_view& der, char tag, std::size_t& length) {
    if (der.size() < 2 || der[0] != tag) {
        return false;
    }
    length = static_cast<unsigned char>(der[1]);
    der.remove_prefix(2);
    // The low bits count the length bytes that follow: 30 81 88 has one, and the length is 136. A
    // count of zero, the indefinite form, is refused.
    if (length >= 0x80) {
        const std::size_t count = length - 0x80;
        if (tag != kSequence || count < 1 || count > 4 || count > der.size()) {
            return false;
        }
        length = 0;
        for (std::size_t i = 0; i < count; i++) {
            length = length << 8 | static_cast<unsigned char>(der[i]);
        }
        der.remove_prefix(count);
    }
    return length <= der.size();
}

bool ReadInteger(std::string_view& der, std::string_view& value) {
    std::size_t length = 0;
    if (!ReadHeader(der, kInteger, length)) {
        return false;
    }
    value = der.substr(0, length);
    der.remove_prefix(length);
    return true;
}

int AppendHeader(char tag, std::size_t length, ByteString& out) {
    RETURN_IF_ERROR(out.AppendChar(tag));
    int count = 0;
    // Up to 127 the count stays 0 and the length is its own single byte; 300 needs two and becomes
    // 82 01 2C.
    while (length >> (8 * count) > (count == 0 ? 0x7F : 0)) {
        count++;
    }
    if (count > 0) {
        RETURN_IF_ERROR(out.AppendChar(static_cast<char>(0x80 + count)));
    }
    for (int i = count == 0 ? 0 : count - 1; i >= 0; i--) {
        RETURN_IF_ERROR(out.AppendChar(static_cast<char>(length >> (8 * i))));
    }
    return 0;
}

// Zero has one byte as well, and a first byte from 0x80 on would make the number negative.
int AppendInteger(std::string_view number, ByteString& out) {
    number = SignificantBytes(number);
    // The number 0x80 is written as 02 02 00 80.
    const bool needsZero = number.empty() || (number[0] & 0x80) != 0;
    RETURN_IF_ERROR(AppendHeader(kInteger, number.size() + (needsZero ? 1 : 0), out));
    RETURN_IF_ERROR(out.AppendRepeat(needsZero ? 1 : 0, '\0'));
    return out.Append(number);
}

}  // namespace

bool DerReadIntegerPair(std::string_view der, std::string_view& first, std::string_view& second) {
    std::size_t length = 0;
    if (!ReadHeader(der, kSequence, length)) {
        return false;
    }
    der = der.substr(0, length);
    // Bytes left over inside the sequence make it invalid. On false, `first` may already be set.
    return ReadInteger(der, first) && ReadInteger(der, second) && der.empty();
}

int DerWriteIntegerPair(std::string_view first, std::string_view second, ByteString& out) {
    ByteString integers;
    RETURN_IF_ERROR(AppendInteger(first, integers));
    RETURN_IF_ERROR(AppendInteger(second, integers));
    RETURN_IF_ERROR(AppendHeader(kSequence, static_cast<std::size_t>(integers.Length()), out));
    return out.AppendString(integers);
}
