/*
 * Turns compact tables of rows into the schema segments that describe the envelopes of X12,
 * EDIFACT, TRADACOMS, VDA and HL7. The order of the rows is the structure: a segment row opens a
 * segment, simple and composite rows add elements to it, and component rows extend the composite
 * before them. The X12 variants, EDIFACT syntax 4 and HL7 are expanded first and altered
 * afterwards. All sets are built together on the first lookup, under a lock that is also held
 * around forks, and later lookups read them without it. Callers get pointers into these shared
 * sets.
 */
#include "edi/engine/standards/EnvelopeDefinitions.h"

#include <array>
#include <atomic>
#include <mutex>
#include <span>
#include <vector>

#include "platform/forks.h"

namespace {

using Type = SchemaDataType;

// The kind decides where a row ends up. Expand handles Segment itself and passes the others to
// AddRow. A Component has no id, since its place after the composite identifies it.
enum class RowKind : std::uint8_t { Segment, Simple, Composite, Component };

// Holds only views of literals and plain values, so that the tables can be constexpr. A maxLength
// of -1 sets no upper limit.
struct Row {
    RowKind kind;
    std::string_view id;  // of a segment its tag
    Type type = Type::None;
    int minLength = 0;
    int maxLength = -1;
    bool optional = false;
    std::string_view name = "";
    // Read by AddRow for simple elements and components only; it returns before this for a
    // composite, so Repeated has no effect on one.
    bool repeats = false;
};

constexpr bool kOptional = true;
constexpr bool kMandatory = false;

constexpr Row Segment(std::string_view tag) {
    return {RowKind::Segment, tag};
}
constexpr Row Simple(std::string_view id, Type type, int min, int max, bool optional,
                     std::string_view name = "") {
    return {RowKind::Simple, id, type, min, max, optional, name};
}
constexpr Row Repeated(Row row) {
    row.repeats = true;
    return row;
}
// The type and the lengths stay neutral here, because the limits of a composite are those of its
// components.
constexpr Row Composite(std::string_view id, bool optional, std::string_view name = "") {
    return {RowKind::Composite, id, Type::None, 0, -1, optional, name};
}
constexpr Row Component(Type type, int min, int max, bool optional, std::string_view name = "") {
    return {RowKind::Component, "", type, min, max, optional, name};
}

// ExpandX12Variants finds its elements by position: ISA must stay the first segment, GS the
// second, and GS04 the fourth element of GS. In the ISA the minimum equals the maximum throughout.
// Its widths add up to 86, and with the tag, 16 separators and a terminator that makes the 106
// bytes of a fixed-length header.
constexpr Row kX12[] = {
    Segment("ISA"),
    Simple("ISA01", Type::ID, 2, 2, kMandatory, "Authorization Information Qualifier"),
    Simple("ISA02", Type::AN, 10, 10, kMandatory, "Authorization Information"),
    Simple("ISA03", Type::ID, 2, 2, kMandatory, "Security Information Qualifer"),
    Simple("ISA04", Type::AN, 10, 10, kMandatory, "Security Information"),
    Simple("ISA05", Type::ID, 2, 2, kMandatory, "Interchange ID Qualifier"),
    Simple("ISA06", Type::ID, 15, 15, kMandatory, "Interchange Sender ID"),
    Simple("ISA07", Type::ID, 2, 2, kMandatory, "Interchange ID Qualifier"),
    Simple("ISA08", Type::ID, 15, 15, kMandatory, "Interchange Receiver ID"),
    Simple("ISA09", Type::DT, 6, 6, kMandatory, "Interchange Date"),
    Simple("ISA10", Type::TM, 4, 4, kMandatory, "Interchange Time"),
    Simple("ISA11", Type::ID, 1, 1, kMandatory, "Interchange Control Standards Identifier"),
    Simple("ISA12", Type::ID, 5, 5, kMandatory, "Interchange Control Version Number Code"),
    Simple("ISA13", Type::N, 9, 9, kMandatory, "Inter Control Number"),
    Simple("ISA14", Type::ID, 1, 1, kMandatory, "Acknowlegment Requested Code"),
    Simple("ISA15", Type::ID, 1, 1, kMandatory, "Interchange Usage Indicator Code"),
    Simple("ISA16", Type::ID, 1, 1, kMandatory, "Component Element Separator"),
    Segment("GS"),
    Simple("GS01", Type::ID, 2, 2, kMandatory, "Functional Identifier Code"),
    Simple("GS02", Type::ID, 2, 15, kMandatory, "Application Sender's Code"),
    Simple("GS03", Type::ID, 2, 15, kMandatory, "Application Receiver's Code"),
    Simple("GS04", Type::DT, 8, 8, kMandatory, "Date"),
    Simple("GS05", Type::TM, 4, 8, kMandatory, "Time"),
    Simple("GS06", Type::N, 1, 9, kMandatory, "Group Control Number"),
    Simple("GS07", Type::ID, 1, 2, kMandatory, "Responsible Agency Code"),
    Simple("GS08", Type::ID, 1, 12, kMandatory, "Version / Release / Industry Identifier Code"),
    Segment("GE"),
    Simple("GE01", Type::N, 1, 6, kMandatory, "Number of Transaction Sets Included"),
    Simple("GE02", Type::N, 1, 9, kMandatory, "Group Control Number"),
    Segment("IEA"),
    Simple("IEA01", Type::N, 1, 5, kMandatory, "Number of Included Functional Groups"),
    Simple("IEA02", Type::N, 9, 9, kMandatory, "Interchange Control Number"),
};

// Used for syntax versions below 4, and the base that ExpandSyntax4 starts from. An id such as
// "UNB1" is the key by which an element is replaced there, so it must be unique in this table and
// spelt the same in both. UNH and UNT have no rows, and a lookup of them gives null.
constexpr Row kEdifactSyntax3[] = {
    Segment("UNB"),
    Composite("UNB1", kMandatory, "SYNTAX IDENTIFIER"),
    Component(Type::ID, 4, 4, kMandatory, "Syntax identifier"),
    Component(Type::AN, 1, 1, kMandatory, "Syntax version number"),
    Composite("UNB2", kMandatory, "INTERCHANGE SENDER"),
    Component(Type::AN, 1, 35, kMandatory, "Interchange sender identification"),
    Component(Type::AN, 1, 4, kOptional, "Identification code qualifier"),
    Component(Type::AN, 1, 14, kOptional, "Address for reverse routing"),
    Composite("UNB3", kMandatory, "INTERCHANGE RECIPIENT"),
    Component(Type::AN, 1, 35, kMandatory, "Interchange recipient identification"),
    Component(Type::AN, 1, 4, kOptional, "Identification code qualifier"),
    Component(Type::AN, 1, 14, kOptional, "Routing address"),
    Composite("UNB4", kMandatory, "DATE AND TIME OF PREPARATION"),
    Component(Type::DT, 6, 6, kMandatory, "Date"),
    Component(Type::TM, 4, 4, kMandatory, "Time"),
    Simple("UNB5", Type::AN, 1, 35, kMandatory, "Interchange control reference"),
    Composite("UNB6", kOptional, "RECIPIENT'S REFERENCE/PASSWORD DETAILS"),
    Component(Type::AN, 1, 14, kOptional, "Recipient reference/password"),
    Component(Type::AN, 2, 2, kOptional, "Recipient reference/password qualifier"),
    Simple("UNB7", Type::AN, 1, 14, kOptional, "Application reference"),
    Simple("UNB8", Type::AN, 0, 1, kOptional, "Processing priority code"),
    Simple("UNB9", Type::N, 0, 1, kOptional, "Acknowledgement request"),
    Simple("UNB10", Type::AN, 0, 35, kOptional, "Interchange agreement identifier"),
    Simple("UNB11", Type::N, 0, 1, kOptional, "Test indicator"),
    Segment("UNG"),
    Simple("UNG1", Type::AN, 1, 6, kMandatory, "Message group identification"),
    Composite("UNG2", kMandatory, "APPLICATION SENDER IDENTIFICATION"),
    Component(Type::AN, 1, 35, kMandatory, "Application sender identification"),
    Component(Type::AN, 1, 4, kOptional, "Identification code qualifier"),
    Composite("UNG3", kMandatory, "APPLICATION RECIPIENT IDENTIFICATION"),
    Component(Type::AN, 1, 35, kMandatory, "Application recipient identification"),
    Component(Type::AN, 1, 4, kOptional, "Identification code qualifier"),
    Composite("UNG4", kMandatory, "DATE AND TIME OF PREPARATION"),
    Component(Type::DT, 6, 6, kMandatory, "Date"),
    Component(Type::TM, 4, 4, kMandatory, "Time"),
    Simple("UNG5", Type::AN, 1, 14, kMandatory, "Group reference number"),
    Simple("UNG6", Type::AN, 1, 3, kOptional, "Controlling agency, coded"),
    Composite("UNG7", kOptional, "MESSAGE VERSION"),
    Component(Type::AN, 1, 3, kMandatory, "Message version number"),
    Component(Type::AN, 1, 3, kMandatory, "Message release number"),
    Component(Type::AN, 1, 6, kOptional, "Association assigned code"),
    Simple("UNG8", Type::AN, 1, 14, kOptional, "Application password"),
    Segment("UNE"),
    Simple("UNE1", Type::N, 1, 6, kMandatory, "Group control count"),
    Simple("UNE2", Type::AN, 1, 14, kMandatory, "Group reference number"),
    Segment("UNZ"),
    Simple("UNZ1", Type::N, 1, 6, kMandatory, "Interchange control count"),
    Simple("UNZ2", Type::AN, 1, 14, kMandatory, "Interchange control reference"),
};

// What syntax version 4 defines otherwise; a composite comes with all its components.
constexpr Row kEdifactSyntax4[] = {
    Composite("UNB1", kMandatory, "SYNTAX IDENTIFIER"),
    Component(Type::ID, 4, 4, kMandatory, "Syntax identifier"),
    Component(Type::AN, 1, 1, kMandatory, "Syntax version number"),
    Component(Type::ID, 1, 6, kOptional, "Service code list directory version number"),
    Component(Type::AN, 1, 3, kOptional, "Character encoding, coded"),
    Composite("UNB2", kMandatory, "INTERCHANGE SENDER"),
    Component(Type::AN, 1, 35, kMandatory, "Interchange sender identification"),
    Component(Type::AN, 1, 4, kOptional, "Identification code qualifier"),
    Component(Type::AN, 1, 35, kOptional, "Interchange sender internal identification"),
    Component(Type::AN, 1, 35, kOptional, "Interchange sender internal sub-identification"),
    Composite("UNB3", kMandatory, "INTERCHANGE RECIPIENT"),
    Component(Type::AN, 1, 35, kMandatory, "Interchange recipient identification"),
    Component(Type::AN, 1, 4, kOptional, "Identification code qualifier"),
    Component(Type::AN, 1, 35, kOptional, "Interchange recipient internal identification"),
    Component(Type::AN, 1, 35, kOptional, "Interchange recipient internal sub-identification"),
    Composite("UNB4", kMandatory, "DATE AND TIME OF PREPARATION"),
    Component(Type::DT, 8, 8, kMandatory, "Date"),
    Component(Type::TM, 4, 4, kMandatory, "Time"),
    Composite("UNG4", kMandatory, "DATE AND TIME OF PREPARATION"),
    Component(Type::DT, 8, 8, kMandatory, "Date"),
    Component(Type::TM, 4, 4, kMandatory, "Time"),
};

// BAT and EOB have no elements, but their rows are still needed: without them a lookup of the tag
// would give null instead of an empty definition. The set is expanded without codes.
constexpr Row kTradacoms[] = {
    Segment("STX"),
    Composite("STX1", kMandatory),
    Component(Type::ID, 0, -1, kMandatory),
    Component(Type::AN, 1, 1, kMandatory),
    Composite("STX2", kMandatory),
    Component(Type::AN, 0, -1, kOptional),
    Component(Type::AN, 0, -1, kOptional),
    Composite("STX3", kMandatory),
    Component(Type::AN, 0, -1, kMandatory),
    Component(Type::AN, 0, -1, kOptional),
    Composite("STX4", kMandatory),
    Component(Type::DT, 6, 6, kMandatory),
    Component(Type::TM, 6, 6, kOptional),
    Simple("STX5", Type::AN, 0, -1, kMandatory),
    Simple("STX6", Type::AN, 0, -1, kOptional),
    Simple("STX7", Type::AN, 0, -1, kOptional),
    Simple("STX8", Type::AN, 1, 1, kOptional),
    Segment("BAT"),
    Segment("EOB"),
    Segment("END"),
    Simple("END1", Type::N, 1, 5, kMandatory),
};

// IXS and IXE are listed for their tags alone. The three elements of TXS have fixed widths, 3 + 2
// + 5 = 10 characters together, and may all be absent.
constexpr Row kVda[] = {
    Segment("IXS"),
    Segment("TXS"),
    Simple("Type", Type::N, 3, 3, kOptional, "Message Type"),
    Simple("Version", Type::N, 2, 2, kOptional, "Version Number"),
    Simple("CtrlNum", Type::N, 5, 5, kOptional, "Control Number"),
    Segment("TXE"),
    Simple("", Type::N, 1, 10, kMandatory, "Number of Included Segments"),
    Simple("", Type::N, 1, 5, kMandatory, "Number of Included Functional Groups"),
    Segment("IXE"),
};

// The widths are those of the latest release, for messages of all: it names far fewer, and wider
// ones, than those before it.
constexpr int kAnyLength = -1;

// The composite types of HL7, whose components are the same wherever they are used.
constexpr Row kHierarchicDesignator[] = {
    Component(Type::AN, 1, kAnyLength, kOptional,
              "Namespace ID"),  // the universal id may stand alone
    Component(Type::AN, 1, kAnyLength, kOptional, "Universal ID"),
    Component(Type::AN, 1, 6, kOptional, "Universal ID Type"),
};
// The 24 characters are 14 digits of date and time, a point with four decimals, and a zone offset
// of a sign and four digits: 14 + 5 + 5.
constexpr Row kTimeStamp[] = {
    Component(Type::TM, 1, 24, kMandatory, "Time"),
    Component(Type::ID, 1, 1, kOptional, "Degree Of Precision"),
};
// "ADT^A01^ADT_A01" reaches all three limits, with 3, 3 and 7 characters.
constexpr Row kMessageType[] = {
    Component(Type::ID, 1, 3, kMandatory, "Message Code"),
    Component(Type::ID, 0, 3, kOptional, "Trigger Event"),
    Component(Type::ID, 1, 7, kOptional, "Message Structure"),
};
constexpr Row kProcessingType[] = {
    Component(Type::ID, 1, 3, kMandatory, "Processing Id"),
    Component(Type::ID, 1, 3, kOptional, "Processing Mode"),
};
constexpr Row kVersionIdentifier[] = {
    Component(Type::ID, 1, 8, kMandatory, "Version ID"),
};
// Two groups of the same shape, identifier, text and coding system, the second for an alternate
// code. All are optional, so a text can stand without an identifier.
constexpr Row kCodedElement[] = {
    Component(Type::ID, 1, kAnyLength, kOptional, "Identifier"),
    Component(Type::ID, 1, kAnyLength, kOptional, "Text"),
    Component(Type::ID, 1, 20, kOptional, "Name Of Coding System"),
    Component(Type::ID, 1, kAnyLength, kOptional, "Alternate Identifier"),
    Component(Type::ID, 1, kAnyLength, kOptional, "Alternate Text"),
    // The line feed stays: hosts may compare the text.
    Component(Type::ID, 1, 20, kOptional, "Name Of Alternate Coding System\n"),
};

// Links the prefix of a composite's name in kHl7 to the components it gets. A type of two letters
// is padded with a space, as in "HD ", because ExpandHl7 removes exactly the prefix and what
// remains must be the plain name. A new type needs a prefix that no other entry shares, since the
// first match wins.
constexpr struct {
    std::string_view prefix;  // of the element names that use the type
    std::span<const Row> components;
} kHl7Types[] = {
    {"HD ", kHierarchicDesignator}, {"TS ", kTimeStamp},         {"MSG", kMessageType},
    {"PT ", kProcessingType},       {"VID", kVersionIdentifier}, {"CDE", kCodedElement},
};

// In this table the name of a composite begins with three bytes that name its type.
constexpr Row kHl7[] = {
    Segment("FHS"),
    Simple("FHS.1", Type::AN, 1, 1, kMandatory, "File Field Separator"),
    Simple("FHS.2", Type::ID, 4, 5, kMandatory, "File Encoding Characters"),
    Composite("FHS.3", kOptional, "HD File Sending Application"),
    Composite("FHS.4", kOptional, "HD File Sending Facility"),
    Composite("FHS.5", kOptional, "HD File Receiving Application"),
    Composite("FHS.6", kOptional, "HD File Receiving Facility"),
    Simple("FHS.7", Type::TM, 1, 24, kOptional, "File Creation Date/Time"),
    Simple("FHS.8", Type::ID, 0, kAnyLength, kOptional, "File Security"),
    Simple("FHS.9", Type::ID, 0, kAnyLength, kOptional, "File Name/ID"),
    Simple("FHS.10", Type::ID, 0, kAnyLength, kOptional, "File Header Comment"),
    Simple("FHS.11", Type::ID, 0, kAnyLength, kOptional, "File Control ID"),
    Simple("FHS.12", Type::ID, 0, kAnyLength, kOptional, "Reference File Control ID"),
    Composite("FHS.13", kOptional, "HD File Sending Network Address"),
    Composite("FHS.14", kOptional, "HD File Receiving Network Address"),
    Segment("BHS"),
    Simple("BHS.1", Type::AN, 1, 1, kMandatory, "Batch Field Separator"),
    Simple("BHS.2", Type::ID, 4, 5, kMandatory, "Batch Encoding Characters"),
    Composite("BHS.3", kOptional, "HD Batch Sending Application"),
    Composite("BHS.4", kOptional, "HD Batch Sending Facility"),
    Composite("BHS.5", kOptional, "HD Batch Receiving Application"),
    Composite("BHS.6", kOptional, "HD Batch Receiving Facility"),
    Simple("BHS.7", Type::TM, 1, 24, kOptional, "Batch Creation Date/Time"),
    Simple("BHS.8", Type::ID, 0, kAnyLength, kOptional, "Batch Security"),
    Simple("BHS.9", Type::ID, 0, kAnyLength, kOptional, "Batch Name/ID"),
    Simple("BHS.10", Type::ID, 0, kAnyLength, kOptional, "Batch Header Comment"),
    Simple("BHS.11", Type::ID, 0, kAnyLength, kOptional, "Batch Control ID"),
    Simple("BHS.12", Type::ID, 0, kAnyLength, kOptional, "Reference Batch Control ID"),
    Composite("BHS.13", kOptional, "HD Batch Sending Network Address"),
    Composite("BHS.14", kOptional, "HD Batch Receiving Network Address"),
    Segment("MSH"),
    Simple("MSH.1", Type::AN, 1, 1, kMandatory, "Field Separator"),
    // Five since HL7 2.7, which added a truncation character.
    Simple("MSH.2", Type::ID, 4, 5, kMandatory, "Encoding Characters"),
    Composite("MSH.3", kOptional, "HD Sending Application"),
    Composite("MSH.4", kOptional, "HD Sending Facility"),
    Composite("MSH.5", kOptional, "HD Receiving Application"),
    Composite("MSH.6", kOptional, "HD Receiving Facility"),
    Composite("MSH.7", kOptional, "TS Date/Time Of Message"),
    Simple("MSH.8", Type::AN, 0, kAnyLength, kOptional, "Security"),
    Composite("MSH.9", kMandatory, "MSGMessage Type"),
    Simple("MSH.10", Type::AN, 0, 199, kMandatory, "Message Control ID"),
    Composite("MSH.11", kMandatory, "PT Processing ID"),
    Composite("MSH.12", kMandatory, "VIDVersion ID"),
    Simple("MSH.13", Type::N, 0, kAnyLength, kOptional, "Sequence Number"),
    Simple("MSH.14", Type::ID, 0, kAnyLength, kOptional, "Continuation Pointer"),
    Simple("MSH.15", Type::ID, 0, 2, kOptional, "Accept Acknowledgment Type"),
    Simple("MSH.16", Type::ID, 0, 2, kOptional, "Application Acknowledgment Type"),
    Simple("MSH.17", Type::ID, 0, 3, kOptional, "Country Code"),
    Repeated(Simple("MSH.18", Type::ID, 0, 16, kOptional, "Character Set")),
    Composite("MSH.19", kOptional, "CDEPrincipal Language Of Message"),
    Segment("TXE"),
    Simple("", Type::N, 1, 10, kMandatory, "Number of Included Segments"),
    Simple("", Type::N, 1, 5, kMandatory, "Number of Included Functional Groups"),
    Segment("BTS"),
    Simple("BTS.1", Type::N, 1, kAnyLength, kOptional, "Batch Message Count"),
    Simple("BTS.2", Type::ID, 1, kAnyLength, kOptional, "Batch Comment"),
    Repeated(Simple("BTS.3", Type::N, 1, kAnyLength, kOptional, "Batch Totals")),
    Segment("FTS"),
    Simple("FTS.1", Type::N, 1, kAnyLength, kOptional, "File Batch Count"),
    Simple("FTS.2", Type::ID, 1, kAnyLength, kOptional, "File Trailer Comment"),
};

using Definitions = std::vector<std::unique_ptr<SchemaSegment>>;

// Adds one row to the segment. Whatever is neither composite nor simple is treated as a component,
// so a Segment row must not be passed. A composite returns early: occurrences and codes are set
// only for simple elements and components.
void AddRow(const Row& row, SchemaSegment& segment, StandardId standard, bool withCodes) {
    SchemaElement* added = nullptr;
    if (row.kind == RowKind::Composite) {
        segment.AddComposite(row.id, row.optional, row.name);
        return;
    }
    if (row.kind == RowKind::Simple) {
        added = &segment.AddSimpleElement(row.id, row.type, row.minLength, row.maxLength,
                                          row.optional, row.name);
    } else {
        // A component joins the element added last, so it must directly follow its composite or
        // another component of it. With no element yet, back() would be undefined.
        added = &segment.OwnElements().back().AddComponent(row.type, row.minLength, row.maxLength,
                                                           row.optional, row.name);
    }
    added->maxOccurs = row.repeats ? -1 : 1;
    if (withCodes) {
        // The codes are found by standard and name, not by id. The names in the tables are
        // therefore keys as well as text, and changing one can part an element from its codes.
        added->codes = FindEnvelopeCodes(standard, row.name);
    }
}

// The first row must be a Segment, since any other row goes to definitions.back(), which is
// undefined while the vector is empty. The segments are held by pointer, so their addresses
// survive the growth and the moves of the vector; FindEnvelopeDefinition hands these addresses
// out.
Definitions Expand(std::span<const Row> rows, StandardId standard, bool withCodes) {
    Definitions definitions;
    for (const Row& row : rows) {
        if (row.kind == RowKind::Segment) {
            definitions.push_back(std::make_unique<SchemaSegment>());
            definitions.back()->tag = row.id;
            definitions.back()->name = row.id;
        } else {
            AddRow(row, *definitions.back(), standard, withCodes);
        }
    }
    return definitions;
}

// Expands the X12 rows afresh and loosens this copy, so the strict set is not affected. The ISA
// elements lose their length limits: ISA06 goes from exactly 15 characters to any number, even
// none.
Definitions ExpandX12Variants(bool withCodes) {
    Definitions definitions = Expand(kX12, StandardId::X12, withCodes);
    for (SchemaElement& element : definitions[0]->OwnElements()) {
        element.minLength = 0;
        element.maxLength = -1;
    }
    // Index 1 is GS and index 3 its fourth element, GS04. Its date shrinks from 8 digits to 6, a
    // year without its century.
    SchemaElement& date = definitions[1]->OwnElements()[3];
    date.minLength = date.maxLength = 6;
    return definitions;
}

// Starts with the syntax 3 set and replaces whole elements by id. UNB1 goes from two components to
// four, and the date in UNG4 from 6 digits to 8. Elements without a counterpart, such as UNB5,
// stay as they are, and a change whose id occurs in no segment is dropped without notice.
Definitions ExpandSyntax4(bool withCodes) {
    Definitions definitions = Expand(kEdifactSyntax3, StandardId::Edifact, withCodes);
    // Only a holder for the changed elements, which is why it has no tag and the syntax 4 table
    // needs no Segment rows.
    SchemaSegment changes;
    for (const Row& row : kEdifactSyntax4) {
        AddRow(row, changes, StandardId::Edifact, withCodes);
    }
    for (const auto& segment : definitions) {
        for (SchemaElement& element : segment->OwnElements()) {
            for (const SchemaElement& changed : changes.Elements()) {
                if (changed.id == element.id) {
                    element = changed;
                }
            }
        }
    }
    return definitions;
}

// The HL7 table has no component rows, so Expand leaves its composites empty and they are filled
// here. "HD Sending Facility" gets the three components of kHierarchicDesignator and is then
// described as "Sending Facility". The prefix is tested on composites only, so a simple element
// keeps its description whatever it begins with.
Definitions ExpandHl7() {
    Definitions definitions = Expand(kHl7, StandardId::Hl7, false);
    for (const auto& segment : definitions) {
        for (SchemaElement& element : segment->OwnElements()) {
            for (const auto& type : kHl7Types) {
                if (element.IsComposite() && element.description.starts_with(type.prefix)) {
                    for (const Row& row : type.components) {
                        element.AddComponent(row.type, row.minLength, row.maxLength, row.optional,
                                             row.name);
                    }
                    element.description.erase(0, type.prefix.size());
                    // Without this the shortened description would be tested against the remaining
                    // prefixes, and a match would add a second set of components.
                    break;
                }
            }
        }
    }
    return definitions;
}

// The statics stand before the switch, so the first call builds all sets, whichever table it asks
// for. That is what allows DefinitionsOf to use a single flag for them. In a pair, index 0 is
// without codes and index 1 with them. TRADACOMS, VDA and HL7 have one set each and ignore
// withCodes. The references stay valid until the statics are destroyed at exit.
const Definitions& MakeDefinitions(EnvelopeTable table, bool withCodes) {
    static const std::array<Definitions, 2> x12 = {Expand(kX12, StandardId::X12, false),
                                                   Expand(kX12, StandardId::X12, true)};
    static const std::array<Definitions, 2> x12Variants = {ExpandX12Variants(false),
                                                           ExpandX12Variants(true)};
    static const std::array<Definitions, 2> edifact3 = {
        Expand(kEdifactSyntax3, StandardId::Edifact, false),
        Expand(kEdifactSyntax3, StandardId::Edifact, true)};
    static const std::array<Definitions, 2> edifact4 = {ExpandSyntax4(false), ExpandSyntax4(true)};
    static const Definitions tradacoms = Expand(kTradacoms, StandardId::Tradacoms, false);
    static const Definitions vda = Expand(kVda, StandardId::Vda, false);
    static const Definitions hl7 = ExpandHl7();
    switch (table) {
        case EnvelopeTable::X12:
            return x12[withCodes ? 1 : 0];
        case EnvelopeTable::X12Variants:
            return x12Variants[withCodes ? 1 : 0];
        case EnvelopeTable::EdifactSyntax3:
            return edifact3[withCodes ? 1 : 0];
        case EnvelopeTable::EdifactSyntax4:
            return edifact4[withCodes ? 1 : 0];
        case EnvelopeTable::Tradacoms:
            return tradacoms;
        case EnvelopeTable::Vda:
            return vda;
        // Any value without a case of its own is answered with the HL7 set.
        default:
            return hl7;
    }
}

// A forked child would wait for ever for a thread that was making them.
constinit std::mutex making;
// Like the mutex it is initialised at compile time, so a lookup made by a static initialiser of
// another file finds both ready.
constinit std::atomic<bool> areMade{false};
// The variable is there to make the call run during static initialisation; nothing reads it. With
// the mutex held across a fork, no other thread can be halfway through MakeDefinitions at that
// moment. This covers the hidden guards of its local statics too, which a child could not release.
[[maybe_unused]] const bool isFreeInChildren =
    platform::AroundForks([] { making.lock(); }, [] { making.unlock(); });

// Until the sets exist, callers queue at the mutex: the first builds them and the others then find
// them finished. Afterwards the flag lets them pass without locking. MakeDefinitions must not be
// called from elsewhere, or the building could run outside the lock that forks wait for.
const Definitions& DefinitionsOf(EnvelopeTable table, bool withCodes) {
    if (areMade) {
        return MakeDefinitions(table, withCodes);
    }
    const std::lock_guard lock(making);
    const Definitions& definitions = MakeDefinitions(table, withCodes);
    // Set only when the building is complete. If it throws, the flag stays false, the lock is
    // released, and the next caller tries again.
    areMade = true;
    return definitions;
}

}  // namespace

// A tag alone is not enough, since TXE occurs in both the VDA and the HL7 table. A plain search
// will do, as no set has more than six segments. The result belongs to the shared sets: it must
// not be deleted, and calls with the same arguments give the same pointer. An unknown tag gives
// null.
const SchemaSegment* FindEnvelopeDefinition(EnvelopeTable table, std::string_view tag,
                                            bool withCodes) {
    for (const auto& definition : DefinitionsOf(table, withCodes)) {
        if (definition->tag == tag) {
            return definition.get();
        }
    }
    return nullptr;
}
