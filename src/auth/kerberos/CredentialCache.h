// The tickets of a credential cache file of version 4, which stand in for the first exchange with
// the KDC. Failures are 202 with a text for the owner, or 1080 where the file is cut off.
#pragma once

#include <deque>
#include <string>

#include "auth/kerberos/KerberosLog.h"
#include "auth/kerberos/KerberosRequests.h"
#include "runtime/ObjectBase.h"

class KeyFileReader;

struct CredentialCacheEntry {
    std::string client, server;  // "name/instance@REALM"; empty when it could not be read
    KerberosCredential credential;
};

class CredentialCache : public RootObject {
public:
    [[nodiscard]] int Load(std::string_view fileName);
    [[nodiscard]] int Parse(std::string_view content);

    // The first usable entry of the client, or else of anybody, whichever server it is for.
    [[nodiscard]] int Choose(const KerberosPrincipal& client, KerberosLog& log,
                             const CredentialCacheEntry*& chosen) const;

private:
    int ReadHeader(KeyFileReader& reader) const;
    int ReadCcachePrincipal(KeyFileReader& reader, std::string& text) const;
    int ReadCcacheCredential(KeyFileReader& reader, CredentialCacheEntry& entry) const;
    int PassTypedList(KeyFileReader& reader, bool areAddresses) const;

    std::deque<CredentialCacheEntry> entries_;
};
