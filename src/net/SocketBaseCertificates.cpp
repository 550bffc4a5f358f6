// The certificates of a socket object, as the components' properties give and take them.
#include "net/SocketBase.h"
#include "net/TlsState.h"
#include "pki/keyfiles/Pem.h"
#include "pki/stores/CertStore.h"

namespace {

constexpr Failure kUndecodable{280, "The certificate could not be decoded"};
constexpr std::uint32_t kBadEncoding = 0x8009310B;

}  // namespace

CertStore& SocketBase::Certificates() {
    if (certificates_ == nullptr) {
        certificates_ = std::make_unique<CertStore>();
        (void)certificates_->SetStore(CertStore::kDefaultStore);  // too short to need memory
    }
    certificates_->SetCodePage(GetCodePage());
    return *certificates_;
}

TlsState& SocketBase::GetTlsState() {
    if (tlsState_ == nullptr) {
        tlsState_ = std::make_unique<TlsState>();
    }
    return *tlsState_;
}

bool SocketBase::HasCertificate() {
    return Certificates().GetPlatformCertificate() != nullptr;
}

int SocketBase::GetSSLCertEncoded(std::string_view& pem) {
    return ReportResultOf(*this, Certificates(), Certificates().GetEncoded(pem));
}

int SocketBase::SetSSLCertEncoded(std::string_view bytes) {
    return ReportResultOf(*this, Certificates(), Certificates().Open(bytes));
}

int SocketBase::GetSSLCertStore(std::string_view& store) {
    store = Certificates().GetStore();
    return 0;
}

int SocketBase::SetSSLCertStore(std::string_view store) {
    return Certificates().NameStore(store);
}

const char* SocketBase::GetSSLCertStorePassword() {
    return Certificates().GetPassword();
}

int SocketBase::SetSSLCertStorePassword(const char* password) {
    return Certificates().SetPassword(ViewOf(password));
}

int SocketBase::GetSSLCertStoreType() {
    return static_cast<int>(Certificates().GetStoreType());
}

int SocketBase::SetStoreTypeChecked(int type) {
    if (static_cast<StoreType>(type) == StoreType::SecurityKey) {
        return ReportFailure(kTokenNotSupported);
    }
    Certificates().SetStoreType(static_cast<StoreType>(type));
    return 0;
}

const char* SocketBase::GetSSLCertSubject() {
    return Certificates().GetSubject();
}

int SocketBase::SetSSLCertSubject(const char* subject) {
    return ReportResultOf(*this, Certificates(), Certificates().SelectBySubject(ViewOf(subject)));
}

int SocketBase::SetPlatformCertificate(std::string_view bytes) {
    Tls().acceptedCertificate.clear();
    if (bytes.empty()) {
        return 0;
    }
    ByteString der;
    if (const int code = DecodePemText(der, "CERTIFICATE", bytes, {}, false); code != 0) {
        return ReportFailure(code, "Failed to decode PEM file.");
    }
    CertificatePtr certificate;
    if (X509Certificate::ParseBytes(der.View(), certificate) != 0) {
        return ReportSystemFailure(*this, kUndecodable, kBadEncoding);
    }
    Tls().acceptedCertificate = certificate->encoded.View();
    return 0;
}

int SocketBase::GetCertificateBase64(std::string_view& text) {
    const std::string& der = Tls().acceptedCertificate;
    ByteString base64;
    RETURN_IF_ERROR(base64.AppendBase64(der.data(), std::ssize(der), true));
    text = certificateText_.Keep(std::string(base64.View()));
    return 0;
}

int SocketBase::GetAuxBlob(std::string_view& encoded) {
    encoded = Tls().presentedCertificateText;
    return 0;
}
