/*
 * Judges the certificates that a peer has sent and fills in the report for the host.
 * VerifyCertificateChain passes the chain to CheckPeerCertificate, writes the chain as text and
 * has ApplyPolicy turn the verdict into one code and message. A chain that gives no text, or a
 * server name that is too long, ends earlier through Unchecked. ParseServerCertificate is a
 * separate path that reads a certificate out of a raw record and judges nothing.
 */
#include "net/tls/platform/CertificateReport.h"

#include <vector>

#include "net/tls/platform/PlainRecords.h"
#include "net/tls/platform/SspiTexts.h"
#include "pki/x509/PeerCertificate.h"

namespace {

constexpr std::size_t kLongestName = 2000;
constexpr std::size_t kLongestServerName = 999;
constexpr Failure kNoChain{274, "can't get certificate chain (error 0x80092002)."};  // unreadable
constexpr Failure kUnusableServerName{285, "Server name does not match server certificate."};
constexpr Failure kWrongName{static_cast<int>(0x800B010F),
                             "The certificate's CN name does not match the passed value."};

// The first that applies.
constexpr struct {
    // A mask: the row applies when the verdict has any of its bits. The last row has them all, so
    // it catches each error that no earlier row names.
    std::uint32_t trustErrors;
    Failure failure;
} kPolicy[] = {
    {platform::kTrustBadSignature,
     Failure{static_cast<int>(0x80096004), "The signature of the certificate cannot be verified."}},
    {platform::kTrustTooWeak, kPeerTooWeak},
    {platform::kTrustUntrustedRoot, kPeerUntrusted},
    {platform::kTrustBasicConstraints,
     Failure{static_cast<int>(0x80096019),
             "The certificate's basic constraints are invalid or missing."}},
    {platform::kTrustWrongUse, Failure{static_cast<int>(0x800B0110),
                                       "The certificate is not valid for the requested usage."}},
    {platform::kTrustBadTime, kPeerOutsideValidity},
    {~0u,
     Failure{static_cast<int>(0x800B010A), "A chain of certificates was not correctly created."}},
};

// A bad signature together with a bad time gives 0x80096004, since that row comes first. The name
// matters only when there is no trust error at all.
Failure ApplyPolicy(const PeerVerdict& verdict) {
    for (const auto& row : kPolicy) {
        if ((verdict.trustErrors & row.trustErrors) != 0) {
            return row.failure;
        }
    }
    return verdict.nameMatches ? kPeerAccepted : kWrongName;
}

void SetNames(const X509Certificate& certificate, CertificateReport& report) {
    report.subject = certificate.tbs.subject.View().substr(0, kLongestName);
    report.issuer = certificate.tbs.issuer.View().substr(0, kLongestName);
}

// Keeps the names and the DER bytes that the report already has. Its text stays empty, and the
// status carries no number in front.
CertificateReport Unchecked(CertificateReport report, const Failure& failure) {
    report.result = static_cast<std::uint32_t>(failure.code);
    report.reason = report.status = failure.text;
    return report;
}

}  // namespace

CertificateReport VerifyCertificateChain(std::span<const std::string> chain,
                                         const ChainPolicy& policy) {
    const std::vector<std::string_view> sent(chain.begin(), chain.end());
    const PeerVerdict verdict = CheckPeerCertificate({.certificates = sent,
                                                      .isServer = policy.isServer,
                                                      .host = policy.serverName,
                                                      .securityFlags = policy.securityFlags,
                                                      .trustedPem = policy.trustedPem,
                                                      .strength = policy.strength});
    CertificateReport report;
    // Set before the verdict is looked at, so the host gets the first certificate's bytes even
    // when there is no leaf to take names from.
    report.der = chain.front();
    if (verdict.leaf != nullptr) {
        SetNames(*verdict.leaf, report);
    }
    std::vector<std::string_view> shown(verdict.chain.begin(), verdict.chain.end());
    // Resizing an empty vector to 1 would add an empty entry and hide the missing chain from the
    // test below.
    if (!policy.includesChain && !shown.empty()) {
        shown.resize(1);
    }
    ByteString text;
    if (shown.empty() || WriteChainText(shown, text) != 0) {
        return Unchecked(report, kNoChain);
    }
    // A name of 999 characters passes, one of 1000 does not. This comes after the chain text, so
    // 274 wins over 285, and 285 wins over any trust error.
    if (policy.serverName.size() > kLongestServerName) {
        return Unchecked(report, kUnusableServerName);
    }
    const Failure failure = ApplyPolicy(verdict);
    report.result = static_cast<std::uint32_t>(failure.code);
    report.reason = failure.text;
    // With code 0x800B010F the status starts with "[0x800b010f] "; with 0 it is the bare reason.
    report.status =
        (report.result == 0 ? "" : "[" + StatusText(report.result) + "] ") + report.reason;
    report.text = text.View();
    return report;
}

bool ParseServerCertificate(std::string_view record, CertificateReport& report) {
    const std::string_view der = FindServerCertificate(record);
    CertificatePtr certificate;
    ByteString text;
    // The report is written only after all three steps have succeeded, so a false result leaves it
    // untouched.
    if (der.empty() || X509Certificate::ParseBytes(der, certificate) != 0 ||
        text.AppendBase64(der.data(), std::ssize(der), true, 64) != 0) {
        return false;
    }
    SetNames(*certificate, report);
    report.der = der;
    report.text = text.View();
    report.status = "Parsed";
    return true;
}
