// The selected certificate or key in the formats that hosts name.
#pragma once

#include <string>
#include <vector>

#include "pki/stores/StoreSelection.h"

inline constexpr Failure kUnsupportedExportFormat{292, "Unsupported export format: "};

// An attribute for the exported key.
struct KeyTag {
    std::string name, value;
};
// Of two with one name the later one wins.
[[nodiscard]] int TagKey(std::span<const KeyTag> tags, KeyMaterial& key);

struct ExportOrder {
    std::string format;  // in any case; those of SSH may end with "|" and the width of their lines
    bool includePrivate = false;  // without it no format gets a private key
    SecretString password = {};
    std::string comment = {};
    std::vector<KeyTag> jwkMembers = {};
};

struct ExportedData {
    SecretString bytes;
    bool holdsPrivateKey = false;
};

// 288 with a text when the format can't take this entry, 292 for an unknown format or nothing to
// export, else the code of a writer. After a failure the data is empty.
[[nodiscard]] int ExportStoreEntry(const StoreSelection& selection, const ExportOrder& order,
                                   ExportedData& data, ByteString& errorText);
