#include "edi/schema/SchemaCache.h"

#include <algorithm>

#include "platform/clock.h"
#include "platform/files/file.h"
#include "platform/forks.h"

namespace {

// The clock of a file system may stand still for a while. Who changes a file within that time
// leaves its stamp as it was.
constexpr std::int64_t kSettledMillis = 2000;

}  // namespace

SchemaCache& SchemaCache::Instance() {
    static SchemaCache cache;
    return cache;
}

// Registered when the library is loaded, since a fork may be under way at the first use.
const bool SchemaCache::isFreeInChildren_ =
    platform::AroundForks([] { Instance().mutex_.lock(); }, [] { Instance().mutex_.unlock(); });

std::string SchemaCache::MakeKey(std::string_view path, int format,
                                 const SchemaSettings& settings) {
    std::string key;
    if (platform::FullPath(path, &key) != 0) {
        key = path;
    }
    key.append(1, '\0').append(std::to_string(format));
    for (const ByteString* text :
         {&settings.xsdLoopIdentifier, &settings.xsdRootElement, &settings.schemaVersion,
          &settings.schemaType, &settings.dictionaryFile}) {
        key.append(1, '\0').append(text->View());
    }
    return key;
}

bool SchemaCache::Entry::Lock(std::vector<SharedSchema>& locked) const {
    locked.clear();
    for (const auto& set : sets) {
        locked.push_back(set.lock());
    }
    return std::find(locked.begin(), locked.end(), nullptr) == locked.end();
}

bool SchemaCache::Find(const std::string& key, std::vector<SharedSchema>& sets) {
    Entry entry;
    {
        const std::lock_guard<std::mutex> lock(mutex_);
        const auto found = entries_.find(key);
        if (found == entries_.end()) {
            return false;
        }
        entry = found->second;
    }
    // The files may lie on a slow drive, so that others need not wait for the answers.
    return entry.Lock(sets) &&
           std::all_of(entry.sources.begin(), entry.sources.end(), [](const SchemaSource& source) {
               return SchemaSource(source.path) == source;
           });
}

void SchemaCache::Store(const std::string& key, const std::vector<SchemaSource>& sources,
                        const std::vector<SharedSchema>& sets) {
    const std::int64_t settled = platform::NowMillis() - kSettledMillis;
    if (std::any_of(sources.begin(), sources.end(),
                    [settled](const SchemaSource& source) { return source.modified > settled; })) {
        return;
    }
    const std::lock_guard<std::mutex> lock(mutex_);
    std::erase_if(entries_, [](const auto& entry) {
        std::vector<SharedSchema> unused;
        return !entry.second.Lock(unused);
    });
    entries_[key] = {sources, {sets.begin(), sets.end()}};
}
