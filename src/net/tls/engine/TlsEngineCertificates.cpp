// The host's say in a handshake: on the peer's certificate, and on ours.
#include "net/tls/PeerVerification.h"
#include "net/tls/engine/TlsEngine.h"

int TlsEngine::VerifyPeer(std::span<const std::string_view> certificates, TlsVersion version) {
    // A leaf that equals the accepted certificate byte for byte passes without any further check,
    // the host's event included. The list must not be empty, since front() needs an element.
    if (certificates.front() == acceptedCertificate_) {
        return 0;
    }
    const bool isServer = role_ == TlsRole::Client;
    const PeerVerdict verdict =
        CheckPeerCertificate({.certificates = certificates,
                              .isServer = isServer,
                              .host = context_.policy.serverName,
                              .securityFlags = securityFlags_,
                              .trustedPem = trustedPem_,
                              .strength = RequiredStrength(allowedCertificateSignatures_)});
    // This refusal comes before the host is asked, so the host cannot overrule it. It concerns
    // only a client in TLS 1.2 whose peer's leaf could be read.
    if (isServer && version == kTls12 && verdict.leaf != nullptr) {
        const std::string refusal =
            CheckSignatureAlgorithm(*verdict.leaf, allowedCertificateSignatures_);
        if (!refusal.empty()) {
            records_.Log(refusal);
            return records_.Fail(Failure{kBadSignatureAlgorithm, refusal.c_str()});
        }
    }
    if (VerifyPeerCertificate(owner_, verdict, isServer)) {
        return 0;
    }
    const std::string label = PeerLabel(isServer);
    // Fail below records the failure, so Conclude finds it and adds no alert of its own.
    records_.SendFatalAlert(Alert::CertificateUnknown);
    records_.Log(label + " certificate validation failed. Aborting connection...");
    const bool isUnchecked = verdict.status.code == kPeerUnchecked.code;
    return records_.Fail(
        {kCertificateRefused, (label + " certificate validation failed. Connection aborted." +
                               (isUnchecked ? std::string(" ") + kPeerUnchecked.text : ""))
                                  .c_str()});
}

int TlsEngine::ChooseIdentity(std::string_view suites, std::string_view schemes) {
    // The choice takes C strings, and a view need not end in a zero. The copies live until the
    // event is over.
    const std::string suitesText(suites), schemesText(schemes);
    CertificateChoice before, choice;
    // Described twice, because the event may change choice, and before is needed to see whether it
    // did.
    if (selector_.describe) {
        RETURN_IF_ERROR(selector_.describe(before));
        RETURN_IF_ERROR(selector_.describe(choice));
    }
    choice.supportedCipherSuites = suitesText.c_str();
    choice.supportedSignatureAlgorithms = schemesText.c_str();
    owner_.SelectCertificate(choice);
    // The suites apply even when the certificate stays the same.
    if (!choice.enabledCipherSuites.empty()) {
        context_.policy.cipherSuites = choice.enabledCipherSuites;
    }

    const bool isComplete =
        !choice.store.IsEmpty() && !choice.password.IsEmpty() && !choice.subject.IsEmpty();
    const bool isSame = choice.storeType == before.storeType && choice.store.Equals(before.store) &&
                        choice.password.Equals(before.password) &&
                        choice.subject.Equals(before.subject);
    // A choice that lacks store, password or subject is ignored, and an unchanged one is not
    // loaded again. The event may also have closed the connection.
    const bool isChanged = isComplete && !isSame && selector_.load && !owner_.IsClosed();
    const int result = isChanged ? selector_.load(choice, context_.identity) : 0;
    // The passwords are wiped whether load succeeded, failed or was not needed, which is why its
    // result is kept until here.
    before.password.Wipe();
    choice.password.Wipe();
    if (isChanged && result == 0) {
        records_.Log("The certificate is changed in the event SSLConnectionRequest.");
    }
    return result;
}
