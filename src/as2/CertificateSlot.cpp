#include "as2/CertificateSlot.h"

namespace {

constexpr int kNoPrivateKey = 290;

}  // namespace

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
    return TakeChoice(own_.SetCertEncoded(copy.View()));
}

int CertificateSlot::SetStore(std::string_view store) {
    RETURN_IF_ERROR(own_.SetCertStore(store));
    RETURN_IF_ERROR(profile_ ? profile_->SetCertStore(store) : 0);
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
    loadFailure_.reset();
    if (ReportResultOf(*this, own_, code) != 0) {
        loadFailure_ = LastErrorText();
    }
    return code;
}

int CertificateSlot::RequirePrivateKey() {
    const bool lacksKey =
        missingKeyText_ != nullptr && HasCertificate() && !Loaded().HasPrivateKey();
    return lacksKey ? ReportFailure(kNoPrivateKey,
                                    {missingKeyText_, Selection().Selection().MissingKeyNote()})
                    : 0;
}
