// The bytes as a keytab and as a credential cache.
#include "auth/kerberos/CredentialCache.h"
#include "auth/kerberos/KeytabFile.h"

namespace {

// Parses the input as a keytab and again as a credential cache, and builds Kerberos requests from
// the keys and credentials found there. This carries damaged but accepted entries on into the code
// that uses them. NoLog discards the messages that choosing a credential may produce.
struct NoLog final : KerberosLog {
    void Log(int, std::string_view, const char*) override {}
    void LogMessage(KdcDirection, const char*, std::string_view) override {}
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    constexpr KerberosPrincipal kClient{"alice", "EXAMPLE.TEST"};
    ByteString request;

    KeytabFile keytab;
    (void)keytab.Parse(input);
    // Runs even if the keytab was refused, so the selection must also cope with what a failed
    // parse leaves behind.
    for (const int type : {3, 17, 18, 23}) {
        if (const KerberosListEntry* entry = keytab.SelectByEncType(type, kClient)) {
            (void)KrbBuildAsRequest({}, &entry->key, request);
        }
    }

    CredentialCache cache;
    NoLog log;
    const CredentialCacheEntry* entry;
    // entry has no value until Choose succeeds, so it is read only after both calls have returned
    // 0.
    if (cache.Parse(input) == 0 && cache.Choose(kClient, log, entry) == 0) {
        (void)KrbBuildTgsRequest({}, entry->server, entry->credential, request);
    }
    return 0;
}
