// The schemas that an engine has loaded, with the key that a transaction finds its schema by.
//
// Sets are constant once registered, and shared: a writer or translator takes over those of a
// reader without copying them. Every set stays alive as long as this object, even when CopyFrom
// replaces it, because segments and document trees point into it.
#pragma once

#include <memory>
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
    // Detects the format when asked to. 1044 with a text for the owner when the file is no schema.
    [[nodiscard]] int LoadSchemaFile(const char* path, int format, const SchemaSettings& settings);

    // Freezes the set and gives it its key: version and document type, upper case.
    void RegisterTransactionSet(std::unique_ptr<SchemaTransactionSet> set,
                                const SchemaSettings& settings);
    // By the standard's version, cut to five characters, and the document type; null when there is
    // none. EDIFACT finds one CONTRL for all versions, VDA also looks at file names.
    std::shared_ptr<const SchemaTransactionSet> FindTransactionSet(const EdiStandard& standard,
                                                                   std::string_view docType) const;
    // Takes over the sets and keys of the other one. File names are not copied.
    void CopyFrom(const SchemaSet& other);

    int Count() const { return static_cast<int>(entries_.size()); }
    const SchemaTransactionSet& At(int index) const { return *entries_[index].set; }
    const std::string& KeyAt(int index) const { return entries_[index].key; }

private:
    struct Entry {
        std::string key;
        std::shared_ptr<const SchemaTransactionSet> set;
    };
    std::vector<Entry> entries_;          // in load order; the first match counts
    std::vector<std::string> fileNames_;  // base names of the loaded files, normalised
    std::vector<std::shared_ptr<const SchemaTransactionSet>> replaced_;
};
