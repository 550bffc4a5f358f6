#include "as2/CertificateSlot.h"

namespace {

constexpr int kNoPrivateKey = 290;

}  // namespace

int CertificateSlot::LoadNamed() {
    if (profile_) {
        return 0;
    }
    if (!isStoreNamed_ || NamesDefaultStore()) {
        return loadFailure_ == 0 ? 0 : ReportFailure(loadFailure_, loadFailureText_);
    }
    own_.SetCodePage(GetCodePage());
    RETURN_IF_ERROR(TakeChoice(own_.SetCertSubject("*")));
    RETURN_IF_ERROR(missingKeyText_ == nullptr ? 0 : own_.Store().PreferKey());
    RETURN_IF_ERROR(RequirePrivateKey());
    isStoreNamed_ = false;  // until then each operation tries anew
    return 0;
}

// Hosts find its name in the property, so it alone asks for nothing.
bool CertificateSlot::NamesDefaultStore() {
    std::string_view store;
    (void)own_.GetCertStore(store);
    return store == CertManager::kDefaultStore && own_.GetCertStoreType() == StoreType::User &&
           IsEmptyStr(own_.GetCertStorePassword());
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
    isStoreNamed_ = false;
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
    isStoreNamed_ = isStoreNamed_ && copy.IsEmpty();
    return TakeChoice(own_.SetCertEncoded(copy.View()));
}

int CertificateSlot::SetStore(std::string_view store) {
    const SecretString copy(store);
    std::string_view loaded;
    (void)Loaded().GetCertStore(loaded);
    if (const bool isLoaded = HasCertificate() && copy.Equals(loaded); !isLoaded) {
        RETURN_IF_ERROR(copy.IsEmpty() ? 0 : TakeOverProfile());
        isStoreNamed_ = !copy.IsEmpty();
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
    isStoreNamed_ = false;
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
