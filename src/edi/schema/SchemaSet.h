// The schemas that an engine has loaded, with the key that a transaction finds its schema by.
//
// Sets are constant, and shared: a writer or translator takes over those of a reader without
// copying them. Every set stays alive as long as this object, even when CopyFrom replaces it,
// because segments and document trees point into it.
#pragma once

#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "edi/schema/SchemaModel.h"
#include "runtime/ObjectBase.h"

class EdiStandard;

// Numbers that hosts use.
enum class SchemaFormat : int {
    Automatic,
    Binary,
    Xsd,
    Sef,
    Records,    // ".py"
    XmlConfig,  // ".config"
    Json,
};

// What the loaders read beside the file.
struct SchemaSettings {
    ByteString xsdLoopIdentifier{"Loop"};
    ByteString xsdRootElement;
    ByteString schemaVersion;  // version and type for the keys of schemas that name none
    ByteString schemaType;
    ByteString dictionaryFile;
};

class SchemaSet : public RootObject {
public:
    // Detects the format when asked to. 1044 with a text for the owner when the file is no schema;
    // then nothing of it is kept.
    [[nodiscard]] int LoadSchemaFile(const char* path, int format, const SchemaSettings& settings);

    // Adds a frozen set. Its key is made of version and document type, in upper case.
    void RegisterTransactionSet(std::shared_ptr<const SchemaTransactionSet> set,
                                const SchemaSettings& settings);
    // By the standard's version, cut to five characters, and the document type; null when there is
    // none. EDIFACT finds one CONTRL for all versions, VDA also looks at file names.
    std::shared_ptr<const SchemaTransactionSet> FindTransactionSet(const EdiStandard& standard,
                                                                   std::string_view docType) const;
    // Takes over the sets and keys of the other one. File names are not copied.
    void CopyFrom(const SchemaSet& other);

    int Count() const { return static_cast<int>(entries_.size()); }
    const SchemaTransactionSet& At(int index) const { return *entries_[index].set; }

private:
    struct Entry {
        std::string key;
        std::shared_ptr<const SchemaTransactionSet> set;
        std::string fileName;  // normalised; only the first set of a file has it
    };
    std::vector<Entry> entries_;  // in load order; the first match counts
    std::set<std::shared_ptr<const SchemaTransactionSet>> replaced_;
};
