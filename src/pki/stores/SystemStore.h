// A store of the user or the machine as it was when it was opened, and the named keys beside it.
// Results are 0 or a published system number.
#pragma once

#include "pki/keyfiles/KeyCompletion.h"
#include "pki/x509/X509Certificate.h"
#include "platform/security/credentials.h"

// What happens to a certificate that is in the store already. Any number may come as one.
enum class ImportAction : int {
    AddNew = 1,
    UseExisting = 2,
    Replace = 3,
    AddAlways = 4,
    ReplaceAndInherit = 5,
    AddNewer = 6,
    AddNewerAndInherit = 7,
};

class SystemStore {
public:
    struct Item {
        CertificatePtr certificate;
        std::string keyName = {};
        std::string friendlyName = {};
    };

    explicit SystemStore(platform::StoreName name) : name_(std::move(name)) {}

    // ROOT also shows the distribution's bundle. What is no certificate is passed over.
    [[nodiscard]] std::uint32_t Open();
    const std::vector<Item>& Items() const { return items_; }

    // "*" is the first with its key. Else the exact subject, the normalised one, a part of it, and
    // all that again without a "CN=" in front. Null when there is none.
    const Item* FindBySubject(std::string_view subject) const;
    const Item* FindByEncoded(std::string_view der) const;
    // At the place of the store, then among the user's. Null unless it fits the certificate. A
    // failure when there may be one that can't be read.
    [[nodiscard]] std::uint32_t FindKey(const Item& item, KeyPtr& key) const;

    // These work on the folder, whether or not the store was opened.
    bool Holds(const X509Certificate& certificate) const;
    // A private key, if there is one, is saved under the thumbprint, which then is the key name. It
    // doesn't stay without its certificate.
    [[nodiscard]] std::uint32_t Add(const Item& item, const KeyMaterial* key, int keyUsage,
                                    ImportAction action) const;
    // Its key stays.
    [[nodiscard]] std::uint32_t Remove(const X509Certificate& certificate) const;

private:
    platform::StoreName name_;
    // Those that are valid now come first, and the newest of them, so that a subject finds a
    // renewed certificate and not the old one.
    std::vector<Item> items_;
};

inline constexpr std::uint32_t kBadKeyData = 0x80090005;

// The usage is the number that the key was saved with.
[[nodiscard]] std::uint32_t ReadNamedKey(platform::StorePlace place, std::string_view name,
                                         KeyPtr& key, int* usage = nullptr);
[[nodiscard]] std::uint32_t SaveNamedKey(platform::StorePlace place, std::string_view name,
                                         const KeyMaterial& key, int usage,
                                         platform::TakenName taken);
