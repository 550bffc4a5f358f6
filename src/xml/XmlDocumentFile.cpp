// The block as a file: two bytes of magic, the offset of the root, and the block itself.
#include <algorithm>

#include "xml/ResourceTable.h"
#include "xml/XmlDocument.h"

using namespace xml;

namespace {

constexpr int kTooShort = -1;
constexpr int kNoDocument = -2;
constexpr int kHeaderSize = 6;
constexpr char kMagic[2] = {7, 1};

}  // namespace

// Checks the records of a block once, so that nothing has to check them again.
class XmlDocument::BlockCheck {
public:
    explicit BlockCheck(XmlDocument& document)
        : document_(document), kinds_(document.BlockEnd() / 4) {}

    // Fills the list of the elements.
    bool Run(std::uint32_t root) {
        return FindRecords() &&
               (root == 0 ||
                (KindAt(root) == kElementKind && document_.Load(root, kParent) == 0)) &&
               std::all_of(document_.elements_.begin(), document_.elements_.end(),
                           [&](std::uint32_t element) { return CheckElement(element); });
    }

private:
    // The kind of the record that starts there; 0 when none does.
    char KindAt(std::uint32_t offset) const {
        return offset % 4 == 0 && offset / 4 < kinds_.size() ? kinds_[offset / 4] : '\0';
    }

    bool FindRecords() {
        const std::uint32_t end = document_.BlockEnd();
        std::uint32_t record = 0;
        while (record < end) {
            const std::uint32_t left = end - record;
            if (left < kScopeEnd + 4) {
                return false;
            }
            const std::uint32_t size = document_.Load(record, kSize);
            const char kind = *document_.At(record, 0);
            if (size % 4 != 0 || size > left || !HasTexts(record, size, kind)) {
                return false;
            }
            kinds_[record / 4] = kind;
            if (kind == kElementKind) {
                document_.elements_.push_back(record);
            }
            record += size;
        }
        // Offset 0 stands for the empty namespace.
        return KindAt(0) == kNamespaceKind && CheckOffsets();
    }

    // Whether the record has room for its fields and holds the ends of all its texts.
    bool HasTexts(std::uint32_t record, std::uint32_t size, char kind) const {
        std::uint32_t field = kTextContent;
        int texts = 1;
        switch (kind) {
            case kElementKind:
                field = kElementName;
                break;
            case kAttributeKind:
            case kNamespaceKind:
                field = kAttributeName;
                texts = 2;
                break;
            case kTextKind:
                break;
            default:
                return false;
        }
        if (size <= field) {
            return false;
        }
        const char* const text = document_.At(record, field);
        return std::count(text, document_.At(record, size), '\0') >= texts;
    }

    // Whether attributes and namespaces point to namespaces and ends of scope.
    bool CheckOffsets() const {
        for (std::uint32_t record = 0; record < document_.BlockEnd();
             record += document_.Load(record, kSize)) {
            const char kind = KindAt(record);
            if (kind == kAttributeKind &&
                KindAt(document_.Load(record, kAttributeNamespace)) != kNamespaceKind) {
                return false;
            }
            if (kind == kNamespaceKind && !IsLaterOrNone(record, kScopeEnd)) {
                return false;
            }
        }
        return true;
    }

    bool IsLaterOrNone(std::uint32_t record, std::uint32_t field) const {
        const std::uint32_t offset = document_.Load(record, field);
        return offset == 0 || offset == document_.BlockEnd() ||
               (offset > record && KindAt(offset) != 0);
    }

    bool CheckElement(std::uint32_t element) const {
        const std::uint32_t parent = document_.Load(element, kParent);
        const std::uint32_t text = document_.Load(element, kText);
        return IsLaterOrNone(element, kNextSibling) &&
               (parent == 0 || (parent < element && KindAt(parent) == kElementKind)) &&
               KindAt(document_.Load(element, kElementNamespace)) == kNamespaceKind &&
               (text == 0 || KindAt(text) == kTextKind) && HasItsAttributes(element);
    }

    // Attributes are found by walking over those before them, so there may only be as many as the
    // parser accepts.
    bool HasItsAttributes(std::uint32_t element) const {
        std::uint32_t count = 0;
        for (std::uint32_t record = element + document_.Load(element, kSize);
             KindAt(record) == kAttributeKind; record += document_.Load(record, kSize)) {
            ++count;
        }
        return count == document_.Load(element, kAttributeCount) &&
               count <= ResourceTable::kMaxCount;
    }

    XmlDocument& document_;
    std::vector<char> kinds_;  // for every four bytes of the block
};

int XmlDocument::LoadBlock(File& file) {
    ClearDocument();
    const std::int64_t size = file.GetSize();
    if (size < kHeaderSize) {
        return kTooShort;
    }
    char header[kHeaderSize];
    RETURN_IF_ERROR(file.ReadExact(header, kHeaderSize));
    if (!std::equal(kMagic, kMagic + sizeof kMagic, header)) {
        return kNoDocument;
    }
    const std::uint32_t root = LoadNumber(header + sizeof kMagic);
    if (size == kHeaderSize) {
        return root == 0 ? 0 : kNoDocument;
    }
    int code = block_.SetLength(size - kHeaderSize);
    if (code == 0) {
        code = file.ReadExact(block_.Data(), block_.Length());
    }
    if (code == 0 && !BlockCheck(*this).Run(root)) {
        code = kNoDocument;
    }
    if (code != 0) {
        ClearDocument();
        return code;
    }
    root_ = root;
    return 0;
}

int XmlDocument::WriteBlock(File& file) const {
    char header[kHeaderSize];
    std::copy(kMagic, kMagic + sizeof kMagic, header);
    StoreNumber(header + sizeof kMagic, root_);
    RETURN_IF_ERROR(file.Write(header, kHeaderSize));
    return file.Write(block_.View());
}
