// What the store types of hosts stand for. Any number may come as a StoreType.
#pragma once

#include <optional>

#include "pki/keyfiles/StoreContents.h"
#include "platform/security/credentials.h"
#include "runtime/ListedValue.h"

// "Unknown" for a security key, too.
const char* StoreTypeName(StoreType type);
ValueList ListStoreTypes();

// Whether content that was recognised as one type may be opened as the other.
bool IsAcceptedAs(StoreType recognised, StoreType requested);

// Nothing for files and blobs.
std::optional<platform::StorePlace> PlaceOf(StoreType type);
inline const char* PlaceName(platform::StorePlace place) {
    return place == platform::StorePlace::User ? "user" : "machine";
}
