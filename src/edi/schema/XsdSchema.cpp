// XML Schemas whose element names follow the structure of an EDI document, and whose annotations
// say what XML Schema has no words for.
#include <unordered_map>

#include "edi/schema/SchemaDocument.h"
#include "edi/schema/SchemaLoaders.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kNoContent{1099, "Complex Types was not found."};

// The first name found inside the text decides.
constexpr struct {
    std::string_view name;
    SchemaDataType type;
} kDataTypes[] = {
    {"ID", SchemaDataType::ID}, {"AN", SchemaDataType::AN}, {"A", SchemaDataType::A},
    {"DT", SchemaDataType::DT}, {"TM", SchemaDataType::TM}, {"N", SchemaDataType::N},
    {"R", SchemaDataType::R},
};

SchemaDataType DataTypeBySubstring(std::string_view text) {
    // The name of the standard, with the A in it, says nothing about the type.
    constexpr std::string_view kStandard = "EDIFACT_";
    // Without a colon, find gives npos and adding 1 wraps to 0, so the check starts at the front.
    // From e:EDIFACT_N, where nameStart is 2, ten characters go and N is left.
    const std::size_t nameStart = text.find(':') + 1;
    if (text.substr(nameStart).starts_with(kStandard)) {
        text.remove_prefix(nameStart + kStandard.size());
    }
    // AN is tried before A and N, which it contains, so X12_AN does not end as A. The search minds
    // case: xs:string finds nothing and gives None.
    for (const auto& row : kDataTypes) {
        if (text.find(row.name) != std::string_view::npos) {
            return row.type;
        }
    }
    return SchemaDataType::None;
}

// These are compared as whole names. OneOrNone and FirstThenNone have no row, since they come only
// from the dependency notes D4 and D7.
constexpr struct {
    std::string_view name;
    int type;
} kRuleTypes[] = {
    {"X12ConditionDesignatorX_Paired", SchemaRule::Paired},
    {"X12ConditionDesignatorX_Required", SchemaRule::Required},
    {"X12ConditionDesignatorX_Exclusion", SchemaRule::Exclusion},
    {"X12ConditionDesignatorX_Conditional", SchemaRule::Conditional},
    {"X12ConditionDesignatorX_ListConditional", SchemaRule::ListConditional},
};

// Gives 0 for a name it does not know. EFACT_DependencyNote_D3 is read by the one character behind
// the D, here 3 for Required; what follows that character is not looked at.
int ParseRuleTypeName(std::string_view name) {
    constexpr std::string_view kDependencyNote = "EFACT_DependencyNote_D";
    for (const auto& row : kRuleTypes) {
        if (name == row.name) {
            return row.type;
        }
    }
    return name.starts_with(kDependencyNote) && name.size() > kDependencyNote.size()
               ? SchemaRule::TypeOfNote(name[kDependencyNote.size()])
               : 0;
}

// X12_00401_850 and version 00401 give 850.
std::string_view DocTypeFromName(std::string_view name, std::string_view version) {
    // An empty version would be found at the front of any name, so it counts as not found.
    const std::size_t found = version.empty() ? std::string_view::npos : name.find(version);
    if (found == std::string_view::npos || found + version.size() >= name.size()) {
        return "";
    }
    // In X12_00401_850 the version is found at 4, so 4 + 5 + 1 characters go, the last being the
    // separator, and 850 is left. A further underscore ends the type.
    name.remove_prefix(found + version.size() + 1);
    const std::size_t end = name.find('_');
    return end == 0 ? name : name.substr(0, end);
}

// Reads one document into a set. Read indexes the global elements and types by name, finds the
// root and descends from there: ReadContent goes through the sequence of the root or of a loop,
// ReadNamed makes each element a loop or a segment, and ReadSegment turns the sequence of a
// segment into fields. The maps refer to nodes of this one document, so each load needs a reader
// of its own.
class XsdSchemaReader {
public:
    explicit XsdSchemaReader(SchemaLoad& load) : load_(load), document_(load) {}
    int Read(SchemaTransactionSet& set);

private:
    // The children of the schema by their names; of several the first one counts.
    using Globals = std::unordered_map<std::string_view, XmlNodeRef>;

    // Fills the three maps that FindRoot and FindGlobal search, so it has to run before either.
    int CollectGlobals(const XmlNodeRef& schema);
    int FindRoot(const XmlNodeRef& schema, SchemaTransactionSet& set, XmlNodeRef& root);
    bool FindSchemaInfo(const XmlNodeRef& schema, XmlNodeRef& info);
    int ReportNoRoot(std::string_view path) const;
    int FindGlobal(const Globals& globals, std::string_view name, XmlNodeRef& found) const;
    // 208 when an element of the path is missing; FindRequired also reports it.
    int Find(const XmlNodeRef& from, std::string_view path, XmlNodeRef& found);
    int FindRequired(const XmlNodeRef& from, std::string_view path, XmlNodeRef& found);
    int ReportMissing(int code) const { return load_.ReportToOwner(code, XmlErrorText(code)); }

    int ReadContent(const XmlNodeRef& element, SchemaNode& parent);
    int ReadReference(const XmlNodeRef& element, std::string_view name, SchemaNode& parent);
    int ReadNamed(const XmlNodeRef& element, SchemaNode& parent);
    int ReadSegment(const XmlNodeRef& element, SchemaSegment& segment);
    int ReadFields(const XmlNodeRef& sequence, std::vector<SchemaElement>& fields);
    int ReadField(const XmlNodeRef& element, SchemaElement& field);
    int ReadFieldType(const XmlNodeRef& element, SchemaElement& field);
    int ReadComposite(const XmlNodeRef& complexType, const XmlNodeRef& element,
                      SchemaElement& composite);
    int ReadSimpleType(const XmlNodeRef& simpleType, SchemaElement& simple);
    int ReadRestriction(const XmlNodeRef& restriction, SchemaElement& simple);
    int ReadRules(const XmlNodeRef& element, std::vector<SchemaRule>& rules);
    int ReadRule(const XmlNodeRef& element, SchemaRule& rule);
    int ReadNotes(const XmlNodeRef& element, std::string& notes);
    template <class Definition>
    void ReadOccurrences(const XmlNodeRef& element, Definition& definition);

    std::string_view Attribute(const XmlNodeRef& element, std::string_view name) {
        return document_.AttributeInAnyCase(element, name);
    }

    SchemaLoad& load_;
    SchemaDocument document_;
    Globals elements_;
    Globals complexTypes_;
    Globals simpleTypes_;
    // What was read from each simpleType: many fields share one, with a long list of codes.
    std::unordered_map<std::uint32_t, SchemaElement> readTypes_;
    // The fields of each element that is a segment: a document may refer to it many times.
    std::unordered_map<std::uint32_t, SharedElements> readSegments_;
};

int XsdSchemaReader::Read(SchemaTransactionSet& set) {
    XmlNodeRef schema;
    RETURN_IF_ERROR(document_.Parse(load_.Path(), schema));
    RETURN_IF_ERROR(CollectGlobals(schema));
    XmlNodeRef root;
    RETURN_IF_ERROR(FindRoot(schema, set, root));
    set.name = Attribute(root, "name");
    return ReadContent(root, set);
}

// --- Finding ---

int XsdSchemaReader::CollectGlobals(const XmlNodeRef& schema) {
    if (document_.Name(schema) != "schema") {
        return 0;  // without a root element, the caller fails
    }
    return document_.ForEachChild(schema, [&](const XmlNodeRef& child, std::string_view kind) {
        Globals* const globals = kind == "element"       ? &elements_
                                 : kind == "complexType" ? &complexTypes_
                                 : kind == "simpleType"  ? &simpleTypes_
                                                         : nullptr;
        if (globals != nullptr) {
            globals->emplace(document_.Attribute(child, "name"), child);
        }
        return 0;
    });
}

int XsdSchemaReader::FindGlobal(const Globals& globals, std::string_view name,
                                XmlNodeRef& found) const {
    const auto entry = globals.find(name);
    if (entry == globals.end()) {
        return ReportMissing(kNoSuchChild.code);
    }
    found = entry->second;
    return 0;
}

// Goes one name at a time, so that each step is counted with the children it may have to look
// through. The result is set only when the whole path is there. A missing name gives 208 without a
// report, which lets callers treat the part as optional.
int XsdSchemaReader::Find(const XmlNodeRef& from, std::string_view path, XmlNodeRef& found) {
    XmlNodeRef at = from;
    while (!path.empty()) {
        const std::string_view name = TakeUntil(path, '/');
        RETURN_IF_ERROR(load_.CountSteps(1 + document_.CountChildren(at)));
        RETURN_IF_ERROR(at.SelectPath(name, at));
    }
    found = at;
    return 0;
}

int XsdSchemaReader::FindRequired(const XmlNodeRef& from, std::string_view path,
                                  XmlNodeRef& found) {
    const int code = Find(from, path, found);
    return code == kNoSuchChild.code ? ReportMissing(code) : code;
}

// A root element from the settings wins and leaves version and document type untouched; if both
// are empty, RegisterTransactionSet makes the key from the settings. Otherwise schemaInfo names
// the root in root_reference.
int XsdSchemaReader::FindRoot(const XmlNodeRef& schema, SchemaTransactionSet& set,
                              XmlNodeRef& root) {
    const std::string_view rootName = load_.Settings().xsdRootElement.View();
    if (!rootName.empty()) {
        const auto found = elements_.find(rootName);
        if (found == elements_.end()) {
            return ReportNoRoot("/schema/element[@name='" + std::string(rootName) + "']");
        }
        root = found->second;
        return 0;
    }
    XmlNodeRef info;
    if (!FindSchemaInfo(schema, info)) {
        return ReportNoRoot("/xs:schema/xs:annotation/xs:appinfo/schemaInfo[@standard='EDI']");
    }
    const std::string_view reference = Attribute(info, "root_reference");
    set.version = Attribute(info, "standards_version");
    set.docType = Attribute(info, "document_type");
    // A document_type that is given wins. Without it, the reference X12_00401_850 and the version
    // 00401 give 850.
    if (set.docType.empty()) {
        set.docType = DocTypeFromName(reference, set.version);
    }
    return FindGlobal(elements_, reference, root);
}

// The path leads to one schemaInfo, but others may stand beside it, so the siblings after it are
// tried until one is for EDI. After false, info is of no use.
bool XsdSchemaReader::FindSchemaInfo(const XmlNodeRef& schema, XmlNodeRef& info) {
    bool found = document_.Name(schema) == "schema" &&
                 schema.SelectPath("annotation/appinfo/schemaInfo", info) == 0;
    while (found && (document_.Name(info) != "schemaInfo" ||
                     document_.Attribute(info, "standard") != "EDI")) {
        found = info.NextSibling(info) == 0;
    }
    return found;
}

int XsdSchemaReader::ReportNoRoot(std::string_view path) const {
    (void)load_.Fail({"Invalid XPath: ", path,
                      ". Failed to find transaction set root element, try config "
                      "'XsdRootElement'"});
    return kInvalidXPath.code;
}

// --- Loops and segments ---

int XsdSchemaReader::ReadContent(const XmlNodeRef& element, SchemaNode& parent) {
    // An element can refer to one that contains it, and ReadContent, ReadNamed and ReadReference
    // would then call each other without end. The level is held by this object, so it must live
    // until the children are read.
    const SchemaNesting level(load_);
    RETURN_IF_ERROR(level.Check());
    XmlNodeRef sequence;
    if (const int code = Find(element, "complexType/sequence", sequence); code != 0) {
        return code == kNoSuchChild.code ? load_.ReportToOwner(kNoContent) : code;
    }
    RETURN_IF_ERROR(load_.CountSteps(document_.CountChildren(sequence)));
    return document_.ForEachChild(sequence, [&](const XmlNodeRef& child, std::string_view name) {
        if (name != "element") {
            return 0;
        }
        const std::string_view reference = Attribute(child, "ref");
        return reference.empty() ? ReadNamed(child, parent)
                                 : ReadReference(child, reference, parent);
    });
}

// Reads the global element as if it stood here, then lays over it what belongs to this place. A
// reference with minOccurs 0 and maxOccurs unbounded gives 0 and -1, whatever the global element
// says; without these attributes both become 1. Notes of the global element stay unless the
// reference has its own.
int XsdSchemaReader::ReadReference(const XmlNodeRef& element, std::string_view name,
                                   SchemaNode& parent) {
    XmlNodeRef global;
    RETURN_IF_ERROR(FindGlobal(elements_, name, global));
    RETURN_IF_ERROR(ReadNamed(global, parent));
    // ReadNamed adds one child to this parent and puts anything deeper below that child, so the
    // last child is the one just read.
    SchemaNode& added = *parent.Child(parent.ChildCount() - 1);
    ReadOccurrences(element, added);
    return ReadNotes(element, added.notes);
}

int XsdSchemaReader::ReadNamed(const XmlNodeRef& element, SchemaNode& parent) {
    const std::string_view name = Attribute(element, "name");
    RETURN_IF_ERROR(load_.CountNode(name.size()));
    const auto add = [&](auto node) -> auto& {
        auto& added = parent.AddChild(std::move(node));
        added.name = name;
        ReadOccurrences(element, added);
        return added;
    };
    // The identifier may stand anywhere in the name: with the default, Loop, N1Loop1 becomes a
    // loop and BEG a segment.
    if (name.find(load_.Settings().xsdLoopIdentifier.View()) != std::string_view::npos) {
        SchemaLoop& loop = add(std::make_unique<SchemaLoop>());
        RETURN_IF_ERROR(ReadNotes(element, loop.notes));
        return ReadContent(element, loop);
    }
    SchemaSegment& segment = add(std::make_unique<SchemaSegment>());
    RETURN_IF_ERROR(ReadNotes(element, segment.notes));
    return ReadSegment(element, segment);
}

int XsdSchemaReader::ReadSegment(const XmlNodeRef& element, SchemaSegment& segment) {
    // BEG_2 gets the tag BEG. A name without an underscore is taken whole, and so is one that
    // begins with it, as its tag would be empty otherwise.
    const std::size_t underscore = segment.name.find('_');
    segment.tag = segment.name.substr(0, underscore == 0 ? std::string::npos : underscore);
    // The offset tells elements apart, and the entry is null until the fields have been read. The
    // map may grow without harm to this reference, as an unordered_map does not move its values.
    SharedElements& shared = readSegments_[document_.Offset(element)];
    if (shared == nullptr) {
        XmlNodeRef sequence;
        std::vector<SchemaElement> fields;
        RETURN_IF_ERROR(FindRequired(element, "complexType/sequence", sequence));
        RETURN_IF_ERROR(ReadFields(sequence, fields));
        shared = MakeSharedElements(std::move(fields));
    }
    segment.ShareElements(shared);
    // Rules are not part of the cached fields, so they are read again for each segment, even when
    // its fields are shared.
    return ReadRules(element, segment.rules);
}

// --- Fields ---

int XsdSchemaReader::ReadFields(const XmlNodeRef& sequence, std::vector<SchemaElement>& fields) {
    RETURN_IF_ERROR(load_.CountSteps(document_.CountChildren(sequence)));
    return document_.ForEachChild(sequence, [&](const XmlNodeRef& child, std::string_view name) {
        // The reference to the new field holds while it is filled, because nested fields go into
        // its own components and not into this vector.
        return name == "element" ? ReadField(child, fields.emplace_back()) : 0;
    });
}

int XsdSchemaReader::ReadField(const XmlNodeRef& element, SchemaElement& field) {
    const SchemaNesting level(load_);
    RETURN_IF_ERROR(level.Check());
    const std::string_view reference = Attribute(element, "ref");
    if (!reference.empty()) {
        // The id stays that of the global element. The occurrences are those of the reference, and
        // the description changes only when the reference has notes.
        XmlNodeRef global;
        RETURN_IF_ERROR(FindGlobal(elements_, reference, global));
        RETURN_IF_ERROR(ReadField(global, field));
        ReadOccurrences(element, field);
        return ReadNotes(element, field.description);
    }
    const std::string_view name = Attribute(element, "name");
    RETURN_IF_ERROR(load_.CountObjects(1, name.size()));
    // This has to come before the lines below: for a simple type it assigns a whole SchemaElement
    // from the cache, which would wipe out an id, occurrences or description set earlier.
    RETURN_IF_ERROR(ReadFieldType(element, field));
    field.id = name;
    ReadOccurrences(element, field);
    return ReadNotes(element, field.description);
}

int XsdSchemaReader::ReadFieldType(const XmlNodeRef& element, SchemaElement& field) {
    XmlNodeRef type;
    const std::string_view typeName = Attribute(element, "type");
    if (!typeName.empty()) {
        const auto complexType = complexTypes_.find(typeName);
        if (complexType != complexTypes_.end()) {
            return ReadComposite(complexType->second, element, field);
        }
        RETURN_IF_ERROR(FindGlobal(simpleTypes_, typeName, type));
        RETURN_IF_ERROR(ReadSimpleType(type, field));
        // The name of the type decides here, in place of the base that ReadRestriction went by,
        // even when it gives None.
        field.dataType = DataTypeBySubstring(typeName);
        return 0;
    }
    if (const int code = Find(element, "complexType", type); code != kNoSuchChild.code) {
        return code == 0 ? ReadComposite(type, element, field) : code;
    }
    XmlNodeRef annotation;
    RETURN_IF_ERROR(FindRequired(element, "simpleType", type));
    // The annotation is required even when the restriction already tells the data type; without
    // one the field fails with 208.
    RETURN_IF_ERROR(FindRequired(element, "annotation", annotation));
    RETURN_IF_ERROR(ReadSimpleType(type, field));
    XmlNodeRef info;
    // A base such as xs:string gives None, and only then is the annotation asked: a DataType of AN
    // gives AN. Without STD_Info the type stays None.
    if (field.dataType == SchemaDataType::None && Find(annotation, "appinfo/STD_Info", info) == 0) {
        field.dataType = DataTypeBySubstring(Attribute(info, "DataType"));
    }
    return 0;
}

// The components come from the complex type, but the rules from the element that uses it, so
// elements that share a type can differ in their rules. A type without a sequence is no error and
// gives no components.
int XsdSchemaReader::ReadComposite(const XmlNodeRef& complexType, const XmlNodeRef& element,
                                   SchemaElement& composite) {
    composite.kind = SchemaElementKind::Composite;
    XmlNodeRef sequence;
    const int code = Find(complexType, "sequence", sequence);
    if (code != kNoSuchChild.code) {
        RETURN_IF_ERROR(code);
        RETURN_IF_ERROR(ReadFields(sequence, composite.components));
    }
    return ReadRules(element, composite.rules);
}

// Parses each simpleType once and copies the result out; the copies share one code list through
// its pointer. A failed read leaves an entry that a later call would take for complete, so callers
// have to pass the error on.
int XsdSchemaReader::ReadSimpleType(const XmlNodeRef& simpleType, SchemaElement& simple) {
    const auto [entry, isNew] = readTypes_.try_emplace(document_.Offset(simpleType));
    if (isNew) {
        XmlNodeRef restriction;
        RETURN_IF_ERROR(FindRequired(simpleType, "restriction", restriction));
        RETURN_IF_ERROR(ReadRestriction(restriction, entry->second));
    }
    simple = entry->second;
    return 0;
}

int XsdSchemaReader::ReadRestriction(const XmlNodeRef& restriction, SchemaElement& simple) {
    SchemaCodeList codes;
    RETURN_IF_ERROR(
        document_.ForEachChild(restriction, [&](const XmlNodeRef& child, std::string_view name) {
            const std::string_view value = Attribute(child, "value");
            if (EqualsNoCase(name, "enumeration")) {
                codes.Add(value);
            } else if (EqualsNoCase(name, "minLength")) {
                simple.minLength = StrToInt(value.data());
            } else if (EqualsNoCase(name, "maxLength")) {
                simple.maxLength = StrToInt(value.data());
            } else if (EqualsNoCase(name, "length")) {
                // One length sets both bounds, so 3 means 3 to 3. When no length is given at all,
                // the defaults stay: a minimum of 0 and no maximum.
                simple.minLength = simple.maxLength = StrToInt(value.data());
            }
            return 0;
        }));
    // Without enumerations codes stays null, which allows any value. Freeze has to come before the
    // list is handed over, because the field holds it as constant.
    if (codes.Count() > 0) {
        codes.Freeze();
        simple.codes = std::make_shared<SchemaCodeList>(std::move(codes));
    }
    simple.dataType = DataTypeBySubstring(Attribute(restriction, "base"));
    return 0;
}

// --- Annotations ---

template <class Definition>
void XsdSchemaReader::ReadOccurrences(const XmlNodeRef& element, Definition& definition) {
    // Both values are written each time, with 1 for a missing attribute as in XML Schema.
    // Unbounded becomes -1, which the model takes as no limit.
    const std::string_view minimum = Attribute(element, "minOccurs");
    const std::string_view maximum = Attribute(element, "maxOccurs");
    definition.minOccurs = minimum.empty() ? 1 : StrToInt(minimum.data());
    definition.maxOccurs = maximum.empty()          ? 1
                           : maximum == "unbounded" ? -1
                                                    : StrToInt(maximum.data());
}

// Keeps the present notes when the element has none.
int XsdSchemaReader::ReadNotes(const XmlNodeRef& element, std::string& notes) {
    XmlNodeRef info;
    // fieldInfo is tried only when there is no recordInfo; a recordInfo without notes does not
    // lead on to it. Notes are optional, so finding neither is a success.
    int code = Find(element, "annotation/appinfo/recordInfo", info);
    if (code == kNoSuchChild.code) {
        code = Find(element, "annotation/appinfo/fieldInfo", info);
    }
    if (code != 0) {
        return code == kNoSuchChild.code ? 0 : code;
    }
    const std::string_view text = Attribute(info, "notes");
    if (!text.empty()) {
        RETURN_IF_ERROR(load_.CountObjects(1, text.size()));
        notes = text;
    }
    return 0;
}

int XsdSchemaReader::ReadRules(const XmlNodeRef& element, std::vector<SchemaRule>& rules) {
    // XML Schema spells it "appinfo", but some tools write the rules under the other name.
    for (const char* path : {"annotation/appInfo/recordInfo", "annotation/appinfo/recordInfo"}) {
        // The loop goes on after a hit, so an element with both spellings gets the rules of both,
        // one after the other.
        XmlNodeRef info;
        const int code = Find(element, path, info);
        if (code == kNoSuchChild.code) {
            continue;
        }
        RETURN_IF_ERROR(code);
        RETURN_IF_ERROR(load_.CountSteps(document_.CountChildren(info)));
        RETURN_IF_ERROR(
            document_.ForEachChild(info, [&](const XmlNodeRef& child, std::string_view name) {
                return name == "Rule" ? ReadRule(child, rules.emplace_back()) : 0;
            }));
    }
    return 0;
}

// The attribute subjects names the kind of rule, while qualifier holds the first element and the
// Subject children hold the others. A qualifier of PER03, subjects of
// X12ConditionDesignatorX_Paired and a Subject named PER04 give type 2 with PER03 and PER04. An
// unknown kind gives type 0, not the default Paired.
int XsdSchemaReader::ReadRule(const XmlNodeRef& element, SchemaRule& rule) {
    const std::string_view qualifier = Attribute(element, "qualifier");
    RETURN_IF_ERROR(load_.CountObjects(1, qualifier.size()));
    rule.type = ParseRuleTypeName(Attribute(element, "subjects"));
    rule.AddSubject(qualifier);
    return document_.ForEachChild(element, [&](const XmlNodeRef& child, std::string_view name) {
        if (!EqualsNoCase(name, "Subject")) {
            return 0;
        }
        const std::string_view subject = Attribute(child, "name");
        RETURN_IF_ERROR(load_.CountObjects(1, subject.size()));
        rule.AddSubject(subject);
        return 0;
    });
}

}  // namespace

// The reader goes with its maps when this returns. The fields live on, since each segment shares
// the ownership of its elements.
int LoadXsdSchema(SchemaLoad& load) {
    return XsdSchemaReader(load).Read(load.AddTransactionSet());
}
