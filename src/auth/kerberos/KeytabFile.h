// The long-term keys of a keytab file, which stand in for a password.
#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>

#include "auth/kerberos/KerberosRequests.h"

struct KerberosListEntry {
    std::string realm;
    std::string name;  // the components, joined by "/"
    std::uint32_t keyVersion = 0;
    KerberosKey key;

    // From the bytes behind the entry's size.
    [[nodiscard]] int Parse(std::string_view bytes, int fileVersion);
    bool BelongsTo(const KerberosPrincipal& principal) const {
        return name == principal.name && realm == principal.realm;
    }
};

class KeytabFile {
public:
    // Stores the name, and adds the file's entries to those that are there. Fails with the code of
    // the file, or with 1080 where it is cut off.
    [[nodiscard]] int Load(std::string_view fileName, std::uint32_t codePage = 0);
    [[nodiscard]] int Parse(std::string_view content);

    const std::string& FileName() const { return fileName_; }
    int FileLength() const { return fileLength_; }
    int Version() const { return version_; }
    int EntryCount() const { return static_cast<int>(entries_.size()); }

    // Where the keytab has entries of the client, only these count, and the newest of the type is
    // taken; else the first of the type, whoever it belongs to. Null when there is none.
    const KerberosListEntry* SelectByEncType(int type, const KerberosPrincipal& client) const;

private:
    std::string fileName_;
    int fileLength_ = 0;
    int version_ = 0;
    std::deque<KerberosListEntry> entries_;
};
