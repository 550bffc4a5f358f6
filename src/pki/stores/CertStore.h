// Opens a store of any type, holds the one certificate or key that is selected in it, and shows it.
//
// Load, SelectBySubject and Open are for what the host gives: they may read files and derive keys.
// All bytes of peers go to LoadCertificate and LoadKey. Every failure leaves its own error text,
// and arguments may be views of this object.
#pragma once

#include <map>

#include "pki/stores/CertificateChain.h"
#include "pki/stores/StoreChoice.h"
#include "pki/stores/StoreErrors.h"
#include "pki/stores/StoreSelection.h"
#include "pki/stores/SystemStore.h"

class CertStore : public ObjectBase {
public:
    static constexpr std::string_view kDefaultStore = StoreChoice::kDefaultStore;

    // --- Selecting. Password and subject are texts of the code page. The trace may be null; it
    // gets the formats that were tried. After a failure nothing is selected. ---

    // The store is the name of a system store, the path of a file, or the content itself.
    [[nodiscard]] int Load(std::string_view store, std::string_view password,
                           std::string_view subject, StoreType type, ByteString* trace = nullptr);
    // The same for content that never names a file, and has no password.
    [[nodiscard]] int LoadEncoded(std::string_view bytes, StoreType type);

    // For owners whose properties come one by one. The selection stays until the next one is made.
    [[nodiscard]] int SetStore(std::string_view store) { return store_.Replace(store); }
    // The same for a host, who may leave it at that: see SelectNamed.
    [[nodiscard]] int NameStore(std::string_view store);
    [[nodiscard]] int SetPassword(std::string_view text) { return password_.Replace(text); }
    void SetStoreType(StoreType type) { type_ = type; }
    // Opens that store anew; the type becomes the recognised one. In a system store the empty
    // subject selects nothing.
    [[nodiscard]] int SelectBySubject(std::string_view subject, ByteString* trace = nullptr);
    // Takes a certificate or key in any format without password, never a file's name, and selects
    // the first entry. Nothing happens for no bytes.
    [[nodiscard]] int Open(std::string_view bytes);
    // For an operation that is about to use the selection. Of a store that was named behind it, and
    // is not the default one, this selects the first certificate that has its key. See StoreChoice.
    [[nodiscard]] int SelectNamed();
    // Whether the host has named the store alone.
    bool TakesAnyOfStore() const { return choice_.TakesAny(); }
    // The first one with its private key, if any has one.
    [[nodiscard]] int PreferKey();
    // Among the open entries: the index of the one with that certificate, or -1.
    int SelectByEncoded(std::string_view bytes);
    // Selects that certificate, and its key, if the system store has it; else nothing changes.
    bool SelectInSystemStore(const platform::StoreName& store, const X509Certificate& certificate);

    // These select exactly what they are given, and forget the store.
    [[nodiscard]] int LoadCertificate(std::string_view der);
    [[nodiscard]] int LoadCertificate(CertificatePtr certificate);
    [[nodiscard]] int LoadKey(const KeyMaterial& key);

    void Reset();
    // Share what is loaded: no file is read and no key derived. Clone is null without memory.
    [[nodiscard]] int CopyFrom(const CertStore& source);
    std::unique_ptr<CertStore> Clone() const;

    // --- What was asked for, and what was found. ---

    std::string_view GetStore() const { return store_.View(); }
    StoreType GetStoreType() const { return type_; }
    const char* GetPassword() const { return password_.Data(); }
    // That of the selected certificate; without one, what was asked for.
    const char* GetSubject() const { return subject_.Data(); }

    const StoreSelection& Selection() const { return selection_; }
    bool HasSelection() const { return !selection_.IsEmpty(); }
    // Both may be null. The key has its private part if the store has that.
    CertificatePtr GetSelected() const { return selection_.GetSelected(); }
    KeyPtr GetSelectedKey() const { return selection_.GetSelectedKey(); }
    // Puts the platform certificate, which must be there, into that store with its key. The
    // result is a published system number.
    [[nodiscard]] std::uint32_t AddToSystemStore(const platform::StoreName& store, int keyUsage,
                                                 ImportAction action);
    // The system store in which the selection was made, or to which it was added; else null.
    const SystemStore* GetSystemStore() const { return systemStore_.get(); }

    // Null for a bare key and a key on a token.
    PlatformCertificatePtr GetPlatformCertificate();
    // 272 without a platform certificate.
    [[nodiscard]] int BuildChain(CertificateChain& chain, const ChainOptions& options = {});

    // --- The certificate. What is not there is the empty text or 0. A text lasts until the next
    // call of the same accessor, or the next selection. ---

    // PEM. For a bare key that of a certificate "CN=pem_cert" made for it; 282 when that fails.
    [[nodiscard]] int GetEncoded(std::string_view& pem);
    const char* GetCertificatePem();
    [[nodiscard]] int GetEncodedDer(ByteString& out) const;

    const char* GetValidFrom();  // as "dd-MMM-yyyy HH:mm:ss" in local time
    const char* GetValidTo();
    const char* GetIssuer() const;
    const char* GetSerialNumber();  // "00" when there is none
    const char* GetSignatureAlgorithm();
    const char* GetVersion() const;
    const char* GetSubjectAltNames(bool withPrefixes);
    const char* GetSubjectKeyIdentifier();
    const char* GetExtendedKeyUsage();
    const char* GetKeyUsage();
    int GetKeyUsageBits() const;

    int GetExtensionCount() const;
    const char* GetExtensionOid(int index) const;
    std::string_view GetExtensionValue(int index) const;
    bool GetExtensionCritical(int index) const;

    // For a bare key these are its SSH fingerprints.
    const char* GetMd5Thumbprint() { return Thumbprint(Text::Md5, "MD5"); }
    const char* GetSha1Thumbprint() { return Thumbprint(Text::Sha1, "SHA1"); }
    const char* GetSha256Thumbprint() { return Thumbprint(Text::Sha256, "SHA256"); }

    // --- The key. ---

    KeyMaterial::Kind GetKeyKind() const;
    bool IsRsaKey() const { return GetKeyKind() == KeyMaterial::Kind::Rsa; }
    bool IsDsaKey() const { return GetKeyKind() == KeyMaterial::Kind::Dsa; }
    bool IsEcKey() const { return GetKeyKind() == KeyMaterial::Kind::PrimeCurve; }
    bool IsEdKey() const { return GetKeyKind() == KeyMaterial::Kind::OctetCurve; }
    const char* GetKeyTypeName() const;       // "RSA", "DSA", "IdEcPublicKey" or "EdDSA"
    const char* GetKeyAlgorithmName() const;  // "RSA_RSA", "X957_DSA", and the other two
    int GetKeyBits() const;
    bool HasPrivateKey() const { return selection_.HasPrivateKey(); }  // here or on a token
    bool HasKeyPrivatePart() const;                                    // here
    const char* GetKeyFingerprint();
    const char* GetPublicKeyText();
    const char* GetPrivateKeyPkcs8();

    // Copies; -1 without a key of that kind.
    [[nodiscard]] int GetRsaParts(RsaKeyParts& parts, bool publicOnly) const;
    [[nodiscard]] int GetDsaParts(DsaKeyParts& parts, bool publicOnly) const;
    [[nodiscard]] int GetEcParts(EcKeyParts& parts, bool publicOnly) const;

private:
    enum class Text {
        Encoded,
        ValidFrom,
        ValidTo,
        SerialNumber,
        SignatureAlgorithm,
        AltNames,
        KeyIdentifier,
        ExtendedKeyUsage,
        KeyUsage,
        Md5,
        Sha1,
        Sha256,
        Fingerprint,
        PublicKey,
        PrivateKey,
    };

    void Select(StoreSelection selection);
    int TakeSubject();
    int FindBySubject(std::string_view subject, ByteString* trace);
    [[nodiscard]] int OpenWithPassword(ByteString* trace);
    int OpenContents(const StoreInput& input, ByteString* trace);
    int SelectInContents(std::string_view subject);
    int SearchSystemStore(platform::StorePlace place, std::string_view subject);
    int SelectItem(std::shared_ptr<const SystemStore> store, const SystemStore::Item& item);
    int CheckStoreType(StoreType requested);

    // What `write` makes of the subject, which may be null, or the empty text when it fails.
    template <class Pointer, class Write>
    const char* Show(Text which, const Pointer& subject, Write write);
    const char* Thumbprint(Text which, std::string_view hashName);
    const X509Extension* ExtensionAt(int index) const;
    int CopyKey(KeyMaterial& copy) const;

    StoreType type_ = StoreType::User;
    SecretString store_;
    SecretString password_;
    ByteString subject_;

    StoreChoice choice_;

    StoreSelection selection_;
    std::shared_ptr<const SystemStore> systemStore_;
    PlatformCertificatePtr platformCertificate_;
    std::map<Text, SecretString> texts_;
};
