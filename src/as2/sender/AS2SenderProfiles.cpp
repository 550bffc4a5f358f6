// Profiles, and the values that they set for one partner and put back for the next.
#include <algorithm>
#include <utility>

#include "as2/sender/AS2Sender.h"
#include "as2/sender/VerificationData.h"
#include "runtime/io/FileHelpers.h"

// A failure leaves no partner: the next message is not for the last one.
int AS2Sender::LoadProfile(const char* text) {
    // Also when memory runs out in between, no message may go to the last partner.
    const bool wasRefused = std::exchange(isPartnerRefused_, true);
    // What a reset has left of a login is for that server alone, wherever the URL leads by now.
    const auto moveLogin = [&] {
        HttpOrder& choices = Choices();
        return choices.urlText.IsEmpty() ? 0 : choices.serverAccount.MoveTo(choices.url);
    };
    int code = TakeProfile(text);
    code = code != 0 ? code : moveLogin();
    if (code == 0) {
        isPartnerRefused_ = wasRefused && (ownProfile_.IsEmpty() || partnerProfile_.IsEmpty());
        return 0;
    }
    const std::string failure = LastErrorText();
    partnerProfile_.Wipe();
    (void)PutBackPartner();  // the first failure is the one to tell
    (void)moveLogin();
    as2To.Clear();
    return ReportFailure(code, failure);
}

int AS2Sender::TakeProfile(const char* text) {
    ProfileStore profile;
    RETURN_IF_ERROR(ReportResultOf(*this, profile, profile.SetProfileAggregate(text)));
    SecretString& kept = profile.Name() == ProfileStore::kSelf ? ownProfile_ : partnerProfile_;
    RETURN_IF_ERROR(kept.Replace(ViewOf(text)));
    return ownProfile_.IsEmpty() || partnerProfile_.IsEmpty() ? 0 : ApplyProfiles();
}

int AS2Sender::ApplyProfiles() {
    RETURN_IF_ERROR(PutBackPartner());
    PartnerPlan plan(*this);
    RETURN_IF_ERROR(plan.Make(ownProfile_.Data(), partnerProfile_.Data(), !mdnTo.IsEmpty()));
    for (const auto& [value, text] : plan.values) {
        RETURN_IF_ERROR(SetForPartner(value, text));
    }
    return ApplyCertificates(plan);
}

int AS2Sender::ApplyCertificates(const PartnerPlan& plan) {
    const auto take = [&](CertificateSlot& slot, const CertManager* certificate) {
        return certificate == nullptr
                   ? 0
                   : ReportResultOf(*this, slot, slot.TakeFromProfile(*certificate));
    };
    RETURN_IF_ERROR(take(profileRecipient_, plan.recipient));
    RETURN_IF_ERROR(take(profileSigner_, plan.signer));
    RETURN_IF_ERROR(
        take(options_.receiptSignerCertType == 1 ? secondReceiptSigner_ : receiptSignerCert,
             plan.receiptSigner));
    if (plan.tlsServer != nullptr) {
        ByteString der;
        RETURN_IF_ERROR(plan.tlsServer->Store().GetEncodedDer(der));
        RETURN_IF_ERROR(SetForPartner(AcceptedServerCertSlot(), der.View()));
    }
    if (plan.tlsClient == nullptr) {
        return 0;
    }
    // Last, since nothing puts back our own.
    RETURN_IF_ERROR(SetStoreTypeChecked(static_cast<int>(plan.tlsClient->GetCertStoreType())));
    return Certificates().CopyFrom(plan.tlsClient->Store());
}

// A receipt shows names that nobody has signed: no message may go to them.
void AS2Sender::OnShowingReceipt() {
    isIdSpent_ = true;
    for (const PartnerValue name : {PartnerValue::As2From, PartnerValue::As2To}) {
        beforeShown_.try_emplace(name, ReadValue(name));
    }
}

// Of an older message: the next one is not to be sent like it.
int AS2Sender::ShowValue(PartnerValue value, std::string_view text) {
    beforeShown_.try_emplace(value, ReadValue(value));
    return WriteValue(value, text);
}

void AS2Sender::PutBackShown() {
    for (const auto& [value, text] : std::exchange(beforeShown_, {})) {
        const bool isName = value == PartnerValue::As2From || value == PartnerValue::As2To;
        if (!isName || !text.empty()) {  // without a name of its own, a host goes on with these
            *TextOf(value) = ByteString(text);
        }
    }
}

int AS2Sender::PutBackPartner() {
    PutBackShown();
    for (CertificateSlot* slot :
         {&profileSigner_, &profileRecipient_, &receiptSignerCert, &secondReceiptSigner_}) {
        slot->DropProfile();
    }
    HttpAccount& login = Choices().serverAccount;
    const HttpAccount before =
        partnerLogin_ && login.IsSameAs(partnerLogin_->after) ? partnerLogin_->before : login;
    partnerLogin_.reset();
    int result = 0;
    for (const auto& [value, text] : std::exchange(beforePartner_, {})) {
        const int code = WriteValue(value, text);
        result = code != 0 ? code : result;
    }
    login = before;  // the URL may have changed it
    return result;
}

int AS2Sender::SetForPartner(PartnerValue value, std::string_view text) {
    beforePartner_.try_emplace(value, ReadValue(value));
    if (value != PartnerValue::Url) {
        return WriteValue(value, text);
    }
    const HttpAccount before = Choices().serverAccount;
    RETURN_IF_ERROR(WriteValue(value, text));
    // Otherwise the host's own login has moved there. The URL may repeat one that a reset has left.
    const bool wasLeft = before.HasAccount() && (before.left.user || before.left.password);
    if (wasLeft || !Choices().serverAccount.IsSameAs(before)) {
        partnerLogin_ = {before, Choices().serverAccount};
    }
    return 0;
}

PartnerValue AS2Sender::AcceptedServerCertSlot() const {
    return sslAcceptServerCertType_ == 1 ? PartnerValue::SecondAcceptedServerCert
                                         : PartnerValue::AcceptedServerCert;
}

// Null for those that are no plain field.
ByteString* AS2Sender::TextOf(PartnerValue value) {
    using enum PartnerValue;
    const std::pair<PartnerValue, ByteString*> fields[] = {
        {As2From, &as2From},
        {As2To, &as2To},
        {LogDirectory, &log.directoryTemplate},
        {MdnTo, &mdnTo},
        {MdnOptions, &options_.mdnOptions},
        {MdnDeliveryOption, &options_.mdnDeliveryOption},
        {EncryptionAlgorithm, &options_.encryptionAlgorithm},
        {AsyncMdnInfoDir, &options_.asyncMdnInfoDir}};
    const auto* found =
        std::ranges::find_if(fields, [&](const auto& field) { return field.first == value; });
    return found == std::end(fields) ? nullptr : found->second;
}

std::string AS2Sender::ReadValue(PartnerValue value) {
    switch (value) {
        case PartnerValue::CompressionFormat:
            return std::to_string(compressionFormat);
        case PartnerValue::Url:
            return std::string(Choices().urlText.View());
        case PartnerValue::AcceptedServerCert:
            return Tls().acceptedCertificate;
        case PartnerValue::SecondAcceptedServerCert:
            return secondAcceptedServerCert_;
        default:
            return std::string(TextOf(value)->View());
    }
}

int AS2Sender::WriteValue(PartnerValue value, std::string_view text) {
    switch (value) {
        case PartnerValue::CompressionFormat:
            compressionFormat = StrToInt(std::string(text).c_str());
            return 0;
        case PartnerValue::Url:
            return SetUrl(text);
        case PartnerValue::AcceptedServerCert:
            Tls().acceptedCertificate = text;
            return 0;
        case PartnerValue::SecondAcceptedServerCert:
            secondAcceptedServerCert_ = text;
            return 0;
        case PartnerValue::MdnOptions:
            return SetMdnOptions(text);
        case PartnerValue::AsyncMdnInfoDir:
            return SetAsyncMdnInfoDir(text);
        default:
            return TextOf(value)->Assign(text);
    }
}

// The bare name of a digest asks for a signed receipt with it.
int AS2Sender::SetMdnOptions(std::string_view text) {
    const std::string_view name = EqualsNoCase(text, "sha-1") ? "sha1" : text;
    for (const DigestRow& digest : AllDigests()) {
        if (EqualsNoCase(name, digest.micName)) {
            return options_.mdnOptions.Assign(kSignedReceiptOptions + std::string(digest.micName));
        }
    }
    return options_.mdnOptions.Assign(text);
}

int AS2Sender::SetAsyncMdnInfoDir(std::string_view path) {
    ByteString folder;
    if (!path.empty()) {
        RETURN_IF_ERROR(GetFullPath(path, folder));
        RETURN_IF_ERROR(folder.Append(folder.EndsWith("/") || folder.EndsWith("\\") ? "" : "/"));
    }
    options_.asyncMdnInfoDir = std::move(folder);
    const std::string_view stored = options_.asyncMdnInfoDir.View();
    const int number = stored.empty() ? 0 : CreateDirectoryTree(stored);
    if (stored.empty() || IsDirectory(stored)) {
        return 0;
    }
    const auto cause = number == 0 ? platform::kAlreadyExists : static_cast<std::uint32_t>(number);
    return ReportFailure(kVerificationFileFailed, {"Cannot create directory \"", stored,
                                                   "\": ", DescribeSystemError(cause)});
}
