// Loads schema files for tests and writes down what came of them, short enough to compare.
#pragma once

#include <string>
#include <vector>

#include "TempFolder.h"
#include "edi/schema/SchemaLoaders.h"

// ST[1,1] N1Loop1[0,200]{ N1[0,1] N3[0,2] }
inline std::string DescribeNodes(const SchemaNode& parent) {
    std::string text;
    for (int i = 0; i < parent.ChildCount(); ++i) {
        const SchemaNode& node = *parent.Child(i);
        text += (i == 0 ? "" : " ") + node.name + "[" + std::to_string(node.minOccurs) + "," +
                std::to_string(node.maxOccurs) + "]" + (node.notUsed ? "-" : "");
        // A group without children looks like a segment here, as no braces are written for it.
        text += node.ChildCount() == 0 ? "" : "{ " + DescribeNodes(node) + " }";
    }
    return text;
}

// N101:ID[2,3] C040:(C04001:ID[2,3])? N103:AN[1,20]*5, where "?" marks what is optional
inline std::string DescribeElements(const std::vector<SchemaElement>& elements) {
    std::string text;
    for (const SchemaElement& element : elements) {
        text += (text.empty() ? "" : " ") + element.id + ":";
        // A composite shows its components in place of a type and lengths.
        text += element.IsComposite() ? "(" + DescribeElements(element.components) + ")"
                                      : std::string(DataTypeName(element.dataType)) + "[" +
                                            std::to_string(element.minLength) + "," +
                                            std::to_string(element.maxLength) + "]";
        text += element.IsOptional() ? "?" : "";
        // A maximum of 1 is left out; other values show, behind the "?" where there is one.
        text += element.maxOccurs == 1 ? "" : "*" + std::to_string(element.maxOccurs);
    }
    return text;
}

// 2(N103 N104) 5(N103 N102)
inline std::string DescribeRules(const std::vector<SchemaRule>& rules) {
    std::string text;
    for (const SchemaRule& rule : rules) {
        text += (text.empty() ? "" : " ") + std::to_string(rule.type) + "(";
        for (const std::string& subject : rule.subjects) {
            // Compares addresses, not texts, so that a subject equal to the first one still gets
            // its blank: 2(N103 N103).
            text += (&subject == &rule.subjects.front() ? "" : " ") + subject;
        }
        text += ")";
    }
    return text;
}

inline std::string DescribeCodes(const SchemaElement& element) {
    std::string text;
    // An element without a code list and one with an empty list both give an empty text.
    for (int i = 0; element.codes != nullptr && i < element.codes->Count(); ++i) {
        text += (i == 0 ? "" : " ") + element.codes->Code(i);
    }
    return text;
}

// Keeps the outcome of one load, failed or not: the constructor asserts nothing, so tests that
// expect an error look at code and error themselves.
struct LoadedSchema {
    explicit LoadedSchema(const std::string& path, int format = 0,
                          const SchemaSettings& settings = {}) {
        code = LoadSchemaSets(path, format, settings, &owner, sets);
        error = owner.LastErrorText();
    }

    // Searches the first set only. A path that is not found counts as a test failure, but the
    // caller still gets a reference, to an empty segment that is static and so outlives the call.
    const SchemaSegment& Segment(std::string_view path) const {
        static const SchemaSegment kNone;
        const SchemaSegment* found = sets.empty() ? nullptr : sets[0]->FindSegmentByPath(path);
        EXPECT_NE(found, nullptr) << path;
        return found == nullptr ? kNone : *found;
    }

    ObjectBase owner;
    std::vector<SharedSchema> sets;
    int code = 0;
    std::string error;
};
