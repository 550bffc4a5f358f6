// The document that a reader keeps of what it parsed: interchanges, groups, transactions, loops and
// segments, below one root.
//
// A node is one record in an arena, with its packed segment behind it. When the children of a
// container are replaced, those that follow get an arena of their own, so that each later
// generation goes at once. One that holds the selected node stays until the selection leaves it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "edi/engine/segments/EdiSegment.h"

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

struct DomContainer;

struct DomNode {
    DomContainer* parent;  // null for the root, and where a replaced subtree was cut off
    DomNode* next;
    DomNodeKind kind;

    const DomNode* Parent() const;
    const DomNode* FirstChild() const;
    int ChildCount() const;
    // As EdiSegment::Store left it: the segment, or the header of an envelope node. Null for loops
    // and the root.
    const void* Segment() const;
    // What element predicates of paths look at: the header, or the first segment of a loop.
    const void* KeySegment() const;
    // "IX", "FG", "TX", the loop, or the segment's name in the schema. NUL-ended, like the tag.
    std::string_view Name() const;
    std::string_view Tag() const;
    // Name or tag in any case; empty and "*" match every node. The root is "root" alone.
    bool MatchesName(std::string_view name) const;
};

// Memory that goes at once. Nothing in it has a destructor.
class DomArena {
public:
    explicit DomArena(DomArena* outer) : outer_(outer) {}

    void* Allocate(std::size_t size);
    DomArena* Outer() const { return outer_; }
    // Arenas of later generations below the nodes of this one.
    DomArena& AddInner();
    std::unique_ptr<DomArena> TakeInner(const DomArena& inner);

private:
    struct FreeBlock {
        bool isLarge;
        void operator()(std::byte* block) const;
    };

    DomArena* outer_;
    std::byte* free_ = nullptr;
    std::size_t freeSize_ = 0;
    std::size_t blockSize_ = 2048;  // of the next block; each is larger than the one before
    std::vector<std::unique_ptr<std::byte, FreeBlock>> blocks_;
    std::vector<std::unique_ptr<DomArena>> inner_;
};

class DocumentTree {
public:
    DocumentTree();
    ~DocumentTree();

    // Forgets everything, the root included.
    void Clear();
    const DomNode* Root() const;
    const DomNode* Selected() const { return selected_; }
    void Select(const DomNode* node);

    // The structure as the parser reports it. Each kind of envelope has its level: a missing
    // trailer does not put a transaction into the one before it.
    void StartContainer(DomNodeKind kind, const EdiSegment& header, BuildDom mode);
    // The name is borrowed from the schema.
    void StartLoop(std::string_view name);
    void EndLoop();
    void AddSegment(const EdiSegment& segment);
    // Leaves the nearest container of that kind; a stray end changes nothing.
    void EndContainer(DomNodeKind kind);

    // The n-th child (from 1) that matches the name, counted from the end when asked to. Hosts loop
    // over n, so what a search found is kept for the next one.
    const DomNode* FindChild(const DomNode& parent, std::string_view name, std::uint64_t n,
                             bool fromEnd) const;

private:
    // What the searches for one name among the children of one container have passed so far.
    struct ChildIndex {
        std::vector<const DomNode*> found;
        const DomNode* last = nullptr;  // the child that was looked at last
        bool isInUse = false;

        void Advance(const DomNode& parent, std::string_view name, std::size_t count);
    };

    DomContainer& Current();
    void Append(DomContainer& parent, DomNode& child);
    DomContainer& AddContainer(DomContainer& parent, DomNodeKind kind, const EdiSegment* header);
    void ReplaceChildren(DomContainer& parent);
    bool HoldsSelection(const DomArena& arena) const;
    ChildIndex& IndexOf(const DomNode& parent, std::string_view name) const;

    std::unique_ptr<DomArena> arena_;
    DomContainer* root_ = nullptr;
    DomContainer* current_ = nullptr;
    const DomNode* selected_ = nullptr;
    const DomArena* selectedArena_ = nullptr;
    std::vector<std::unique_ptr<DomArena>> cutOff_;  // replaced, with the selected node
    mutable std::map<std::pair<const DomNode*, std::string>, ChildIndex> indexes_;
    mutable std::size_t newIndexes_ = 0;
};
