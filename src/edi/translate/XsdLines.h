// The fixed parts of the XSD that XsdGenerator writes, and the function that fills them in.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

namespace xsd {

// Appends the lines, each of which ends with "\n" here and with CR LF in the output. Each "$"
// stands for one of the values.
inline void AddLines(std::string& out, int indent, std::string_view lines,
                     std::initializer_list<std::string_view> values = {}) {
    const std::string_view* value = values.begin();
    while (!lines.empty()) {
        const std::size_t end = lines.find('\n');
        out.append(static_cast<std::size_t>(indent), ' ');
        for (const char c : lines.substr(0, end)) {
            if (c == '$') {
                out += *value++;
            } else {
                out += c;
            }
        }
        out += "\r\n";
        lines.remove_prefix(end + 1);
    }
}

// Blanks at line ends, here and below, belong to the text.
inline constexpr std::string_view kStart =
    "<?xml version=\"1.0\"?>\n"
    "<xs:schema attributeFormDefault=\"unqualified\" \n"
    "  elementFormDefault=\"qualified\"\n"
    "  xmlns:xs=\"http://www.w3.org/2001/XMLSchema\"$\n";

inline constexpr std::string_view kNamespace =
    "  targetNamespace=\"$\"\n"
    "  xmlns=\"$\">\n";

inline constexpr std::string_view kAnyNumber =
    " minOccurs=\"0\" maxOccurs =\"unbounded\"></xs:element>";

inline constexpr std::string_view kInterchangeStart = R"(<xs:element name="Interchange">
  <xs:complexType>
    <xs:sequence>
      <xs:element name="Meta">
        <xs:complexType>
          <xs:sequence>
)";
inline constexpr std::string_view kInterchangeContent = R"(          </xs:sequence>
        </xs:complexType>
      </xs:element>
)";
inline constexpr std::string_view kAcknowledgments =
    "      <xs:element name=\"TA1\" minOccurs=\"0\" maxOccurs=\"unbounded\"/>\n";
inline constexpr std::string_view kInterchangeLevels = R"(      <xs:choice>
        <xs:element name="FunctionalGroup" type="functionalgroup"$
        <xs:element name="TransactionSet" type="transactionset"$
      </xs:choice>
)";
inline constexpr std::string_view kInterchangeEnd =
    "    </xs:sequence> \n"
    "    <xs:attribute name=\"Delimiters\" type=\"xs:string\"/>\n"
    "  </xs:complexType>\n"
    "</xs:element>\n";

inline constexpr std::string_view kGroupStart = R"(<xs:complexType name="functionalgroup">
  <xs:sequence>
    <xs:element name="Meta">
      <xs:complexType>
        <xs:sequence>
)";
inline constexpr std::string_view kGroupContent = R"(        </xs:sequence>
      </xs:complexType>
    </xs:element>
    <xs:element name="TransactionSet" type="transactionset"$
)";
inline constexpr std::string_view kGroupEnd = R"(  </xs:sequence>
</xs:complexType>
)";

inline constexpr std::string_view kTransactionStart = R"(<xs:complexType name="$">
  <xs:sequence>
    <xs:element name="Meta" minOccurs="1" maxOccurs="1">
      <xs:complexType>
        <xs:sequence>
)";
inline constexpr std::string_view kTransactionContent = R"(        </xs:sequence>
      </xs:complexType>
    </xs:element>
)";
inline constexpr std::string_view kTransactionEnd = R"(  </xs:sequence>
  <xs:attribute name="type" type="xs:string" fixed="TransactionSet"/>
</xs:complexType>
)";

inline constexpr std::string_view kNodeStart = R"(<xs:element name="$"$>
  <xs:complexType$>
    <xs:sequence>
)";
inline constexpr std::string_view kLoopEnd = R"(    </xs:sequence>
    <xs:attribute name="type" type="xs:string" fixed="Loop"/>
  </xs:complexType>
</xs:element>
)";
inline constexpr std::string_view kSegmentContentEnd = R"(    </xs:sequence>
    <xs:attribute name="type" type="xs:string" fixed="Segment" use="required"/>
)";
inline constexpr std::string_view kSegmentName =
    "    <xs:attribute name=\"SegmentName\" type=\"xs:string\" fixed=\"$\" use=\"required\"/>\n";
inline constexpr std::string_view kSegmentEnd = R"(    <xs:attribute name="desc" type="xs:string"/>
  </xs:complexType>
</xs:element>
)";

inline constexpr std::string_view kTypeStart = "<xs:complexType name=\"$\">\n";
inline constexpr std::string_view kRepeat = "<xs:attribute name=\"repeat\" type=\"xs:string\"/>\n";
inline constexpr std::string_view kValueStart = R"(  <xs:simpleContent>
    <xs:extension base="$">
      <xs:attribute name="desc" type="xs:string"/>
)";
inline constexpr std::string_view kValueEnd = R"(    </xs:extension>
  </xs:simpleContent>
</xs:complexType>
)";
inline constexpr std::string_view kCompositeContentEnd = R"(  </xs:sequence>
  <xs:attribute name="type" type="xs:string" fixed="Composite"/>
  <xs:attribute name="desc" type="xs:string"/>
)";

inline constexpr std::string_view kLengthTypeOrEmpty = R"(<xs:simpleType name="$">
  <xs:union memberTypes="$">
    <xs:simpleType>
      <xs:restriction base="xs:string">
        <xs:length value="0"/>
      </xs:restriction>
    </xs:simpleType>
  </xs:union>
</xs:simpleType>
)";
inline constexpr std::string_view kLengthTypeStart = R"(<xs:simpleType name="$">
  <xs:restriction base="xs:string">
)";
inline constexpr std::string_view kLengthLimits = R"(    <xs:minLength value="$"/>
    <xs:maxLength value="$"/>
)";
inline constexpr std::string_view kLengthTypeEnd = R"(  </xs:restriction>
</xs:simpleType>
)";

}  // namespace xsd
