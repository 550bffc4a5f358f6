#include "as2/CertificateSlot.h"

int CertificateSlot::LoadNamed() {
    if (profile_) {
        return 0;
    }
    own_.SetCodePage(GetCodePage());
    const int code = own_.SelectNamed(missingKeyText_ != nullptr);
    return code == CertManager::kNoPrivateKey ? RequirePrivateKey()
                                              : ReportResultOf(*this, own_, code);
}

int CertificateSlot::TakeFromProfile(const CertManager& source, bool isStandIn) {
    auto copy = std::make_unique<CertManager>();
    RETURN_IF_ERROR(ReportResultOf(*this, *copy, copy->CopySelectionFrom(source)));
    ForgetSigner();
    profile_ = std::move(copy);
    isStandIn_ = isStandIn;
    return RequirePrivateKey();
}

void CertificateSlot::DropProfile() {
    ForgetSigner();
    profile_.reset();
}

int CertificateSlot::CopyFrom(const CertManager& source) {
    const int code = ReportResultOf(*this, own_, own_.CopySelectionFrom(source));
    DropProfile();
    return code != 0 ? code : RequirePrivateKey();
}

int CertificateSlot::CopyFrom(const CertificateSlot& other) {
    RETURN_IF_ERROR(CopyFrom(other.own_));
    return other.profile_ ? TakeFromProfile(*other.profile_, other.isStandIn_) : 0;
}

int CertificateSlot::ShowSigner(std::string_view der) {
    ForgetSigner();
    auto signer = std::make_unique<CertManager>();
    RETURN_IF_ERROR(ReportResultOf(*this, *signer, signer->LoadCertificate(der)));
    signer->SetCertStoreType(StoreType::PemBlob);
    RETURN_IF_ERROR(signer->SetCertStore(signer->Store().GetCertificatePem()));
    signer_ = std::move(signer);
    return 0;
}

int CertificateSlot::GetEncoded(std::string_view& pem) {
    CertManager& shown = Shown();
    pem = {};
    return shown.HasCertificate() ? ReportResultOf(*this, shown, shown.GetCertEncoded(pem)) : 0;
}

// The setters copy their argument where it may be a view of the manager that they drop.

int CertificateSlot::SetEncoded(std::string_view bytes) {
    const SecretString copy(bytes);
    DropProfile();
    return ReportResultOf(*this, own_, own_.SetCertEncoded(copy.View()));
}

int CertificateSlot::SetStore(std::string_view store) {
    const SecretString copy(store);
    ForgetSigner();
    if (profile_ && HasCertificate() && Selection().GetStore() == copy.View()) {
        return 0;  // hosts give back the name that they were shown
    }
    RETURN_IF_ERROR(copy.IsEmpty() ? 0 : TakeOverProfile());
    RETURN_IF_ERROR(profile_ ? profile_->SetCertStore(copy.View()) : 0);
    return own_.SetCertStore(copy.View());
}

int CertificateSlot::SetStorePassword(const char* password) {
    RETURN_IF_ERROR(own_.SetCertStorePassword(password));
    RETURN_IF_ERROR(profile_ ? profile_->SetCertStorePassword(password) : 0);
    ForgetSigner();
    return 0;
}

void CertificateSlot::SetStoreType(StoreType type) {
    own_.SetCertStoreType(type);
    if (profile_) {
        profile_->SetCertStoreType(type);
    }
    ForgetSigner();
}

int CertificateSlot::SetSubject(const char* subject) {
    const ByteString copy(ViewOf(subject));
    RETURN_IF_ERROR(TakeOverProfile());
    own_.SetCodePage(GetCodePage());
    RETURN_IF_ERROR(ReportResultOf(*this, own_, own_.SetCertSubject(copy.Data())));
    return RequirePrivateKey();
}

// A subject is looked for in the store that the properties show.
int CertificateSlot::TakeOverProfile() {
    const int code = profile_ ? own_.CopySelectionFrom(*profile_) : 0;
    DropProfile();
    return ReportResultOf(*this, own_, code);
}

int CertificateSlot::RequirePrivateKey() {
    const bool lacksKey =
        missingKeyText_ != nullptr && HasCertificate() && !Loaded().HasPrivateKey();
    return lacksKey ? ReportFailure(CertManager::kNoPrivateKey,
                                    {missingKeyText_, Selection().Selection().MissingKeyNote()})
                    : 0;
}
