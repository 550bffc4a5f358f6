// XSD schemas for tests, from the few words that matter.
#pragma once

#include <string>

// A schema for the elements of one transaction set T, followed by other global definitions.
inline std::string Xsd(const std::string& elements, const std::string& globals = "",
                       const std::string& info =
                           "standards_version='00401' document_type='850' "
                           "root_reference='T'") {
    // Only the last schemaInfo has both the right name and the right standard. The i element and
    // the schemaInfo before it have one of the two, so a loader that looks at one alone misses
    // info.
    return "<xs:schema xmlns:xs='x'><xs:annotation><xs:appinfo><i standard='EDI'/>"
           "<schemaInfo standard='other'/><schemaInfo standard='EDI' " +
           info +
           "/></xs:appinfo></xs:annotation>"
           "<xs:element name='T'><xs:complexType><xs:sequence>" +
           elements + "</xs:sequence></xs:complexType></xs:element>" + globals + "</xs:schema>";
}

inline std::string Segment(const std::string& attributes, const std::string& fields,
                           const std::string& annotation = "") {
    // The annotation comes before the type, as XSD wants it in an element.
    return "<xs:element " + attributes + ">" + annotation + "<xs:complexType><xs:sequence>" +
           fields + "</xs:sequence></xs:complexType></xs:element>";
}

inline std::string Annotation(const std::string& content, const std::string& spelling = "appinfo") {
    // The spelling goes into both tags, so a test can vary it and still have well-formed XML.
    return "<xs:annotation><xs:" + spelling + ">" + content + "</xs:" + spelling +
           "></xs:annotation>";
}

// Fits the globals argument of Xsd: a list of the codes 00 and 01, and a composite that uses it
// twice, with C102 optional.
inline const std::string kTypes =
    "<xs:simpleType name='X12_ID_2'><xs:restriction base='xs:string'><xs:enumeration value='00'/>"
    "<xs:enumeration value='01'/><xs:MaxLength value='2'/></xs:restriction></xs:simpleType>"
    "<xs:complexType name='C1'><xs:sequence><xs:element name='C101' type='X12_ID_2'/>"
    "<xs:element name='C102' type='X12_ID_2' minOccurs='0'/></xs:sequence></xs:complexType>";
