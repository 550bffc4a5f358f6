// Selecting nodes of the tree: the two notations of paths, and the paths of nodes.
#include <algorithm>
#include <vector>

#include "json/JsonParser.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kNothingSelected{10233, "Invalid XPath."};
constexpr Failure kNoTree{10234, "DOM tree unavailable (set BuildDOM to TRUE and reparse)."};
constexpr Failure kNoCurrentNode{207, "Invalid JSONPath."};

// Case is ignored, so among members "ID" and "id" a path finds whichever comes first.
bool NameMatches(const JsonNode& node, std::string_view name) {
    return name.empty() || name == "*" || EqualsNoCase(node.name.View(), name);
}

// The child at a position among those with the name, from 1; null when there are fewer.
JsonNode* FindChild(JsonNode& parent, std::string_view name, int position) {
    JsonNode* child = parent.firstChild;
    // Callers walk arrays with one path for each position: go on where the last one ended.
    const bool anyName = name.empty() || name == "*";
    // Works for unnamed searches alone, because JsonNode::position counts all siblings whatever
    // their names. A position before the last one found starts again at the first child.
    if (anyName && parent.lastFound != nullptr && parent.lastFound->position <= position) {
        child = parent.lastFound;
        // Makes the remembered child number 1 of the count. If it is at 3 and 5 is wanted, 3
        // remains, and the loop reaches child 5 on its third match.
        position -= child->position - 1;
    }
    for (; child != nullptr; child = child->nextSibling) {
        // The position goes down on a match only, so it hits 0 at the wanted child among those
        // with the name.
        if (NameMatches(*child, name) && --position == 0) {
            parent.lastFound = child;
            return child;
        }
    }
    return nullptr;
}

int CountChildren(const JsonNode& parent, std::string_view name) {
    if (name.empty() || name == "*") {
        return parent.childCount;
    }
    int count = 0;
    for (const JsonNode* child = parent.firstChild; child != nullptr; child = child->nextSibling) {
        count += NameMatches(*child, name) ? 1 : 0;
    }
    return count;
}

// One step of a path: name, name[n], name[last()] or name[last()-k].
struct Step {
    std::string_view name;
    std::string_view selector;
    bool hasSelector = false;

    explicit Step(std::string_view text) {
        // Splits "a[2]" into "a" and "2". For "[2]" the name is empty, which matches any child.
        // Both parts are views into the path, so a step must not outlive it.
        const std::size_t open = text.find('[');
        name = Trimmed(text.substr(0, open));
        if (open != std::string_view::npos) {
            hasSelector = true;
            selector = text.substr(open + 1);
            selector = Trimmed(selector.substr(0, selector.find(']')));
        }
    }

    // The position from 1 that the selector means among `count` nodes; 0 for none of them.
    // Positions of a path start at `firstPosition`.
    int PositionAmong(int count, int firstPosition) const {
        constexpr std::string_view kLast = "last()";
        if (!hasSelector) {
            // Without a selector the first match is meant. The count is not looked at, and
            // FindChild returns null if there is no match.
            return 1;
        }
        std::int64_t position = 0;
        if (!selector.starts_with(kLast)) {
            // Turns the number into a position from 1: "2" gives 3 where paths start at 0, and 2
            // where they start at 1.
            position = ReadNumber(selector) + 1 - firstPosition;
        } else if (const std::string_view rest = Trimmed(selector.substr(kLast.size()));
                   rest.empty()) {
            position = count;
        } else if (rest.front() == '-') {
            // With 5 nodes, last()-1 gives 4. Anything other than a minus behind last() leaves the
            // position at 0, which selects nothing.
            position = count - ReadNumber(Trimmed(rest.substr(1)));
        }
        // Since the position is at most count here, the cast to int loses nothing.
        return position >= 1 && position <= count ? static_cast<int>(position) : 0;
    }

private:
    // A value far outside of every list for what is no number.
    static std::int64_t ReadNumber(std::string_view text) {
        std::uint64_t value = 0;
        // At most 18 digits are read, which fit a signed 64-bit number. The substitute is half the
        // maximum, so that the caller can add 1 to it or subtract it from a count without
        // overflow.
        const bool valid = !text.empty() && text.size() < 19 && ParseDecimalU64(text, value);
        return valid ? static_cast<std::int64_t>(value) : INT64_MAX / 2;
    }
};

JsonNode* FollowStep(JsonNode& node, const Step& step, int firstPosition) {
    // Counting may walk all children, so it is done for selectors only; otherwise 1 is a
    // placeholder that PositionAmong ignores.
    const int count = step.hasSelector ? CountChildren(node, step.name) : 1;
    const int position = step.PositionAmong(count, firstPosition);
    return position == 0 ? nullptr : FindChild(node, step.name, position);
}

// Reads the steps of a JSONPath, one for each call.
class JsonPathSplitter {
public:
    explicit JsonPathSplitter(std::string_view path) : path_(path) {}

    // False behind the last step. A quoted name is taken literally.
    bool Next(std::string_view& step, bool& quoted) {
        quoted = false;
        // start_ marks where the unread step begins, at_ the character looked at. $.a['b'][2]
        // comes out as "$", "a", "b" (quoted) and "[2]", then false.
        for (; at_ < path_.size(); ++at_) {
            switch (path_[at_]) {
                case '\'':
                    // Jumps to the closing quote, so that dots and brackets inside a name do not
                    // split it. Without a closing quote it goes to the last character, and the
                    // rest becomes one step.
                    at_ = std::min(path_.find('\'', at_ + 1), path_.size() - 1);
                    break;
                case '.':
                    // Returns without moving at_, so the next call meets the same dot again, now
                    // with nothing pending, and goes past it.
                    if (TakePending(step)) {
                        return true;
                    }
                    start_ = at_ + 1;
                    if (at_ > 0 && path_[at_ - 1] == '.') {
                        ++at_;
                        step = "..";
                        return true;
                    }
                    break;
                case '[':
                    // The name before a bracket is a step of its own. In "a[0]" the index
                    // therefore applies to the children of "a", not to several nodes called "a".
                    if (TakePending(step)) {
                        return true;
                    }
                    break;
                case ']':
                    step = path_.substr(start_, at_ + 1 - start_);
                    start_ = ++at_;
                    // The length check keeps the two ends from sharing a quote, as they would in
                    // "[']".
                    quoted = step.size() >= 4 && step.starts_with("['") && step.ends_with("']");
                    if (quoted) {
                        step = step.substr(2, step.size() - 4);
                    }
                    return true;
                default:
                    break;
            }
        }
        // Hands out a last step that no dot or bracket ends. It also moves start_ to the end, so
        // the following call returns false.
        return TakePending(step);
    }

private:
    // Gives out what stands before the present character, which is then read again.
    bool TakePending(std::string_view& step) {
        step = path_.substr(start_, at_ - start_);
        start_ = at_;
        return !step.empty();
    }

    std::string_view path_;
    std::size_t start_ = 0;
    std::size_t at_ = 0;
};

// The nodes from the root down to this one.
std::vector<const JsonNode*> Lineage(const JsonNode* node) {
    std::vector<const JsonNode*> nodes;
    for (; node != nullptr; node = node->parent) {
        nodes.push_back(node);
    }
    // The walk went upwards through the parents, so the list is turned round.
    return {nodes.rbegin(), nodes.rend()};
}

}  // namespace

int JsonNode::GetXPath(ByteString& path) const {
    RETURN_IF_ERROR(path.Assign("/json"));
    for (const JsonNode* node : Lineage(this)) {
        // The root is already covered by the prefix.
        if (node->parent == nullptr) {
            continue;
        }
        RETURN_IF_ERROR(path.AppendChar('/'));
        // An element has no name and gets its position from 1, as in /json/a/[2]. EvalXPath reads
        // that back as the second child of any name.
        RETURN_IF_ERROR(node->name.IsEmpty() ? path.AppendFormat("[%d]", node->position)
                                             : path.AppendString(node->name));
    }
    return 0;
}

int JsonNode::GetJsonPath(ByteString& path) const {
    RETURN_IF_ERROR(path.Assign("$"));
    for (const JsonNode* node : Lineage(this)) {
        if (node->parent == nullptr) {
            continue;
        }
        if (node->name.IsEmpty()) {
            // Positions are stored from 1, but this notation counts from 0.
            RETURN_IF_ERROR(path.AppendFormat("[%d]", node->position - 1));
            continue;
        }
        // Names are put in quotes so that one with a dot, as in $['a.b'][0], stays a single step
        // when JsonPathSplitter reads it.
        RETURN_IF_ERROR(path.Append("['"));
        RETURN_IF_ERROR(path.AppendString(node->name));
        RETURN_IF_ERROR(path.Append("']"));
    }
    return 0;
}

// Decides how positions count: "a[1]" is no JSONPath and means the first "a", while "b.a[1]" is
// one and means the second child of "a".
bool JsonParser::IsJsonPath(std::string_view path) {
    if (path.empty() || path.front() == '/') {
        return false;
    }
    if (path.front() == '$') {
        return true;
    }
    const std::size_t open = path.find("['");
    if (open != std::string_view::npos && path.find("']", open + 1) != std::string_view::npos) {
        return true;
    }
    // Looks for a dot with a name behind it. The search starts at 1 and passes over dots before
    // "." or "/", so "./a", "../a" and "a/.." remain XPath.
    for (std::size_t dot = path.find('.', 1);
         dot != std::string_view::npos && dot + 1 < path.size(); dot = path.find('.', dot + 1)) {
        if (path[dot + 1] != '.' && path[dot + 1] != '/') {
            return true;
        }
    }
    return false;
}

int JsonParser::SetXPath(std::string_view path) {
    if (HasXPath(path)) {
        return 0;
    }
    return ReportFailure(root_ == nullptr ? kNoTree : kNothingSelected);
}

bool JsonParser::HasXPath(std::string_view path) {
    const bool isJsonPath =
        settings.xpathNotation == JsonParserSettings::kAlwaysJsonPath || IsJsonPath(path);
    // An empty path and the bare sign for the current node select nothing. "@" counts as that sign
    // only with kAlwaysJsonPath, since IsJsonPath does not recognize it alone.
    if (root_ == nullptr || path.empty() || path == (isJsonPath ? "@" : ".")) {
        return false;
    }
    JsonNode* found = isJsonPath ? EvalJsonPath(path) : EvalXPath(path);
    if (found == nullptr) {
        return false;
    }
    // Assigned after success only, which keeps the old selection on failure. GetSelectedPath needs
    // the notation later.
    selected_ = found;
    selectedByJsonPath_ = isJsonPath;
    return true;
}

JsonNode* JsonParser::EvalJsonPath(std::string_view path) {
    // A path without "$" starts at the selection, if there is one. front() relies on HasXPath
    // having refused empty paths.
    JsonNode* node = path.front() == '$' || selected_ == nullptr ? root_ : selected_;
    JsonPathSplitter steps(path);
    std::string_view step;
    bool quoted = false;
    while (node != nullptr && steps.Next(step, quoted)) {
        if (quoted) {
            // Bypasses Step, which would take a "[" inside the name for a selector.
            node = FindChild(*node, step, 1);
        } else if (step == "..") {
            // Searching all descendants is not supported, so such a path finds nothing.
            return nullptr;
        } else if (step != "$" && step != "@") {
            node = FollowStep(*node, Step(step), 0);
        }
    }
    return node;
}

JsonNode* JsonParser::EvalXPath(std::string_view path) {
    // The first step of a path from the top names the root itself.
    JsonNode* node = path.front() == '/' ? nullptr : selected_;
    // Also true for a relative path with nothing selected, whose first step then has to name the
    // root.
    bool atTop = node == nullptr;
    while (!path.empty()) {
        const std::string_view text = TakeUntil(path, '/');
        if (text.empty()) {
            // Skips what a leading or doubled slash leaves, so "//json" equals "/json". A path of
            // slashes alone ends with a null node and fails.
            continue;
        }
        if (atTop) {
            const Step step(text);
            const bool matches =
                text == "." || (NameMatches(*root_, step.name) && step.PositionAmong(1, 1) == 1);
            node = matches ? root_ : nullptr;
            atTop = false;
        } else if (text == "..") {
            // Above the root this gives null, and the path fails below.
            node = node->parent;
        } else if (text != ".") {
            node = FollowStep(*node, Step(text), 1);
        }
        if (node == nullptr) {
            return nullptr;
        }
    }
    return node;
}

int JsonParser::GetSelectedPath(ByteString& path) const {
    if (selected_ == nullptr) {
        path.Clear();
        return 0;
    }
    return selectedByJsonPath_ ? selected_->GetJsonPath(path) : selected_->GetXPath(path);
}

const ByteString& JsonParser::GetValue() {
    if (selected_ == nullptr) {
        return empty_;
    }
    const bool isComplex =
        selected_->kind == JsonKind::Object || selected_->kind == JsonKind::Array;
    // The text can be cut out only once the container is closed and while its beginning is still
    // in input_. With 4 characters dropped, a node from 10 to 17 is read at index 6 for 7
    // characters.
    if (!settings.showXTextForComplexElement || !isComplex || selected_->end == 0 ||
        selected_->start < dropped_) {
        return selected_->value;
    }
    (void)complexValue_.Assign(input_.Data() + (selected_->start - dropped_),
                               selected_->end - selected_->start);
    return complexValue_;
}

int JsonParser::GetValueType(JsonKind& kind) {
    if (!building_) {
        kind = lastKind_;
        return 0;
    }
    // current_ is null again once the top value has ended, so a finished document needs a
    // selection here.
    const JsonNode* node = selected_ != nullptr ? selected_ : current_;
    if (node == nullptr) {
        return ReportFailure(kNoCurrentNode);
    }
    kind = node->kind;
    return 0;
}
