// Schemas as short texts:
//     ST BEG? N1Loop[0,2]{N1 N3?} (REF|DTM) SE
// "?" is [0,1], and "-" behind the occurrences marks what is not used. NM1_2:NM1 is a segment with
// another tag than its name, NM1=85 one whose first element must have that value, and @20 the
// position that alternatives share.
#pragma once

#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>

#include "edi/schema/SchemaModel.h"

class SchemaText {
public:
    // Builds the tree in one pass from left to right and freezes it when the last node is in,
    // since the result is handed out as const.
    static std::shared_ptr<const SchemaTransactionSet> Parse(std::string_view text) {
        auto set = std::make_unique<SchemaTransactionSet>();
        SchemaText parser{text};
        parser.ReadChildren(*set);
        set->Freeze();
        return set;
    }

private:
    explicit SchemaText(std::string_view text) : rest_(text) {}

    // Consumes the sign only if it comes next, so optional parts can be tried one after the other.
    bool Take(char wanted) {
        const bool found = rest_.starts_with(wanted);
        rest_.remove_prefix(found ? 1 : 0);
        return found;
    }
    std::string Word() {
        // Stops at a sign or at the end and may give an empty word. "-" is no stop: N3?- marks N3
        // as not used, while N3- would be a name of three characters.
        const std::size_t length = std::min(rest_.find_first_of(" |:=?[]@,{}()"), rest_.size());
        const std::string word(rest_.substr(0, length));
        rest_.remove_prefix(length);
        return word;
    }

    void ReadChildren(SchemaNode& parent) {
        // The sign that closes a group is consumed here, by the call that reads its children.
        while (!rest_.empty() && !Take('}') && !Take(')')) {
            if (!Take(' ') && !Take('|')) {
                ReadNode(parent);
            }
        }
    }

    void ReadNode(SchemaNode& parent) {
        // The parts have a fixed order: name, tag, code, occurrences, not used, position,
        // children. N1Loop[0,2]{N1} gives the name N1Loop, 0 and 2, then a loop with one child.
        const std::string name = Word();
        const std::string tag = Take(':') ? Word() : name;
        const std::string code = Take('=') ? Word() : "";
        int minOccurs = Take('?') ? 0 : 1;
        int maxOccurs = 1;
        if (Take('[')) {
            minOccurs = std::atoi(Word().c_str());
            Take(',');
            maxOccurs = std::atoi(Word().c_str());
            Take(']');
        }
        const bool notUsed = Take('-');
        const int position = Take('@') ? std::atoi(Word().c_str()) : -1;
        SchemaNode& node = Take('{')   ? AddGroup<SchemaLoop>(parent)
                           : Take('(') ? AddGroup<SchemaChoice>(parent)
                                       : AddSegment(parent, tag, code);
        // A choice such as (REF|DTM) has no name in the text and is called "*".
        node.name = name.empty() ? "*" : name;
        node.minOccurs = minOccurs;
        node.maxOccurs = maxOccurs;
        node.position = position;
        node.notUsed = notUsed;
    }

    template <class Group>
    SchemaNode& AddGroup(SchemaNode& parent) {
        Group& group = parent.AddChild(std::make_unique<Group>());
        ReadChildren(group);
        return group;
    }

    static SchemaNode& AddSegment(SchemaNode& parent, const std::string& tag,
                                  const std::string& code) {
        SchemaSegment& segment = parent.AddChild(std::make_unique<SchemaSegment>());
        segment.tag = tag;
        // Nine optional elements, such as BEG01 to BEG09, so a test need not describe them.
        for (const char* position : {"01", "02", "03", "04", "05", "06", "07", "08", "09"}) {
            segment.AddSimpleElement(tag + position, SchemaDataType::AN, 1, 20, true);
        }
        if (!code.empty()) {
            auto codes = std::make_shared<SchemaCodeList>();
            codes->Add(code);
            // Needs the elements from the loop above: the list goes to the first of them.
            segment.OwnElements()[0].codes = codes;
        }
        return segment;
    }

    std::string_view rest_;
};
