// The certificate engine: one selection, named by store, type, password and subject or by its
// encoded bytes, which Store() shows; and the making, listing, import and export of certificates
// and keys.
//
// A handler may call anything. Operations therefore copy their arguments and settings before their
// first event, and walks hold their own reference to what they list.
#pragma once

#include <string>
#include <vector>

#include "pki/certmgr/IssuingSettings.h"
#include "pki/stores/CertStore.h"
#include "pki/stores/StoreExport.h"
#include "runtime/SocketSettings.h"

class CertManager : public SocketSettings {
public:
    static constexpr std::string_view kDefaultStore = StoreChoice::kDefaultStore;
    static constexpr int kNoPrivateKey = 290;

    // --- Selecting. Store, type and password count at the next SetCertSubject. ---

    // Also restores the settings of new certificates; the selection stays.
    [[nodiscard]] int SetCertStore(std::string_view store);
    [[nodiscard]] int SetCertStorePassword(const char* text);
    void SetCertStoreType(StoreType type);
    // The empty subject selects nothing.
    [[nodiscard]] int SetCertSubject(const char* subject);
    // The first certificate of the store; with `prefersKey` the first with its key, if any has one.
    [[nodiscard]] int SelectFirst(bool prefersKey);
    // For an operation that is about to use the selection: that, if the host has named a store
    // behind his last choice, and not the default one. 290 without a key that is needed. See
    // StoreChoice.
    [[nodiscard]] int SelectNamed(bool needsKey);
    // Whether that will look into the store, or fail as the last choice did.
    bool AwaitsSelection() const { return choice_.IsOpen(); }
    // Whether that has chosen the selection.
    bool HasFirstOfStore() const { return choice_.IsFirst(); }
    // PEM, DER or an OpenSSH line from the host. While the store is "MY", a certificate that is
    // there is selected there, with its key.
    [[nodiscard]] int SetCertEncoded(std::string_view bytes);
    // For the bytes of peers: exactly this is selected.
    [[nodiscard]] int LoadCertificate(std::string_view der);
    [[nodiscard]] int LoadKey(const KeyMaterial& key);
    // Shares what the source has loaded, and takes its store, type and password.
    [[nodiscard]] int CopySelectionFrom(const CertManager& source);
    // In a handler this also ends the listing of stores, or of a system store.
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

    // --- Settings that are properties too. The getters prefer as their comments say. ---

    const char* GetExtendedKeyUsage();  // the setting, else the certificate's
    void SetExtendedKeyUsage(const char* oids) { issuing_.extendedKeyUsage = ViewOf(oids); }
    int GetUsageFlags() const;  // the certificate's, else the setting
    void SetUsageFlags(int bits) { issuing_.keyUsageBits = bits; }
    const char* GetExportFormat() const { return exportFormat_.c_str(); }
    void SetExportFormat(const char* format) { exportFormat_ = ViewOf(format); }
    bool GetExportPrivateKey() const { return exportsPrivateKey_; }
    void SetExportPrivateKey(bool on) { exportsPrivateKey_ = on; }

    const SettingTable& GetSettingTable() const override;

    // --- Lists: one event and one line for each item. The lines are there after a failure too, and
    // last until the next list. 143 inside another of the first four. ---

    [[nodiscard]] int ListCertificateStores(const char*& lines);
    [[nodiscard]] int ListMachineStores(const char*& lines);
    [[nodiscard]] int ListStoreCertificates(const char*& lines);
    [[nodiscard]] int ListCertificateChain(const char*& lines);
    [[nodiscard]] int ListKeys(const char*& lines);

    // --- New keys, certificates and requests. ---

    [[nodiscard]] int CreateKey(const char* name);
    [[nodiscard]] int DeleteKey(const char* name);
    // The certificate of a new key goes to the store, and becomes the selection.
    [[nodiscard]] int CreateSelfSigned(const char* subject, int serial);
    [[nodiscard]] int IssueWithSelection(const char* subject, int serial);
    // The texts of these two last until the next call of either.
    [[nodiscard]] int GenerateCsr(const char* subject, const char* keyName, const char*& request);
    [[nodiscard]] int SignCsr(std::string_view request, int serial, const char*& certificate);
    // Also selects a stand-in certificate with the request's subject and key.
    [[nodiscard]] int ReadCsr(const char* requestOrPath, const char*& dump);

    // --- In and out. An empty path writes no file. ---

    [[nodiscard]] int ExportCertificate(const char* path, const char* password);
    [[nodiscard]] int SaveCertificate(const char* path);
    int GetExportedData(std::string_view& data) const;
    [[nodiscard]] int ImportCertificate(const char* dataOrPath, const char* password,
                                        const char* subject);
    [[nodiscard]] int ImportSignedCertificate(std::string_view encoded, const char* keyName);
    [[nodiscard]] int ReadCertificateFile(const char* path);
    [[nodiscard]] int DeleteCertificate();

private:
    static constexpr int kKeyFormatXml = 1;

    struct Creation;
    using Walk = int (CertManager::*)(ByteString& lines);

    void ClearCertificate(bool withStore);
    int TakeSelection(int code);
    int RequireKey();
    int GetKeyXml(bool includePrivate, SecretString& out) const;
    void LogInfo(std::initializer_list<std::string_view> pieces);

    int Enumerate(Walk walk, const char*& lines);
    template <platform::StorePlace kPlace>
    int WalkStores(ByteString& lines);
    int WalkCertificates(ByteString& lines);
    int WalkSystemStore(platform::StorePlace place, ByteString& lines);
    int WalkToken(ByteString& lines);
    int WalkContents(ByteString& lines);
    int WalkChain(ByteString& lines);
    int ReportCertificate(const X509Certificate* certificate, bool hasPrivateKey, ByteString& lines,
                          std::string_view encoded = {});

    int CreateCertificate(const char* subject, int serial, bool selfSigned);
    int CreateContainer(const Creation& creation);
    int CreateWithoutKey(const Creation& creation);
    int Deliver(const Creation& creation, std::string_view file, StoreType format);
    int TakeIssuer(CertificateOrder& order, const CertStore& issuer);
    int TakeSubject(std::string_view text, ByteString& subject);
    int BuildExtensions(const IssuingSettings& settings, ExtensionList& extensions);
    int FindKey(std::string_view name, KeyPtr& key);

    int AddSelectionTo(const platform::StoreName& store, ImportAction action);
    void LogKeyTags(const ExportOrder& order);
    int WriteExport(const ExportedData& exported, std::string_view path);

    int ConfigExportFormat(const ConfigSetting& request, ByteString& reply);
    int ConfigAltNames(const ConfigSetting& request, ByteString& reply);
    int ConfigExtendedKeyUsage(const ConfigSetting& request, ByteString& reply);
    int ConfigFriendlyName(const ConfigSetting& request, ByteString& reply);
    int ConfigRequestSubject(const ConfigSetting& request, ByteString& reply);
    int ConfigExtensionCount(const ConfigSetting& request, ByteString& reply);
    int ConfigExtensionCritical(const ConfigSetting& request, ByteString& reply);
    int ConfigExtensionOid(const ConfigSetting& request, ByteString& reply);
    int ConfigExtensionValue(const ConfigSetting& request, ByteString& reply);
    int ConfigIsGenerated(const ConfigSetting& request, ByteString& reply);
    int ConfigExportedData(const ConfigSetting& request, ByteString& reply);
    int ConfigIgnoredExtensions(const ConfigSetting& request, ByteString& reply);
    template <const char* kTag>
    int ConfigJwkMember(const ConfigSetting& request, ByteString& reply);
    int ConfigImportFormat(const ConfigSetting& request, ByteString& reply);
    int ConfigWithoutEffect(const ConfigSetting& request, ByteString& reply);
    int ConfigCreatedKey(const ConfigSetting& request, ByteString& reply);

    SecretString storeName_{kDefaultStore};
    SecretString storePassword_;
    StoreType storeType_ = StoreType::User;
    ByteString subject_;

    CertStore store_;
    StoreChoice choice_;
    bool isSelectionCurrent_ = false;  // name, type and password are as they were at its making
    std::string selectionFile_;        // the file that holds the selection, if one does
    KeyPtr createdKey_;

    IssuingSettings issuing_;
    int keyType_ = 1;
    bool replacesKey_ = false;
    ImportAction importAction_ = ImportAction::Replace;
    StoreType importType_ = StoreType::Auto;
    bool persistsPfxKey_ = true;

    std::string exportFormat_ = "PFX";
    std::string outputFormat_ = "PEM";
    bool exportsPrivateKey_ = true;
    bool encodesExport_ = false;
    std::vector<KeyTag> jwkMembers_;  // those of the selected key, then those of the host
    ByteString comment_;
    int keyFormat_ = 0;
    int logLevel_ = 1;

    bool isEnumerating_ = false;
    ByteString listText_, subjectText_, signedText_, requestDump_;
    SecretString encodedText_, privateKeyText_, publicKeyText_, jwkText_, exportedData_;
};
