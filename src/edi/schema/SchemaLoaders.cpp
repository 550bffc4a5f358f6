/*
 * Turns a schema file into frozen transaction sets that instances can share. LoadSchemaSets asks
 * the cache first; otherwise it settles the format, runs the loader from the table, freezes the
 * result and stores it. The caller's list is filled only after the loader has succeeded and has
 * found something.
 */
#include "edi/schema/SchemaLoaders.h"

#include <algorithm>
#include <iterator>

#include "runtime/encoder/CodecStream.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr int kFileFailure = 1000;
constexpr Failure kInvalidFormat{kSchemaError, "Invalid schema format."};
constexpr Failure kOtherEdition{
    kSchemaError,
    "Invalid binary schema format. This binary schema is not compatible with this edition. Please "
    "recompile the schema."};

struct LoaderRow {
    std::string_view extension;  // that chooses the format; a SEF file may have any other
    int (*load)(SchemaLoad& load);
};
constexpr LoaderRow kLoaders[] = {
    // row n - 1 serves SchemaFormat n
    {"", LoadCompiledSchema},       // Binary
    {".xsd", LoadXsdSchema},        // Xsd
    {"", LoadSefSchema},            // Sef
    {".py", LoadPySchema},          // Records
    {".config", LoadConfigSchema},  // XmlConfig
    {".json", LoadJsonSchema},      // Json
};

SchemaFormat FormatByName(std::string_view path) {
    // Rows without an extension are skipped, since every path ends with an empty text.
    // "ORDERS.XSD" matches at index 1 and gives format 2; a name that matches no row is taken for
    // a SEF file.
    for (std::size_t i = 0; i < std::size(kLoaders); ++i) {
        const std::string_view extension = kLoaders[i].extension;
        if (!extension.empty() && path.size() >= extension.size() &&
            EqualsNoCase(path.substr(path.size() - extension.size()), extension)) {
            return static_cast<SchemaFormat>(i + 1);
        }
    }
    return SchemaFormat::Sef;
}

int DetectFormat(const SchemaLoad& load, int& format) {
    CodecFileStream stream;
    char start[2] = {};
    int code = stream.Open(load.Path(), CodecAccess::Read);
    // A file shorter than two bytes leaves zeros in `start` and is judged by its name; only an
    // error of the stream counts as a failure.
    if (code == 0) {
        (void)stream.Read(start, sizeof start);
        code = stream.Error();
    }
    if (code != 0) {
        (void)load.Fail({CodecErrorText(code, load.Path())});
        return kFileFailure;
    }
    if (start[0] == 7 && start[1] == 2) {
        return load.ReportToOwner(kOtherEdition);
    }
    const bool compiled = start[0] == 7 && start[1] == 1;
    format = static_cast<int>(compiled ? SchemaFormat::Binary : FormatByName(load.Path()));
    return 0;
}

}  // namespace

int LoadSchemaSets(std::string_view path, int format, const SchemaSettings& settings,
                   ObjectBase* owner, std::vector<SharedSchema>& sets) {
    SchemaCache& cache = SchemaCache::Instance();
    // The key holds the format as requested, before detection changes it, so an automatic load and
    // an explicit one have separate entries.
    const std::string key = SchemaCache::MakeKey(path, format, settings);
    if (cache.Find(key, sets)) {
        return 0;
    }
    SchemaLoad load(path, settings, owner);
    if (format == static_cast<int>(SchemaFormat::Automatic)) {
        RETURN_IF_ERROR(DetectFormat(load, format));
    }
    // The format comes from the caller and becomes an index below, so its range is checked first.
    if (format < 1 || format > static_cast<int>(std::size(kLoaders)) ||
        kLoaders[format - 1].load == nullptr) {
        return load.ReportToOwner(kInvalidFormat);
    }
    RETURN_IF_ERROR(kLoaders[format - 1].load(load));
    // Any XML text passes for a configuration.
    if (std::ranges::all_of(load.Sets(), [](const auto& set) {
            return set->ChildCount() == 0 && set->version.empty() && set->docType.empty();
        })) {
        return load.ReportToOwner(kNoSchema);
    }
    // A failed Find may have left pointers here, even null ones.
    sets.clear();
    for (auto& set : load.Sets()) {
        // Freezing comes before sharing: afterwards the sets are const and other threads may read
        // them.
        set->Freeze();
        sets.push_back(std::move(set));
    }
    cache.Store(key, load.Sources(), sets);
    return 0;
}

std::string SchemaFileKey(std::string_view path) {
    std::string key(FileNameOf(path));
    std::transform(key.begin(), key.end(), key.begin(),
                   [](char c) { return c == '_' ? '-' : ToUpperAscii(c); });
    return key;
}
