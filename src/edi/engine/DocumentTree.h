// The document that a reader keeps of what it parsed: interchanges, groups, transactions, loops and
// segments, below one root.
//
// Nodes and their segments lie in arenas, one for each subtree that can be replaced as a whole, so
// that it goes at once. A replaced subtree that holds the selected node is cut from its parent and
// stays until the selection leaves it.
#pragma once

#include <cstddef>
#include <memory>
#include <string_view>
#include <vector>

#include "edi/engine/EdiSegment.h"

enum class BuildDom : int {
    Document,     // everything
    Interchange,  // the latest interchange
    Transaction,  // the latest interchange, group and transaction
    Nothing,
};

// The numbers are those that hosts get as the type of a node.
enum class DomNodeKind : int {
    Root = 0,
    Interchange = 1,
    Group = 2,
    Transaction = 3,
    Segment = 7,
    Loop = 8
};

// Memory of one replaceable subtree. Nothing in it has a destructor.
class DomArena {
public:
    void* Allocate(std::size_t size);
    std::size_t Used() const { return used_; }

private:
    std::vector<std::unique_ptr<std::byte[]>> blocks_;
    std::size_t used_ = 0;
};

struct DomNode {
    DomNodeKind kind;
    int childCount;
    DomNode* parent;
    DomNode* previous;
    DomNode* next;
    DomNode* firstChild;
    DomNode* lastChild;
    std::string_view name;  // "IX", "FG", "TX", the loop, or the segment's name in the schema
    std::string_view tag;
    const void* segment;  // as EdiSegment::Store left it; null for loops and the root

    bool MatchesName(std::string_view other) const;  // any case; empty and "*" match every node
};

class DocumentTree {
public:
    DocumentTree();
    ~DocumentTree();

    // Forgets everything, the root included.
    void Clear();
    const DomNode* Root() const { return root_; }
    const DomNode* Selected() const { return selected_; }
    void Select(const DomNode* node);

    // The structure as the parser reports it. New nodes go into the current container.
    void StartContainer(DomNodeKind kind, const EdiSegment& header, BuildDom mode);
    void StartLoop(std::string_view name);
    void AddSegment(const EdiSegment& segment);
    // Leaves the nearest container of that kind; a stray end changes nothing.
    void EndContainer(DomNodeKind kind);

    // The n-th child (from 1) that matches the name, counted from the end when asked to.
    const DomNode* FindChild(const DomNode& parent, std::string_view name, int n,
                             bool fromEnd) const;

private:
    struct Subtree;

    DomNode* root_ = nullptr;
    DomNode* current_ = nullptr;
    const DomNode* selected_ = nullptr;
    std::vector<std::unique_ptr<Subtree>> subtrees_;
};
