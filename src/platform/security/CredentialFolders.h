// What the folders of stores and of named keys share. Only src/platform includes this.
//
//     quorveledi/stores/NAME/THUMBPRINT   the DER, "\nkey=...", "\nname=..." and "\n"
//     quorveledi/keys/NAME                the PKCS#8 DER, "\nusage=..." and "\n"
//
// The DER comes first, so other programs read these files too.
#pragma once

#include "platform/security/credentials.h"

namespace platform {

inline constexpr StorePlace kStorePlaces[] = {StorePlace::User, StorePlace::Machine};

// "…/quorveledi/" and the part; kFileNotFound for a user without a home.
[[nodiscard]] std::uint32_t CredentialFolder(StorePlace place, std::string_view part,
                                             std::string* path);
// Makes the missing folders above it too: the user's for the user alone.
[[nodiscard]] std::uint32_t MakeCredentialFolder(StorePlace place, const std::string& path,
                                                 FileAccess access);
// Sorted, and without those that start with a dot. A missing folder has none.
[[nodiscard]] std::uint32_t ListVisibleNames(const std::string& folder,
                                             std::vector<std::string>* names);

// Any bytes as one file name, or one line: without separators, controls, or a dot in front.
std::string EscapeName(std::string_view name);
std::string UnescapeName(std::string_view escaped);

// Into memory that is taken once, so that wiping it leaves nothing behind.
[[nodiscard]] std::uint32_t ReadSmallFile(const std::string& path, std::string* content);
[[nodiscard]] std::uint32_t WriteWithFields(const std::string& folder, const std::string& name,
                                            std::string_view der, std::string_view fields,
                                            FileAccess access, TakenName taken);
// Cuts the line "name=value" off the end of the content; empty when that is not its last line.
std::string TakeLastField(std::string_view& content, std::string_view name);

// A text that changes whenever the files of the store do.
std::string StoreStamp(const StoreName& store);

}  // namespace platform
