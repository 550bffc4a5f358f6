/*
 * Turns a schema into a compact XML form and reads that form back. CompileXsdSchema loads an XSD,
 * has the writer render the first transaction set as XML in memory, parses this text into a DOM
 * and saves it; LoadCompiledSchema fills a new transaction set from such a file. Writer and reader
 * walk the same tree of loops, segments, composites and simple elements. They share no constants
 * for element and attribute names, so a name changed on one side must be changed on the other.
 */
#include "edi/schema/CompiledSchema.h"

#include <unordered_map>

#include "edi/schema/SchemaDocument.h"
#include "edi/schema/SchemaLoaders.h"
#include "runtime/text/TextHelpers.h"
#include "xml/XmlWriter.h"

namespace {

// A control byte leaves commas and blanks free for use within codes. ReadCodes splits at the same
// byte.
constexpr char kCodeEnd = 1;  // follows every code

// --- Writing ---

class CompiledSchemaWriter {
public:
    int Write(const SchemaTransactionSet& set);
    // Refers to text held by xml_, so the writer must outlive its use.
    std::string_view Output() const { return xml_.GetOutput(); }

private:
    struct TextAttribute {
        std::string_view name;
        std::string_view value;
    };
    struct IntAttribute {
        std::string_view name;
        int value;
    };
    int Start(std::string_view element, std::initializer_list<TextAttribute> texts,
              std::initializer_list<IntAttribute> numbers);

    int WriteNode(const SchemaNode& node);
    int WriteChildren(const SchemaNode& node);
    int WriteSegment(const SchemaSegment& segment);
    int WriteElement(const SchemaElement& element);
    int WriteSimpleElement(const SchemaElement& element);
    int WriteRules(const std::vector<SchemaRule>& rules);

    XmlWriter xml_;
};

// Leaves the new element open. Callers may add further attributes before any child, as
// WriteSimpleElement does with enum, and have to end the element themselves.
int CompiledSchemaWriter::Start(std::string_view element,
                                std::initializer_list<TextAttribute> texts,
                                std::initializer_list<IntAttribute> numbers) {
    RETURN_IF_ERROR(xml_.StartElement(element));
    for (const TextAttribute& text : texts) {
        RETURN_IF_ERROR(xml_.WriteAttribute(text.name, {}, text.value));
    }
    for (const IntAttribute& number : numbers) {
        RETURN_IF_ERROR(xml_.WriteIntAttribute(number.name, {}, number.value));
    }
    return 0;
}

int CompiledSchemaWriter::Write(const SchemaTransactionSet& set) {
    RETURN_IF_ERROR(Start("ts",
                          {{"name", set.name},
                           {"docType", set.docType},
                           {"specName", set.specName},
                           {"version", set.version}},
                          {}));
    RETURN_IF_ERROR(WriteChildren(set));
    return xml_.EndAllElements();
}

int CompiledSchemaWriter::WriteChildren(const SchemaNode& node) {
    for (int i = 0; i < node.ChildCount(); ++i) {
        RETURN_IF_ERROR(WriteNode(*node.Child(i)));
    }
    return 0;
}

// Whatever is not a segment is written as a loop, and WriteChildren leads back here for the nodes
// inside it.
int CompiledSchemaWriter::WriteNode(const SchemaNode& node) {
    if (node.Kind() == SchemaNodeKind::Segment) {
        return WriteSegment(static_cast<const SchemaSegment&>(node));
    }
    RETURN_IF_ERROR(Start("loop", {{"name", node.name}},
                          {{"minOccurs", node.minOccurs}, {"maxOccurs", node.maxOccurs}}));
    RETURN_IF_ERROR(WriteChildren(node));
    return xml_.EndElement();
}

int CompiledSchemaWriter::WriteSegment(const SchemaSegment& segment) {
    RETURN_IF_ERROR(Start("seg", {{"tag", segment.GetTag()}, {"name", segment.name}},
                          {{"minOccurs", segment.minOccurs}, {"maxOccurs", segment.maxOccurs}}));
    for (const SchemaElement& element : segment.Elements()) {
        RETURN_IF_ERROR(WriteElement(element));
    }
    RETURN_IF_ERROR(WriteRules(segment.rules));
    return xml_.EndElement();
}

int CompiledSchemaWriter::WriteElement(const SchemaElement& element) {
    if (!element.IsComposite()) {
        return WriteSimpleElement(element);
    }
    RETURN_IF_ERROR(Start("cde", {{"name", element.id}},
                          {{"minOccurs", element.minOccurs}, {"maxOccurs", element.maxOccurs}}));
    for (const SchemaElement& component : element.components) {
        RETURN_IF_ERROR(WriteElement(component));
    }
    RETURN_IF_ERROR(WriteRules(element.rules));
    return xml_.EndElement();
}

// The data type is stored as the number of its enumerator. Giving the enumerators of
// SchemaDataType other values would change the meaning of files that are already written.
int CompiledSchemaWriter::WriteSimpleElement(const SchemaElement& element) {
    RETURN_IF_ERROR(Start("sde", {{"name", element.id}},
                          {{"type", static_cast<int>(element.dataType)},
                           {"minLen", element.minLength},
                           {"maxLen", element.maxLength},
                           {"minOccurs", element.minOccurs},
                           {"maxOccurs", element.maxOccurs}}));
    std::string codes;
    // The codes AA and BB become AA, byte 1, BB, byte 1. An element without a list gets an empty
    // enum, which ReadCodes turns back into no list.
    for (int i = 0; element.codes != nullptr && i < element.codes->Count(); ++i) {
        codes.append(element.codes->Code(i)).push_back(kCodeEnd);
    }
    RETURN_IF_ERROR(xml_.WriteAttribute("enum", {}, codes));
    return xml_.EndElement();
}

// The subjects of a rule are joined with commas, so that two subjects 1 and 3 become "1,3".
// ReadRule splits at each comma, and a subject must therefore contain none.
int CompiledSchemaWriter::WriteRules(const std::vector<SchemaRule>& rules) {
    for (const SchemaRule& rule : rules) {
        std::string subjects;
        for (const std::string& subject : rule.subjects) {
            subjects.append(subjects.empty() ? "" : ",").append(subject);
        }
        RETURN_IF_ERROR(Start("relVal", {}, {{"valType", rule.type}}));
        RETURN_IF_ERROR(xml_.WriteAttribute("subjects", {}, subjects));
        RETURN_IF_ERROR(xml_.EndElement());
    }
    return 0;
}

// --- Reading ---

class CompiledSchemaReader {
public:
    // The load is kept by reference and must outlive the reader.
    explicit CompiledSchemaReader(SchemaLoad& load) : load_(load), document_(load) {}
    int Read(SchemaTransactionSet& set);

private:
    int ReadNodes(const XmlNodeRef& element, SchemaNode& parent);
    int ReadSegment(const XmlNodeRef& element, SchemaSegment& segment);
    int ReadComposite(const XmlNodeRef& element, SchemaElement& composite);
    int ReadSimpleElement(const XmlNodeRef& element, SchemaElement& simple);
    int ReadRule(const XmlNodeRef& element, std::vector<SchemaRule>& rules);
    std::shared_ptr<const SchemaCodeList> ReadCodes(const XmlNodeRef& element);
    // Serves loops, segments and elements alike, as all of them have these two fields.
    template <class Definition>
    void ReadOccurrences(const XmlNodeRef& element, Definition& definition) {
        definition.minOccurs = document_.Number(element, "minOccurs");
        definition.maxOccurs = document_.Number(element, "maxOccurs");
    }

    SchemaLoad& load_;
    // Declared before codeLists_, whose keys are views of attribute texts from this document, so
    // it is destroyed after them.
    SchemaDocument document_;
    // By their text: the file repeats the list of a type for every element that has it.
    std::unordered_map<std::string_view, std::shared_ptr<const SchemaCodeList>> codeLists_;
};

int CompiledSchemaReader::Read(SchemaTransactionSet& set) {
    (void)load_.ReportToOwner(0, "");
    XmlNodeRef root;
    RETURN_IF_ERROR(document_.LoadDomFile(load_.Path(), root));
    set.name = document_.Attribute(root, "name");
    set.docType = document_.Attribute(root, "docType");
    set.specName = document_.Attribute(root, "specName");
    set.version = document_.Attribute(root, "version");
    return ReadNodes(root, set);
}

int CompiledSchemaReader::ReadNodes(const XmlNodeRef& element, SchemaNode& parent) {
    // Stands for one level of nesting as long as this call runs. Loops are read by recursion, so
    // Check has to stop a file that nests too deeply before the stack runs out.
    const SchemaNesting level(load_);
    RETURN_IF_ERROR(level.Check());
    return document_.ForEachChild(element, [&](const XmlNodeRef& child, std::string_view name) {
        // Counted before the node is allocated, so that the limit of the load takes effect first.
        // Elements with unknown names count too.
        RETURN_IF_ERROR(load_.CountNode());
        if (name == "seg") {
            return ReadSegment(child, parent.AddChild(std::make_unique<SchemaSegment>()));
        }
        // Unknown elements are passed over together with all that they contain.
        if (name != "loop") {
            return 0;
        }
        SchemaLoop& loop = parent.AddChild(std::make_unique<SchemaLoop>());
        loop.name = document_.Attribute(child, "name");
        ReadOccurrences(child, loop);
        return ReadNodes(child, loop);
    });
}

int CompiledSchemaReader::ReadSegment(const XmlNodeRef& element, SchemaSegment& segment) {
    segment.name = document_.Attribute(element, "name");
    segment.tag = document_.Attribute(element, "tag");
    ReadOccurrences(element, segment);
    return document_.ForEachChild(element, [&](const XmlNodeRef& child, std::string_view name) {
        RETURN_IF_ERROR(load_.CountObjects(1));
        if (name == "relVal") {
            return ReadRule(child, segment.rules);
        }
        if (name == "cde") {
            // The reference to the new element is used up within this call, before another
            // emplace_back could move the elements.
            return ReadComposite(child, segment.OwnElements().emplace_back());
        }
        return name == "sde" ? ReadSimpleElement(child, segment.OwnElements().emplace_back()) : 0;
    });
}

int CompiledSchemaReader::ReadComposite(const XmlNodeRef& element, SchemaElement& composite) {
    composite.kind = SchemaElementKind::Composite;
    composite.id = document_.Attribute(element, "name");
    ReadOccurrences(element, composite);
    return document_.ForEachChild(element, [&](const XmlNodeRef& child, std::string_view name) {
        RETURN_IF_ERROR(load_.CountObjects(1));
        // Any child other than relVal is taken for a component here, whereas ReadSegment passes
        // over names that it does not know.
        return name == "relVal" ? ReadRule(child, composite.rules)
                                : ReadSimpleElement(child, composite.components.emplace_back());
    });
}

int CompiledSchemaReader::ReadSimpleElement(const XmlNodeRef& element, SchemaElement& simple) {
    simple.id = document_.Attribute(element, "name");
    simple.dataType = static_cast<SchemaDataType>(document_.Number(element, "type"));
    ReadOccurrences(element, simple);
    simple.minLength = document_.Number(element, "minLen");
    simple.maxLength = document_.Number(element, "maxLen");
    simple.codes = ReadCodes(element);
    return 0;
}

// Elements with the same enum text share one list, which is built when the text is first met.
std::shared_ptr<const SchemaCodeList> CompiledSchemaReader::ReadCodes(const XmlNodeRef& element) {
    std::string_view text = document_.Attribute(element, "enum");
    if (text.empty()) {
        return nullptr;
    }
    // A new text creates an empty slot, and filling shared below stores the list in it for later
    // elements. The key is its own copy of the view, so the loop that shortens text leaves it
    // whole.
    auto& shared = codeLists_[text];
    if (shared != nullptr) {
        return shared;
    }
    auto codes = std::make_shared<SchemaCodeList>();
    while (!text.empty()) {
        codes->Add(TakeUntil(text, kCodeEnd));
    }
    // Comes after the last Add and before the list is shared, because from then on several
    // elements hold it as const.
    codes->Freeze();
    shared = std::move(codes);
    return shared;
}

int CompiledSchemaReader::ReadRule(const XmlNodeRef& element, std::vector<SchemaRule>& rules) {
    SchemaRule& rule = rules.emplace_back();
    rule.type = document_.Number(element, "valType");
    // A qualifier goes ahead of the listed subjects. WriteRules puts all subjects into the one
    // list and writes no such attribute.
    rule.AddSubject(document_.Attribute(element, "qualifier"));
    std::string_view subjects = document_.Attribute(element, "subjects");
    while (!subjects.empty()) {
        rule.AddSubject(TakeUntil(subjects, ','));
    }
    return 0;
}

}  // namespace

// The set is added to the load before it is read, so a failure midway leaves it there with what
// was read until then.
int LoadCompiledSchema(SchemaLoad& load) {
    return CompiledSchemaReader(load).Read(load.AddTransactionSet());
}

int CompileXsdSchema(std::string_view xsdPath, std::string_view outPath,
                     const SchemaSettings& settings, ObjectBase* owner) {
    SchemaLoad load(xsdPath, settings, owner);
    RETURN_IF_ERROR(LoadXsdSchema(load));
    CompiledSchemaWriter writer;
    // Only the first set is written. A load that returned 0 must therefore have added at least
    // one.
    RETURN_IF_ERROR(writer.Write(*load.Sets().front()));

    XmlReader reader;
    // Has to be set before parsing: WriteDomFile saves the tree that is built during the parse.
    reader.Parser().SetBuildDOM(true);
    reader.PrepareParse(true);
    int code = reader.ParseString(writer.Output().data());
    // Each step runs only while the code is 0, so the first failure is kept and the reader's error
    // text belongs to it. Failures of loading and writing have already returned above, without
    // this report.
    code = code == 0 ? reader.Finish(true) : code;
    code = code == 0 ? reader.WriteDomFile(outPath) : code;
    return code == 0 ? 0 : load.ReportToOwner(code, reader.LastErrorText());
}
