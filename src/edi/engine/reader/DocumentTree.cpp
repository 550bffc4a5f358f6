/*
 * Builds the tree from the parser's events and answers searches in it. Starts and ends of
 * containers move current_, the place where the next node is appended, and climb over levels that
 * were left open. Nodes are not freed one by one: each container names the arena for its children,
 * and replacing them swaps that arena for a new one. The selection decides whether a replaced
 * arena is freed at once or kept in cutOff_. Search results are kept between calls and hold plain
 * pointers to nodes, so they are dropped before nodes go.
 */
#include "edi/engine/reader/DocumentTree.h"

#include <algorithm>
#include <new>

#include "platform/system.h"
#include "runtime/text/TextHelpers.h"

// The container itself lies in the arena of its parent, and only what is below it in this one. So
// its children can go while it stays.
struct DomContainer : DomNode {
    DomNode* firstChild;
    DomNode* lastChild;
    DomArena* arena;  // of the children
    std::string_view loopName;
    int childCount;
};

// Goes on after the child where the last search stopped, so a loop over n passes each child once.
// This works because children are only appended: those added since then are found through the next
// pointer of the last one.
void DocumentTree::ChildIndex::Advance(const DomNode& parent, std::string_view name,
                                       std::size_t count) {
    const DomNode* child = last == nullptr ? parent.FirstChild() : last->next;
    for (; child != nullptr && found.size() < count; child = child->next) {
        last = child;
        if (child->MatchesName(name)) {
            found.push_back(child);
        }
    }
}

namespace {

// A multiple of the large page, so that Allocate takes blocks of this size from the large pages.
constexpr std::size_t kLargestBlock = 2 * platform::kLargePage;
// Searching so few children costs less than keeping what was found.
constexpr std::size_t kFewChildren = 32;
// After so many new indexes, those go that nobody has used since the last time.
constexpr std::size_t kIndexesPerSweep = 1024;

const DomContainer& AsContainer(const DomNode& node) {
    return static_cast<const DomContainer&>(node);
}

}  // namespace

// --- Nodes ---

const DomNode* DomNode::Parent() const {
    return parent;
}

const DomNode* DomNode::FirstChild() const {
    return kind == DomNodeKind::Segment ? nullptr : AsContainer(*this).firstChild;
}

int DomNode::ChildCount() const {
    return kind == DomNodeKind::Segment ? 0 : AsContainer(*this).childCount;
}

// The packed segment begins right behind the node. Containers are larger than plain nodes, so the
// kind decides where that is, and it has to match what AddSegment and AddContainer allocated.
const void* DomNode::Segment() const {
    switch (kind) {
        case DomNodeKind::Segment:
            return this + 1;
        case DomNodeKind::Root:
        case DomNodeKind::Loop:
            return nullptr;
        default:
            return &AsContainer(*this) + 1;
    }
}

const void* DomNode::KeySegment() const {
    if (kind != DomNodeKind::Loop) {
        return kind == DomNodeKind::Segment ? nullptr : Segment();
    }
    const DomNode* first = FirstChild();
    return first == nullptr ? nullptr : first->Segment();
}

std::string_view DomNode::Name() const {
    switch (kind) {
        case DomNodeKind::Interchange:
            return "IX";
        case DomNodeKind::Group:
            return "FG";
        case DomNodeKind::Transaction:
            return "TX";
        case DomNodeKind::Segment:
            return EdiSegment::StoredName(Segment());
        case DomNodeKind::Loop:
            return AsContainer(*this).loopName;
        default:
            return "";
    }
}

std::string_view DomNode::Tag() const {
    const void* segment = Segment();
    return segment == nullptr ? "" : EdiSegment::StoredTag(segment);
}

bool DomNode::MatchesName(std::string_view name) const {
    if (kind == DomNodeKind::Root) {
        return name == "root";
    }
    return name.empty() || name == "*" || EqualsNoCase(name, Name()) || EqualsNoCase(name, Tag());
}

// --- Memory ---

void DomArena::FreeBlock::operator()(std::byte* block) const {
    isLarge ? platform::FreeLargePages(block) : ::operator delete(block);
}

void* DomArena::Allocate(std::size_t size) {
    // Rounds up to a multiple of 8, so that the next node is aligned as well: 13 becomes 16, and
    // 16 stays 16.
    size = (size + 7) / 8 * 8;
    if (size > freeSize_) {
        // A request larger than the planned block gets a block of its own size. What was left of
        // the block before is not used any more.
        const std::size_t blockSize = std::max(size, blockSize_);
        const bool isLarge = blockSize % platform::kLargePage == 0;
        blocks_.emplace_back(
            static_cast<std::byte*>(isLarge ? platform::AllocateLargePages(blockSize)
                                            : ::operator new(blockSize)),
            FreeBlock{isLarge});
        free_ = blocks_.back().get();
        freeSize_ = blockSize;
        blockSize_ = std::min(blockSize_ * 2, kLargestBlock);
    }
    void* const memory = free_;
    free_ += size;
    freeSize_ -= size;
    return memory;
}

DomArena& DomArena::AddInner() {
    return *inner_.emplace_back(std::make_unique<DomArena>(this));
}

std::unique_ptr<DomArena> DomArena::TakeInner(const DomArena& inner) {
    // The latest one is the one that is replaced, unless the host changes BuildDOM all the time.
    const auto found = std::find_if(inner_.rbegin(), inner_.rend(),
                                    [&](const auto& each) { return each.get() == &inner; });
    std::unique_ptr<DomArena> taken = std::move(*found);
    // A reverse iterator's base is one element further on, so the step to the next one is needed
    // to erase the element that was found.
    inner_.erase(std::next(found).base());
    taken->outer_ = nullptr;
    return taken;
}

// --- The tree ---

DocumentTree::DocumentTree() = default;
DocumentTree::~DocumentTree() = default;

void DocumentTree::Clear() {
    indexes_.clear();
    selected_ = nullptr;
    selectedArena_ = nullptr;
    current_ = nullptr;
    root_ = nullptr;
    cutOff_.clear();
    arena_.reset();
}

const DomNode* DocumentTree::Root() const {
    return root_;
}

void DocumentTree::Select(const DomNode* node) {
    selected_ = node;
    // A node lies in the arena for its parent's children. For one whose parent was cut off, the
    // arena that was noted before stays.
    if (node != nullptr && node->parent != nullptr) {
        selectedArena_ = node->parent->arena;
    } else if (node == root_) {
        selectedArena_ = arena_.get();
    }
    if (cutOff_.empty()) {
        return;
    }
    // The top nodes of a replaced subtree have no parent, so climbing from inside one ends
    // somewhere other than root_.
    const DomNode* top = node;
    while (top != nullptr && top->parent != nullptr) {
        top = top->parent;
    }
    if (top == nullptr || top == root_) {
        // The indexes go first, as some may point to nodes in the arenas that are freed next.
        indexes_.clear();
        cutOff_.clear();
    }
}

// A parse may begin without tree, and a stray trailer may close more than was open.
DomContainer& DocumentTree::Current() {
    if (root_ == nullptr) {
        arena_ = std::make_unique<DomArena>(nullptr);
        root_ = new (arena_->Allocate(sizeof(DomContainer))) DomContainer{
            {nullptr, nullptr, DomNodeKind::Root}, nullptr, nullptr, arena_.get(), {}, 0};
        current_ = root_;
    }
    return *current_;
}

void DocumentTree::Append(DomContainer& parent, DomNode& child) {
    (parent.lastChild == nullptr ? parent.firstChild : parent.lastChild->next) = &child;
    parent.lastChild = &child;
    ++parent.childCount;
}

DomContainer& DocumentTree::AddContainer(DomContainer& parent, DomNodeKind kind,
                                         const EdiSegment* header) {
    const std::size_t headerSize = header == nullptr ? 0 : header->StoredSize();
    void* const memory = parent.arena->Allocate(sizeof(DomContainer) + headerSize);
    auto* const node =
        new (memory) DomContainer{{&parent, nullptr, kind}, nullptr, nullptr, parent.arena, {}, 0};
    if (header != nullptr) {
        header->Store(node + 1);
    }
    Append(parent, *node);
    return *node;
}

void DocumentTree::StartContainer(DomNodeKind kind, const EdiSegment& header, BuildDom mode) {
    DomContainer* parent = &Current();
    // The numbers of the envelope nodes grow with their level; loops are below them all.
    while (parent->kind >= kind) {
        // A transaction (3) that starts inside a loop (8) of an open transaction climbs past both
        // to the group (2) or whatever is above. The root has 0, so the climb ends there at the
        // latest.
        parent = parent->parent;
    }
    // With Transaction, a new container of any level replaces its siblings. With Interchange, only
    // a new interchange does, and groups and transactions add up below it.
    if (mode == BuildDom::Transaction ||
        (mode == BuildDom::Interchange && kind == DomNodeKind::Interchange)) {
        ReplaceChildren(*parent);
    }
    current_ = &AddContainer(*parent, kind, &header);
}

void DocumentTree::StartLoop(std::string_view name) {
    DomContainer& loop = AddContainer(Current(), DomNodeKind::Loop, nullptr);
    loop.loopName = name;
    current_ = &loop;
}

void DocumentTree::EndLoop() {
    if (Current().kind == DomNodeKind::Loop) {
        current_ = current_->parent;
    }
}

void DocumentTree::AddSegment(const EdiSegment& segment) {
    DomContainer& parent = Current();
    void* const memory = parent.arena->Allocate(sizeof(DomNode) + segment.StoredSize());
    auto* const node = new (memory) DomNode{&parent, nullptr, DomNodeKind::Segment};
    segment.Store(node + 1);
    Append(parent, *node);
}

void DocumentTree::EndContainer(DomNodeKind kind) {
    DomContainer* node = &Current();
    while (node != nullptr && node->kind != kind) {
        node = node->parent;
    }
    if (node != nullptr) {
        current_ = node->parent;
    }
}

bool DocumentTree::HoldsSelection(const DomArena& arena) const {
    const DomArena* outer = selected_ == nullptr ? nullptr : selectedArena_;
    while (outer != nullptr && outer != &arena) {
        outer = outer->Outer();
    }
    return outer != nullptr;
}

void DocumentTree::ReplaceChildren(DomContainer& parent) {
    indexes_.clear();
    DomArena& home = parent.parent == nullptr ? *arena_ : *parent.parent->arena;
    // The first generation shares the arena of its parent, so there is nothing to take out and its
    // memory stays until that arena goes. Later generations have their own.
    if (parent.arena != &home) {
        const bool holdsSelection = HoldsSelection(*parent.arena);
        std::unique_ptr<DomArena> replaced = home.TakeInner(*parent.arena);
        if (holdsSelection) {
            // Cuts the way up, so that Select can tell these nodes from those still in the tree.
            // Without the selection, the arena is freed at the end of this block instead.
            for (DomNode* child = parent.firstChild; child != nullptr; child = child->next) {
                child->parent = nullptr;
            }
            cutOff_.push_back(std::move(replaced));
        }
    }
    parent.arena = &home.AddInner();
    parent.firstChild = nullptr;
    parent.lastChild = nullptr;
    parent.childCount = 0;
}

// --- Searching ---

DocumentTree::ChildIndex& DocumentTree::IndexOf(const DomNode& parent,
                                                std::string_view name) const {
    const auto [entry, isNew] = indexes_.try_emplace({&parent, std::string(name)});
    entry->second.isInUse = true;
    // The new entry is marked before this, so it survives its own sweep. Clearing the marks
    // afterwards gives the others until the next sweep to be used again.
    if (isNew && ++newIndexes_ % kIndexesPerSweep == 0) {
        std::erase_if(indexes_, [](const auto& each) { return !each.second.isInUse; });
        for (auto& [key, index] : indexes_) {
            index.isInUse = false;
        }
    }
    return entry->second;
}

const DomNode* DocumentTree::FindChild(const DomNode& parent, std::string_view name,
                                       std::uint64_t n, bool fromEnd) const {
    const auto childCount = static_cast<std::size_t>(parent.ChildCount());
    if (n < 1 || n > childCount) {
        return nullptr;
    }
    ChildIndex once;
    ChildIndex& index = childCount <= kFewChildren ? once : IndexOf(parent, name);
    // Counting from the end needs all matches first, and there cannot be more of them than
    // children.
    index.Advance(parent, name, fromEnd ? childCount : n);
    const std::size_t count = index.found.size();
    if (n > count) {
        return nullptr;
    }
    // With 5 matches, n = 2 gives index 1 from the start and index 3 from the end.
    return index.found[fromEnd ? count - n : n - 1];
}
