// XML configurations: the main file gives the structure of one message, ".segment" files define its
// segments, composites and data elements, and ".codelist" files their codes.
#include <algorithm>
#include <map>
#include <set>
#include <unordered_map>

#include "edi/schema/SchemaDocument.h"
#include "edi/schema/SchemaLoaders.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

namespace {

// Reported when a Meta element ends while the release or the agency is still empty.
constexpr Failure kMissingMeta{
    kSchemaError, "Schema file is missing required information in the <Meta> element."};

// A group or segment of the message, or one definition of a ".segment" file.
struct ConfigItem {
    // An item of the message points at its definition with ref, and TagName and DocumentName
    // choose between the names. With name "N1" and ref "N1_2", the tag is "N1" and the name in the
    // document "N1_2".
    std::string name;
    std::string ref;
    std::string nodeName;
    std::string type;
    std::string info;
    int minOccurs = 1;
    // -1 stands for "unbounded".
    int maxOccurs = 1;
    int minLength = 0;
    int maxLength = 1;
    // Above 1, the reference stands for that many elements in a row; at 0 or below it stands for
    // none.
    int mergedEntries = 1;
    // For a message item these are the contents of a group; for a definition, its elements or
    // components in order.
    std::vector<ConfigItem> children;

    // The name goes before the ref here, while DocumentName prefers nodeName, then ref, and falls
    // back on the name.
    const std::string& TagName() const { return name.empty() ? ref : name; }
    const std::string& DocumentName() const {
        return !nodeName.empty() ? nodeName : !ref.empty() ? ref : name;
    }
};

// A type that is missing from the table, an empty one included, counts as AN.
SchemaDataType DataTypeOf(const ConfigItem& item) {
    static constexpr struct {
        std::string_view name;
        SchemaDataType type;
    } kTypes[] = {
        {"decimal", SchemaDataType::N}, {"time", SchemaDataType::TM}, {"date", SchemaDataType::DT}};
    for (const auto& row : kTypes) {
        if (EqualsNoCase(item.type, row.name)) {
            return row.type;
        }
    }
    return SchemaDataType::AN;
}

// Works in two passes. The first walks the main file and its includes and only fills structure_,
// segments_, data_ and codeLists_; the second, started by BuildNode, turns structure_ into schema
// nodes and looks the definitions up. So an include may stand after the segments that need it, and
// no Build method may run before reading has ended.
class ConfigSchemaReader {
public:
    explicit ConfigSchemaReader(SchemaLoad& load) : load_(load) {}
    int Read(SchemaTransactionSet& set);

private:
    // Of several definitions with one name the first one counts.
    using Definitions = std::unordered_map<std::string, ConfigItem>;
    using CodeLists = std::unordered_map<std::string, std::shared_ptr<const SchemaCodeList>>;

    // --- Reading ---
    int ReadMainElement(SchemaDocument& document, const XmlNodeRef& element, std::string_view name);
    int ReadMetaElement(std::string_view name, std::string_view text);
    int FinishMeta();
    int ReadMessage(SchemaDocument& document, const XmlNodeRef& element,
                    std::vector<ConfigItem>& items);
    int ReadInclude(std::string_view href);
    int ReadDefinitions(SchemaDocument& document, const XmlNodeRef& element, ConfigItem* parent);
    int ReadCodeLists(SchemaDocument& document, const XmlNodeRef& element, SchemaCodeList* codes);
    static ConfigItem ReadItem(SchemaDocument& document, const XmlNodeRef& element);
    static void ReadDefinition(SchemaDocument& document, const XmlNodeRef& element,
                               ConfigItem& item);

    // --- Building ---
    int BuildNode(const ConfigItem& item, SchemaNode& parent);
    int BuildSegment(const ConfigItem& item, SchemaNode& parent);
    int BuildElements(const ConfigItem& definition, std::string_view tag,
                      std::vector<SchemaElement>& elements);
    int BuildComponents(const ConfigItem& definition, SchemaElement& composite);
    int CountElements(const ConfigItem& reference, const ConfigItem& definition);
    void SetNameAndBounds(const ConfigItem& reference, int entry, std::string_view prefix,
                          int position, SchemaElement& element) const;
    void SetValues(const ConfigItem& definition, SchemaElement& element) const;
    const ConfigItem* FindData(const ConfigItem& reference) const;

    SchemaLoad& load_;
    // Stays true until FinishMeta has seen the agency.
    bool isX12_ = true;
    std::string release_;
    std::string agency_;
    // The text as it stands in the file; version_ is what FinishMeta makes of it.
    std::string metaVersion_;
    std::string version_;
    std::string messageType_;
    // Data elements and composites share this map, so a composite and a data element with the same
    // name compete for one entry.
    Definitions data_;
    Definitions segments_;
    CodeLists codeLists_;
    // The outermost items of the message, in file order; deeper ones hang below them as children.
    std::vector<ConfigItem> structure_;
    std::set<std::string> included_;                                               // full paths
    std::map<std::pair<std::string, std::string>, SharedElements> builtSegments_;  // by ref and tag
    UniqueNames names_;
};

// The transaction set gets its children last, when the message type and the version are known and
// the definitions are complete.
int ConfigSchemaReader::Read(SchemaTransactionSet& set) {
    SchemaDocument document(load_);
    XmlNodeRef root;
    RETURN_IF_ERROR(document.Parse(load_.Path(), root));
    RETURN_IF_ERROR(ReadMainElement(document, root, document.Name(root)));
    set.specName = isX12_ ? "X12" : "EFACT";
    set.docType = messageType_;
    set.version = version_;
    for (const ConfigItem& item : structure_) {
        RETURN_IF_ERROR(BuildNode(item, set));
    }
    return 0;
}

// --- The main file ---

int ConfigSchemaReader::ReadMainElement(SchemaDocument& document, const XmlNodeRef& element,
                                        std::string_view name) {
    const SchemaNesting level(load_);
    RETURN_IF_ERROR(level.Check());
    // This branch does not return: the children of the element are still visited below.
    if (EqualsNoCase(name, "Include")) {
        RETURN_IF_ERROR(ReadInclude(document.AttributeInAnyCase(element, "href")));
    }
    if (EqualsNoCase(name, "Group")) {
        // "Message" and "Message_850" open the structure, in any case of letters; "Messages" does
        // not and is walked through like other elements. Inside the structure ReadMessage takes
        // over, so meta values are no longer looked for there.
        const std::string group = LowerCased(document.AttributeInAnyCase(element, "name"));
        if (group == "message" || group.starts_with("message_")) {
            return ReadMessage(document, element, structure_);
        }
    }
    // The children come before the element itself. When the end of Meta reaches ReadMetaElement,
    // its release, agency and version have therefore been stored, and FinishMeta can combine them.
    RETURN_IF_ERROR(
        document.ForEachChild(element, [&](const XmlNodeRef& child, std::string_view childName) {
            return ReadMainElement(document, child, childName);
        }));
    return ReadMetaElement(name, Trimmed(document.Text(element)));
}

int ConfigSchemaReader::ReadMetaElement(std::string_view name, std::string_view text) {
    // The rows hold references to members, so an assignment through a row sets the field. Names
    // are matched wherever they occur outside the message, but a release, agency or version counts
    // only if a Meta ends after it.
    const struct {
        std::string_view name;
        std::string& value;
    } rows[] = {{"release", release_},
                {"agency", agency_},
                {"version", metaVersion_},
                {"messagetype", messageType_}};
    for (const auto& row : rows) {
        if (EqualsNoCase(name, row.name)) {
            row.value = text;
        }
    }
    return EqualsNoCase(name, "meta") ? FinishMeta() : 0;
}

int ConfigSchemaReader::FinishMeta() {
    // These two decide how the version is formed. The version and the message type may be missing.
    if (release_.empty() || agency_.empty()) {
        return load_.ReportToOwner(kMissingMeta);
    }
    isX12_ = EqualsNoCase(agency_, "X12");
    if (!isX12_) {
        // Other agencies get both texts joined: version "D" and release "96A" give "D96A".
        version_ = metaVersion_ + release_;
        return 0;
    }
    constexpr std::size_t kVersionLength = 5;
    // 4010 and 003061 name a release of version 00401 or 00306; 401 and 00600 are versions.
    const int release = StrToInt(release_.c_str());
    // The conversion has dropped the leading zeros, so the size of the number tells the two forms
    // apart. 003061 becomes 3061, is above 999 and loses its last digit; 00600 becomes 600 and
    // stays.
    version_ = std::to_string(release > 999 ? release / 10 : release);
    // The test also protects the subtraction, which is unsigned and would wrap round for a longer
    // text. "401" lacks two digits and becomes "00401".
    if (version_.size() < kVersionLength) {
        version_.insert(0, kVersionLength - version_.size(), '0');
    }
    return 0;
}

// Collects segments and groups into items. An element with another name is transparent: what it
// contains goes into the same list, as if the element were not there.
int ConfigSchemaReader::ReadMessage(SchemaDocument& document, const XmlNodeRef& element,
                                    std::vector<ConfigItem>& items) {
    const SchemaNesting level(load_);
    RETURN_IF_ERROR(level.Check());
    return document.ForEachChild(element, [&](const XmlNodeRef& child, std::string_view name) {
        if (EqualsNoCase(name, "Segment")) {
            RETURN_IF_ERROR(load_.CountNode());
            items.push_back(ReadItem(document, child));
            return 0;
        }
        if (EqualsNoCase(name, "Group")) {
            RETURN_IF_ERROR(load_.CountNode());
            // The recursion appends to the children of the new item and not to items, so the
            // reference from emplace_back stays valid until it returns.
            return ReadMessage(document, child,
                               items.emplace_back(ReadItem(document, child)).children);
        }
        if (EqualsNoCase(name, "Include")) {
            return ReadInclude(document.AttributeInAnyCase(child, "href"));
        }
        return ReadMessage(document, child, items);
    });
}

// The ending of the name decides how the file is read; an href with another ending, or none, is
// skipped without an error.
int ConfigSchemaReader::ReadInclude(std::string_view href) {
    const std::string name = LowerCased(href);
    const bool isSegmentFile = name.ends_with(".segment");
    if (!isSegmentFile && !name.ends_with(".codelist")) {
        return 0;
    }
    // The href keeps its own spelling here, because the lower-cased copy serves the test of the
    // ending alone and might not match a file where case matters.
    const std::string path = load_.FindFile(load_.Folder().append("/").append(href));
    // A second reading would change nothing, but a small file could ask for thousands.
    ByteString fullPath;
    // Full paths make different spellings of one file equal, such as "a.segment" and
    // "./a.segment".
    RETURN_IF_ERROR(GetFullPath(path, fullPath));
    // The path is entered before the file is parsed; a file that was seen before ends as a
    // success.
    if (!included_.emplace(fullPath.View()).second) {
        return 0;
    }
    SchemaDocument document(load_);
    XmlNodeRef root;
    RETURN_IF_ERROR(document.Parse(path, root));
    return isSegmentFile ? ReadDefinitions(document, root, nullptr)
                         : ReadCodeLists(document, root, nullptr);
}

// --- The included files ---

int ConfigSchemaReader::ReadDefinitions(SchemaDocument& document, const XmlNodeRef& element,
                                        ConfigItem* parent) {
    // Lives until the call returns, so the nested calls below run within its scope.
    const SchemaNesting level(load_);
    RETURN_IF_ERROR(level.Check());
    return document.ForEachChild(element, [&](const XmlNodeRef& child, std::string_view name) {
        // Inside a definition a "segment" element is no definition; it is passed through like a
        // wrapper, and its contents go to the same parent.
        const bool isSegment = EqualsNoCase(name, "segment") && parent == nullptr;
        if (!isSegment && !EqualsNoCase(name, "data") && !EqualsNoCase(name, "composite")) {
            // Wrapper elements hand the parent on, so definitions may stand at any level between
            // them.
            return ReadDefinitions(document, child, parent);
        }
        RETURN_IF_ERROR(load_.CountNode());  // its size comes close to one
        ConfigItem item = ReadItem(document, child);
        ReadDefinition(document, child, item);
        // The nested definitions must be in place before the item is moved away below. The item is
        // a local variable, so its address holds during the recursion.
        RETURN_IF_ERROR(ReadDefinitions(document, child, &item));
        // Inside another definition, one without a name refers to a definition or is one itself.
        if (isSegment || !item.name.empty()) {
            (isSegment ? segments_ : data_).try_emplace(item.name, std::move(item));
        } else if (parent != nullptr) {
            // Order matters here, as BuildElements and BuildComponents derive positions from it. A
            // definition with a name goes to data_ instead and does not become a child; one with
            // neither name nor parent is dropped.
            parent->children.push_back(std::move(item));
        }
        return 0;
    });
}

// codes is the list of the field around the element, or null outside a field. Other elements pass
// it on, so values may be wrapped in further elements.
int ConfigSchemaReader::ReadCodeLists(SchemaDocument& document, const XmlNodeRef& element,
                                      SchemaCodeList* codes) {
    const SchemaNesting level(load_);
    RETURN_IF_ERROR(level.Check());
    return document.ForEachChild(element, [&](const XmlNodeRef& child, std::string_view name) {
        if (EqualsNoCase(name, "field")) {
            SchemaCodeList list;
            // A field starts a list of its own, and its values are read completely before Freeze
            // and before the list is shared as const.
            RETURN_IF_ERROR(ReadCodeLists(document, child, &list));
            list.Freeze();
            // When two fields have the same name, the second is still read, but its list is
            // discarded.
            codeLists_.try_emplace(std::string(document.AttributeInAnyCase(child, "Name")),
                                   std::make_shared<SchemaCodeList>(std::move(list)));
            return 0;
        }
        if (EqualsNoCase(name, "value") && codes != nullptr) {
            codes->Add(document.AttributeInAnyCase(child, "Code"));
        }
        return ReadCodeLists(document, child, codes);
    });
}

// Reads what references and definitions have in common; the fields of ReadDefinition keep their
// defaults in the items of a message.
ConfigItem ConfigSchemaReader::ReadItem(SchemaDocument& document, const XmlNodeRef& element) {
    ConfigItem item;
    item.name = document.Attribute(element, "name");
    item.ref = document.Attribute(element, "ref");
    item.minOccurs = document.Number(element, "minOccurs", 1);
    item.maxOccurs = EqualsNoCase(document.Attribute(element, "maxOccurs"), "unbounded")
                         ? -1
                         : document.Number(element, "maxOccurs", 1);
    return item;
}

void ConfigSchemaReader::ReadDefinition(SchemaDocument& document, const XmlNodeRef& element,
                                        ConfigItem& item) {
    item.nodeName = document.Attribute(element, "nodeName");
    item.type = document.Attribute(element, "type");
    item.info = document.Attribute(element, "info");
    item.minLength = document.Number(element, "minLength", 0);
    item.maxLength = document.Number(element, "maxLength", 1);
    item.mergedEntries = document.Number(element, "mergedEntries", 1);
}

// --- Building ---

int ConfigSchemaReader::BuildNode(const ConfigItem& item, SchemaNode& parent) {
    if (item.children.empty()) {
        return BuildSegment(item, parent);
    }
    // A loop is named after the first segment found by going down the first children. If a group
    // starts with an inner group that starts with N1, both loops ask for "N1Loop", the outer one
    // first, and names_ has to tell them apart.
    const ConfigItem* first = &item;
    while (!first->children.empty()) {
        first = &first->children.front();
    }
    // Counted before the loop is created, so a refusal comes before the memory is taken.
    RETURN_IF_ERROR(load_.CountNode(first->TagName().size()));
    SchemaLoop& loop = parent.AddChild(std::make_unique<SchemaLoop>());
    loop.name = names_.Make(first->TagName() + "Loop", true);
    loop.minOccurs = item.minOccurs;
    loop.maxOccurs = item.maxOccurs;
    for (const ConfigItem& child : item.children) {
        RETURN_IF_ERROR(BuildNode(child, loop));
    }
    return 0;
}

int ConfigSchemaReader::BuildSegment(const ConfigItem& item, SchemaNode& parent) {
    // The lookup goes by ref and never by name or tag.
    const auto definition = segments_.find(item.ref);
    const bool isDefined = definition != segments_.end();
    RETURN_IF_ERROR(load_.CountNode(item.TagName().size() + item.DocumentName().size() +
                                    (isDefined ? definition->second.info.size() : 0)));
    SchemaSegment& segment = parent.AddChild(std::make_unique<SchemaSegment>());
    segment.tag = item.TagName();
    segment.name = names_.Make(item.DocumentName(), false);
    segment.minOccurs = item.minOccurs;
    segment.maxOccurs = item.maxOccurs;
    // A segment without a definition is no error: it keeps its tag, name and bounds and has no
    // elements. A missing data element, in contrast, makes BuildElements fail.
    if (!isDefined) {
        return 0;
    }
    segment.notes = definition->second.info;
    // Elements may be named after the tag.
    SharedElements& shared = builtSegments_[{item.ref, segment.tag}];
    // The lookup has put an empty entry into the map when the pair is new. A segment used in forty
    // places with one ref and tag is thus built once, and the others share its elements.
    if (shared == nullptr) {
        std::vector<SchemaElement> elements;
        RETURN_IF_ERROR(BuildElements(definition->second, segment.tag, elements));
        shared = MakeSharedElements(std::move(elements));
    }
    segment.ShareElements(shared);
    return 0;
}

int ConfigSchemaReader::BuildElements(const ConfigItem& definition, std::string_view tag,
                                      std::vector<SchemaElement>& elements) {
    // Counts elements, not references: a single reference followed by one with three merged
    // entries takes position 1 and then 2, 3 and 4.
    int position = 0;
    for (const ConfigItem& reference : definition.children) {
        const ConfigItem* const data = FindData(reference);
        if (data == nullptr) {
            return load_.Fail({"Could not find element ", reference.ref});
        }
        // Must stay ahead of MakeRoom, since mergedEntries comes from the file and may be huge.
        RETURN_IF_ERROR(CountElements(reference, *data));
        MakeRoom(elements, reference.mergedEntries);
        for (int i = 0; i < reference.mergedEntries; ++i) {
            SchemaElement& element = elements.emplace_back();
            SetNameAndBounds(reference, i, tag, ++position, element);
            element.description = data->info;
            // Whether this is a composite depends on the definition having children, not on the
            // name of its XML element.
            if (data->children.empty()) {
                SetValues(*data, element);
            } else {
                // The element has its id by now, which BuildComponents uses as the prefix for the
                // names of merged components.
                RETURN_IF_ERROR(BuildComponents(*data, element));
            }
        }
    }
    return 0;
}

int ConfigSchemaReader::BuildComponents(const ConfigItem& definition, SchemaElement& composite) {
    composite.kind = SchemaElementKind::Composite;
    int position = 0;
    for (const ConfigItem& reference : definition.children) {
        const ConfigItem* const data = FindData(reference);
        if (data == nullptr) {
            return 0;  // the composite ends here
        }
        RETURN_IF_ERROR(CountElements(reference, *data));
        MakeRoom(composite.components, reference.mergedEntries);
        for (int i = 0; i < reference.mergedEntries; ++i) {
            SchemaElement& component = composite.components.emplace_back();
            // Counted even when the component stays empty. If the second of three references has
            // no ref, a blank component holds its place and the third still gets position 3.
            ++position;
            if (!reference.ref.empty()) {
                SetNameAndBounds(reference, i, composite.id, position, component);
                // Components are not nested further: children of the definition are left out and
                // its own lengths, type and codes are used.
                SetValues(*data, component);
            }
        }
    }
    return 0;
}

// Even a reference that stands for no element takes its time.
int ConfigSchemaReader::CountElements(const ConfigItem& reference, const ConfigItem& definition) {
    // The second argument is the text of one element, its name and description.
    return load_.CountObjects(std::max(reference.mergedEntries, 1),
                              reference.DocumentName().size() + definition.info.size());
}

void ConfigSchemaReader::SetNameAndBounds(const ConfigItem& reference, int entry,
                                          std::string_view prefix, int position,
                                          SchemaElement& element) const {
    // Merged entries share one reference, so its name would occur several times; they are named by
    // the prefix and their position instead.
    element.id =
        reference.mergedEntries < 2 ? reference.DocumentName() : MakePositionName(prefix, position);
    // Merged entries are the lines of one text, of which only the first can be required.
    element.minOccurs = entry == 0 ? reference.minOccurs : 0;
    element.maxOccurs = reference.maxOccurs;
}

void ConfigSchemaReader::SetValues(const ConfigItem& definition, SchemaElement& element) const {
    element.minLength = definition.minLength;
    element.maxLength = definition.maxLength;
    element.dataType = DataTypeOf(definition);
    // Code lists are found by the name of the definition, not by the name that the reference gives
    // the element.
    const auto codes = codeLists_.find(definition.name);
    if (codes != codeLists_.end()) {
        element.codes = codes->second;
    }
}

// The definition that is meant, which may be the reference itself; null when it is missing.
const ConfigItem* ConfigSchemaReader::FindData(const ConfigItem& reference) const {
    // An inline definition, written where it is used, has no ref and describes itself.
    if (reference.ref.empty()) {
        return &reference;
    }
    const auto found = data_.find(reference.ref);
    // The pointer stays valid while building, because data_ is no longer changed by then.
    return found == data_.end() ? nullptr : &found->second;
}

}  // namespace

// The new set is filled in place, and the reader with its maps is gone afterwards; code lists live
// on through the shared pointers in the elements.
int LoadConfigSchema(SchemaLoad& load) {
    return ConfigSchemaReader(load).Read(load.AddTransactionSet());
}
