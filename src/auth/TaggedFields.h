// The form of every Kerberos and SPNEGO structure: a SEQUENCE whose fields are each wrapped in a
// tag [n]. Fields are found by that number; one that is missing answers 447. Nothing is copied.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "pki/asn1/DerReader.h"

inline constexpr std::string_view kKerberosOid = "1.2.840.113554.1.2.2";
inline constexpr std::uint8_t kGeneralStringTag = 0x1B;

constexpr std::uint8_t ApplicationTag(int number) {
    return static_cast<std::uint8_t>(0x60 + number);
}
constexpr bool IsApplicationElement(std::string_view der) {
    return !der.empty() && (der.front() & ApplicationTag(0)) == ApplicationTag(0);
}

class TaggedFields {
public:
    // From the next element: the SEQUENCE, or an APPLICATION element around it.
    [[nodiscard]] int Read(DerReader& reader);
    // The same for the start of the bytes; padding may follow.
    [[nodiscard]] int Parse(std::string_view der);

    bool Has(int number) const { return !fields_.at(number).empty(); }
    // The element inside the tag, whole.
    std::string_view Element(int number) const { return fields_.at(number); }

    [[nodiscard]] int GetInteger(int number, std::int32_t& value) const;
    [[nodiscard]] int GetContent(int number, std::uint8_t tag, std::string_view& content) const;
    [[nodiscard]] int GetOctets(int number, std::string_view& content) const {
        return GetContent(number, DerTag::kOctetString, content);
    }
    [[nodiscard]] int GetFields(int number, TaggedFields& inner) const {
        return inner.Parse(Element(number));
    }
    // The items of a SEQUENCE OF.
    [[nodiscard]] int GetList(int number, DerReader& items) const {
        return DerReader(Element(number)).Enter(DerTag::kSequence, items);
    }

private:
    std::array<std::string_view, 13> fields_{};  // higher tags are passed over
};
