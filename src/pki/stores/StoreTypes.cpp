/*
 * Answers what a store type is called, which types stand in for each other and which place a
 * system store belongs to. Names, summaries and families come from one table, where RowOf gives
 * even a number without a row a usable answer.
 */
#include "pki/stores/StoreTypes.h"

namespace {

using enum StoreType;

struct StoreTypeRow {
    StoreType type;
    const char* name;
    const char* summary;
    // A row that names no family is a family of its own.
    StoreType family = type;  // the types of one family stand in for each other
};

constexpr StoreTypeRow kStoreTypes[] = {
    {User, "User", "The name of a store of the user"},
    {Machine, "Machine", "The name of a store of the machine"},
    {PfxFile, "PFX", "A PFX file"},
    {PfxBlob, "PFX", "Its content"},
    {JksFile, "JKS", "A Java key store, which never loads"},
    {JksBlob, "JKS", "Its content"},
    {PemFile, "PEM", "A file with PEM, or one DER certificate"},
    {PemBlob, "PEM", "Its content"},
    {PublicKeyFile, "Public Key", "A file with a public key, as 6", PemFile},
    {PublicKeyBlob, "Public Key", "Its content", PemBlob},
    {SshPublicKeyBlob, "SSH Public Key", "The content of an OpenSSH public key", PemBlob},
    {P7bFile, "P7B", "A P7B file"},
    {P7bBlob, "P7B", "Its content"},
    {SshPublicKeyFile, "SSH Public Key", "An OpenSSH public key file", PemFile},
    {PpkFile, "PPK", "A PuTTY key file"},
    {PpkBlob, "PPK", "Its content"},
    {XmlFile, "XML", "A file with an XML key or certificate"},
    {XmlBlob, "XML", "Its content"},
    {JwkFile, "JWK", "A JSON Web Key file"},
    {JwkBlob, "JWK", "Its content"},
    {SecurityKey, "Unknown", "A key on a PKCS#11 token"},
    {Auto, "Auto", "Any file or content; becomes the type that was found"},
};

// Returned by value, as the row for an unlisted number is made on the spot. Its family is that
// number, so it is accepted only as itself or for a system store.
StoreTypeRow RowOf(StoreType type) {
    for (const StoreTypeRow& row : kStoreTypes) {
        if (row.type == type) {
            return row;
        }
    }
    return {type, "Unknown", ""};
}

}  // namespace

const char* StoreTypeName(StoreType type) {
    return RowOf(type).name;
}

ValueList ListStoreTypes() {
    ValueList list;
    for (const StoreTypeRow& row : kStoreTypes) {
        list.push_back({std::to_string(static_cast<int>(row.type)), row.summary});
    }
    return list;
}

// Content recognised as SshPublicKeyBlob passes for PublicKeyBlob, since both have the family
// PemBlob, but not for PemFile. A request for User or Machine accepts every type.
bool IsAcceptedAs(StoreType recognised, StoreType requested) {
    return PlaceOf(requested) || RowOf(recognised).family == RowOf(requested).family;
}

std::optional<platform::StorePlace> PlaceOf(StoreType type) {
    if (type != User && type != Machine) {
        return std::nullopt;
    }
    return type == User ? platform::StorePlace::User : platform::StorePlace::Machine;
}
