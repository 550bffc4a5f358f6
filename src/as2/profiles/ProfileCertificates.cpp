// The certificates that a profile names.
#include "as2/profiles/ProfileStore.h"
#include "runtime/io/FileHelpers.h"

using profile::FieldsOf;
using profile::Role;

namespace {

constexpr Failure kNoneNamed{-1, "The profile names no certificate."};
constexpr Failure kNotFound{601, "Cannot look for the file of a certificate: "};

// Used when the profile has no type field: a password means PFX, its absence PEM.
StoreType DeducedType(bool isFile, bool hasPassword) {
    if (hasPassword) {
        return isFile ? StoreType::PfxFile : StoreType::PfxBlob;
    }
    return isFile ? StoreType::PemFile : StoreType::PemBlob;
}

}  // namespace

int ProfileStore::GetStoreType(Role role) const {
    // The -1 keeps a missing field apart from a type of 0.
    return HasField(FieldsOf(role).type) ? StrToInt(GetField(FieldsOf(role).type).Data()) : -1;
}

bool ProfileStore::NamesCertificate(Role role) const {
    const ByteString& store = GetField(FieldsOf(role).store);
    // The default store alone does not count as a choice; a subject or a type above 0 makes it
    // one.
    return !store.IsEmpty() &&
           !(store.Equals(CertManager::kDefaultStore) && GetStoreType(role) <= 0 &&
             GetField(FieldsOf(role).subject).IsEmpty());
}

int ProfileStore::LoadCertificate(Role role, std::uint32_t codePage) {
    CertManager& manager = Certificate(role);
    // Reset comes before the check, so a role without a certificate does not keep the one loaded
    // earlier.
    RETURN_IF_ERROR(manager.Reset());
    if (!NamesCertificate(role)) {
        return ReportFailure(kNoneNamed);
    }
    const ByteString &password = GetField(FieldsOf(role).password),
                     &subject = GetField(FieldsOf(role).subject);
    std::string_view store = GetField(FieldsOf(role).store).View();
    auto type = static_cast<StoreType>(GetStoreType(role));
    // A key is not copied into a path, where nobody would wipe it.
    constexpr std::size_t kLongestPath = 1023;
    // Text that is too long for a path, or holds a line break or a zero byte, is taken as the
    // certificate data itself. The explicit length of 2 keeps the zero byte in the search set.
    const bool mayBeFile = type != StoreType::User && type != StoreType::Machine &&
                           store.size() <= kLongestPath &&
                           store.find_first_of(std::string_view("\0\n", 2)) == store.npos;
    PathKind kind = PathKind::Missing;
    int unknown = mayBeFile ? QueryPath(store, kind) : 0;
    // The store is tried as given first, and below the data directory if that is no file: "my.pfx"
    // with "/data" leads to "/data/my.pfx". The string must outlive SetCertStore, because the view
    // may come to point into it.
    const std::string below = mayBeFile && kind != PathKind::File && !dataDir_.empty()
                                  ? FullPathOf(dataDir_ + "/" + std::string(store))
                                  : "";
    if (unknown == 0 && !below.empty()) {
        unknown = QueryPath(below, kind);
        store = kind == PathKind::File ? below : store;
    }
    // Not knowing is different from missing: going on would pass a path off as certificate data.
    if (unknown != 0) {
        return ReportFailure(kNotFound.code, {kNotFound.text, DescribeSystemError(unknown)});
    }
    const bool isFile = kind == PathKind::File;
    // Without a type field, the type variable is just a cast -1 and must not reach the manager.
    manager.SetCertStoreType(
        HasField(FieldsOf(role).type) ? type : DeducedType(isFile, !password.IsEmpty()));
    RETURN_IF_ERROR(manager.SetCertStore(store));
    RETURN_IF_ERROR(manager.SetCertStorePassword(password.Data()));
    manager.SetCodePage(codePage);
    const int code =
        subject.IsEmpty() ? manager.SelectFirst(true) : manager.SetCertSubject(subject.Data());
    return code == 0 ? 0 : ReportFailure(code, manager.LastErrorText());
}
