#include "auth/kerberos/CredentialCache.h"

#include <algorithm>

#include "auth/AuthText.h"
#include "auth/kerberos/KeyFileReader.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr int kBadCache = 202;
constexpr Failure kBadFileName{kBadCache, "Invalid credentials cache file name"};
constexpr Failure kInvalidCache{kBadCache, "Invalid Credentials Cache"};
constexpr Failure kNoRealm{kBadCache, "No realm or principal"};
constexpr Failure kNoComponents{kBadCache, "No principal name components"};
constexpr Failure kBadAddress{kBadCache, "Invalid address length"};
constexpr Failure kBadAuthorization{kBadCache, "Invalid authorization data length"};
// "fount" stays: hosts may compare the text.
constexpr Failure kNoEntries{kBadCache,
                             "No valid credential entries fount in the kerberos cache file"};

constexpr std::uint16_t kFileVersion = 0x0504;

bool IsAcceptableRealm(std::string_view realm) {
    return !realm.empty() && (!realm.ends_with('@') || realm.ends_with("\\@")) &&
           std::ranges::none_of(realm, [](unsigned char byte) { return byte >= 0x8D; });
}

constexpr char kSkippedEntry[] =
    "Skip invalid credential entry: client principal: %s, server principal: %s, Key type: %d, Key "
    "length: %d, Ticket length: %d";
constexpr char kLoadedEntry[] =
    "Loaded credential entry: Client principal: %s, Server principal: %s, Key type: %d, Key "
    "length: %d, Ticket length: %d";
constexpr char kFirstEntry[] =
    "First valid credential entry: Client principal: %s, Server principal: %s, Key type: %d, Key "
    "length: %d, Ticket length: %d";

std::string Describe(const char* format, const CredentialCacheEntry& entry) {
    const KerberosCredential& credential = entry.credential;
    return FormatText(format, entry.client.c_str(), entry.server.c_str(), credential.key.type,
                      credential.key.bytes.Length(), credential.ticket.Length());
}

// The lines call the entry's names "current"; that stays.
bool MatchAndLog(const CredentialCacheEntry& entry, const KerberosPrincipal& client,
                 KerberosLog& log) {
    const std::size_t at = entry.client.find('@');
    const std::string user = entry.client.substr(0, at), realm = entry.client.substr(at + 1);
    const std::string wantedUser(client.name), wantedRealm(client.realm);
    const bool matches = user == wantedUser && realm == wantedRealm;
    log.LogInfo(Describe(kLoadedEntry, entry));
    log.LogInfo(FormatText(matches ? "Loaded credential matches the specified user. Current user = "
                                     "%s, Current realm = %s, User = %s, Realm = %s"
                                   : "Loaded credential does not match the specified user. Current "
                                     "user = %s, Current realm = %s, user = %s, Realm = %s",
                           user.c_str(), realm.c_str(), wantedUser.c_str(), wantedRealm.c_str()));
    return matches;
}

}  // namespace

int CredentialCache::Load(std::string_view fileName) {
    SecretString content;
    return ReadWholeFile(fileName, content) == 0
               ? Parse(content.View())
               : ReportToOwner(kBadFileName.code, DescribeFileFailure(kBadFileName.text, fileName));
}

int CredentialCache::Parse(std::string_view content) {
    KeyFileReader reader;
    RETURN_IF_ERROR(reader.Assign(content));
    RETURN_IF_ERROR(ReadHeader(reader));
    std::string defaultPrincipal;
    RETURN_IF_ERROR(ReadCcachePrincipal(reader, defaultPrincipal));
    while (reader.Remaining() > 0) {
        RETURN_IF_ERROR(ReadCcacheCredential(reader, entries_.emplace_back()));
    }
    return 0;
}

int CredentialCache::ReadHeader(KeyFileReader& reader) const {
    if (const int version = reader.ReadU16Value(); version != kFileVersion) {
        return ReportToOwner(kBadCache,
                             FormatText("Unsupported Credential Cache version: %d", version));
    }
    std::string_view fields;
    return reader.ReadCounted16(fields) == 0 ? 0 : ReportToOwner(kInvalidCache);
}

int CredentialCache::ReadCcachePrincipal(KeyFileReader& reader, std::string& text) const {
    std::uint32_t count;
    RETURN_IF_ERROR(reader.Pass(4));  // the name type
    RETURN_IF_ERROR(reader.ReadU32(count));
    if (static_cast<std::int32_t>(count) < 0) {
        return ReportToOwner(kNoRealm);
    }
    RETURN_IF_ERROR(reader.Require(4 * (std::int64_t{count} + 1)));
    std::string_view realm, component;
    std::string name;
    RETURN_IF_ERROR(reader.ReadCounted32(realm));
    for (std::uint32_t i = 0; i < count; i++) {
        RETURN_IF_ERROR(reader.ReadCounted32(component));
        name.append(i == 0 ? "" : "/").append(component);
    }
    if (!IsAcceptableRealm(realm)) {
        return 0;
    }
    if (count == 0) {
        return ReportToOwner(kNoComponents);
    }
    text = name.append("@").append(realm);
    return 0;
}

int CredentialCache::ReadCcacheCredential(KeyFileReader& reader,
                                          CredentialCacheEntry& entry) const {
    // An entry whose principal is unreadable is passed over later.
    ReadCcachePrincipal(reader, entry.client);
    ReadCcachePrincipal(reader, entry.server);
    std::uint16_t keyType;
    std::string_view key, ticket, secondTicket;
    RETURN_IF_ERROR(reader.ReadU16(keyType));
    RETURN_IF_ERROR(reader.ReadCounted32(key));
    RETURN_IF_ERROR(reader.Pass(4 * 4));  // four times
    if (reader.Pass(1) != 0) {            // whether the ticket is for user-to-user
        return ReportToOwner(kInvalidCache);
    }
    RETURN_IF_ERROR(reader.Pass(4));  // the ticket's flags
    RETURN_IF_ERROR(PassTypedList(reader, true));
    RETURN_IF_ERROR(PassTypedList(reader, false));
    RETURN_IF_ERROR(reader.ReadCounted32(ticket));
    RETURN_IF_ERROR(reader.ReadCounted32(secondTicket));
    entry.credential.key.type = keyType;
    RETURN_IF_ERROR(entry.credential.key.bytes.Replace(key));
    return entry.credential.ticket.Assign(ticket);
}

// The addresses, or the authorization data.
int CredentialCache::PassTypedList(KeyFileReader& reader, bool areAddresses) const {
    const Failure& failure = areAddresses ? kBadAddress : kBadAuthorization;
    std::uint32_t count;
    RETURN_IF_ERROR(reader.ReadU32(count));
    if (reader.Require(6 * std::int64_t{count}) != 0) {
        return ReportToOwner(failure);
    }
    for (std::string_view bytes; count > 0; count--) {
        if (reader.Pass(2) != 0 || reader.ReadCounted32(bytes) != 0 ||
            (areAddresses && bytes.size() != 4 && bytes.size() != 16)) {
            return ReportToOwner(failure);
        }
    }
    return 0;
}

int CredentialCache::Choose(const KerberosPrincipal& client, KerberosLog& log,
                            const CredentialCacheEntry*& chosen) const {
    chosen = nullptr;
    for (const CredentialCacheEntry& entry : entries_) {
        const KerberosCredential& credential = entry.credential;
        if (entry.client.empty() || entry.server.empty()) {
            continue;
        }
        if (credential.key.type == 0 || credential.key.bytes.IsEmpty() ||
            credential.ticket.IsEmpty()) {
            log.LogInfo(Describe(kSkippedEntry, entry));
        } else if (MatchAndLog(entry, client, log)) {
            chosen = &entry;
            return 0;
        } else if (chosen == nullptr) {
            chosen = &entry;
        }
    }
    if (chosen == nullptr) {
        return ReportToOwner(kNoEntries);
    }
    log.LogInfo(
        "Error: No credential entry matches the value specified in the User property. The first "
        "valid credential entry will be used");
    log.LogInfo(Describe(kFirstEntry, *chosen));
    return 0;
}
