// Any bytes as a certificate request, which is described and signed.

#include "fuzz/Require.h"
#include "pki/certmgr/CertManager.h"
#include "pki/certmgr/CertificateRequest.h"
#include "pki/keyfiles/Pem.h"

namespace {

// The certificate is for the very key of the request, and has no extension twice.
void CheckIssued(const char* pem, std::string_view input) {
    CertificateRequest request;
    CertStore issued;
    Require(request.Parse(input) == 0 && issued.Open(pem) == 0);
    const X509Certificate& certificate = *issued.GetSelected();
    Require(certificate.tbs.publicKeyDer == request.publicKeyDer);
    for (const X509Extension& extension : certificate.tbs.extensions) {
        Require(certificate.FindExtension(extension.oid.View()) == &extension);
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    static CertManager issuer;
    const char* text = nullptr;
    if (!issuer.HasCertificate()) {
        issuer.SetCertStoreType(StoreType::PfxFile);  // under the name MY no file is written
        Require(issuer.ConfigText("CertPublicKeyAlgorithm=Ed25519", text) == 0 &&
                issuer.CreateSelfSigned("CN=CA", 1) == 0);
    }
    if (issuer.SignCsr(input, 2, text) == 0) {
        CheckIssued(text, input);
    }
    // ReadCsr makes an RSA key, which takes too long for every input; in armour none names a file.
    CertificateRequest request;
    ByteString dump, pem;
    if (request.Parse(input) == 0 && DumpRequest(request, dump) == 0 && size % 64 == 0) {
        Require(WritePem(request.encoded.View(), "CERTIFICATE REQUEST", pem) == 0);
        (void)CertManager().ReadCsr(pem.Data(), text);
    }
    return 0;
}
