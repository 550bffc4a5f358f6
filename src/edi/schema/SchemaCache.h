// Lets the instances of a process share what they load from the same, unchanged files.
//
// The cache keeps no schema alive: it only knows those that some instance still uses. Any thread
// may call it.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "edi/schema/SchemaLoad.h"

using SharedSchema = std::shared_ptr<const SchemaTransactionSet>;

class SchemaCache {
public:
    static SchemaCache& Instance();

    // Everything that the result depends on beside the content of the files.
    static std::string MakeKey(std::string_view path, int format, const SchemaSettings& settings);

    bool Find(const std::string& key, std::vector<SharedSchema>& sets);
    void Store(const std::string& key, const std::vector<SchemaSource>& sources,
               const std::vector<SharedSchema>& sets);

private:
    struct Entry {
        std::vector<SchemaSource> sources;
        std::vector<std::weak_ptr<const SchemaTransactionSet>> sets;

        bool Lock(std::vector<SharedSchema>& locked) const;
    };

    static const bool isFreeInChildren_;

    std::mutex mutex_;
    std::unordered_map<std::string, Entry> entries_;
};
