/*
 * Registers loaded schemas under keys such as 00401-850 and finds them again for a transaction.
 * LoadSchemaFile hands each set of a file to RegisterTransactionSet, which appends it to the
 * entries. FindTransactionSet walks these from the front, so of several sets with one key the
 * first loaded is taken.
 */
#include "edi/schema/SchemaSet.h"

#include <algorithm>

#include "edi/engine/standards/EdiStandard.h"
#include "edi/schema/SchemaLoaders.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::size_t kVersionLength = 5;
constexpr std::string_view kControlMessage = "CONTRL";

std::string MakeKey(std::string_view version, std::string_view docType) {
    return UpperCased(JoinPieces({version, "-", docType}));
}

}  // namespace

int SchemaSet::LoadSchemaFile(const char* path, int format, const SchemaSettings& settings) {
    std::vector<std::shared_ptr<const SchemaTransactionSet>> loaded;
    RETURN_IF_ERROR(LoadSchemaSets(path, format, settings, Owner(), loaded));
    const std::size_t first = entries_.size();
    for (auto& set : loaded) {
        RegisterTransactionSet(std::move(set), settings);
    }
    // When the file gave no set, first equals the size and would index past the end.
    if (first < entries_.size()) {
        entries_[first].fileName = SchemaFileKey(path);
    }
    return 0;
}

void SchemaSet::RegisterTransactionSet(std::shared_ptr<const SchemaTransactionSet> set,
                                       const SchemaSettings& settings) {
    std::string key = MakeKey(set->version, set->docType);
    // A set with neither version nor type has the key "-". Settings of 004010 and 850 then make it
    // 00401-850; if either setting is empty, the key stays "-".
    if (key == "-" && !settings.schemaVersion.IsEmpty() && !settings.schemaType.IsEmpty()) {
        key = MakeKey(settings.schemaVersion.View().substr(0, kVersionLength),
                      settings.schemaType.View());
    }
    entries_.push_back({std::move(key), std::move(set), {}});
}

std::shared_ptr<const SchemaTransactionSet> SchemaSet::FindTransactionSet(
    const EdiStandard& standard, std::string_view docType) const {
    if (entries_.empty()) {
        return nullptr;
    }
    const auto find = [this](auto matches) -> std::shared_ptr<const SchemaTransactionSet> {
        const auto found = std::find_if(entries_.begin(), entries_.end(), matches);
        return found == entries_.end() ? nullptr : found->set;
    };
    const std::string wanted =
        MakeKey(standard.GetVersion().View().substr(0, kVersionLength), docType);
    if (auto set = find([&](const Entry& entry) { return entry.key == wanted; })) {
        return set;
    }
    const EdiStandard* inner = standard.GetInnerStandard();
    // An inner standard decides which fallback applies, though the version in the key came from
    // the outer one.
    const StandardId id = inner == nullptr ? standard.Id() : inner->Id();
    if (id == StandardId::Edifact && docType == kControlMessage) {
        return find([](const Entry& entry) { return entry.key.ends_with(kControlMessage); });
    }
    if (id == StandardId::Vda) {
        return find(
            [&](const Entry& entry) { return entry.fileName.find(wanted) != std::string::npos; });
    }
    return nullptr;
}

void SchemaSet::CopyFrom(const SchemaSet& other) {
    if (this == &other) {
        return;
    }
    // This has to come before the assignment below, which would otherwise drop what may be the
    // last reference to sets still pointed into.
    for (Entry& entry : entries_) {
        replaced_.insert(std::move(entry.set));
    }
    entries_ = other.entries_;
    for (Entry& entry : entries_) {
        entry.fileName.clear();
    }
}
