#include "as2/CertificateSlot.h"

namespace {

constexpr int kNoPrivateKey = 290;

}  // namespace

int CertificateSlot::LoadNamed() {
    if (profile_) {
        return 0;
    }
    if (named_ != Named::Store || NamesDefaultStore()) {
        return loadFailure_ == 0 ? 0 : ReportFailure(loadFailure_, loadFailureText_);
    }
    own_.SetCodePage(GetCodePage());
    RETURN_IF_ERROR(TakeChoice(own_.SetCertSubject("*")));
    RETURN_IF_ERROR(missingKeyText_ == nullptr ? 0 : own_.Store().PreferKey());
    RETURN_IF_ERROR(RequirePrivateKey());
    named_ = Named::LoadedStore;  // until then each operation tries anew
    return 0;
}

// Hosts find its name in the property, so it alone asks for nothing.
bool CertificateSlot::NamesDefaultStore() {
    std::string_view store;
    (void)own_.GetCertStore(store);
    return EqualsNoCase(store, CertManager::kDefaultStore) &&
           own_.GetCertStoreType() == StoreType::User && IsEmptyStr(own_.GetCertStorePassword());
}

int CertificateSlot::TakeFromProfile(const CertManager& source) {
    auto copy = std::make_unique<CertManager>();
    RETURN_IF_ERROR(ReportResultOf(*this, *copy, copy->CopySelectionFrom(source)));
    ForgetSigner();
    profile_ = std::move(copy);
    return RequirePrivateKey();
}

void CertificateSlot::DropProfile() {
    ForgetSigner();
    profile_.reset();
}

int CertificateSlot::CopyFrom(const CertManager& source) {
    named_ = Named::Nothing;
    const int code = TakeChoice(own_.CopySelectionFrom(source));
    DropProfile();
    return code != 0 ? code : RequirePrivateKey();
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
    named_ = copy.IsEmpty() ? named_ : Named::Nothing;
    return TakeChoice(own_.SetCertEncoded(copy.View()));
}

// Hosts give back the name that they were shown. That alone ends no choice by subject.
bool CertificateSlot::IsChosenIn(std::string_view store) const {
    return HasCertificate() && Selection().GetStore() == store &&
           (profile_ || named_ == Named::Nothing);
}

int CertificateSlot::SetStore(std::string_view store) {
    const SecretString copy(store);
    if (!IsChosenIn(copy.View())) {
        RETURN_IF_ERROR(copy.IsEmpty() ? 0 : TakeOverProfile());
        named_ = copy.IsEmpty() ? Named::Nothing : Named::Store;
    }
    RETURN_IF_ERROR(own_.SetCertStore(copy.View()));
    RETURN_IF_ERROR(profile_ ? profile_->SetCertStore(copy.View()) : 0);
    ForgetSigner();
    return 0;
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
    named_ = Named::Nothing;
    own_.SetCodePage(GetCodePage());
    RETURN_IF_ERROR(TakeChoice(own_.SetCertSubject(copy.Data())));
    return RequirePrivateKey();
}

// A subject is looked for in the store that the properties show.
int CertificateSlot::TakeOverProfile() {
    const int code = profile_ ? own_.CopySelectionFrom(*profile_) : 0;
    DropProfile();
    return ReportResultOf(*this, own_, code);
}

int CertificateSlot::TakeChoice(int code) {
    loadFailure_ = ReportResultOf(*this, own_, code);
    loadFailureText_ = code == 0 ? "" : LastErrorText();
    return code;
}

int CertificateSlot::RequirePrivateKey() {
    const bool lacksKey =
        missingKeyText_ != nullptr && HasCertificate() && !Loaded().HasPrivateKey();
    return lacksKey ? ReportFailure(kNoPrivateKey,
                                    {missingKeyText_, Selection().Selection().MissingKeyNote()})
                    : 0;
}
