// Other names for segments and elements in the XML and JSON forms. An empty new name leaves the
// segment or element out. The first rule for a name counts.
//
// As a text, a rule is the old name, ":" and the new name, and rules are lines.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

class RenamingRules {
public:
    int Count() const { return static_cast<int>(rules_.size()); }
    bool IsEmpty() const { return rules_.empty(); }
    void Clear();

    // A text without ":", or with nothing else, is no rule and changes nothing.
    void Add(std::string_view text);
    void Replace(int index, std::string_view text);
    std::string TextAt(int index) const;

    // CR and LF both end a line.
    void AddLines(std::string_view lines);

    // The new name; null when no rule has the old one. Valid until a rule changes.
    const std::string* Find(std::string_view oldName) const;
    // By the name that its schema gives one place of a segment (REF_2), else by its tag.
    const std::string* FindSegment(std::string_view name, std::string_view tag) const {
        const std::string* found = Find(name);
        return found != nullptr || name == tag ? found : Find(tag);
    }

private:
    struct Rule {
        std::string oldName;
        std::string newName;
    };
    static bool Split(std::string_view text, Rule& rule);

    std::vector<Rule> rules_;
    std::map<std::string, std::size_t, std::less<>> firstByName_;
};
