// The method "publickey", with a key from a store, on a token or in the agent.
#include "crypto/symmetric/hash/HashObject.h"
#include "pki/keyfiles/ssh/SshKeyFields.h"
#include "pki/keyfiles/ssh/SshPublicKey.h"
#include "pki/stores/StoreErrors.h"
#include "pki/stores/token/Pkcs11Token.h"
#include "ssh/auth/SshUserAuth.h"
#include "ssh/keys/SshSignatures.h"

using namespace ssh_message;
using AgentUse = SshCredentials::AgentUse;
using Form = SshKeyAlgorithm::Form;
using Kind = KeyMaterial::Kind;

namespace {

constexpr int kNoSigningAlgorithm = 1134;
constexpr Failure kNoValidAlgorithm{kNoSigningAlgorithm,
                                    "Can not find a valid client signing algorithm."};
constexpr Failure kNoPrivateKey{144, "The selected key has no private part."};
constexpr Failure kAgentLacksKey{PageantClient::kFailed,
                                 "Pageant does not contain the required key."};
constexpr Failure kAgentKeyRefused{PageantClient::kFailed,
                                   "Sign get response SSH_MSG_USERAUTH_FAILURE."};

// The one that bears the name of the key's type; null when SSH has none.
const SshKeyAlgorithm* AlgorithmOfType(const KeyMaterial& key) {
    const SshKeyType* type = FindSshKeyType(key);
    return type == nullptr ? nullptr : FindSshKeyAlgorithm(type->name);
}

int SignOnToken(Pkcs11Token& token, const SshKeyAlgorithm& algorithm, std::string_view data,
                ByteString& signature) {
    constexpr Pkcs11Token::MechanismType kDsa = 0x11, kEcdsa = 0x1041, kEdDsa = 0x1057;
    if (algorithm.kind == Kind::Rsa || algorithm.kind == Kind::OctetCurve) {
        return token.Sign(algorithm.kind == Kind::Rsa ? algorithm.tokenMechanism : kEdDsa, data,
                          signature);
    }
    ByteString hash;
    RETURN_IF_ERROR(HashBufferByName(data.data(), std::ssize(data), algorithm.hash, hash));
    return token.Sign(algorithm.kind == Kind::Dsa ? kDsa : kEcdsa, hash.View(), signature);
}

}  // namespace

bool SshUserAuth::HasKey() {
    return credentials_.key.HasCertificate() || credentials_.agentUse == AgentUse::Only ||
           (credentials_.agentUse != AgentUse::Never && agent_.IsRunning());
}

int SshUserAuth::TakeFirstKey() {
    CertManager& key = credentials_.key;
    key.SetCodePage(transport_.GetCodePage());
    firstKeyCode_ = credentials_.NeedsKeyOfStore() ? key.SelectNamed(true) : 0;
    if (firstKeyCode_ == 0) {
        return 0;
    }
    firstKeyText_ = key.LastErrorText();
    return key.SetCertSubject("");  // without its key it proves nothing
}

bool SshUserAuth::FailedWithFirstKey(const Method& method, int code) const {
    return method.run == &SshUserAuth::RunPublicKey && credentials_.key.HasFirstOfStore() &&
           (code == kSshNotAuthenticated || code == kNoSigningAlgorithm);
}

int SshUserAuth::RunPublicKey() {
    transport_.Status({"Attempting public key authentication"});
    if (credentials_.agentUse == AgentUse::Only || !credentials_.key.HasCertificate()) {
        return RunAgent();
    }
    CertStore store;  // a handler may select another key meanwhile
    RETURN_IF_ERROR(ReportResultOf(transport_, store, store.CopyFrom(credentials_.key.Store())));
    if (store.GetSelectedKey() == nullptr || AlgorithmOfType(*store.GetSelectedKey()) == nullptr) {
        return transport_.ReportFailure(kNoValidAlgorithm);
    }
    return store.Selection().IsPkcs11Key() ? RunTokenKey(store) : RunStoredKey(store);
}

// Null when the list has nothing for the key.
const SshKeyAlgorithm* SshUserAuth::ChooseClientSignatureAlgorithm(const KeyMaterial& key,
                                                                   bool hasCertificate) const {
    const std::string& list = credentials_.signatureAlgorithms;
    for (const std::string_view name : SplitList(list)) {
        const SshKeyAlgorithm* row = FindSshKeyAlgorithm(name);
        if (row == nullptr || row->kind != key.kind || row->form == Form::Certificate) {
            continue;
        }
        if (row->kind == Kind::PrimeCurve) {
            return AlgorithmOfType(key);  // each of the three names stands for all curves
        }
        // An old server may take a name that it does not know for a wrong key.
        const bool isRisky =
            row->kind == Kind::Rsa && row->hash != "SHA1" &&
            !ListHolds(transport_.Session().ServerSignatureAlgorithms(), row->name) &&
            ListHoldsNoCase(list, "ssh-rsa");
        if (row->Fits(key) && !isRisky && (row->form != Form::X509 || hasCertificate)) {
            return row;
        }
    }
    return list.empty() ? AlgorithmOfType(key) : nullptr;
}

// For keys that the list does not keep out: it only chooses among the hashes of RSA.
const SshKeyAlgorithm* SshUserAuth::ChooseByKind(const KeyMaterial& key) const {
    const SshKeyAlgorithm* listed = ChooseClientSignatureAlgorithm(key, false);
    return listed != nullptr ? listed : AlgorithmOfType(key);
}

// Asks first whether the server would take the key, which spares a signature and perhaps a PIN.
int SshUserAuth::OfferKey(std::string_view algorithm, std::string_view blob, const Signer& sign,
                          bool& wasSigned) {
    RETURN_IF_ERROR(
        Ask(Request("publickey").Flag(false).Text(algorithm).Text(blob), kAuthContinue));
    wasSigned = ReplyIs(kAuthContinue);
    if (!wasSigned) {
        return 0;
    }
    SshWriter request = Request("publickey");
    request.Flag(true).Text(algorithm).Text(blob);
    std::string signature;
    RETURN_IF_ERROR(sign(
        SshWriter().Text(transport_.Session().SessionId()).Raw(request.View()).View(), signature));
    return Ask(request.Text(signature));
}

int SshUserAuth::OfferOwnKey(std::string_view algorithm, std::string_view blob,
                             const Signer& sign) {
    bool wasSigned = false;
    RETURN_IF_ERROR(OfferKey(algorithm, blob, sign, wasSigned));
    if (wasSigned && credentials_.allowsRejectedSignature) {
        reply_ = static_cast<char>(kAuthSuccess);
        transport_.AssumeAuthenticated();
    }
    return 0;
}

int SshUserAuth::RunStoredKey(const CertStore& store) {
    const KeyPtr key = store.GetSelectedKey();
    const CertificatePtr certificate = store.GetSelected();
    const SshKeyAlgorithm* algorithm = nullptr;
    std::string name, blob;
    if (ParsePublicKeyText(credentials_.signedCertificate, name, blob)) {
        algorithm = ChooseByKind(*key);
        const SshKeyAlgorithm* named = FindSshKeyAlgorithm(name);
        if (named != nullptr && named->form == Form::Certificate && named->Fits(*key)) {
            algorithm = named->hash == "SHA1" ? FindSshCertificateForm(*algorithm) : named;
            name = algorithm->name;
        }
    } else {
        algorithm = ChooseClientSignatureAlgorithm(*key, certificate != nullptr);
        if (algorithm == nullptr) {
            return transport_.ReportFailure(kNoSigningAlgorithm,
                                            {"The client signing algorithm is not available: ",
                                             credentials_.signatureAlgorithms});
        }
        ByteString plain;
        RETURN_IF_ERROR(ReportResult(transport_, WriteSshKeyBlob(*key, plain)));
        name = algorithm->name;
        blob = (algorithm->form == Form::X509 ? certificate->encoded : plain).View();
    }
    if (!key->HasPrivateKey()) {
        return transport_.ReportFailure(kNoPrivateKey.code,
                                        {kNoPrivateKey.text, store.Selection().MissingKeyNote()});
    }
    return OfferOwnKey(name, blob, [&](std::string_view data, std::string& signature) {
        ByteString bare;
        const int code = SignWithClientKey(*algorithm, *key, data, bare);
        signature = BuildPublicKeySignature(*algorithm, bare.View()).View();
        return ReportResult(transport_, code, "Could not sign data");
    });
}

int SshUserAuth::RunTokenKey(const CertStore& store) {
    Pkcs11Token token;
    RETURN_IF_ERROR(ReportResultOf(transport_, token, token.Open(store)));
    const KeyPtr key = store.GetSelectedKey();
    const SshKeyAlgorithm& algorithm = *ChooseByKind(*key);
    ByteString blob;
    RETURN_IF_ERROR(ReportResult(transport_, WriteSshKeyBlob(*key, blob)));
    return OfferOwnKey(algorithm.name, blob.View(),
                       [&](std::string_view data, std::string& signature) {
                           ByteString bare;
                           const int code = SignOnToken(token, algorithm, data, bare);
                           signature = BuildPublicKeySignature(algorithm, bare.View()).View();
                           return ReportResultOf(transport_, token, code);
                       });
}

int SshUserAuth::RunAgent() {
    transport_.Status({"PageantAuth is enabled, attempting Pageant authentication."});
    const int code = TryAgentKeys();
    if (code == 0) {
        transport_.Status({"Pageant authentication succeeded."});
        return 0;
    }
    const std::string text = transport_.LastErrorText();
    transport_.Status({"Pageant authentication falied: ", text});  // hosts may compare the text
    if (code != PageantClient::kFailed || credentials_.agentUse == AgentUse::Only) {
        return transport_.ReportFailure(code, text);
    }
    agentFailed_ = true;
    return 0;
}

int SshUserAuth::TryAgentKeys() {
    const auto deadline = [&] {
        return WaitClock::After(transport_.GetTimeout(),
                                transport_.Settings().timeoutInMilliseconds);
    };
    const auto report = [&](const Failure* failure) {
        return failure == nullptr ? 0 : transport_.ReportFailure(*failure);
    };
    std::vector<std::string> blobs;
    RETURN_IF_ERROR(report(agent_.ListKeys(deadline(), blobs)));
    for (const std::string& blob : blobs) {
        KeyMaterial key;
        if (ReadSshKeyBlob(blob, key) != 0 || AlgorithmOfType(key) == nullptr ||
            AlgorithmOfType(key)->name != ByteReader(blob).Text()) {
            continue;
        }
        const SshKeyAlgorithm& algorithm = *ChooseByKind(key);
        const auto sign = [&](std::string_view data, std::string& signature) {
            return report(agent_.Sign(blob, data, algorithm.agentFlags, deadline(), signature));
        };
        bool wasSigned = false;
        RETURN_IF_ERROR(OfferKey(algorithm.name, blob, sign, wasSigned));
        if (wasSigned || ReplyIs(kAuthSuccess)) {
            ByteReader verdict = ReplyFields();
            verdict.Text();
            return ReplyIs(kAuthSuccess) || verdict.Flag() ? 0 : report(&kAgentKeyRefused);
        }
    }
    return report(&kAgentLacksKey);
}
