/*
 * Prepares the chain and keys that connections share, and hands them out only when both keys have
 * loaded.
 */
#include "net/tls/TlsIdentity.h"

#include "pki/x509/Signatures.h"
#include "pki/x509/X509Certificate.h"

namespace {

bool IsSelfSigned(std::string_view der) {
    CertificatePtr certificate;
    // Equal names alone don't prove a root; its signature must also verify with its own key.
    return X509Certificate::ParseBytes(der, certificate) == 0 &&
           certificate->tbs.subjectDer == certificate->tbs.issuerDer &&
           VerifyCertificateSignature(*certificate, *certificate) == 0;
}

}  // namespace

int TlsIdentity::Make(std::vector<std::string> chain, bool isChainMissing, const KeyMaterial& key,
                      TlsIdentityPtr& out) {
    auto identity = std::make_shared<TlsIdentity>();
    // A lone certificate stays even if it signed itself, so the chain never becomes empty.
    if (chain.size() > 1 && IsSelfSigned(chain.back())) {
        chain.pop_back();
    }
    identity->chain = std::move(chain);
    identity->isChainMissing = isChainMissing;
    RETURN_IF_ERROR(identity->key.CopyFrom(key));
    RETURN_IF_ERROR(identity->signingKey.Load(key));
    out = std::move(identity);
    return 0;
}
