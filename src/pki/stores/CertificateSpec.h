// One certificate role of a component: how the host named the certificate, and what that loaded.
#pragma once

#include <memory>

#include "pki/certmgr/CertManager.h"

class CertificateSpec : public ObjectBase {
public:
    // Reads the store anew, and selects by subject; or takes the encoded bytes when there are any,
    // and keeps the rest of the record. 281 for a record that is as the host found it: "MY" of the
    // user without password and subject. After a failure nothing is loaded.
    [[nodiscard]] int Load(std::string_view store, StoreType type, std::string_view password,
                           std::string_view subject, std::string_view encoded = {});
    // For the bytes of peers: exactly this is selected. The DER becomes the encoded bytes.
    [[nodiscard]] int LoadCertificate(std::string_view der);
    [[nodiscard]] int LoadKey(const KeyMaterial& key);
    // Shares what the source has loaded: no file is read and no key derived.
    [[nodiscard]] int CopyFrom(const CertificateSpec& source);
    // The same for the selection of a store; the record is then as a new one.
    [[nodiscard]] int ShareSelection(const CertStore& source);
    void ReleaseCertMgr() { manager_.reset(); }

    // Null while nothing is loaded. An empty subject loads a manager without a selection.
    CertManager* Manager() const { return manager_.get(); }

    // The loaded certificate in DER; 281 while nothing is loaded.
    [[nodiscard]] int GetEncoded(ByteString& der);
    // Loads the record first if that has not happened.
    [[nodiscard]] int BuildChain(CertificateChain& chain, const ChainOptions& options = {});

    // As they were given.
    std::string_view GetStore() const { return store_.View(); }
    StoreType GetStoreType() const { return type_; }
    const char* GetPassword() const { return password_.Data(); }
    const char* GetSubject() const { return subject_.Data(); }

private:
    int LoadInto(CertManager& manager) const;
    int Keep(std::unique_ptr<CertManager> manager, int code);

    SecretString store_;
    StoreType type_ = StoreType::User;
    SecretString password_;
    ByteString subject_;
    SecretString encoded_;
    std::unique_ptr<CertManager> manager_;
};
