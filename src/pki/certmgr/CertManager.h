// The certificate engine: one selection, named by store, type, password and subject or by its
// encoded bytes. Store() shows all about it.
#pragma once

#include <string>
#include <vector>

#include "pki/stores/CertStore.h"
#include "runtime/SocketSettings.h"

class CertManager : public SocketSettings {
public:
    static constexpr std::string_view kDefaultStore = "MY";

    // --- Selecting. Store, type and password count at the next SetCertSubject. ---

    // Also restores the settings of new certificates; the selection stays.
    [[nodiscard]] int SetCertStore(std::string_view store);
    [[nodiscard]] int SetCertStorePassword(const char* text) {
        return storePassword_.Replace(ViewOf(text));
    }
    void SetCertStoreType(StoreType type) { storeType_ = type; }
    // The empty subject selects nothing.
    [[nodiscard]] int SetCertSubject(const char* subject);
    // PEM, DER or an OpenSSH line from the host. While the store is "MY", a certificate that is
    // there is selected there, with its key.
    [[nodiscard]] int SetCertEncoded(std::string_view bytes);
    // For the bytes of peers: exactly this is selected.
    [[nodiscard]] int LoadCertificate(std::string_view der);
    [[nodiscard]] int LoadKey(const KeyMaterial& key);
    // Shares what the source has loaded, and takes its store, type and password.
    [[nodiscard]] int CopySelectionFrom(const CertManager& source);
    [[nodiscard]] int Reset();

    int GetCertStore(std::string_view& store) const;
    const char* GetCertStorePassword() const { return storePassword_.Data(); }
    StoreType GetCertStoreType() const { return storeType_; }

    // --- The selection. A text lasts until the next call of the same getter. ---

    CertStore& Store() { return store_; }
    const CertStore& Store() const { return store_; }
    bool HasCertificate() const { return store_.HasSelection(); }  // or a bare key
    bool HasPrivateKey() const { return store_.HasPrivateKey(); }
    KeyPtr GetSelectedKey() const { return store_.GetSelectedKey(); }
    PlatformCertificatePtr GetPlatformCertificate() { return store_.GetPlatformCertificate(); }

    // Both are "CN=pem_cert" for a bare key.
    const char* GetCertSubject();
    const char* GetSelectedIssuer() const;
    const char* GetCertSerialNumber() { return store_.GetSerialNumber(); }
    const char* GetKeyAlgorithmName() const { return store_.GetKeyAlgorithmName(); }

    // PEM. All but the first follow "KeyFormat", and may be XML.
    [[nodiscard]] int GetCertEncoded(std::string_view& text);
    [[nodiscard]] int GetEncoded(std::string_view& text);
    const char* GetPrivateKey();
    const char* GetPublicKey();
    const char* GetJwk(bool includePrivate);
    const char* GetKeyContainer();

    // 144 without a selection, -1 for a key of another kind.
    [[nodiscard]] int GetRsaKey(RsaKeyParts& parts, bool publicOnly);
    [[nodiscard]] int GetDsaKey(DsaKeyParts& parts, bool publicOnly);
    [[nodiscard]] int GetEcKey(EcKeyParts& parts, bool publicOnly);

private:
    static constexpr int kKeyFormatXml = 1;

    struct KeyTag {
        std::string name, value;
    };

    void ClearCertificate(bool withStore);
    int TakeSelection(int code);
    int RequireKey();
    int GetKeyXml(bool includePrivate, SecretString& out) const;
    void LogInfo(std::initializer_list<std::string_view> pieces);

    SecretString storeName_{kDefaultStore};
    SecretString storePassword_;
    StoreType storeType_ = StoreType::User;
    ByteString subject_;
    CertStore store_;

    std::vector<KeyTag> jwkMembers_;  // those of the selected key, then those of the host
    ByteString comment_;
    int keyFormat_ = 0;
    int logLevel_ = 1;

    ByteString subjectText_;
    SecretString encodedText_, privateKeyText_, publicKeyText_, jwkText_;
};
