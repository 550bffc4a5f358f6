// Loads a records grammar: a pair of files in a small part of Python's syntax, of which neither is
// ever executed.
//
// 850004010.py names the segments of a message and how they nest; it imports recorddefs from
// records004010.py in the same folder, which lists the fields of every segment. All other
// statements in them are skipped.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "edi/schema/SchemaLoad.h"
#include "edi/schema/records/SchemaTextReader.h"

class PyGrammarReader {
public:
    explicit PyGrammarReader(SchemaLoad& load) : load_(load) {}

    [[nodiscard]] int Read(SchemaTransactionSet& set);

private:
    // {ID:'N1',MIN:0,MAX:200,LEVEL:[...]}
    struct StructureEntry {
        std::string id;
        int min = 0;
        int max = 0;
        std::vector<StructureEntry> level;
    };
    // ['ST02','M',(4,9),'AN'], or a composite with fields of its own.
    struct Field {
        std::string name;
        bool isMandatory = false;
        int minLength = 1;
        int maxLength = 1;
        SchemaDataType dataType = SchemaDataType::None;
        std::vector<Field> fields;
    };

    struct Record {
        std::vector<Field> fields;
        SharedElements built;  // when the first segment has asked for them
    };

    // Sets standard, version and document type as far as the name tells them.
    static void ReadFileName(std::string_view path, SchemaTransactionSet& set);
    [[nodiscard]] int ParseFile(StructureEntry& root);
    [[nodiscard]] int FindImport(SchemaTextReader& reader, std::string& module);
    // Reads entries and "]". The pairs of an entry are "ID", "MIN", "MAX" and "LEVEL".
    [[nodiscard]] int ParseLevel(SchemaTextReader& reader, std::vector<StructureEntry>& entries);
    [[nodiscard]] int ParseStructureEntry(SchemaTextReader& reader, std::string token,
                                          StructureEntry& entry);
    [[nodiscard]] int ParsePair(SchemaTextReader& reader, std::string_view key,
                                StructureEntry& entry);

    [[nodiscard]] int ReadRecordsFile(std::string_view module);
    [[nodiscard]] int ParseRecordDefs(SchemaTextReader& reader);
    // Reads fields and "]".
    [[nodiscard]] int ParseFields(SchemaTextReader& reader, std::vector<Field>& fields);
    [[nodiscard]] int ParseField(SchemaTextReader& reader, std::string token, Field& field);
    [[nodiscard]] int ParseLengths(SchemaTextReader& reader, const std::string& first,
                                   Field& field);

    [[nodiscard]] int BuildSegment(const StructureEntry& entry, SchemaSegment& segment);
    [[nodiscard]] int BuildNode(const StructureEntry& entry, SchemaNode& parent);
    [[nodiscard]] int BuildElement(const Field& field, SchemaElement& element);
    [[nodiscard]] int BuildSimpleElement(const Field& field, SchemaElement& element);

    SchemaLoad& load_;
    std::unordered_map<std::string, Record> records_;  // by tag
    UniqueNames names_;
};
