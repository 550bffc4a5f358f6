/*
 * Picks the names under which received content is stored, and makes what a partner wrote fit for a
 * folder. ChoosePayloadFileName looks through the headers in a fixed order, sanitises the first
 * name that it finds, and falls back on the local time with an extension drawn from the content
 * type. The other functions hold no state and serve a caller that stores files: one varies a name
 * by its attempt, one looks for a file at a path, one joins folder and name.
 */
#include "as2/receiver/payload/PayloadNames.h"

#include <algorithm>

#include "as2/receiver/EntityText.h"
#include "mime/headers/HeaderFields.h"
#include "mime/headers/HeaderParameters.h"
#include "platform/files/file.h"
#include "platform/system.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"
#include "runtime/time/DateTime.h"

namespace payload_names {
namespace {

int FindName(std::string_view entityHeaders, std::string_view requestHeaders, FileNameSource source,
             std::uint32_t codePage, ByteString& name) {
    const bool all = source == FileNameSource::All;
    const bool inType = all || source == FileNameSource::ContentType;
    const bool inRequest =
        (all || source == FileNameSource::RequestHeaders) && !requestHeaders.empty();
    // The order of the rows is their priority. A row that yields an empty name leaves the search
    // open for the next; the first name with any text ends it.
    const struct {
        bool counts;
        std::string_view headers, field, parameter;
    } places[] = {
        {true, entityHeaders, "Content-Disposition", "filename"},
        {inType, entityHeaders, "Content-Type", "filename"},
        {inType, entityHeaders, "Content-Type", "name"},
        {inRequest, requestHeaders, "Content-Disposition", "filename"},
        {inRequest, entityHeaders, "Content-Type", "name"},
    };
    for (const auto& place : places) {
        HeaderField field;
        if (name.IsEmpty() && place.counts && FindHeaderField(place.headers, place.field, field)) {
            RETURN_IF_ERROR(FindDecodedParameter(field.parameters, place.parameter,
                                                 static_cast<int>(codePage), name));
        }
    }
    return 0;
}

// Expects lower case. A word may stand anywhere, even in a parameter, and the earlier word wins:
// "application/edi-x12" gives ".x12", "text/plain" gives ".edi".
std::string DefaultExtension(std::string_view contentType) {
    for (const char* word : {"x12", "edifact", "xml"}) {
        if (contentType.find(word) != std::string_view::npos) {
            return std::string(".") + word;
        }
    }
    return ".edi";
}

}  // namespace

int ChoosePayloadFileName(std::string_view entityHeaders, std::string_view requestHeaders,
                          FileNameSource source, std::uint32_t codePage, PayloadName& chosen) {
    ByteString given;
    RETURN_IF_ERROR(FindName(entityHeaders, requestHeaders, source, codePage, given));
    chosen.contentType = LowerCased(HeaderValueOf(entityHeaders, "Content-Type"));
    chosen.name = chosen.nameOnDisk = SanitizeFileName(given.View());
    chosen.isMissing = given.IsEmpty();
    chosen.isIllegal = chosen.name != given.View();
    // Only nameOnDisk gets the time, so an empty name still tells the caller that none was usable.
    // For ".." isMissing is false and isIllegal true.
    if (chosen.name.empty()) {
        ByteString time;
        RETURN_IF_ERROR(FormatLocalTimeParts("yyyy-MM-dd-HH-mm-ss-ffffff", time));
        chosen.nameOnDisk = time.Data() + DefaultExtension(chosen.contentType);
    }
    return 0;
}

std::string SanitizeFileName(std::string_view name) {
    std::string safe(FileNameOf(name));
    std::erase_if(safe, [](char c) {
        // Without the cast, bytes from 0x80 on would be negative where char is signed, and UTF-8
        // letters would vanish.
        return static_cast<unsigned char>(c) < 0x20 || c == 0x7F ||
               std::string_view("?<>:*|\"").find(c) != std::string_view::npos;
    });
    // Tested after the erasing, since "?.." becomes ".." only there.
    return safe.find_first_not_of('.') == std::string::npos ? std::string() : safe;
}

std::string MakeUniqueFileName(std::string_view name, int attempt) {
    std::string unique(name);
    if (attempt == 0) {
        return unique;
    }
    auto number = static_cast<std::uint32_t>(attempt);
    if (attempt > kLastCountedDuplicate) {
        platform::FillRandom(&number, sizeof number);
    }
    // "a.tar.gz" at attempt 2 becomes "a-duplicate-2.tar.gz". Without a dot, find gives npos, and
    // the minimum turns that into the end.
    return unique.insert(std::min(name.find('.'), name.size()),
                         "-duplicate-" + std::to_string(number));
}

bool IsTaken(std::string_view path, std::uint32_t codePage) {
    ByteString utf8;
    platform::FileInfo info;
    return PathToUtf8(path, codePage, utf8) == 0 && platform::QueryFile(utf8.View(), &info) == 0;
}

std::string InFolder(std::string_view folder, std::string_view name) {
    const bool hasSeparator = folder.ends_with('/') || folder.ends_with('\\');
    return std::string(folder).append(hasSeparator ? "" : "/").append(name);
}

}  // namespace payload_names
