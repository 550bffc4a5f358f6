// What the fuzz targets of the schema loaders share: files to load from, and a walk over the
// result.
#pragma once

#include <cstdlib>
#include <fstream>
#include <string>
#include <string_view>
#include <vector>

#include "edi/schema/SchemaLoaders.h"
#include "platform/files/file.h"

// A folder of this process. It stays behind, since a fuzz target never returns.
inline std::string FuzzFile(const std::string& name) {
    static const std::string folder = [] {
        std::string path;
        if (platform::MakeTempFile("/dev/shm", "fuzz-", &path) != 0 ||
            platform::RemoveFile(path) != 0 || platform::MakeFolder(path) != 0) {
            std::abort();
        }
        return path;
    }();
    return folder + "/" + name;
}

inline void WriteFuzzFile(const std::string& path, std::string_view content) {
    std::ofstream(path, std::ios::binary) << content;
}

inline void VisitSchema(const SchemaNode& node) {
    (void)node.GetDisplayText();
    if (node.Kind() == SchemaNodeKind::Segment) {
        (void)static_cast<const SchemaSegment&>(node).GetRecordLength();
    }
    for (int i = 0; i < node.ChildCount(); ++i) {
        if (node.Child(i)->Parent() != &node) {
            std::abort();
        }
        VisitSchema(*node.Child(i));
    }
}

// A schema is usable, or the owner has a text that says why there is none. Some failures of JSON
// schemas have none.
inline void LoadFuzzSchema(const std::string& path, SchemaFormat format) {
    ObjectBase owner;
    std::vector<SharedSchema> sets;
    const SchemaSettings settings;
    const int code = LoadSchemaSets(path, static_cast<int>(format), settings, &owner, sets);
    const bool explained = *owner.LastErrorText() != '\0' || format == SchemaFormat::Json;
    if (code != 0 ? !explained : sets.empty()) {
        std::abort();
    }
    for (const SharedSchema& set : sets) {
        VisitSchema(*set->Clone());
    }
}
