// Any bytes as a peer's certificate, with all that is then shown of it and decided on it.
#include <cstdlib>

#include "pki/x509/CertificateChainEntry.h"
#include "pki/x509/HostName.h"
#include "pki/x509/Signatures.h"

namespace {

// Hosts get these as C texts.
void CheckWhole(const ByteString& text) {
    // FindChar gives a position, so 0 counts as found too. A zero byte would end the text early
    // for a host.
    if (text.FindChar('\0') >= 0) {
        std::abort();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    CertificateChainEntry entry;
    if (entry.Parse({reinterpret_cast<const char*>(data), size}) != 0) {
        return 0;
    }
    // Encoding comes before the null check, so that entries without a certificate are written as
    // well.
    DerWriter writer;
    entry.Encode(writer);
    if (entry.certificate == nullptr) {
        return 0;
    }
    const X509Certificate& certificate = *entry.certificate;
    ByteString text;
    (void)certificate.SubjectAltNamesText(true, text);
    // Must come before the next call that fills `text`, which is reused for all the fields below.
    CheckWhole(text);
    CheckWhole(certificate.tbs.subject);
    (void)certificate.ExtendedKeyUsageText(text);
    (void)certificate.SubjectKeyIdentifierText(text);
    (void)certificate.ValidityText(X509Certificate::Validity::NotAfter, "dd-MMM-yyyy", text);
    (void)KeyUsageText(certificate.ReadKeyUsageBits(), text);
    (void)EncodePublicKey(certificate.tbs.publicKey.key, text, false);
    (void)VerifyCertificateSignature(certificate, certificate);
    // The certificate's own name constraints serve as those of an issuer; without the extension
    // the text is empty. An odd input size sets the second member to 1, an even one to 0.
    const X509Extension* constraints = certificate.FindExtension("2.5.29.30");
    const std::string ofIssuer(constraints != nullptr ? constraints->Content() : "");
    MatchHostName(certificate, "www.bank.example", {&ofIssuer, size % 2});
    MatchHostName(certificate, "192.0.2.1");
    return 0;
}
