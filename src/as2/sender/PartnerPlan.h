// What our own profile and a partner's, taken together, ask of a sender. It is made whole before
// any of it is applied, so that no message leaves with half a profile.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "as2/profiles/ProfileStore.h"

// The values of a sender that a profile may set, and the next one puts back.
enum class PartnerValue {
    As2From,
    As2To,
    LogDirectory,
    MdnTo,
    MdnOptions,
    MdnDeliveryOption,
    EncryptionAlgorithm,
    CompressionFormat,
    Url,
    AsyncMdnInfoDir,
    AcceptedServerCert,  // both as DER
    SecondAcceptedServerCert,
};

class PartnerPlan {
public:
    // Failures leave their text with the owner.
    explicit PartnerPlan(ObjectBase& owner) : owner_(owner) {}

    // `wantsReceipt`: the host asks for one, whatever the profile says.
    [[nodiscard]] int Make(const char* ownText, const char* partnerText, bool wantsReceipt);

    std::map<PartnerValue, std::string> values;
    // Null for none; they last as long as the plan.
    const CertManager* tlsClient = nullptr;
    const CertManager* tlsServer = nullptr;
    const CertManager* signer = nullptr;
    const CertManager* recipient = nullptr;
    const CertManager* receiptSigner = nullptr;

private:
    void Take(PartnerValue value, std::string_view text);
    int Load(ProfileStore& store, profile::Role role, const CertManager*& certificate);
    int LoadSigner(ProfileStore& store, const char* missingText, const CertManager*& certificate);
    int PlanTlsClient();
    int PlanLog();
    int PlanReceipt(bool wantsReceipt);
    int PlanProtection();

    ObjectBase& owner_;
    ProfileStore own_, partner_;
};
