#include "edi/schema/SchemaLoad.h"

#include <algorithm>

#include "edi/engine/standards/EdiStandard.h"
#include "platform/files/file.h"
#include "runtime/encoder/CodecStream.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kTooLarge{kSchemaError, "The schema is too large."};
constexpr Failure kTooDeep{kSchemaError, "The schema is nested too deeply."};

// A file may define hundreds of transaction sets, and each may use the same large segments. What
// they hold together is therefore bound to the size of the file: real ones stay far below this.
constexpr std::int64_t kObjectsPerByte = 4;
constexpr std::int64_t kMaxSteps = 1'000'000;  // and one for each byte of the file

// Long texts count as several objects, for their copies take memory as well.
std::int64_t WeightOf(std::size_t textLength) {
    return static_cast<std::int64_t>(1 + textLength / 64);
}

}  // namespace

SchemaSource::SchemaSource(std::string_view name) : path(name) {
    platform::FileInfo info;
    if (platform::QueryFile(path, &info) == 0) {
        size = info.size;
        modified = info.modified;
        created = info.created;
    }
}

SchemaLoad::SchemaLoad(std::string_view path, const SchemaSettings& settings, ObjectBase* owner)
    : settings_(settings), path_(path), sources_{SchemaSource(path)} {
    SetOwner(owner);
    objectsLeftInLoad_ = kMaxObjects + kObjectsPerByte * sources_.front().size;
    stepsLeft_ = kMaxSteps + sources_.front().size;
}

std::string SchemaLoad::Folder() const {
    const std::size_t slash = Path().find_last_of("/\\");
    return slash == std::string::npos ? "." : Path().substr(0, slash);
}

std::string SchemaLoad::FindFile(std::string_view path) {
    std::string found(path);
    std::replace(found.begin(), found.end(), '\\', '/');
    sources_.emplace_back(found);
    if (sources_.back().size >= 0) {
        return found;
    }
    const std::size_t nameStart = found.rfind('/') + 1;  // 0 without a folder
    const std::string folder = nameStart == 0 ? "." : found.substr(0, nameStart);
    const std::string wanted = found.substr(nameStart);
    // The first one in alphabetical order, since folders list their names in any order.
    std::string best;
    (void)platform::ListNames(folder, [&](std::string_view name) {
        if (EqualsNoCase(name, wanted) && (best.empty() || name < best)) {
            best = name;
        }
        return true;
    });
    if (!best.empty()) {
        found.replace(nameStart, std::string::npos, best);
        sources_.emplace_back(found);
    }
    return found;
}

int SchemaLoad::Fail(TextPieces parts) const {
    return ReportToOwner(kSchemaError, JoinPieces(parts));
}

SchemaTransactionSet& SchemaLoad::AddTransactionSet() {
    objectsLeft_ = kMaxObjects;
    return *sets_.emplace_back(std::make_unique<SchemaTransactionSet>());
}

int SchemaLoad::CountObjects(std::int64_t count, std::size_t textLength) {
    const std::int64_t weight = WeightOf(textLength);
    const std::int64_t left = std::min(objectsLeft_, objectsLeftInLoad_);
    if (count > left / weight) {
        return ReportToOwner(kTooLarge);
    }
    objectsLeft_ -= count * weight;
    objectsLeftInLoad_ -= count * weight;
    return 0;
}

int SchemaLoad::CountExpandedCodes(std::int64_t count, std::size_t textLength) {
    const std::int64_t weight = WeightOf(textLength);
    if (count > expandedCodesLeft_ / weight) {
        return ReportToOwner(kTooLarge);
    }
    expandedCodesLeft_ -= count * weight;
    return 0;
}

int SchemaLoad::CountSteps(std::int64_t count) {
    stepsLeft_ -= count;
    return stepsLeft_ < 0 ? ReportToOwner(kTooLarge) : 0;
}

void PassByteOrderMark(CodecStream& stream) {
    stream.Consume(stream.Peek().starts_with(kByteOrderMark) ? kByteOrderMark.size() : 0);
}

int SchemaNesting::Check() const {
    return load_.nesting_ > SchemaLoad::kMaxNesting ? load_.ReportToOwner(kTooDeep) : 0;
}
