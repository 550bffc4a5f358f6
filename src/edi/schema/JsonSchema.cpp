// JSON schemas: one file gives the structure of a document, a dictionary that all documents of a
// release share defines the elements of the segments.
#include <algorithm>
#include <unordered_map>

#include "edi/schema/SchemaLoaders.h"
#include "json/JsonParser.h"
#include "runtime/encoder/CodecStream.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kBadBoolean{1099, "Error parsing boolean value."};
constexpr Failure kIncomplete{kSchemaError, "The JSON text is incomplete."};
constexpr Failure kTooManyValues{kSchemaError, "The JSON text has too many values."};
constexpr Failure kNoRelease{kSchemaError, "The schema has no Release, or no DocumentType."};
constexpr Failure kNoSegments{kSchemaError, "The dictionary has no Segments."};
constexpr int kMaxValues = 300'000;  // the dictionary of a whole release has a third of that
// Unlike the XML configurations, which use -1, "unbounded" becomes a large number here.
constexpr int kUnbounded = 999999;

using SharedCodes = std::shared_ptr<const SchemaCodeList>;

// Builds a tree, which takes up to fifty times the memory of its text, and so must have an end.
class SchemaJsonParser final : public JsonParser {
public:
    // The readers below walk the finished tree, so the DOM is needed. Quotes and escapes are
    // resolved by the parser, which lets names and values be compared and copied directly.
    SchemaJsonParser() {
        settings.buildDom = true;
        settings.cacheContent = false;
        settings.stringProcessingOptions =
            JsonParserSettings::kStripQuotes | JsonParserSettings::kDecodeEscapes;
    }
    int OnEndElement(std::string_view /*name*/) override {
        // The count runs on over the blocks of a file. The failure is returned to the parser, so
        // the tree does not grow on to the end of the text.
        return ++values_ > kMaxValues ? ReportFailure(kTooManyValues) : 0;
    }

private:
    int values_ = 0;
};

// An element or component of the dictionary.
struct ElementDefinition {
    SchemaElement element;  // as the schema will have it, without components
    int count = 1;          // how many elements it stands for
    // Kept apart from the element, because a component may stand for several; BuildElements
    // expands them into the real components.
    std::vector<ElementDefinition> components;
};

struct SegmentDefinition {
    std::vector<ElementDefinition> elements;
    SharedElements built;  // when the first segment has asked for them
};

// Takes the first member with that name in any case of letters. A null object gives null, so the
// result of one search can be passed to the next unchecked.
const JsonNode* FindMember(const JsonNode* object, std::string_view name) {
    const JsonNode* member = object == nullptr ? nullptr : object->firstChild;
    while (member != nullptr && !EqualsNoCase(member->name.View(), name)) {
        member = member->nextSibling;
    }
    return member;
}

// Calls visit(child) for every member or entry, up to its first failure.
template <class Visit>
int ForEachChild(const JsonNode* parent, Visit visit) {
    // A null parent counts as empty and is a success.
    for (const JsonNode* child = parent == nullptr ? nullptr : parent->firstChild; child != nullptr;
         child = child->nextSibling) {
        RETURN_IF_ERROR(visit(*child));
    }
    return 0;
}

// An unknown word returns false and leaves minOccurs as it was.
bool ParseRequired(std::string_view text, int& minOccurs) {
    static constexpr struct {
        std::string_view text;
        int minOccurs;
    } kWords[] = {{"1", 1}, {"yes", 1}, {"true", 1}, {"0", 0}, {"no", 0}, {"false", 0}};
    std::string word(text);
    // Spaces go wherever they stand, so " yes " is accepted.
    std::erase(word, ' ');
    for (const auto& row : kWords) {
        if (EqualsNoCase(word, row.text)) {
            minOccurs = row.minOccurs;
            return true;
        }
    }
    return false;
}

// The result is at least 1: "25" gives 25, while "0" or a negative number gives 1.
int ParseMaximum(std::string_view text) {
    std::string number(text);
    std::erase(number, '"');
    return EqualsNoCase(number, "unbounded") ? kUnbounded : std::max(StrToInt(number.c_str()), 1);
}

// The name of a member is the code and its value the text that goes with it.
SharedCodes ReadCodes(const JsonNode& object) {
    SchemaCodeList codes;
    (void)ForEachChild(&object, [&](const JsonNode& member) {
        codes.Add(member.name.View(), member.value.View());
        return 0;
    });
    codes.Freeze();
    return std::make_shared<SchemaCodeList>(std::move(codes));
}

// The members that are copied as they are; others are ignored.
void ReadPlainMember(const JsonNode& member, SchemaElement& element) {
    // The names cross over: "id" in the file is the alias, and "name" becomes the id of the
    // element.
    static constexpr struct {
        std::string_view name;
        std::string SchemaElement::*field;
    } kTexts[] = {{"id", &SchemaElement::alias},
                  {"name", &SchemaElement::id},
                  {"desc", &SchemaElement::description}};
    // "length" has two rows because it sets both bounds, and so the loop over this table must not
    // stop at the first match.
    static constexpr struct {
        std::string_view name;
        int SchemaElement::*field;
    } kNumbers[] = {{"repeat", &SchemaElement::maxOccurs},
                    {"length", &SchemaElement::minLength},
                    {"length", &SchemaElement::maxLength},
                    {"minlength", &SchemaElement::minLength},
                    {"maxlength", &SchemaElement::maxLength}};
    for (const auto& row : kTexts) {
        if (EqualsNoCase(member.name.View(), row.name)) {
            element.*row.field = member.value.View();
        }
    }
    for (const auto& row : kNumbers) {
        if (EqualsNoCase(member.name.View(), row.name)) {
            // The last member wins. "length": 5 followed by "minlength": 1 gives 1 to 5; the other
            // way round, length overwrites the minimum and gives 5 to 5.
            element.*row.field = StrToInt(member.value.Data());
        }
    }
}

// A loop, a choice or a segment of the transaction file.
struct StructureEntry {
    // Reads the members in any order; those that are absent leave the defaults below.
    explicit StructureEntry(const JsonNode& object);

    // Points into the parsed tree, as children does, so an entry must not outlive the parser that
    // owns the tree.
    std::string_view id;
    int minimum = 1;
    int maximum = 1;
    const JsonNode* children = nullptr;  // null for a segment
    bool isChoice = false;
};

StructureEntry::StructureEntry(const JsonNode& object) {
    (void)ForEachChild(&object, [&](const JsonNode& member) {
        const auto is = [&](const char* name) { return EqualsNoCase(member.name.View(), name); };
        if (is("id")) {
            id = member.value.View();
        } else if (is("min")) {
            minimum = StrToInt(member.value.Data());
        } else if (is("max")) {
            maximum = ParseMaximum(member.value.View());
        } else if ((is("loop") || is("choice")) && member.childCount > 0) {
            // An empty "loop" or "choice" is not taken, so the entry then counts as a segment. If
            // several with contents are present, the last one decides both the children and the
            // kind.
            children = &member;
            isChoice = is("choice");
        }
        return 0;
    });
}

// Parses the transaction file, whose release leads to the dictionary, and turns the dictionary
// into definitions before a node is built. BuildNode then follows the tree of the transaction file
// and BuildSegment fetches the definitions by segment id. ReadFiles must have succeeded before
// that, and the tree in transaction_ has to last until building is over.
class JsonSchemaReader {
public:
    explicit JsonSchemaReader(SchemaLoad& load) : load_(load) {}
    int Read(SchemaTransactionSet& set);

private:
    // --- Reading ---
    int ReadFiles(SchemaTransactionSet& set);
    int ParseFile(const std::string& path, JsonParser& parser);
    std::string FindDictionary(const std::string& release);
    int ReadDictionary(const std::string& path);
    int ReadDefinitions(const JsonNode* array, std::vector<ElementDefinition>& definitions);
    int ReadMember(const JsonNode& member, ElementDefinition& definition);
    int FindQualifiers(std::string_view id, SharedCodes& codes) const;

    // --- Building ---
    int BuildNode(const JsonNode& object, SchemaNode& parent);
    int BuildSegment(std::string_view id, SchemaSegment& segment);
    int BuildElements(const ElementDefinition& definition, std::string_view prefix, int position,
                      std::vector<SchemaElement>& elements);

    SchemaLoad& load_;
    // A member because BuildNode still reads its tree; the parser of the dictionary is a local
    // variable, as the definitions are copies.
    SchemaJsonParser transaction_;
    // The lists that a "qualifierref" can name, shared by the elements that refer to them.
    std::unordered_map<std::string, SharedCodes> qualifiers_;
    std::unordered_map<std::string, SegmentDefinition> segments_;
    UniqueNames names_;
};

int JsonSchemaReader::Read(SchemaTransactionSet& set) {
    (void)load_.ReportToOwner(0, "");
    if (const int code = ReadFiles(set); code != 0) {
        // The error of the owner was reset at the start, so a text found here belongs to this
        // load. Without an owner just the text of the code is reported.
        const std::string detail(load_.Owner() == nullptr ? "" : load_.Owner()->LastErrorText());
        return detail.empty() ? load_.Fail({CodecErrorText(code)})
                              : load_.Fail({CodecErrorText(code), " (", detail, ")"});
    }
    set.specName = "JSON";
    // Version "004010" and type "850" give "JSON_004010_850".
    set.name = "JSON_" + set.version + "_" + set.docType;
    // Failures while building are returned as they come and do not get the wrapping above.
    return ForEachChild(FindMember(transaction_.Root(), "TransactionSet"),
                        [&](const JsonNode& entry) { return BuildNode(entry, set); });
}

// --- Reading ---

int JsonSchemaReader::ReadFiles(SchemaTransactionSet& set) {
    // Has to come first, since the dictionary is chosen by the release in this file.
    RETURN_IF_ERROR(ParseFile(load_.Path(), transaction_));
    const JsonNode* const release = FindMember(transaction_.Root(), "Release");
    const JsonNode* const docType = FindMember(transaction_.Root(), "DocumentType");
    // Both members must be present; their values are not examined here.
    if (release == nullptr || docType == nullptr) {
        return load_.ReportToOwner(kNoRelease);
    }
    set.version = release->value.View();
    set.docType = docType->value.View();
    return ReadDictionary(FindDictionary(set.version));
}

int JsonSchemaReader::ParseFile(const std::string& path, JsonParser& parser) {
    CodecFileStream file;
    if (const int code = file.Open(path, CodecAccess::Read); code != 0) {
        return load_.ReportToOwner(code, WithFileCause(path));
    }
    // Done before the first block, as the mark is not part of the JSON text.
    PassByteOrderMark(file);
    // An empty block means the end of the file or a read error, which the check after the loop
    // tells apart.
    for (std::string_view block = file.Peek(); !block.empty(); block = file.Peek()) {
        if (const int code = parser.ParseText(block); code != 0) {
            return load_.ReportToOwner(code, parser.LastErrorText());
        }
        // The block is a view of data held by the stream, so it is released after the parser has
        // used it.
        file.Consume(block.size());
    }
    if (file.Error() != 0) {
        return load_.ReportToOwner(file.Error(), WithFileCause(path));
    }
    // A text that breaks off raises no error in the loop, because more blocks could have followed;
    // it shows only here.
    return parser.IsComplete() ? 0 : load_.ReportToOwner(kIncomplete);
}

std::string JsonSchemaReader::FindDictionary(const std::string& release) {
    // A dictionary named in the settings goes before the search by release.
    if (const std::string_view name = load_.Settings().dictionaryFile.View(); !name.empty()) {
        const std::uint32_t codePage = load_.Owner() == nullptr ? 0 : load_.Owner()->GetCodePage();
        ByteString path;
        // If the name cannot be converted to UTF-8, it is used as it is.
        return load_.FindFile(PathToUtf8(name, codePage, path) == 0 ? path.View() : name);
    }
    const std::string folder = load_.Folder() + "/";
    const std::string path = load_.FindFile(folder + "Tarnex_" + release + ".json");
    // The file with the prefix is preferred. The plain name is returned without a test, so when
    // neither exists ParseFile reports the failure.
    return PathExists(path) ? path : load_.FindFile(folder + release + ".json");
}

int JsonSchemaReader::ReadDictionary(const std::string& path) {
    SchemaJsonParser parser;
    RETURN_IF_ERROR(ParseFile(path, parser));
    const JsonNode* const qualifiers = FindMember(parser.Root(), "Qualifiers");
    const JsonNode* const segments = FindMember(parser.Root(), "Segments");
    // Releases without coded elements carry an empty "Qualifiers".
    if (segments == nullptr || segments->firstChild == nullptr) {
        return load_.ReportToOwner(kNoSegments);
    }
    // Read before the segments, wherever it stands in the file, because ReadMember resolves a
    // "qualifierref" at once. Of two lists with one name the first is kept.
    RETURN_IF_ERROR(ForEachChild(qualifiers, [&](const JsonNode& list) {
        qualifiers_.try_emplace(std::string(list.name.View()), ReadCodes(list));
        return 0;
    }));
    return ForEachChild(segments, [&](const JsonNode& segment) {
        SegmentDefinition definition;
        RETURN_IF_ERROR(ReadDefinitions(FindMember(&segment, "Elements"), definition.elements));
        // Here a repeated name replaces the earlier definition, unlike in the qualifiers.
        segments_[std::string(segment.name.View())] = std::move(definition);
        return 0;
    });
}

int JsonSchemaReader::ReadDefinitions(const JsonNode* array,
                                      std::vector<ElementDefinition>& definitions) {
    const SchemaNesting level(load_);
    RETURN_IF_ERROR(level.Check());
    definitions.reserve(array == nullptr ? 0 : static_cast<std::size_t>(array->childCount));
    return ForEachChild(array, [&](const JsonNode& object) {
        // The reference stays valid while the members are read: nested components go into the
        // vector of the definition itself, not into this one.
        ElementDefinition& definition = definitions.emplace_back();
        SchemaElement& element = definition.element;
        // Elements are optional unless a "required" member says otherwise.
        element.minOccurs = 0;
        RETURN_IF_ERROR(ForEachChild(
            &object, [&](const JsonNode& member) { return ReadMember(member, definition); }));
        // XML elements may not have this character in their names.
        std::replace(element.id.begin(), element.id.end(), '#', '_');
        std::replace(element.alias.begin(), element.alias.end(), '#', '_');
        // Known only after the last member, since "components" may stand anywhere in the object.
        if (!definition.components.empty()) {
            element.kind = SchemaElementKind::Composite;
        }
        return 0;
    });
}

int JsonSchemaReader::ReadMember(const JsonNode& member, ElementDefinition& definition) {
    SchemaElement& element = definition.element;
    const auto is = [&](std::string_view name) { return EqualsNoCase(member.name.View(), name); };
    if (is("count")) {
        // Zero or less makes BuildElements append nothing.
        definition.count = StrToInt(member.value.Data());
    } else if (is("datatype")) {
        element.dataType = ParseDataTypeName(member.value.View());
    } else if (is("required")) {
        // A word that ParseRequired does not know ends the load instead of being taken for "no".
        return ParseRequired(member.value.View(), element.minOccurs)
                   ? 0
                   : load_.ReportToOwner(kBadBoolean);
    } else if (is("components")) {
        return ReadDefinitions(&member, definition.components);
    } else if (is("qualifiers") && element.codes == nullptr) {
        element.codes = ReadCodes(member);  // only the first list counts
    } else if (is("qualifierref")) {
        // Looked up even when the element has codes already, so an unknown reference fails in
        // either case.
        return FindQualifiers(Trimmed(member.value.View()), element.codes);
    } else {
        ReadPlainMember(member, element);
    }
    return 0;
}

int JsonSchemaReader::FindQualifiers(std::string_view id, SharedCodes& codes) const {
    const auto found = qualifiers_.find(std::string(id));
    if (found == qualifiers_.end()) {
        return load_.Fail({"Could not find qualifiers ", id});
    }
    // Codes that are already there stay, whether they came from "qualifiers" or from an earlier
    // reference.
    codes = codes == nullptr ? found->second : codes;
    return 0;
}

// --- Building ---

int JsonSchemaReader::BuildNode(const JsonNode& object, SchemaNode& parent) {
    const SchemaNesting level(load_);
    RETURN_IF_ERROR(level.Check());
    const StructureEntry entry(object);
    RETURN_IF_ERROR(load_.CountNode(entry.id.size()));
    // Gives the three kinds of node the same bounds, and returns the node with its own type
    // because BuildSegment needs a SchemaSegment.
    const auto add = [&](auto node) -> auto& {
        auto& added = parent.AddChild(std::move(node));
        added.minOccurs = entry.minimum;
        added.maxOccurs = entry.maximum;
        return added;
    };
    if (entry.children == nullptr) {
        return BuildSegment(entry.id, add(std::make_unique<SchemaSegment>()));
    }
    // The cast gives both branches one type, without which the conditional would not compile.
    SchemaNode& node = entry.isChoice
                           ? static_cast<SchemaNode&>(add(std::make_unique<SchemaChoice>()))
                           : add(std::make_unique<SchemaLoop>());
    // An entry without an id keeps the name its node was created with. Unlike segment names, this
    // one does not go through names_.
    node.name = entry.id.empty() ? node.name : entry.id;
    return ForEachChild(entry.children,
                        [&](const JsonNode& child) { return BuildNode(child, node); });
}

int JsonSchemaReader::BuildSegment(std::string_view id, SchemaSegment& segment) {
    segment.tag = id;
    // The tag keeps the id, while the name goes through names_ because a segment may occur in
    // several places.
    segment.name = names_.Make(id, false);
    const auto found = segments_.find(segment.tag);
    // A segment that the dictionary lacks ends the load, whereas the XML configurations accept one
    // without a definition.
    if (found == segments_.end()) {
        return load_.Fail({"Could not find segment ", id});
    }
    SegmentDefinition& definition = found->second;
    // Built at the first use and shared afterwards. That works because generated element names
    // depend on the segment id, which is also the key of the definition.
    if (definition.built == nullptr) {
        std::vector<SchemaElement> elements;
        for (const ElementDefinition& element : definition.elements) {
            // -1 asks for numbering by place in the list, in contrast to the fixed position that
            // components get.
            RETURN_IF_ERROR(BuildElements(element, id, -1, elements));
        }
        definition.built = MakeSharedElements(std::move(elements));
    }
    segment.ShareElements(definition.built);
    return 0;
}

// Appends the elements that the definition stands for. Components share the position of their
// definition; without one, the elements take those that follow.
int JsonSchemaReader::BuildElements(const ElementDefinition& definition, std::string_view prefix,
                                    int position, std::vector<SchemaElement>& elements) {
    const SchemaElement& model = definition.element;
    RETURN_IF_ERROR(load_.CountObjects(
        std::max(definition.count, 1),  // even one that stands for no element takes its time
        model.id.size() + model.alias.size() + model.description.size()));
    // Follows CountObjects, so that a huge count from the file is refused before room is made for
    // it.
    MakeRoom(elements, definition.count);
    for (int i = 0; i < definition.count; ++i) {
        SchemaElement& element = elements.emplace_back(model);
        if (element.id.empty()) {
            // The new element is already in the list, so its size is the position counted from 1.
            // After two elements, a definition without an id and with a count of 2 gets the
            // numbers 3 and 4.
            const int number = position < 0 ? static_cast<int>(elements.size()) : position;
            element.id = MakePositionName(prefix, number);
        }
        int index = 0;
        for (const ElementDefinition& component : definition.components) {
            // The id must be set by now, as it is the prefix for the components. They go into the
            // list of this element, so the reference to it holds, and index starts again for the
            // next copy.
            RETURN_IF_ERROR(BuildElements(component, element.id, ++index, element.components));
        }
    }
    return 0;
}

}  // namespace

// The new set is filled in place; the reader goes away with its trees and definitions when the
// call ends.
int LoadJsonSchema(SchemaLoad& load) {
    return JsonSchemaReader(load).Read(load.AddTransactionSet());
}
