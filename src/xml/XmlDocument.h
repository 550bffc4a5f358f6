// A parsed document: one growing block of records that refer to each other by offset, with one
// selected element.
//
// Since no record holds an address, the block is saved and loaded as it is (DOM files, compiled
// schemas). Parser and loader append and check the records; everything here trusts them, except
// that an element is only ever reached from its own parent: that keeps walks over a damaged file
// finite. Texts that are handed out live until the document changes.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "runtime/ByteString.h"
#include "runtime/io/File.h"
#include "xml/XmlErrors.h"
#include "xml/XmlRecords.h"

class XmlDocument {
public:
    XmlDocument() { ClearDocument(); }
    XmlDocument(const XmlDocument&) = delete;
    XmlDocument& operator=(const XmlDocument&) = delete;

    bool HasRoot() const { return root_ != 0; }
    int CountRoots() const;

    // --- The selected element. Without one, texts are empty and counts 0. ---
    const char* GetLocalName() const;
    const char* GetPrefix() const;
    const char* GetNamespaceURI() const;
    ByteString GetQualifiedName() const;     // with its prefix, if it has one
    ByteString GetUriQualifiedName() const;  // the URI, directly followed by the local name
    const char* GetText() const;
    int GetChildCount() const;  // -1 for <a/>
    int GetAttributeCount() const;
    const char* GetAttributeName(int index) const;  // without prefix; null outside the list
    const char* GetAttributeValue(int index) const;

    // --- Selection. These return 0, 207 or 208; a failure changes nothing. ---
    std::uint32_t Selection() const { return selection_; }
    // 0 selects the root. Every offset that is not the start of an element is refused.
    [[nodiscard]] int Select(std::uint32_t element);
    [[nodiscard]] int SelectChild(int number);  // from 1
    [[nodiscard]] int SelectNextSibling();
    [[nodiscard]] int SelectParent();
    // The n-th child that the step names: by URI and local name, prefix and local name, or local
    // name alone.
    [[nodiscard]] int FindChild(std::string_view name, int number = 1);

    // --- Paths: /a/p:b[2]/[3]/../c[@k='v'], [last()-1], /[lastUnclosed()], *offset. ---
    // A failure leaves the selection where the walk stopped. 210 without a root.
    [[nodiscard]] int SelectXPath(std::string_view path);
    // The path of the last selection by path, in its plain form.
    const char* XPath() const { return xpath_.Data(); }
    // Whether the path leads to an element; the selection stays. False for the empty path.
    bool HasXPath(std::string_view path);

    // Deletes a child of the selected element, or all of them for 0.
    [[nodiscard]] int RemoveChildren(std::uint32_t child);

    // --- The block as a file. ---
    // The codes of File; -1 for a file that is too short, and -2 for one that is no document.
    [[nodiscard]] int LoadBlock(File& file);
    [[nodiscard]] int WriteBlock(File& file) const;

protected:
    struct ElementStart {
        std::string_view name;
        std::uint32_t namespaceRecord = 0;
        std::uint32_t namespacesInScope = 0;
        std::uint32_t firstRecord = 0;
        std::uint32_t tagStart = 0;
        std::uint32_t contentStart = 0;
        bool empty = false;
    };

    // --- Building, by the parser. 200 when the block cannot grow. ---
    void ClearDocument();
    void WipeDocument();
    std::uint32_t BlockEnd() const { return static_cast<std::uint32_t>(block_.Length()); }
    [[nodiscard]] int AppendNamespace(std::string_view prefix, std::string_view uri);
    [[nodiscard]] int AppendElement(const ElementStart& start);  // and opens it
    // Adds to the element that was appended last.
    [[nodiscard]] int AppendAttribute(std::uint32_t namespaceRecord, std::string_view name,
                                      std::string_view value);
    // Closes the innermost open element, and selects it.
    [[nodiscard]] int CloseElement(std::string_view text, std::uint32_t contentEnd,
                                   std::uint32_t elementEnd);
    void CloseNamespace(std::uint32_t record) { Store(record, xml::kScopeEnd, BlockEnd()); }
    // The input positions of the selected element; false when it is open or none is selected.
    struct InputRange {
        std::uint32_t tagStart, contentStart, contentEnd, elementEnd;
    };
    bool GetInputRange(InputRange& range) const;

private:
    struct PathStep;

    const char* At(std::uint32_t record, std::uint32_t field) const {
        return block_.Data() + record + field;
    }
    std::uint32_t Load(std::uint32_t record, std::uint32_t field) const {
        return xml::LoadNumber(At(record, field));
    }
    void Store(std::uint32_t record, std::uint32_t field, std::uint32_t value) {
        xml::StoreNumber(block_.Data() + record + field, value);
    }
    int ChildCountOf(std::uint32_t element) const {
        return static_cast<std::int32_t>(Load(element, xml::kChildCount));
    }
    // The second text of a record, behind the one at the field.
    const char* TextBehind(std::uint32_t record, std::uint32_t field) const;
    const char* NameOf(std::uint32_t element) const { return At(element, xml::kElementName); }
    const char* PrefixOf(std::uint32_t element) const {
        return At(Load(element, xml::kElementNamespace), xml::kPrefix);
    }
    const char* UriOf(std::uint32_t element) const {
        return TextBehind(Load(element, xml::kElementNamespace), xml::kPrefix);
    }
    std::uint32_t AttributeAt(int index) const;  // 0 outside the list

    // 0 when there is none.
    std::uint32_t ElementFrom(std::uint32_t record, std::uint32_t parent) const;
    std::uint32_t FirstChildOf(std::uint32_t element) const;
    std::uint32_t NextSiblingOf(std::uint32_t element) const;
    std::uint32_t ChildAt(std::uint32_t element, int number);
    bool IsElement(std::uint32_t offset) const;
    std::uint32_t LastUnclosed() const { return open_.empty() ? root_ : open_.back(); }

    [[nodiscard]] int AppendRecord(char kind, std::uint64_t size, std::uint32_t& record);
    void CutRecords(std::uint32_t begin, std::uint32_t end);
    void PutText(std::uint32_t record, std::uint32_t& field, std::string_view text);

    // Paths: XmlDocumentPath.cpp.
    int SelectByOffset(std::string_view digits);
    int SelectTop(std::string_view step);
    bool MatchesTop(std::string_view name) const;
    int SelectStep(std::string_view step);
    int SelectPosition(std::string_view position);
    int SelectNamed(std::string_view step);
    int FindMatch(const PathStep& step);
    bool HasAttribute(std::uint32_t element, const PathStep& step) const;
    int LeaveElement();
    int AppendToXPath(std::string_view name, int number);

    // Files: XmlDocumentFile.cpp.
    class BlockCheck;

    // Stepping by number resumes here, so that a loop over all children stays linear.
    struct ChildCursor {
        std::uint32_t parent = 0;
        std::uint32_t child = 0;
        int number = 0;
    };

    ByteString block_;
    std::uint32_t selection_ = 0;
    std::uint32_t root_ = 0;
    std::vector<std::uint32_t> elements_;  // where the elements start, in order
    std::vector<std::uint32_t> open_;      // the open elements while parsing, innermost last
    ChildCursor cursor_;
    ByteString xpath_;
};
