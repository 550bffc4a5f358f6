/*
 * Walks a run of encoded elements to the wanted one and copies its value out in the caller's type.
 * FindElement does the walking for the readers here, which then convert the content of what it
 * found. The two functions that take an element also shorten the caller's run, so that repeated
 * calls go through it from front to back.
 */
#include "pki/asn1/ElementLists.h"

#include <algorithm>

#include "pki/asn1/DerReader.h"

namespace {

// In BER a length byte of 0x80 announces an indefinite length. It is looked for before the read,
// and in the header of this element alone, not in elements nested within it.
int ReadDefinite(DerReader& reader, DerElement& element) {
    const std::string_view rest = reader.Rest();
    return rest.size() >= 2 && rest[1] == '\x80' ? kDerMalformed : reader.Read(element);
}

// A negative n reads the first element, as 0 does. The tag is written once the element has been
// read, so it is set even if the caller's conversion then fails.
int FindElement(std::string_view run, int n, DerElement& element, std::uint8_t* tag) {
    DerReader reader(run);
    // With n = 2 and a run of one element, the loop stops at the end and the read below fails with
    // its own code instead of 446.
    for (; n > 0 && !reader.AtEnd(); n--) {
        if (ReadDefinite(reader, element) != 0) {
            return kDerMalformed;
        }
    }
    RETURN_IF_ERROR(ReadDefinite(reader, element));
    if (tag != nullptr) {
        *tag = element.tag;
    }
    return 0;
}

// One byte more than the number has is allowed when it is a zero.
template <class Number>
int ReadNumber(std::string_view run, int n, Number& value, std::uint8_t* tag) {
    DerElement element;
    RETURN_IF_ERROR(FindElement(run, n, element, tag));
    const std::string_view digits = element.content;
    // For a 32-bit value, 00 FF FF FF FF passes as 4294967295, while 01 00 00 00 00 is refused.
    if (digits.size() > sizeof value + (digits.starts_with('\0') ? 1 : 0)) {
        return kDerMalformed;
    }
    // Starting from all ones extends the sign: the single byte FE gives -2 as a 64-bit value.
    // Empty content gives 0.
    std::uint64_t bits = !digits.empty() && (digits.front() & 0x80) != 0 ? ~0ull : 0;
    for (const char byte : digits) {
        bits = bits << 8 | static_cast<std::uint8_t>(byte);
    }
    value = static_cast<Number>(bits);
    return 0;
}

int Take(std::string_view& run, bool asBits, void* buffer, std::size_t& length, std::uint8_t* tag) {
    DerElement element;
    RETURN_IF_ERROR(FindElement(run, 0, element, tag));
    std::string_view bytes = element.content;
    if (asBits) {
        RETURN_IF_ERROR(element.ToBitString(bytes));
    }
    // Nothing is cut short: if the buffer is too small, the run and the length stay as they were.
    if (bytes.size() > length) {
        return kDerMalformed;
    }
    length = bytes.copy(static_cast<char*>(buffer), length);
    run.remove_prefix(element.encoding.size());
    return 0;
}

}  // namespace

int DerGetElement(std::string_view run, int n, ByteString& out, std::uint8_t* tag) {
    DerElement element;
    RETURN_IF_ERROR(FindElement(run, n, element, tag));
    return out.Assign(element.content);
}

int DerReadInteger(std::string_view run, int n, std::int32_t& value, std::uint8_t* tag) {
    DerElement element;
    RETURN_IF_ERROR(FindElement(run, n, element, tag));
    return element.ToInteger(value);
}

int DerReadUInt32(std::string_view run, int n, std::uint32_t& value, std::uint8_t* tag) {
    return ReadNumber(run, n, value, tag);
}

int DerReadInt64(std::string_view run, int n, std::int64_t& value, std::uint8_t* tag) {
    return ReadNumber(run, n, value, tag);
}

int DerReadUnsignedInteger(std::string_view run, int n, ByteString& out) {
    DerElement element;
    RETURN_IF_ERROR(FindElement(run, n, element, nullptr));
    std::string_view magnitude;
    RETURN_IF_ERROR(element.ToUnsignedInteger(magnitude));
    return out.Assign(magnitude);
}

int DerReadOidText(std::string_view run, int n, ByteString& text, std::uint8_t* tag) {
    // In a run of nothing but dots the search returns npos, and the minimum turns that into the
    // whole size.
    run.remove_prefix(std::min(run.find_first_not_of('.'), run.size()));
    DerElement element;
    RETURN_IF_ERROR(FindElement(run, n, element, tag));
    return element.ToOidText(text);
}

int DerReadBitString(std::string_view run, int n, ByteString& out, std::int64_t* bitCount) {
    DerElement element;
    RETURN_IF_ERROR(FindElement(run, n, element, nullptr));
    std::string_view bits;
    RETURN_IF_ERROR(element.ToBitString(bits));
    // The first content byte counts the unused bits at the end: content 04 F0 has one byte of
    // bits, and 8 - 4 = 4 of them count.
    if (bitCount != nullptr) {
        *bitCount = static_cast<std::int64_t>(bits.size()) * 8 - element.content.front();
    }
    return out.Assign(bits);
}

int DerReadBoolean(std::string_view run, int n, bool& value) {
    DerElement element;
    RETURN_IF_ERROR(FindElement(run, n, element, nullptr));
    if (element.content.size() != 1) {
        return kDerMalformed;
    }
    value = element.content.front() != 0;
    return 0;
}

int DerStripHeader(ByteString& bytes, std::uint8_t* tag) {
    DerElement element;
    if (FindElement(bytes.View(), 0, element, tag) != 0) {
        return kDerMalformed;
    }
    // The content is a view into these same bytes, so the distance between the pointers is the
    // size of the header: 2 for 04 03 and three bytes of content.
    bytes.DeleteLeft(element.content.data() - bytes.Data());
    return 0;
}

int DerTakeString(std::string_view& run, void* buffer, std::size_t& length, std::uint8_t* tag) {
    return Take(run, false, buffer, length, tag);
}

int DerTakeBitString(std::string_view& run, void* buffer, std::size_t& length, std::uint8_t* tag) {
    return Take(run, true, buffer, length, tag);
}
