/*
 * Finds the node that a textual path names, and writes the path of a given node. ResolvePath cuts
 * the path into steps with TakeStep, and Follow moves from node to node, using ParseStep to tell a
 * plain name, a position, a position from the end and an element test apart. A step that leads
 * nowhere gives null, which ends the walk. AppendPath goes the other way, from the node up to the
 * root, and writes positions that ResolvePath can read back.
 */
#include "edi/engine/reader/EdiXPath.h"

#include <vector>

#include "runtime/text/TextHelpers.h"

namespace {

// One parsed step. The views point into the text of the path, which must outlive the step.
struct Step {
    enum Kind { First, Position, FromEnd, Element, Wrong };

    Kind kind = First;
    std::string_view name;
    std::uint64_t position = 0;  // from 1
    std::string_view element;
    std::string_view value;
};

// Cuts the text before the next "/" off the path. Values of elements may hold one too.
std::string_view TakeStep(std::string_view& path) {
    std::size_t end = 0;
    bool inPredicate = false;
    while (end < path.size() && (inPredicate || path[end] != '/')) {
        // A "/" between brackets does not cut: "TX[@ST01=a/b]/N1" gives the step "TX[@ST01=a/b]"
        // and leaves "N1". An unclosed bracket takes the rest of the path, and ParseStep then
        // marks the step as wrong.
        inPredicate = path[end] == '[' || (inPredicate && path[end] != ']');
        ++end;
    }
    const std::string_view step = path.substr(0, end);
    path.remove_prefix(end < path.size() ? end + 1 : end);
    return step;
}

// An empty text is 0. No document has as many nodes as a number with more digits.
bool ParsePosition(std::string_view text, std::uint64_t& value) {
    value = 0;
    // At most 18 digits are let through, so the value stays far below the limit of 64 bits and
    // ParseStep can add 1 without overflow.
    return text.size() < 19 && (text.empty() || ParseDecimalU64(text, value));
}

// Without an equals sign, or with one at the very start, the whole text is the element's name and
// the value to compare with is empty.
void ParseElementTest(std::string_view text, Step& step) {
    const std::size_t equals = text.find('=');
    const bool hasValue = equals != 0 && equals != std::string_view::npos;
    step.kind = Step::Element;
    step.element = Trimmed(hasValue ? text.substr(0, equals) : text);
    step.value = Trimmed(hasValue ? text.substr(equals + 1) : "");
    const char quote = step.value.empty() ? '\0' : step.value.back();
    // The last character decides whether the value is quoted, and runs of that quote are then
    // stripped from both ends. For '850' start is 1 and last is 3, which leaves the three
    // characters 850. A value of nothing but quotes becomes empty.
    if (quote == '"' || quote == '\'') {
        const std::size_t start = step.value.find_first_not_of(quote);
        const std::size_t last = step.value.find_last_not_of(quote);
        step.value =
            start == std::string_view::npos ? "" : step.value.substr(start, last + 1 - start);
        step.value = Trimmed(step.value);
    }
}

Step ParseStep(std::string_view text) {
    static constexpr std::string_view kLast = "last()";
    Step step;
    const std::size_t open = text.find('[');
    step.name = Trimmed(text.substr(0, open));
    if (open == std::string_view::npos) {
        return step;
    }
    const std::size_t close = text.find(']', open);
    if (close == std::string_view::npos) {
        step.kind = Step::Wrong;
        return step;
    }
    const std::string_view predicate = Trimmed(text.substr(open + 1, close - open - 1));
    // Numbers are tried first, so a predicate of digits alone is never taken for the name of an
    // element.
    if (ParsePosition(predicate, step.position)) {
        step.kind = Step::Position;
    } else if (predicate.starts_with(kLast)) {
        const std::size_t minus = predicate.find('-');
        const std::string_view back =
            minus == std::string_view::npos ? "" : Trimmed(predicate.substr(minus + 1));
        step.kind = ParsePosition(back, step.position) ? Step::FromEnd : Step::Wrong;
        // Positions count from 1 at the end too: "last()" has an empty offset, read as 0, and
        // becomes 1, while "last()-2" becomes 3, the third from the end.
        ++step.position;
    } else {
        // The "@" is optional: [ST01=850] and [@ST01=850] mean the same.
        ParseElementTest(predicate.substr(predicate.starts_with('@') ? 1 : 0), step);
    }
    return step;
}

// Nodes without a key segment never match. The segment is the caller's scratch object, loaded anew
// for each node tested.
bool ElementValueEquals(const DomNode& node, const Step& step, EdiSegment& segment) {
    const void* const key = node.KeySegment();
    if (key == nullptr) {
        return false;
    }
    segment.Load(key);
    const EdiElement element = segment.FindElementByName(step.element);
    return element && EqualsNoCase(element.Value(), step.value);
}

const DomNode* FindFirst(const DomNode& parent, const Step& step) {
    EdiSegment segment;
    for (const DomNode* child = parent.FirstChild(); child != nullptr; child = child->next) {
        // The name is compared first, so that only nodes that pass it have their key segment
        // loaded.
        if (child->MatchesName(step.name) &&
            (step.kind == Step::First || ElementValueEquals(*child, step, segment))) {
            return child;
        }
    }
    return nullptr;
}

const DomNode* Follow(const DocumentTree& tree, const DomNode& node, std::string_view text) {
    if (text == ".") {
        return &node;
    }
    if (text == "..") {
        // The root has no parent, so ".." from there gives null and the path names nothing.
        return node.Parent();
    }
    const Step step = ParseStep(text);
    switch (step.kind) {
        case Step::Position:
        case Step::FromEnd:
            return tree.FindChild(node, step.name, step.position, step.kind == Step::FromEnd);
        case Step::Wrong:
            return nullptr;
        default:
            return FindFirst(node, step);
    }
}

// An absolute path may name the root it starts from: /root/IX.
bool NamesRoot(std::string_view text) {
    const Step step = ParseStep(text);
    // Accepts "root" and "root[1]". The comparison respects case, unlike the one in PositionOf.
    return step.name == "root" && (step.kind == Step::First || step.position == 1);
}

// The position among the children of the same name. A replaced node is no longer one of them.
int PositionOf(const DomNode& node) {
    const std::string_view name = node.Name();
    int position = 1;
    for (const DomNode* each = node.Parent()->FirstChild(); each != nullptr && each != &node;
         each = each->next) {
        position += EqualsNoCase(each->Name(), name) ? 1 : 0;
    }
    return position;
}

}  // namespace

const DomNode* ResolvePath(const DocumentTree& tree, std::string_view path) {
    const bool isAbsolute = path.starts_with('/');
    // A tree without a root gives null here, and the loop below is skipped.
    const DomNode* node = isAbsolute || tree.Selected() == nullptr ? tree.Root() : tree.Selected();
    bool atStart = isAbsolute;
    while (node != nullptr && !path.empty()) {
        const std::string_view step = TakeStep(path);
        // The "/" that begins an absolute path yields an empty step, as do doubled ones, so
        // "/IX//FG" equals "/IX/FG". Skipping it leaves atStart set, and the root's name is still
        // accepted in the next step.
        if (step.empty()) {
            continue;
        }
        if (!atStart || !NamesRoot(step)) {
            node = Follow(tree, *node, step);
        }
        atStart = false;
    }
    return node;
}

int AppendPath(const DomNode& node, ByteString& out) {
    std::vector<const DomNode*> nodes;
    for (const DomNode* each = &node; each->Parent() != nullptr; each = each->Parent()) {
        nodes.push_back(each);
    }
    // The nodes were gathered from the inside out, so taking them from the back writes the
    // outermost first, as in /IX[1]/FG[1]/TX[2].
    while (!nodes.empty()) {
        const DomNode& each = *nodes.back();
        nodes.pop_back();
        RETURN_IF_ERROR(out.AppendChar('/'));
        RETURN_IF_ERROR(out.Append(each.Name()));
        RETURN_IF_ERROR(out.AppendChar('['));
        RETURN_IF_ERROR(out.AppendInt(PositionOf(each)));
        RETURN_IF_ERROR(out.AppendChar(']'));
    }
    return 0;
}
