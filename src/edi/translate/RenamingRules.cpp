/*
 * Keeps the rules in the order in which they came and an index from each old name to its first
 * rule, so that Find needs no search through the list and an earlier rule wins over a later one.
 */
#include "edi/translate/RenamingRules.h"

#include <algorithm>
#include <utility>

void RenamingRules::Clear() {
    rules_.clear();
    firstByName_.clear();
}

bool RenamingRules::Split(std::string_view text, Rule& rule) {
    // The first colon divides, so A:B:C renames A to B:C.
    const std::size_t colon = text.find(':');
    if (colon == std::string_view::npos || text.size() == 1) {
        return false;
    }
    rule.oldName = text.substr(0, colon);
    rule.newName = text.substr(colon + 1);
    return true;
}

void RenamingRules::Add(std::string_view text) {
    Rule rule;
    if (Split(text, rule)) {
        firstByName_.emplace(rule.oldName, rules_.size());
        rules_.push_back(std::move(rule));
    }
}

void RenamingRules::Replace(int index, std::string_view text) {
    Rule rule;
    if (!Split(text, rule)) {
        return;
    }
    rules_[static_cast<std::size_t>(index)] = std::move(rule);
    // Built anew, as the replaced rule may have hidden a later one with the same old name.
    firstByName_.clear();
    for (std::size_t i = 0; i < rules_.size(); ++i) {
        firstByName_.emplace(rules_[i].oldName, i);
    }
}

std::string RenamingRules::TextAt(int index) const {
    const Rule& rule = rules_[static_cast<std::size_t>(index)];
    return rule.oldName + ":" + rule.newName;
}

void RenamingRules::AddLines(std::string_view lines) {
    while (!lines.empty()) {
        const std::size_t end = std::min(lines.find_first_of("\r\n"), lines.size());
        Add(lines.substr(0, end));
        // The last line may lack an end. CR LF gives an empty line between, which Split refuses.
        lines.remove_prefix(std::min(end + 1, lines.size()));
    }
}

const std::string* RenamingRules::Find(std::string_view oldName) const {
    const auto found = firstByName_.find(oldName);
    return found == firstByName_.end() ? nullptr : &rules_[found->second].newName;
}
