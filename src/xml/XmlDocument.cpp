/*
 * Builds, walks and cuts a document kept as consecutive records in block_. An element is followed
 * by its attributes, then its children with their namespace records, and last its text. The parser
 * side appends in that order, with open_ holding the elements not yet closed; CloseElement fills
 * in what is known only at the end. Walking adds record sizes or follows kNextSibling, and
 * ElementFrom decides whether the place reached is an element of the wanted parent. CutRecords
 * closes the gap after a removal and corrects the offsets behind it.
 */
#include "xml/XmlDocument.h"

#include <algorithm>

using namespace xml;

const char* XmlErrorText(int code) {
    static constexpr Failure kFailures[] = {
        kOutOfMemory,     kUnbalancedTag,   kUnknownElementPrefix, kUnknownAttributePrefix,
        kInvalidMarkup,   kInvalidEndState, kUnbalancedDocument,   kInvalidXPath,
        kNoSuchChild,     kWrongTopElement, kNoDocumentTree,       kSeveralRoots,
        kTextOutsideRoot, kNoSubtree,
    };
    for (const Failure& failure : kFailures) {
        if (failure.code == code) {
            return failure.text;
        }
    }
    return "xmlpimpl: unknown error";
}

// --- Records. ---

void XmlDocument::ClearDocument() {
    selection_ = 0;
    root_ = 0;
    cursor_ = {};
    elements_.clear();
    open_.clear();
    xpath_.Recycle();
    // Has to be emptied before the append, so that the namespace record lands at offset 0 and no
    // element can start there.
    block_.Recycle();
    // Offset 0 means "none", and is the namespace of names that have none: an empty one.
    (void)AppendNamespace({}, {});  // fits into the block without growing it
}

void XmlDocument::WipeDocument() {
    // Overwrites the content while the block still has it; ClearDocument then sets up the empty
    // document.
    block_.Wipe();
    ClearDocument();
}

int XmlDocument::AppendRecord(char kind, std::uint64_t size, std::uint32_t& record) {
    // Rounds up to a multiple of 4, so 61 becomes 64. The stored size includes the padding, and
    // adding it to the offset gives the next record.
    size = (size + 3) / 4 * 4;
    record = BlockEnd();
    // Callers count on zeros in the new bytes: PutText writes no terminators, and fields such as
    // kNextSibling and kText mean "none" while they are 0.
    RETURN_IF_ERROR(block_.Resize(static_cast<std::int64_t>(record + size)));
    block_.Data()[record] = kind;
    Store(record, kSize, static_cast<std::uint32_t>(size));
    return 0;
}

void XmlDocument::PutText(std::uint32_t record, std::uint32_t& field, std::string_view text) {
    // An empty view may hold a null pointer, which memcpy must not get even for zero bytes.
    if (!text.empty()) {
        std::memcpy(block_.Data() + record + field, text.data(), text.size());
    }
    // Moves past the text and its terminator, so that a second call puts its text right behind the
    // first.
    field += static_cast<std::uint32_t>(text.size()) + 1;
}

// The texts must not lie in block_ themselves, because growing the block may move it before they
// are copied.
int XmlDocument::AppendNamespace(std::string_view prefix, std::string_view uri) {
    std::uint32_t record = 0;
    RETURN_IF_ERROR(AppendRecord(kNamespaceKind, 14 + prefix.size() + uri.size(), record));
    std::uint32_t field = kPrefix;
    PutText(record, field, prefix);
    PutText(record, field, uri);
    return 0;
}

int XmlDocument::AppendElement(const ElementStart& start) {
    std::uint32_t element = 0;
    RETURN_IF_ERROR(AppendRecord(kElementKind, 57 + start.name.size(), element));
    // ChildCountOf reads ~0U as -1, which tells <a/> from <a></a> with its 0.
    Store(element, kChildCount, start.empty ? ~0U : 0);
    Store(element, kParent, open_.empty() ? 0 : open_.back());
    Store(element, kElementNamespace, start.namespaceRecord);
    Store(element, kNamespacesInScope, start.namespacesInScope);
    Store(element, kFirstRecord, start.firstRecord);
    Store(element, kTagStart, start.tagStart);
    Store(element, kContentStart, start.contentStart);
    std::uint32_t field = kElementName;
    PutText(element, field, start.name);
    // The first element becomes the root. Later ones at the top have parent 0 as well and are its
    // siblings.
    if (root_ == 0) {
        root_ = element;
    }
    // Offsets grow with each append, which keeps elements_ sorted for the binary search in
    // IsElement.
    elements_.push_back(element);
    open_.push_back(element);
    return 0;
}

// Must run before any child or text of the element is appended, since AttributeAt and FirstChildOf
// expect the attributes directly behind the element.
int XmlDocument::AppendAttribute(std::uint32_t namespaceRecord, std::string_view name,
                                 std::string_view value) {
    std::uint32_t record = 0;
    RETURN_IF_ERROR(AppendRecord(kAttributeKind, 14 + name.size() + value.size(), record));
    Store(record, kAttributeNamespace, namespaceRecord);
    std::uint32_t field = kAttributeName;
    PutText(record, field, name);
    PutText(record, field, value);
    const std::uint32_t element = open_.back();
    Store(element, kAttributeCount, Load(element, kAttributeCount) + 1);
    return 0;
}

int XmlDocument::CloseElement(std::string_view text, std::uint32_t contentEnd,
                              std::uint32_t elementEnd) {
    // There must be an open element. If the text record cannot be appended, the element stays
    // open.
    const std::uint32_t element = open_.back();
    if (!text.empty()) {
        std::uint32_t record = 0;
        RETURN_IF_ERROR(AppendRecord(kTextKind, 9 + text.size(), record));
        std::uint32_t field = kTextContent;
        PutText(record, field, text);
        Store(element, kText, record);
    }
    // The place where a sibling would start, whether or not one follows. In <a><b/><c/></a>, the
    // value of b leads to c, while that of c leads to no child of a and ends the walk.
    Store(element, kNextSibling, BlockEnd());
    Store(element, kContentEnd, contentEnd);
    Store(element, kElementEnd, elementEnd);
    open_.pop_back();
    if (!open_.empty()) {
        // A child is counted when it closes, so ChildAt does not reach one that is still open.
        Store(open_.back(), kChildCount, Load(open_.back(), kChildCount) + 1);
    }
    selection_ = element;
    return 0;
}

bool XmlDocument::GetInputRange(InputRange& range) const {
    // kElementEnd stays 0 until CloseElement stores it.
    if (selection_ == 0 || Load(selection_, kElementEnd) == 0) {
        return false;
    }
    range = {Load(selection_, kTagStart), Load(selection_, kContentStart),
             Load(selection_, kContentEnd), Load(selection_, kElementEnd)};
    return true;
}

const char* XmlDocument::TextBehind(std::uint32_t record, std::uint32_t field) const {
    const char* const text = At(record, field);
    return text + std::strlen(text) + 1;
}

// --- The selected element. ---

const char* XmlDocument::GetLocalName() const {
    return selection_ == 0 ? kEmptyText : NameOf(selection_);
}

const char* XmlDocument::GetPrefix() const {
    return selection_ == 0 ? kEmptyText : PrefixOf(selection_);
}

const char* XmlDocument::GetNamespaceURI() const {
    // An element without a namespace refers to offset 0, whose record holds two empty texts, so it
    // needs no case of its own.
    return selection_ == 0 ? kEmptyText : UriOf(selection_);
}

ByteString XmlDocument::GetQualifiedName() const {
    ByteString name(GetPrefix());
    if (!name.IsEmpty()) {
        (void)name.AppendChar(':');
    }
    (void)name.AppendStr(GetLocalName());
    return name;
}

ByteString XmlDocument::GetUriQualifiedName() const {
    // No separator is added: "urn:x" and "item" give "urn:xitem".
    ByteString name(GetNamespaceURI());
    (void)name.AppendStr(GetLocalName());
    return name;
}

const char* XmlDocument::GetText() const {
    // The text is stored on closing, so an open element has none yet.
    const std::uint32_t text = selection_ == 0 ? 0 : Load(selection_, kText);
    return text == 0 ? kEmptyText : At(text, kTextContent);
}

int XmlDocument::GetChildCount() const {
    return selection_ == 0 ? 0 : ChildCountOf(selection_);
}

int XmlDocument::GetAttributeCount() const {
    return selection_ == 0 ? 0 : static_cast<int>(Load(selection_, kAttributeCount));
}

std::uint32_t XmlDocument::AttributeAt(int index) const {
    if (index < 0 || index >= XmlDocument::GetAttributeCount()) {
        return 0;
    }
    std::uint32_t record = selection_;
    // Index 0 takes one step, from the element to its first attribute; index 2 takes three.
    for (int i = 0; i <= index; ++i) {
        record += Load(record, kSize);
    }
    return record;
}

const char* XmlDocument::GetAttributeName(int index) const {
    const std::uint32_t attribute = AttributeAt(index);
    return attribute == 0 ? nullptr : At(attribute, kAttributeName);
}

const char* XmlDocument::GetAttributeValue(int index) const {
    const std::uint32_t attribute = AttributeAt(index);
    return attribute == 0 ? nullptr : TextBehind(attribute, kAttributeName);
}

// --- Walking. ---

std::uint32_t XmlDocument::ElementFrom(std::uint32_t record, std::uint32_t parent) const {
    // Namespace records may stand before an element and are stepped over. The parent test below
    // keeps the next element of an outer level from passing as a sibling.
    while (record < BlockEnd() && *At(record, 0) == kNamespaceKind) {
        record += Load(record, kSize);
    }
    const bool found =
        record < BlockEnd() && *At(record, 0) == kElementKind && Load(record, kParent) == parent;
    return found ? record : 0;
}

std::uint32_t XmlDocument::FirstChildOf(std::uint32_t element) const {
    std::uint32_t record = element + Load(element, kSize);
    for (std::uint32_t i = Load(element, kAttributeCount); i > 0; --i) {
        record += Load(record, kSize);
    }
    return ElementFrom(record, element);
}

std::uint32_t XmlDocument::NextSiblingOf(std::uint32_t element) const {
    const std::uint32_t next = Load(element, kNextSibling);
    // An open element has 0 here, and nothing behind it yet.
    return next == 0 ? 0 : ElementFrom(next, Load(element, kParent));
}

std::uint32_t XmlDocument::ChildAt(std::uint32_t element, int number) {
    if (number < 1 || number > ChildCountOf(element)) {
        return 0;
    }
    // The cursor moves forward only. Asking for child 3 after child 2 takes one step, but child 1
    // after child 3 starts over at the first.
    if (cursor_.parent != element || cursor_.number > number) {
        cursor_ = {element, FirstChildOf(element), 1};
    }
    while (cursor_.child != 0 && cursor_.number < number) {
        cursor_.child = NextSiblingOf(cursor_.child);
        ++cursor_.number;
    }
    const std::uint32_t child = cursor_.child;
    // A chain shorter than the child count must not be resumed, so the cursor is dropped.
    if (child == 0) {
        cursor_ = {};
    }
    return child;
}

int XmlDocument::CountRoots() const {
    int count = 0;
    for (std::uint32_t element = root_; element != 0; element = NextSiblingOf(element)) {
        ++count;
    }
    return count;
}

bool XmlDocument::IsElement(std::uint32_t offset) const {
    return std::binary_search(elements_.begin(), elements_.end(), offset);
}

int XmlDocument::Select(std::uint32_t element) {
    // In an empty document root_ is 0 too, so this clears the selection and still returns 0.
    if (element == 0) {
        element = root_;
    } else if (!IsElement(element)) {
        return kInvalidXPath.code;
    }
    selection_ = element;
    return 0;
}

int XmlDocument::SelectChild(int number) {
    // Without a selection the step starts at the root, so number 1 is the root's first child.
    const std::uint32_t parent = selection_ == 0 ? root_ : selection_;
    const std::uint32_t child = parent == 0 ? 0 : ChildAt(parent, number);
    return child == 0 ? kInvalidXPath.code : Select(child);
}

int XmlDocument::SelectNextSibling() {
    const std::uint32_t element = selection_ == 0 ? root_ : selection_;
    const std::uint32_t next = element == 0 ? 0 : NextSiblingOf(element);
    return next == 0 ? kInvalidXPath.code : Select(next);
}

int XmlDocument::SelectParent() {
    const std::uint32_t parent = selection_ == 0 ? 0 : Load(selection_, kParent);
    // A parent of 0 has to be caught here, because Select would take it as a request for the root.
    return parent == 0 ? kNoSuchChild.code : Select(parent);
}

// --- Removal. ---

int XmlDocument::RemoveChildren(std::uint32_t child) {
    if (selection_ == 0 ||
        (child != 0 && (!IsElement(child) || Load(child, kParent) != selection_))) {
        return kInvalidXPath.code;
    }
    // Children lie next to each other in the block, so one range covers them all. The element's
    // own text is stored behind them and stays.
    const std::uint32_t first = child == 0 ? FirstChildOf(selection_) : child;
    if (first == 0) {
        return 0;
    }
    std::uint32_t last = first;
    if (child == 0) {
        for (std::uint32_t next = first; next != 0; next = NextSiblingOf(next)) {
            last = next;
        }
    }
    const std::uint32_t end = Load(last, kNextSibling);
    if (end == 0) {
        return kInvalidXPath.code;  // still open
    }
    CutRecords(first, end);
    // The selected element lies before the cut, so its offset still holds.
    Store(selection_, kChildCount, child == 0 ? 0 : Load(selection_, kChildCount) - 1);
    return 0;
}

void XmlDocument::CutRecords(std::uint32_t begin, std::uint32_t end) {
    const std::uint32_t length = end - begin;
    std::memmove(block_.Data() + begin, block_.Data() + end, BlockEnd() - end);
    (void)block_.SetLength(BlockEnd() - length);  // shrinking needs no memory
    cursor_ = {};
    elements_.clear();
    for (std::uint32_t record = 0; record < BlockEnd(); record += Load(record, kSize)) {
        // Offsets from the end of the cut onwards move down by its length. With a cut from 100 to
        // 160, 200 becomes 140, 160 becomes 100, and 40 stays.
        const auto shift = [&](std::uint32_t field) {
            const std::uint32_t offset = Load(record, field);
            if (offset >= end) {
                Store(record, field, offset - length);
            }
        };
        const char kind = *At(record, 0);
        if (kind == kElementKind) {
            // Rebuilt in block order, which keeps the list sorted.
            elements_.push_back(record);
            // These fields hold block offsets. The tag and content positions refer to the input
            // and must not be shifted.
            for (const std::uint32_t field :
                 {kNextSibling, kParent, kElementNamespace, kFirstRecord, kText}) {
                shift(field);
            }
        } else if (kind != kTextKind) {
            // Namespace and attribute records keep their one offset in the same place, so a single
            // shift serves both kinds.
            static_assert(static_cast<int>(kAttributeNamespace) == static_cast<int>(kScopeEnd));
            shift(kScopeEnd);
        }
    }
}
