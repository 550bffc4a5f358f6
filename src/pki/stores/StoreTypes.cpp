#include "pki/stores/StoreTypes.h"

namespace {

using enum StoreType;

struct StoreTypeRow {
    StoreType type;
    const char* name;
    StoreType family = type;  // the types of one family stand in for each other
};

constexpr StoreTypeRow kStoreTypes[] = {
    {User, "User"},
    {Machine, "Machine"},
    {PfxFile, "PFX"},
    {PfxBlob, "PFX"},
    {JksFile, "JKS"},
    {JksBlob, "JKS"},
    {PemFile, "PEM"},
    {PemBlob, "PEM"},
    {PublicKeyFile, "Public Key", PemFile},
    {PublicKeyBlob, "Public Key", PemBlob},
    {SshPublicKeyBlob, "SSH Public Key", PemBlob},
    {P7bFile, "P7B"},
    {P7bBlob, "P7B"},
    {SshPublicKeyFile, "SSH Public Key", PemFile},
    {PpkFile, "PPK"},
    {PpkBlob, "PPK"},
    {XmlFile, "XML"},
    {XmlBlob, "XML"},
    {JwkFile, "JWK"},
    {JwkBlob, "JWK"},
    {Auto, "Auto"},
};

StoreTypeRow RowOf(StoreType type) {
    for (const StoreTypeRow& row : kStoreTypes) {
        if (row.type == type) {
            return row;
        }
    }
    return {type, "Unknown"};
}

}  // namespace

const char* StoreTypeName(StoreType type) {
    return RowOf(type).name;
}

bool IsAcceptedAs(StoreType recognised, StoreType requested) {
    return PlaceOf(requested) || RowOf(recognised).family == RowOf(requested).family;
}

std::optional<platform::StorePlace> PlaceOf(StoreType type) {
    if (type != User && type != Machine) {
        return std::nullopt;
    }
    return type == User ? platform::StorePlace::User : platform::StorePlace::Machine;
}
