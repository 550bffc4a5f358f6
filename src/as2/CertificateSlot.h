// One certificate of an AS2 component, behind its five properties.
//
// What the host has set may lie under the certificate of a profile, and both may be hidden by the
// signer of the last message, which is only shown: it never signs, decrypts or verifies.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "pki/certmgr/CertManager.h"

class CertificateSlot : public ObjectBase {
public:
    CertificateSlot() = default;
    // For our own certificates: selecting one without private key gives 290 with this text.
    explicit CertificateSlot(const char* missingKeyText) : missingKeyText_(missingKeyText) {}

    // --- What the host or a profile has set. Lists share it: `list.Add(slot.Selection())`. ---
    // Before an operation asks the other two: see CertManager::SelectNamed. Our own certificates
    // need their key.
    [[nodiscard]] int LoadNamed();
    bool HasCertificate() const { return Loaded().HasCertificate(); }
    const CertStore& Selection() const { return Loaded().Store(); }

    // --- Profiles. A selection by the host ends the profile's, and stays. ---
    // A stand-in has another purpose, and serves where the profile has none for this one.
    [[nodiscard]] int TakeFromProfile(const CertManager& source, bool isStandIn = false);
    void DropProfile();
    bool HasStandIn() const { return profile_ && isStandIn_; }
    // As if the host had selected it.
    [[nodiscard]] int CopyFrom(const CertManager& source);
    // With its profile's.
    [[nodiscard]] int CopyFrom(const CertificateSlot& other);

    // --- The signer of a message. Every change of the slot ends this too. ---
    [[nodiscard]] int ShowSigner(std::string_view der);
    void ForgetSigner() { signer_.reset(); }

    // --- The properties. Encoded bytes and a subject select; the others prepare that. ---
    [[nodiscard]] int GetEncoded(std::string_view& pem);
    [[nodiscard]] int SetEncoded(std::string_view bytes);
    int GetStore(std::string_view& store) { return Shown().GetCertStore(store); }
    [[nodiscard]] int SetStore(std::string_view store);
    const char* GetStorePassword() { return Shown().GetCertStorePassword(); }
    [[nodiscard]] int SetStorePassword(const char* password);
    StoreType GetStoreType() { return Shown().GetCertStoreType(); }
    void SetStoreType(StoreType type);
    const char* GetSubject() { return Shown().GetCertSubject(); }
    [[nodiscard]] int SetSubject(const char* subject);

private:
    const CertManager& Loaded() const { return profile_ ? *profile_ : own_; }
    CertManager& Shown() { return signer_ ? *signer_ : profile_ ? *profile_ : own_; }
    int TakeOverProfile();
    int RequirePrivateKey();

    const char* missingKeyText_ = nullptr;
    CertManager own_;
    std::unique_ptr<CertManager> profile_;
    bool isStandIn_ = false;
    std::unique_ptr<CertManager> signer_;
};
