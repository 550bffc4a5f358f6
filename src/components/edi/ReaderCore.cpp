/*
 * Answers what hosts ask about the selected tree node and about the elements and components of the
 * current segment. Node getters take the selected DomNode first and turn to the streamed segment
 * when no node is selected; element and component getters start from CurrentSegment() in both
 * cases. The chosen repetition and component are set on the segment, so writing one index changes
 * what later reads of that element return. A lookup without a result passes on an empty element,
 * an empty component or a null definition, which ends as "", 0 or the type None.
 */
#include "components/edi/ReaderCore.h"

#include <algorithm>

#include "edi/schema/SchemaModel.h"

namespace {

// Every text of segments and schemas is NUL-ended.
const char* TextOf(std::string_view text) {
    // The length is dropped, so a view cut from the middle of a longer text would come out with
    // the rest of that text attached. Nothing is copied: the pointer is good only as long as the
    // text behind the view.
    return text.data();
}

const char* DataTypeOf(const SchemaElement* definition) {
    if (definition == nullptr) {
        return TextOf(DataTypeName(SchemaDataType::None));
    }
    // Being composite outranks the stored dataType, which is read for simple definitions only.
    return TextOf(
        DataTypeName(definition->IsComposite() ? SchemaDataType::Composite : definition->dataType));
}

const char* DescriptionOf(const SchemaElement* definition) {
    return definition == nullptr ? "" : definition->description.c_str();
}

// The alias wins over the id. While both members have the same string type, the conditional yields
// the member itself and not a temporary, so the pointer stays good as long as the definition does.
const char* SchemaNameOf(const SchemaElement* definition) {
    if (definition == nullptr) {
        return "";
    }
    return (definition->alias.empty() ? definition->id : definition->alias).c_str();
}

}  // namespace

// --- The selected node ---

EdiSegment* ReaderCore::StreamedSegment() {
    return Tree().Selected() == nullptr ? CurrentSegment() : nullptr;
}

int ReaderCore::GetNodeChildCount() const {
    const DomNode* node = Tree().Selected();
    return node == nullptr ? 0 : node->ChildCount();
}

const char* ReaderCore::GetNodeName() {
    if (const DomNode* node = Tree().Selected()) {
        return TextOf(node->Name());
    }
    const EdiSegment* segment = StreamedSegment();
    return segment == nullptr ? "" : TextOf(segment->GetTag());
}

const char* ReaderCore::GetNodeTag() {
    if (const DomNode* node = Tree().Selected()) {
        return TextOf(node->Tag());
    }
    const EdiSegment* segment = StreamedSegment();
    return segment == nullptr ? "" : TextOf(segment->Tag());
}

// The numbers have two sources, the values of DomNodeKind and the result of ClassifyEnvelopeTag,
// and hosts see both through NodeType. Renumbering the enum would change what they read. Having no
// segment gives 0, the same number as the root.
int ReaderCore::GetNodeType() {
    if (const DomNode* node = Tree().Selected()) {
        return static_cast<int>(node->kind);
    }
    const EdiSegment* segment = StreamedSegment();
    return segment == nullptr ? 0 : Standard().ClassifyEnvelopeTag(*segment);
}

int ReaderCore::GetSegmentNumber() {
    const EdiSegment* segment = CurrentSegment();
    return segment == nullptr ? 0 : segment->Number();
}

const ByteString& ReaderCore::GetTransactionCode() {
    // Cleared first, so that a node outside a transaction gives an empty text and not the previous
    // answer. The caller gets a reference to this member, which the next call overwrites.
    transactionCode_.Clear();
    const DomNode* node = Tree().Selected();
    // The climb starts at the node itself: a transaction finds itself, a segment inside a loop
    // passes the loop first, and an interchange or group runs out of parents and ends with null.
    while (node != nullptr && node->kind != DomNodeKind::Transaction) {
        node = node->Parent();
    }
    if (node != nullptr) {
        // A local segment takes the header, which leaves the current segment and its selections as
        // they are.
        EdiSegment header;
        header.Load(node->Segment());
        (void)Standard().GetTransactionType(header, transactionCode_);
    }
    return transactionCode_;
}

// --- Elements of the current segment ---

EdiElement ReaderCore::ElementAt(int index) {
    const EdiSegment* segment = CurrentSegment();
    return segment == nullptr ? EdiElement() : segment->GetElement(index);
}

const char* ReaderCore::GetElementName(int index) {
    EdiSegment* segment = CurrentSegment();
    if (segment == nullptr) {
        return "";
    }
    // Set on every call and before the name is asked for, so that a changed setting counts at
    // once.
    segment->SetUseSchemaNames(UsesSchemaIds());
    const EdiElement element = segment->GetElement(index);
    return element ? TextOf(element.GetName()) : "";
}

const char* ReaderCore::GetElementDataType(int index) {
    const EdiElement element = ElementAt(index);
    return DataTypeOf(element ? element.Definition() : nullptr);
}

const char* ReaderCore::GetElementDescription(int index) {
    const EdiElement element = ElementAt(index);
    return DescriptionOf(element ? element.Definition() : nullptr);
}

const char* ReaderCore::GetElementSchemaName(int index) {
    const EdiElement element = ElementAt(index);
    return SchemaNameOf(element ? element.Definition() : nullptr);
}

int ReaderCore::GetElementRepeatCount(int index) {
    const EdiElement element = ElementAt(index);
    const int count = element ? element.RepetitionCount() : 0;
    // A single occurrence is reported like a missing element: 1 becomes 0, while 3 stays 3.
    return count < 2 ? 0 : count;
}

int ReaderCore::GetElementRepeatIndex(int index) {
    const EdiSegment* segment = CurrentSegment();
    return segment == nullptr ? 0 : segment->SelectedRepeat(index);
}

int ReaderCore::SetElementRepeatIndex(int index, int repetition) {
    EdiSegment* segment = CurrentSegment();
    return segment == nullptr ? 0 : segment->SelectRepeat(index, repetition);
}

// --- The selected component of an element ---

EdiComponentValue ReaderCore::ComponentAt(int index) {
    const EdiElement element = ElementAt(index);
    // Elements that are not composite give an empty component here, and so an empty name and the
    // type None.
    return element && element.IsComposite() ? element.GetComponent(GetComponentIndex(index))
                                            : EdiComponentValue();
}

int ReaderCore::GetComponentCount(int index) {
    const EdiElement element = ElementAt(index);
    return element ? element.ComponentCount() : 0;
}

int ReaderCore::GetComponentIndex(int index) {
    const EdiSegment* segment = CurrentSegment();
    // The segment gives a negative number while no component has been chosen. Hosts see 0 then,
    // just as after choosing component 0, so GetComponentValue asks the segment itself to tell the
    // two apart.
    return segment == nullptr ? 0 : std::max(segment->SelectedComponent(index), 0);
}

int ReaderCore::SetComponentIndex(int index, int component) {
    EdiSegment* segment = CurrentSegment();
    return segment == nullptr ? 0 : segment->SelectComponent(index, component);
}

const char* ReaderCore::GetComponentName(int index) {
    const EdiComponentValue component = ComponentAt(index);
    return component ? TextOf(component.GetName()) : "";
}

BinaryText ReaderCore::GetComponentValue(int index) {
    const EdiElement element = ElementAt(index);
    if (!element) {
        return BinaryText("");
    }
    // Schemas call fields simple whose type differs from message to message, such as OBX-5.
    if (!element.IsComposite() && CurrentSegment()->SelectedComponent(index) < 0) {
        return BinaryText(element.Value());
    }
    // ComponentAt would refuse an element that the schema calls simple. Going to the element
    // directly lets a host that wrote ComponentIndex 1 read component 1 of such a field.
    const EdiComponentValue component = element.GetComponent(GetComponentIndex(index));
    return component ? BinaryText(component.Value()) : BinaryText("");
}

const char* ReaderCore::GetComponentDataType(int index) {
    const EdiComponentValue component = ComponentAt(index);
    return DataTypeOf(component ? component.Definition() : nullptr);
}

const char* ReaderCore::GetComponentDescription(int index) {
    const EdiComponentValue component = ComponentAt(index);
    return DescriptionOf(component ? component.Definition() : nullptr);
}

const char* ReaderCore::GetComponentSchemaName(int index) {
    const EdiComponentValue component = ComponentAt(index);
    return SchemaNameOf(component ? component.Definition() : nullptr);
}
