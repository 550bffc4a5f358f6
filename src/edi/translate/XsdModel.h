// What the XSD says about a transaction set or an envelope segment, before it becomes text: a tree
// of XML elements. A schema may not define one name twice in the same place, so those of one name
// are merged into one that accepts what each of them does.
#pragma once

#include <map>
#include <string>
#include <vector>

// The limits of a value's length.
struct XsdTypeEntry {
    // Limits that make no sense count as missing.
    XsdTypeEntry(int minimum, int maximum);

    int minLength;
    int maxLength;  // -1 for none

    bool IsPlain() const { return minLength == 0 && maxLength == -1; }
    std::string TypeName() const;
    auto operator<=>(const XsdTypeEntry&) const = default;
};

struct XsdNode {
    enum class Kind { Value, Composite, Segment, Loop, Anything };

    Kind kind = Kind::Anything;
    std::string name = {};
    int minOccurs = 1;
    int maxOccurs = 1;  // below 1: no limit

    XsdTypeEntry lengths{0, -1};
    bool isNillable = false;
    bool mayBeEmpty = false;    // in spite of its lengths or its required children
    bool isSeparate = false;    // documents may say repeat="false"
    std::string originalTag{};  // of a segment that documents name otherwise

    bool hasFreeOrder = false;  // of the children

    const std::vector<XsdNode>& Children() const { return children_; }
    // Behind the others, or merged with the one of its name; their order is then free.
    void Add(XsdNode child);
    void Merge(XsdNode other);

private:
    void MergeChildren(XsdNode other);

    std::vector<XsdNode> children_;
    std::map<std::string, std::size_t> childByName_;
};
