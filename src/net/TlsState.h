// What a socket object keeps of TLS from one connection to the next: its identity and libssl's
// context, each prepared once for a selection, and the last session. It makes the channels, and is
// the one place where the engine is chosen.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "net/TlsChannel.h"
#include "net/tls/platform/SspiCredentials.h"
#include "pki/stores/CertStore.h"

class TlsState {
public:
    struct Refusal {
        std::string text;
        std::string reason;  // libssl's, if it has given one
    };
    struct ChannelSetup {
        TlsRole role;
        const TlsSettings& settings;
        CertStore& selection;  // with which SSLConnectionRequest starts
        std::string_view remoteHost = {};
        int connectionId = 0;
    };

    static bool UsesOwnEngine(const TlsSettings& settings) { return settings.engineSelector != 0; }
    // 202 for a name in "SSLEnabledCipherSuites" that the engine doesn't know.
    [[nodiscard]] static int CheckSuiteNames(const TlsSettings& settings, Refusal& refusal);

    // Does nothing once the identity is borrowed. A failure leaves its text with the selection.
    [[nodiscard]] int SelectIdentity(CertStore& selection, const TlsSettings& settings);
    // A client goes on without its certificate, until a server asks for it.
    void SetIdentityAside(int code, std::string_view text);
    // On the platform path, unless those that are held still match: 270 or 273.
    [[nodiscard]] int AcquireCredentials(TlsRole role, const TlsSettings& settings,
                                         Refusal& refusal);
    // Behind a failure of AcquireCredentials, with its code and text: a client goes on without its
    // certificate. The next connection tries that again, for something else may have been at fault.
    [[nodiscard]] int AcquireWithoutIdentity(const TlsSettings& settings, int code,
                                             std::string_view text, Refusal& refusal);
    // Whether the last connection went without it.
    bool IsIdentityRefused() const { return refused_ != nullptr; }
    // A client's session goes when it was made under other rules of trust: our own engine resumes
    // without a check.
    void AdoptTrust(const TlsSettings& settings);
    // Whether the last connection was made with this identity and under these rules of trust.
    bool IsUnchanged(CertStore& selection, const TlsSettings& settings) const;
    // Whether the selection has, or has failed to find, another certificate than the identity's.
    // None is no other one.
    bool IsOtherCertificate(CertStore& selection) const;
    // After those.
    std::unique_ptr<TlsChannel> CreateChannel(TlsCallbackAdapter& adapter,
                                              const ChannelSetup& setup) const;

    // For a connection that belongs to a listener or to another connection. From now on it speaks
    // as the lender does, to the lender's server, and offers the session if one is given.
    void BorrowFrom(const TlsState& lender, std::string_view lenderHost = {},
                    TlsSessionPtr session = {});

    // Of a client's last complete handshake, whatever "ReuseSSLSession" says.
    const TlsSessionPtr& Session() const { return session_; }
    void KeepSession(TlsSessionPtr session) { session_ = std::move(session); }

private:
    struct Trust {
        std::string anchors, acceptedCertificate;
        std::uint32_t securityFlags = 0;

        bool operator==(const Trust&) const = default;
    };
    static Trust TrustOf(const TlsSettings& settings) {
        return {settings.caCerts, settings.acceptedCertificate, settings.securityFlags};
    }

    int AcquireFor(TlsRole role, const TlsSettings& settings, const TlsIdentityPtr& identity,
                   Refusal& refusal);
    void Replace(TlsIdentityPtr identity, SspiCredentialsPtr credentials);
    bool IsSelectedAlike(CertStore& selection) const;
    std::string_view ServerName(std::string_view remoteHost) const {
        return isBorrowed_ ? borrowedServerName_ : remoteHost;
    }

    int selectionCode_ = 0;
    PlatformCertificatePtr selected_;  // with the next, what the identity is made from
    std::string furtherIssuers_;
    TlsIdentityPtr identity_;
    TlsIdentityPtr refused_;  // by libssl; the identity is then the failure that stands for it
    SspiCredentialsPtr credentials_;
    TlsSessionPtr session_;
    Trust trust_;  // under which the session was made

    bool isBorrowed_ = false;
    std::string borrowedServerName_;
    TlsSessionPtr borrowedSession_;
};
