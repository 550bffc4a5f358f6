/*
 * Turns two partner profiles, our own and the partner's, into the values and certificates with
 * which a message is sent. Make loads both and then runs the planning steps in turn; each adds to
 * the values or points at a certificate in one of the stores. The first failure ends the plan and
 * leaves its text with the owner, so what was gathered until then is incomplete.
 */
#include "as2/sender/PartnerPlan.h"

#include "as2/As2LogFile.h"
#include "runtime/io/FileHelpers.h"

using profile::Role;

namespace {

constexpr int kBadProfile = 618;
constexpr char kPlaceholderAddress[] = "as2@example.invalid";

}  // namespace

int PartnerPlan::Make(const char* ownText, const char* partnerText, bool wantsReceipt) {
    RETURN_IF_ERROR(ReportResultOf(owner_, own_, own_.SetProfileAggregate(ownText)));
    RETURN_IF_ERROR(ReportResultOf(owner_, partner_, partner_.SetProfileAggregate(partnerText)));
    Take(PartnerValue::As2From, own_.GetField(profile::kOrganization).View());
    Take(PartnerValue::As2To, partner_.GetField(profile::kOrganization).View());
    RETURN_IF_ERROR(PlanTlsClient());
    RETURN_IF_ERROR(PlanLog());
    RETURN_IF_ERROR(PlanReceipt(wantsReceipt));
    RETURN_IF_ERROR(PlanProtection());
    RETURN_IF_ERROR(Load(partner_, Role::Ssl, tlsServer));
    // Without the flag the text is empty, so Take plans nothing. PlanProtection differs: it enters
    // an empty algorithm, which says outright not to encrypt.
    Take(PartnerValue::CompressionFormat, partner_.GetFlag(profile::kOptionCompress) ? "1" : "");
    Take(PartnerValue::Url, partner_.GetField(profile::kUrl).View());
    Take(PartnerValue::AsyncMdnInfoDir, partner_.GetFolder(profile::Folder::PendingInfo));
    return 0;
}

// The empty text leaves the value alone.
void PartnerPlan::Take(PartnerValue value, std::string_view text) {
    if (!text.empty()) {
        values[value] = text;
    }
}

// One that is named and cannot be loaded never counts as absent.
int PartnerPlan::Load(ProfileStore& store, Role role, const CertManager*& certificate) {
    if (!store.NamesCertificate(role)) {
        return 0;
    }
    if (store.LoadCertificate(role, owner_.GetCodePage()) != 0) {
        return owner_.ReportFailure(kBadProfile, store.LastErrorText());
    }
    // Points into the store, so it holds only while that store lives and keeps its profile.
    certificate = &store.Certificate(role);
    return 0;
}

int PartnerPlan::LoadSigner(ProfileStore& store, const char* missingText,
                            const CertManager*& certificate) {
    // The encryption certificate stands in only if no signing certificate is named. One that is
    // named but does not load is a failure, not a reason to fall back.
    RETURN_IF_ERROR(Load(store,
                         store.NamesCertificate(Role::Signing) ? Role::Signing : Role::Encryption,
                         certificate));
    return certificate == nullptr ? owner_.ReportFailure(kBadProfile, missingText) : 0;
}

int PartnerPlan::PlanTlsClient() {
    // Refused before loading, so that the message names the missing password.
    if (own_.NamesCertificate(Role::Ssl) &&
        own_.GetField(profile::FieldsOf(Role::Ssl).password).IsEmpty()) {
        return owner_.ReportFailure(kBadProfile,
                                    "SSL cert specified, but SSL cert password omitted.");
    }
    return Load(own_, Role::Ssl, tlsClient);
}

int PartnerPlan::PlanLog() {
    const std::string_view logs = partner_.GetFolder(profile::Folder::Logs);
    if (logs.empty()) {
        return 0;
    }
    ByteString sent;
    RETURN_IF_ERROR(JoinPath(logs, "Sent", sent));
    RETURN_IF_ERROR(CreateLogDirectory(sent.View(), owner_));
    Take(PartnerValue::LogDirectory, sent.View());
    return 0;
}

int PartnerPlan::PlanReceipt(bool wantsReceipt) {
    if (partner_.GetFlag(profile::kRequestMdn)) {
        const ByteString& address = own_.GetField(profile::kEmail);
        // Take drops an empty text, so without the placeholder no receipt address would be
        // planned. If only the caller wants a receipt, this value is not planned, but the options
        // and the delivery below still are.
        Take(PartnerValue::MdnTo, address.IsEmpty() ? kPlaceholderAddress : address.View());
    } else if (!wantsReceipt) {
        return 0;
    }
    if (!partner_.GetFlag(profile::kRequestMdnSigned)) {
        // Assigned directly, because Take would ignore the empty text that replaces the options
        // for a signed receipt.
        values[PartnerValue::MdnOptions] = "";
    }
    if (!partner_.GetFlag(profile::kRequestMdnSynchronous)) {
        const ByteString& url = own_.GetField(profile::kAsyncMdnUrl);
        if (url.IsEmpty()) {
            return owner_.ReportFailure(
                kBadProfile, "Async MDN requested, but url for Async MDN not specified.");
        }
        Take(PartnerValue::MdnDeliveryOption, url.View());
    }
    return 0;
}

int PartnerPlan::PlanProtection() {
    // Loaded even if nothing is to be encrypted, so a named certificate that does not load fails
    // the plan either way.
    RETURN_IF_ERROR(Load(partner_, Role::Encryption, recipient));
    const bool encrypts = partner_.GetFlag(profile::kOptionEncrypt);
    if (encrypts && recipient == nullptr) {
        return owner_.ReportFailure(
            kBadProfile, "Encryption preferred, but partner's encryption cert not specified.");
    }
    values[PartnerValue::EncryptionAlgorithm] = encrypts ? "3DES" : "";
    // This flag alone decides, whether or not a receipt was planned, so a partner without a usable
    // certificate fails here.
    if (partner_.GetFlag(profile::kRequestMdnSigned)) {
        RETURN_IF_ERROR(LoadSigner(
            partner_, "Requesting signed MDN, but partner's signing cert unknown.", receiptSigner));
    }
    if (!partner_.GetFlag(profile::kOptionSign)) {
        return 0;
    }
    return LoadSigner(
        own_,
        "Preference to sign outgoing data, but neither signing nor encryption cert(is "
        "also used for signing if a separate signing cert is not configured) is "
        "specified.",
        signer);
}
