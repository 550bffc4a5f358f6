// Selection by path. A path is a row of steps; each one moves the selection by one element.
#include <algorithm>
#include <charconv>

#include "runtime/text/TextHelpers.h"
#include "xml/XmlCharacters.h"
#include "xml/XmlDocument.h"

using namespace xml;

// A step by name: «name», «name[2]», «name[@attribute]» or «name[@attribute='value']».
struct XmlDocument::PathStep {
    // The views point into the text that the step was made from, so that text must outlive the
    // step.
    std::string_view name;
    // Stays 1 unless the step gives a position, so «name» and «name[@attribute]» both take the
    // first match.
    int number = 1;
    std::string_view attribute;
    std::string_view value;
    // Tells «[@a]», which accepts any value, from «[@a='']», which asks for an empty one.
    bool hasValue = false;

    bool Parse(std::string_view text);
};

namespace {

// Succeeds only if the number takes up the whole text: «2x», an empty text and a number too large
// for int all fail. A leading minus is accepted, so whoever needs a positive number has to check.
bool ParseNumber(std::string_view digits, int& number) {
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    return error == std::errc() && end == digits.data() + digits.size();
}

// Removes "[" and "]"; false when they are not there.
bool Unbracket(std::string_view& text) {
    if (text.size() < 2 || text.front() != '[' || text.back() != ']') {
        return false;
    }
    text = text.substr(1, text.size() - 2);
    return true;
}

std::string_view Unquoted(std::string_view text) {
    const bool quoted = text.size() >= 2 && (text.front() == '\'' || text.front() == '"') &&
                        text.front() == text.back();
    return quoted ? text.substr(1, text.size() - 2) : text;
}

// Some documents name elements with a leading digit, so a digit may start a step as well.
bool StartsLikeName(std::string_view text) {
    return !text.empty() && IsAny(text.front(), kNameStart | kDigit);
}

bool IsJoined(std::string_view text, std::string_view first, std::string_view second) {
    // The sizes must add up, or the two parts could overlap: «aba» starts with «ab» and ends with
    // «ba», yet is not the two joined.
    return text.size() == first.size() + second.size() && text.starts_with(first) &&
           text.ends_with(second);
}

bool IsQualified(std::string_view text, std::string_view prefix, std::string_view name) {
    return text.size() > prefix.size() && text[prefix.size()] == ':' && text.starts_with(prefix) &&
           text.substr(prefix.size() + 1) == name;
}

// «n», «last()» or «last()-n»
bool ParsePosition(std::string_view text, int count, int& number) {
    static constexpr std::string_view kLast[] = {"last()", "Last()", "LAST()"};
    for (const std::string_view last : kLast) {
        if (text.starts_with(last)) {
            text.remove_prefix(last.size());
            int back = 0;
            // The check of back refuses «last()--1», which ParseNumber would read as -1. With 4
            // children «last()-1» gives 3. The range is not checked here, so «last()» gives 0 when
            // there are no children.
            const bool valid = text.empty() || (text.front() == '-' &&
                                                ParseNumber(text.substr(1), back) && back >= 0);
            number = count - back;
            return valid;
        }
    }
    return ParseNumber(text, number);
}

}  // namespace

bool XmlDocument::PathStep::Parse(std::string_view text) {
    name = text.substr(0, text.find('['));
    std::string_view filter = text.substr(name.size());
    if (!StartsLikeName(name) || (!filter.empty() && !Unbracket(filter))) {
        return false;
    }
    // There was no bracket at all. The sizes are compared because filter is empty for «name[]»
    // too, and that has to go on and fail in ParseNumber.
    if (name.size() == text.size()) {
        return true;
    }
    if (!filter.starts_with('@')) {
        return ParseNumber(filter, number) && number > 0;
    }
    const std::size_t equals = filter.find('=');
    // The filter starts with '@', so equals is at least 1. In «@id='7'» it is 3 and two characters
    // are taken; without an equals sign the count is huge and substr cuts it down to the rest.
    attribute = filter.substr(1, equals - 1);
    hasValue = equals != std::string_view::npos;
    if (hasValue) {
        value = Unquoted(filter.substr(equals + 1));
    }
    return !attribute.empty();
}

// Takes one step per round. «/a/b[2]» first gives «a» to SelectTop, then «b[2]» to SelectStep.
// Nothing is rolled back when a step fails: the steps before it have already changed the selection
// and xpath_.
int XmlDocument::SelectXPath(std::string_view path) {
    if (path.empty()) {
        return 0;
    }
    if (root_ == 0) {
        return kNoDocumentTree.code;
    }
    // What follows "../" counts as a path of its own, which may be absolute again.
    bool starts = true;
    while (!path.empty()) {
        if (starts && path.front() == '*') {
            return SelectByOffset(path.substr(1));
        }
        const bool absolute = starts && path.front() == '/';
        const std::size_t slashes = std::min(path.find_first_not_of('/'), path.size());
        // An absolute path loses just its first slash, while between steps a whole row of slashes
        // counts as one. A slash at the end leaves an empty step, which is skipped.
        path.remove_prefix(absolute ? 1 : slashes);
        const std::string_view step = path.substr(0, path.find('/'));
        path.remove_prefix(step.size());
        starts = false;
        if (absolute) {
            RETURN_IF_ERROR(SelectTop(step));
        } else if (step == "..") {
            RETURN_IF_ERROR(LeaveElement());
            path.remove_prefix(path.empty() ? 0 : 1);
            starts = true;
        } else if (!step.empty()) {
            RETURN_IF_ERROR(SelectStep(step));
        }
    }
    return 0;
}

bool XmlDocument::HasXPath(std::string_view path) {
    if (path.empty()) {
        return false;
    }
    // SelectXPath changes both of these even when it fails, so both are put back whatever the
    // result.
    const std::uint32_t selection = selection_;
    ByteString xpath = std::move(xpath_);
    (void)xpath_.AssignString(xpath);  // a relative path goes on from it
    const bool found = SelectXPath(path) == 0;
    selection_ = selection;
    xpath_ = std::move(xpath);
    return found;
}

int XmlDocument::SelectByOffset(std::string_view digits) {
    std::uint64_t offset = 0;
    if (digits.empty() || !ParseDecimalU64(digits, offset)) {
        return kInvalidXPath.code;
    }
    // Compared in 64 bits before the cast, so that a large number can't wrap around to an offset
    // inside the block. From the end of the block on, Select isn't called and the selection stays.
    return offset >= BlockEnd() ? 0 : Select(static_cast<std::uint32_t>(offset));
}

int XmlDocument::SelectTop(std::string_view step) {
    constexpr std::string_view kLastUnclosed = "[lastUnclosed()]";
    constexpr std::string_view kLast = "[last()]";
    xpath_.Recycle();
    selection_ = root_;
    if (::EqualsNoCase(step.substr(0, kLastUnclosed.size()), kLastUnclosed)) {
        selection_ = LastUnclosed();
    } else if (!step.starts_with("[1]") && !::EqualsNoCase(step.substr(0, kLast.size()), kLast)) {
        PathStep top;
        // There is one top element, so «a[1]» passes and «a[2]» is an invalid path. A valid name
        // that differs from the root's gets an error of its own below.
        const bool valid = top.Parse(step) && top.number == 1 && top.attribute.empty() &&
                           std::all_of(top.name.begin(), top.name.end(),
                                       [](char c) { return IsAny(c, kNameCharacter); });
        if (!valid) {
            return kInvalidXPath.code;
        }
        if (!MatchesTop(top.name)) {
            return kWrongTopElement.code;
        }
    }
    return AppendToXPath(GetQualifiedName().View(), 1);
}

// Accepts the local name, the URI directly followed by the local name, or the prefix, a colon and
// the local name.
bool XmlDocument::MatchesTop(std::string_view name) const {
    const std::string_view local = NameOf(root_);
    return name == local || IsJoined(name, UriOf(root_), local) ||
           IsQualified(name, PrefixOf(root_), local);
}

int XmlDocument::SelectStep(std::string_view step) {
    if (selection_ == 0) {
        selection_ = root_;
    }
    // The steps append to xpath_, so an empty one first gets the name of the element from which
    // they start.
    if (xpath_.IsEmpty()) {
        RETURN_IF_ERROR(AppendToXPath(GetQualifiedName().View(), 1));
    }
    // Unbracket changes the step only when it succeeds, so SelectNamed still sees the whole text.
    return Unbracket(step) ? SelectPosition(step) : SelectNamed(step);
}

int XmlDocument::SelectPosition(std::string_view position) {
    int number = 0;
    if (!ParsePosition(position, GetChildCount(), number)) {
        return kInvalidXPath.code;
    }
    RETURN_IF_ERROR(SelectChild(number));
    // An empty name adds just the slash. The position is then written even when it is 1, and as a
    // plain number: «[last()]» under «/a» with 3 children becomes «/a/[3]».
    RETURN_IF_ERROR(AppendToXPath({}, 1));
    return xpath_.AppendFormat("[%d]", number);
}

int XmlDocument::SelectNamed(std::string_view text) {
    PathStep step;
    if (!step.Parse(text)) {
        return kInvalidXPath.code;
    }
    // Must come first: the name appended next is that of the newly selected element.
    RETURN_IF_ERROR(FindMatch(step));
    return AppendToXPath(GetQualifiedName().View(), step.number);
}

// Fills the step without Parse, so slashes and brackets in the name are ordinary characters here,
// and a URI that contains slashes can be matched.
int XmlDocument::FindChild(std::string_view name, int number) {
    PathStep step;
    step.name = name;
    step.number = number;
    return FindMatch(step);
}

int XmlDocument::FindMatch(const PathStep& step) {
    const std::uint32_t parent = selection_ == 0 ? root_ : selection_;
    int left = parent == 0 ? 0 : ChildCountOf(parent);
    int matches = 0;
    for (std::uint32_t child = left > 0 ? FirstChildOf(parent) : 0; child != 0 && left > 0;
         child = NextSiblingOf(child), --left) {
        const std::string_view local = NameOf(child);
        const std::string_view uri = UriOf(child);
        // A name with its URI says enough: position and filter don't count.
        if (!uri.empty() && IsJoined(step.name, uri, local)) {
            return Select(child);
        }
        const bool named = step.name == local || IsQualified(step.name, PrefixOf(child), local);
        // The count comes last in the condition, so only children that pass name and filter are
        // counted: «b[2]» is the second «b», not the second child.
        if (named && (step.attribute.empty() || HasAttribute(child, step)) &&
            ++matches == step.number) {
            return Select(child);
        }
    }
    return kNoSuchChild.code;
}

bool XmlDocument::HasAttribute(std::uint32_t element, const PathStep& step) const {
    std::uint32_t record = element;
    for (std::uint32_t i = Load(element, kAttributeCount); i > 0; --i) {
        // The attributes directly follow their element, so the first addition skips the element's
        // own record and each later one skips an attribute.
        record += Load(record, kSize);
        if (step.attribute == At(record, kAttributeName) &&
            (!step.hasValue || step.value == TextBehind(record, kAttributeName))) {
            return true;
        }
    }
    return false;
}

int XmlDocument::LeaveElement() {
    RETURN_IF_ERROR(SelectParent());
    const int slash = xpath_.ReverseFindChar('/', xpath_.Length());
    // Cuts off the last step: «/a/b» becomes «/a». «/a» keeps its slash, and the length of 1 tells
    // AppendToXPath not to add another. An empty text stays empty.
    return xpath_.SetLength(std::max(slash, std::min(xpath_.Length(), 1)));
}

int XmlDocument::AppendToXPath(std::string_view name, int number) {
    if (xpath_.Length() != 1) {
        RETURN_IF_ERROR(xpath_.AppendChar('/'));
    }
    RETURN_IF_ERROR(xpath_.Append(name));
    return number > 1 ? xpath_.AppendFormat("[%d]", number) : 0;
}
