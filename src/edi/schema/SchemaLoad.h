// One run of a schema loader, whatever the format: what to read, the transaction sets that it
// builds, and how large they may grow.
//
// Nothing reaches a SchemaSet before the whole load has succeeded, so a loader may stop anywhere.
// It must count what it builds: a few bytes of a file can ask for billions of objects.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "edi/schema/SchemaModel.h"
#include "edi/schema/SchemaSet.h"
#include "runtime/ObjectBase.h"
#include "runtime/text/TextHelpers.h"

inline constexpr int kSchemaError = 1044;
inline constexpr Failure kNoSchema{kSchemaError, "Error while reading schema file."};

// A file that a schema was read from, or was looked for under this name, with its state before the
// reading. Two states differ when the file has changed.
struct SchemaSource {
    explicit SchemaSource(std::string_view name);
    bool operator==(const SchemaSource& other) const = default;

    std::string path;
    std::int64_t size = -1;  // of a missing file
    std::int64_t modified = 0;
    std::int64_t created = 0;
};

class CodecStream;

class SchemaLoad final : public RootObject {
public:
    static constexpr int kMaxNesting = 100;
    static constexpr std::int64_t kMaxObjects = 1'000'000;        // of one transaction set
    static constexpr std::int64_t kMaxExpandedCodes = 1'000'000;  // of one load

    // The settings are borrowed. The owner, which may be null, gets the text of a failure.
    SchemaLoad(std::string_view path, const SchemaSettings& settings, ObjectBase* owner);

    const std::string& Path() const { return path_; }
    // The folder of that file, for the names that loaders derive; "." when the path has none.
    std::string Folder() const;
    const SchemaSettings& Settings() const { return settings_; }
    // Finds a file whose name the loader derived from another one: exactly, or else without regard
    // to case within its folder. "\" counts as "/". A missing file gives the path as it is, so that
    // opening it fails under that name.
    std::string FindFile(std::string_view path);
    // The schema file and those looked for since.
    const std::vector<SchemaSource>& Sources() const { return sources_; }

    // Gives the owner the text and returns 1044.
    int Fail(TextPieces parts) const;

    // Starts a transaction set, with a new budget. It stays valid until the load ends.
    SchemaTransactionSet& AddTransactionSet();
    std::vector<std::unique_ptr<SchemaTransactionSet>>& Sets() { return sets_; }

    // Count before building: nodes, elements, components and rules of the current transaction set,
    // with the length of the texts that each of them holds. 1044 when there are too many.
    [[nodiscard]] int CountObjects(std::int64_t count, std::size_t textLength = 0);
    // A segment, loop or choice takes the memory of several elements.
    [[nodiscard]] int CountNode(std::size_t textLength = 0) { return CountObjects(4, textLength); }
    // Codes that the file does not spell out, as in 01:99.
    [[nodiscard]] int CountExpandedCodes(std::int64_t count, std::size_t textLength = 0);
    // Steps through parts of the file that it may refer to any number of times.
    [[nodiscard]] int CountSteps(std::int64_t count);

private:
    friend class SchemaNesting;

    const SchemaSettings& settings_;
    const std::string path_;
    std::vector<SchemaSource> sources_;
    std::vector<std::unique_ptr<SchemaTransactionSet>> sets_;
    int nesting_ = 0;
    std::int64_t objectsLeft_ = kMaxObjects;
    std::int64_t objectsLeftInLoad_ = 0;
    std::int64_t expandedCodesLeft_ = kMaxExpandedCodes;
    std::int64_t stepsLeft_ = 0;
};

// Makes room for a run of equal elements, which would else take up to three times their memory.
template <class Entry>
void MakeRoom(std::vector<Entry>& list, int count) {
    const std::size_t needed = list.size() + static_cast<std::size_t>(std::max(count, 0));
    if (needed > list.capacity()) {
        list.reserve(std::max(needed, list.capacity() / 2 * 3));
    }
}

inline SharedElements MakeSharedElements(std::vector<SchemaElement> elements) {
    return std::make_shared<const std::vector<SchemaElement>>(std::move(elements));
}

// Of a text that has just been opened.
void PassByteOrderMark(CodecStream& stream);

// One level of a recursion over outside data, as long as it lives:
//     const SchemaNesting level(load);
//     RETURN_IF_ERROR(level.Check());
class SchemaNesting {
public:
    explicit SchemaNesting(SchemaLoad& load) : load_(load) { ++load_.nesting_; }
    SchemaNesting(const SchemaNesting&) = delete;
    SchemaNesting& operator=(const SchemaNesting&) = delete;
    ~SchemaNesting() { --load_.nesting_; }

    [[nodiscard]] int Check() const;

private:
    SchemaLoad& load_;
};
