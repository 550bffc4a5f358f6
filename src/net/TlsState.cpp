#include "net/TlsState.h"

#include <new>

#include "net/tls/TlsSettingLists.h"
#include "net/tls/engine/TlsEngine.h"
#include "net/tls/platform/AlgorithmList.h"
#include "net/tls/platform/TlsSspi.h"
#include "platform/security/credentials.h"

namespace {

// Null without a certificate. A key that is missing or unusable leaves the identity without one,
// which each engine refuses in its own way. Where only memory was missing nothing is made, since
// the identity is kept.
TlsIdentityPtr MakeIdentity(CertStore& selection, std::string_view furtherIssuers) {
    if (selection.GetPlatformCertificate() == nullptr) {
        return nullptr;
    }
    CertificateChain chain;
    const bool isChainMissing = selection.BuildChain(chain, {.furtherPem = furtherIssuers}) != 0;
    if (isChainMissing) {
        chain.certificates = {std::string(selection.GetSelected()->encoded.View())};
    }
    TlsIdentityPtr identity;
    const auto makeWith = [&](const KeyMaterial& key) {
        const int code = TlsIdentity::Make(chain.certificates, isChainMissing, key, identity);
        if (code == kOutOfMemory.code) {
            throw std::bad_alloc();
        }
        return code == 0;
    };
    const bool isMade = (selection.HasKeyPrivatePart() && makeWith(*selection.GetSelectedKey())) ||
                        makeWith(KeyMaterial());
    return isMade ? identity : nullptr;
}

int DescribeSelection(const CertStore& selection, CertificateChoice& choice) {
    choice.storeType = static_cast<int>(selection.GetStoreType());
    RETURN_IF_ERROR(choice.store.Assign(selection.GetStore()));
    RETURN_IF_ERROR(choice.password.AssignStr(selection.GetPassword()));
    return choice.subject.AssignStr(selection.GetSubject());
}

int LoadChoice(const CertificateChoice& choice, std::string_view furtherIssuers,
               std::uint32_t codePage, TlsIdentityPtr& identity) {
    CertStore store;
    store.SetCodePage(codePage);
    RETURN_IF_ERROR(store.Load(choice.store.View(), choice.password.View(), choice.subject.View(),
                               static_cast<StoreType>(choice.storeType)));
    identity = MakeIdentity(store, furtherIssuers);
    return identity == nullptr ? kNoCertificateForChain.code : 0;
}

// The selection may go when the connection is closed.
TlsIdentitySelector MakeSelector(const TlsCallbackAdapter& adapter, const CertStore& selection,
                                 const std::string& furtherIssuers) {
    const auto describe = [&adapter, &selection](CertificateChoice& choice) {
        return adapter.IsClosed() ? 0 : DescribeSelection(selection, choice);
    };
    const auto load = [furtherIssuers, codePage = selection.GetCodePage()](
                          const CertificateChoice& choice, TlsIdentityPtr& identity) {
        return LoadChoice(choice, furtherIssuers, codePage, identity);
    };
    return {describe, load};
}

}  // namespace

int TlsState::CheckSuiteNames(const TlsSettings& settings, Refusal& refusal) {
    ByteString text;
    const int code =
        ValidateCipherSuiteList(settings.enabledCipherSuites,
                                UsesOwnEngine(settings) ? IsOwnSuiteName : IsAlgorithmName, text);
    refusal.text = text.View();
    return code;
}

int TlsState::SelectIdentity(CertStore& selection, const TlsSettings& settings) {
    if (isBorrowed_) {
        return 0;
    }
    const int code = selection.SelectNamed();
    const PlatformCertificatePtr selected = selection.GetPlatformCertificate();
    if (selected != selected_ || settings.caCerts != furtherIssuers_ || code != selectionCode_) {
        Replace(MakeIdentity(selection, settings.caCerts), credentials_);
        refused_ = nullptr;
        selectionCode_ = code;
        selected_ = selected;
        furtherIssuers_ = settings.caCerts;
    }
    return code;
}

void TlsState::SetIdentityAside(int code, std::string_view text) {
    if (identity_ == nullptr || identity_->failure != code || identity_->failureText != text) {
        auto missing = std::make_shared<TlsIdentity>();
        missing->failure = code;
        missing->failureText = text;
        Replace(std::move(missing), credentials_);
    }
}

// Also whether it fails as it did for the last connection.
bool TlsState::IsSelectedAlike(CertStore& selection) const {
    const int code = selection.SelectNamed();
    return code == selectionCode_ &&
           (code == 0 ||
            (identity_ != nullptr && identity_->failureText == selection.LastErrorText()));
}

int TlsState::AcquireCredentials(TlsRole role, const TlsSettings& settings, Refusal& refusal) {
    const TlsIdentityPtr identity = refused_ == nullptr ? identity_ : refused_;
    if (UsesOwnEngine(settings)) {
        Replace(identity, credentials_);
    } else {
        RETURN_IF_ERROR(AcquireFor(role, settings, identity, refusal));
    }
    refused_ = nullptr;
    return 0;
}

int TlsState::AcquireWithoutIdentity(const TlsSettings& settings, int code, std::string_view text,
                                     Refusal& refusal) {
    if (identity_ == nullptr) {
        return code;
    }
    refused_ = refused_ == nullptr ? identity_ : refused_;
    SetIdentityAside(code, text);
    return AcquireFor(TlsRole::Client, settings, identity_, refusal);
}

int TlsState::AcquireFor(TlsRole role, const TlsSettings& settings, const TlsIdentityPtr& identity,
                         Refusal& refusal) {
    const SspiCredentials::Parameters parameters(role, settings, identity);
    if (credentials_ != nullptr && credentials_->parameters == parameters &&
        !platform::HasCryptoEnded()) {
        // A connect that has failed may have set the identity aside.
        Replace(identity, credentials_);
        return 0;
    }
    SspiCredentialsPtr credentials;
    RETURN_IF_ERROR(::AcquireCredentials(parameters, credentials, refusal.text, refusal.reason));
    Replace(identity, credentials);
    return 0;
}

void TlsState::AdoptTrust(const TlsSettings& settings) {
    Trust trust = TrustOf(settings);
    if (trust != trust_) {
        trust_ = std::move(trust);
        session_.reset();
    }
}

bool TlsState::IsUnchanged(CertStore& selection, const TlsSettings& settings) const {
    return IsSelectedAlike(selection) && selection.GetPlatformCertificate() == selected_ &&
           TrustOf(settings) == trust_;
}

bool TlsState::IsOtherCertificate(CertStore& selection) const {
    if (selection.SelectNamed() != 0 && !IsSelectedAlike(selection)) {
        return true;
    }
    const PlatformCertificatePtr wanted = selection.GetPlatformCertificate();
    return wanted != nullptr && (selected_ == nullptr || !selected_->certificate->encoded.Equals(
                                                             wanted->certificate->encoded));
}

// A session would carry the old identity and the old choice of suite into the next connection.
void TlsState::Replace(TlsIdentityPtr identity, SspiCredentialsPtr credentials) {
    if (identity != identity_ || credentials != credentials_) {
        session_.reset();
    }
    identity_ = std::move(identity);
    credentials_ = std::move(credentials);
}

std::unique_ptr<TlsChannel> TlsState::CreateChannel(TlsCallbackAdapter& adapter,
                                                    const ChannelSetup& setup) const {
    const bool isClient = setup.role == TlsRole::Client;
    const std::string_view serverName = isClient ? ServerName(setup.remoteHost) : setup.remoteHost;
    TlsSessionPtr session = borrowedSession_;
    if (session == nullptr && setup.settings.reuseSession) {
        session = session_;
    }
    if (!UsesOwnEngine(setup.settings)) {
        return std::make_unique<TlsSspi>(adapter, TlsSspiSetup{.credentials = credentials_,
                                                               .settings = setup.settings,
                                                               .serverName = serverName,
                                                               .session = session,
                                                               .connectionId = setup.connectionId});
    }
    return std::make_unique<TlsEngine>(
        adapter, TlsEngineSetup{.role = setup.role,
                                .settings = setup.settings,
                                .serverName = serverName,
                                .identity = identity_,
                                .session = session,
                                .selector = isClient ? TlsIdentitySelector()
                                                     : MakeSelector(adapter, setup.selection,
                                                                    setup.settings.caCerts)});
}

void TlsState::BorrowFrom(const TlsState& lender, std::string_view lenderHost,
                          TlsSessionPtr session) {
    Replace(lender.identity_, lender.credentials_);
    borrowedServerName_ = lender.ServerName(lenderHost);
    borrowedSession_ = std::move(session);
    isBorrowed_ = true;
}
