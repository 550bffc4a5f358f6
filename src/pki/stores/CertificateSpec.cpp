#include "pki/stores/CertificateSpec.h"

#include "pki/keyfiles/Pem.h"

namespace {

constexpr Failure kNotConfigured{281, kNothingSelected.text};

}  // namespace

int CertificateSpec::Load(std::string_view store, StoreType type, std::string_view password,
                          std::string_view subject, std::string_view encoded) {
    if (encoded.empty()) {
        RETURN_IF_ERROR(store_.Replace(store));
        RETURN_IF_ERROR(password_.Replace(password));
        RETURN_IF_ERROR(subject_.Assign(subject));
        type_ = type;
    }
    // Also when there are none: older bytes would win over the store that is named now.
    RETURN_IF_ERROR(encoded_.Replace(encoded));
    ReleaseCertMgr();
    if (encoded_.IsEmpty() && store_.Equals(CertManager::kDefaultStore) &&
        type_ == StoreType::User && password_.IsEmpty() && subject_.IsEmpty()) {
        return ReportFailure(kNotConfigured);
    }
    auto manager = std::make_unique<CertManager>();
    const int code = LoadInto(*manager);
    return Keep(std::move(manager), code);
}

int CertificateSpec::LoadInto(CertManager& manager) const {
    if (!encoded_.IsEmpty()) {
        return manager.SetCertEncoded(encoded_.View());
    }
    manager.SetCodePage(GetCodePage());
    RETURN_IF_ERROR(manager.SetCertStore(store_.View()));
    RETURN_IF_ERROR(manager.SetCertStorePassword(password_.Data()));
    manager.SetCertStoreType(type_);
    return manager.SetCertSubject(subject_.Data());
}

int CertificateSpec::Keep(std::unique_ptr<CertManager> manager, int code) {
    ReleaseCertMgr();
    RETURN_IF_ERROR(ReportResultOf(*this, *manager, code));
    manager_ = std::move(manager);
    return 0;
}

int CertificateSpec::LoadCertificate(std::string_view der) {
    auto manager = std::make_unique<CertManager>();
    const int code = manager->LoadCertificate(der);
    // Only a certificate is recorded, so no other bytes of a peer ever reach the recognition.
    RETURN_IF_ERROR(manager->Store().GetEncodedDer(encoded_));
    return Keep(std::move(manager), code);
}

int CertificateSpec::LoadKey(const KeyMaterial& key) {
    auto manager = std::make_unique<CertManager>();
    const int code = manager->LoadKey(key);
    encoded_.Wipe();
    return Keep(std::move(manager), code);
}

int CertificateSpec::CopyFrom(const CertificateSpec& source) {
    if (&source == this) {
        return 0;
    }
    ReleaseCertMgr();
    type_ = source.type_;
    RETURN_IF_ERROR(store_.Replace(source.store_.View()));
    RETURN_IF_ERROR(password_.Replace(source.password_.View()));
    RETURN_IF_ERROR(subject_.AssignString(source.subject_));
    RETURN_IF_ERROR(encoded_.Replace(source.encoded_.View()));
    if (source.manager_ == nullptr) {
        return 0;
    }
    auto manager = std::make_unique<CertManager>();
    const int code = manager->CopySelectionFrom(*source.manager_);
    return Keep(std::move(manager), code);
}

int CertificateSpec::ShareSelection(const CertStore& source) {
    auto manager = std::make_unique<CertManager>();
    const int code = manager->Store().CopyFrom(source);
    store_.Wipe();
    password_.Wipe();
    encoded_.Wipe();
    subject_.Clear();
    type_ = StoreType::User;
    return Keep(std::move(manager), code);
}

int CertificateSpec::GetEncoded(ByteString& der) {
    der.Clear();
    if (manager_ == nullptr) {
        return ReportFailure(kNotConfigured);
    }
    CertStore& store = manager_->Store();
    if (!store.Selection().IsKey()) {
        return store.GetEncodedDer(der);
    }
    std::string_view pem;
    RETURN_IF_ERROR(ReportResultOf(*this, store, store.GetEncoded(pem)));
    return DecodePemSection(pem, "CERTIFICATE", der);
}

int CertificateSpec::BuildChain(CertificateChain& chain, const ChainOptions& options) {
    if (manager_ == nullptr) {
        auto manager = std::make_unique<CertManager>();
        const int code = LoadInto(*manager);
        RETURN_IF_ERROR(Keep(std::move(manager), code));
    }
    CertStore& store = manager_->Store();
    return ReportResultOf(*this, store, store.BuildChain(chain, options));
}
