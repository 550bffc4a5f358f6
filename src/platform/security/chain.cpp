#include <algorithm>

#include "platform/security/anchors.h"
#include "platform/security/credentials.h"

namespace platform {

namespace {

constexpr std::uint32_t kNoAnchor = kTrustUntrustedRoot | kTrustNoRoot;

std::uint32_t TrustBitOf(int error) {
    switch (error) {
        case X509_V_ERR_CERT_NOT_YET_VALID:
        case X509_V_ERR_CERT_HAS_EXPIRED:
            return kTrustBadTime;
        case X509_V_ERR_CERT_SIGNATURE_FAILURE:
        case X509_V_ERR_UNABLE_TO_DECRYPT_CERT_SIGNATURE:
            return kTrustBadSignature;
        case X509_V_ERR_INVALID_PURPOSE:
            return kTrustWrongUse;
        case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
        case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
            return kTrustUntrustedRoot;
        case X509_V_ERR_INVALID_CA:
        case X509_V_ERR_PATH_LENGTH_EXCEEDED:
            return kTrustBasicConstraints;
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT:
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY:
        case X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE:
            return kTrustNoRoot;
        case X509_V_ERR_EE_KEY_TOO_SMALL:
        case X509_V_ERR_CA_KEY_TOO_SMALL:
        case X509_V_ERR_CA_MD_TOO_WEAK:
            return kTrustTooWeak;
        default:
            return kTrustOtherError;
    }
}

// The verifier is told to go on after every error but a bad signature. It follows the first issuer
// of the right name; where that leads nowhere or is unfit another may do, since a renewed authority
// often keeps its name, and some are signed by several others.
//
// A stranger chooses the candidates, so their keys and names cost us time: signatures are checked
// from the anchor downwards, up to the first bad one, and names only behind good ones. The search
// ends when it has checked many.
class Verification {
public:
    Verification(const LibCrypto& crypto, const ChainRequest& request)
        : crypto_(crypto),
          request_(request),
          leaf_(DecodeCertificate(crypto, request.leaf)),
          untrusted_(crypto.OPENSSL_sk_new_null(), crypto.OPENSSL_sk_free),
          context_(nullptr, crypto.X509_STORE_CTX_free) {}

    Chain Run();
    bool IsBarred(X509* certificate, X509* issuer) const {
        return std::ranges::find(barred_, std::pair(certificate, issuer)) != barred_.end();
    }

private:
    static constexpr int kMaxDetours = 8;
    static constexpr int kMaxIssuers = 10;
    static constexpr int kManySignatures = 2 * kMaxIssuers;
    // Each name is held against each constraint above it. This is the verifier's own bound, which
    // it has for each two certificates.
    static constexpr std::int64_t kMostNameChecks = 1 << 20;

    bool Prepare();
    bool Start();
    Chain Verify();
    bool AddCandidates(const std::vector<NativeCertificate>& candidates);
    static Verification& Of(X509_STORE_CTX* context);
    static int OnResult(int isGood, X509_STORE_CTX* context);
    static int CheckSignatures(X509_STORE_CTX* context);
    void CheckTimes();
    std::int64_t CountNameChecks() const;
    std::int64_t CountNames(X509* certificate) const;
    std::int64_t CountConstraints(X509* certificate) const;
    bool IsExcused(int error) const;
    bool IsAdmittedSha1(X509* certificate) const;
    bool IsForAnyUse(X509* certificate, bool isLeaf) const;
    bool IsBadlySigned(X509* certificate) const;
    static bool IsBetter(std::uint32_t errors, std::uint32_t others);
    std::string Encode(X509* certificate) const;
    void AddNameConstraints(X509* certificate, std::vector<std::string>& list) const;

    X509* At(int depth) const {
        return static_cast<X509*>(crypto_.OPENSSL_sk_value(Built(), depth));
    }
    const OPENSSL_STACK* Built() const {
        return reinterpret_cast<OPENSSL_STACK*>(crypto_.X509_STORE_CTX_get0_chain(context_.get()));
    }
    int Length() const { return crypto_.OPENSSL_sk_num(Built()); }
    template <class Stack>
    int CountOf(const Stack* list) const {
        return std::max(crypto_.OPENSSL_sk_num(reinterpret_cast<const OPENSSL_STACK*>(list)), 0);
    }

    const LibCrypto& crypto_;
    const ChainRequest& request_;
    NativeCertificate leaf_;
    std::vector<NativeCertificate> candidates_;
    std::shared_ptr<const SystemTrust> system_;
    Anchors anchors_;
    std::unique_ptr<OPENSSL_STACK, decltype(&OPENSSL_sk_free)> untrusted_;
    std::unique_ptr<X509_STORE_CTX, decltype(&X509_STORE_CTX_free)> context_;
    X509_STORE_CTX_verify_fn checkSignatures_ = nullptr;  // the verifier's own
    int signatureCount_ = 0;
    std::int64_t nameChecks_ = 0;
    bool lacksAnchor_ = false;  // so that the latest verification was not finished
    std::uint32_t errors_ = 0;
    int wrongTurn_ = 0;    // the depth of the issuer with which the latest chain went astray, or 0
    int unfitIssuer_ = 0;  // the depth of one that may not stand in that chain, or 0
    std::vector<std::pair<X509*, X509*>> barred_;  // each a certificate and its wrong issuer
};

bool Verification::AddCandidates(const std::vector<NativeCertificate>& candidates) {
    for (const NativeCertificate& candidate : candidates) {
        if (candidate != nullptr &&
            crypto_.OPENSSL_sk_push(untrusted_.get(), candidate.get()) <= 0) {
            return false;
        }
    }
    return true;
}

bool Verification::Prepare() {
    for (const std::string_view der : request_.candidates) {
        candidates_.push_back(DecodeCertificate(crypto_, der));
    }
    if (request_.trusted) {
        anchors_ = ListedAnchors(crypto_, *request_.trusted);
    } else {
        system_ = CurrentSystemTrust(crypto_);
        anchors_ = system_->anchors;
    }
    return leaf_ != nullptr && anchors_ != nullptr && untrusted_ != nullptr &&
           AddCandidates(candidates_) && (system_ == nullptr || AddCandidates(system_->candidates));
}

bool Verification::Start() {
    errors_ = 0;
    lacksAnchor_ = false;
    wrongTurn_ = unfitIssuer_ = 0;
    context_.reset(crypto_.X509_STORE_CTX_new());
    X509_STORE_CTX* context = context_.get();
    if (context == nullptr ||
        crypto_.X509_STORE_CTX_init(context, anchors_.get(), leaf_.get(),
                                    reinterpret_cast<STACK_OF(X509)*>(untrusted_.get())) != 1 ||
        crypto_.X509_STORE_CTX_set_ex_data(context, 0, this) != 1) {
        return false;
    }
    crypto_.X509_STORE_CTX_set_verify_cb(context, OnResult);
    checkSignatures_ = crypto_.X509_STORE_CTX_get_verify(context);
    crypto_.X509_STORE_CTX_set_verify(context, CheckSignatures);
    crypto_.X509_STORE_CTX_set_depth(context, kMaxIssuers - 1);  // it doesn't count the last one
    crypto_.X509_VERIFY_PARAM_set_auth_level(crypto_.X509_STORE_CTX_get0_param(context),
                                             request_.strength.securityLevel);
    crypto_.X509_STORE_CTX_set_time(context, 0, request_.timeMillis / 1000);
    if (request_.trusted) {
        crypto_.X509_STORE_CTX_set_flags(context, X509_V_FLAG_PARTIAL_CHAIN);
    }
    const int purpose =
        request_.use == CertificateUse::Server ? X509_PURPOSE_SSL_SERVER : X509_PURPOSE_SSL_CLIENT;
    return request_.use == CertificateUse::Any ||
           crypto_.X509_STORE_CTX_set_purpose(context, purpose) == 1;
}

Verification& Verification::Of(X509_STORE_CTX* context) {
    return *static_cast<Verification*>(LibCrypto::Load()->X509_STORE_CTX_get_ex_data(context, 0));
}

int Verification::OnResult(int isGood, X509_STORE_CTX* context) {
    Verification& self = Of(context);
    const int error = self.crypto_.X509_STORE_CTX_get_error(context);
    if (isGood != 0 || self.IsExcused(error)) {
        return 1;
    }
    self.errors_ |= TrustBitOf(error);
    const int depth = self.crypto_.X509_STORE_CTX_get_error_depth(context);
    if (TrustBitOf(error) == kTrustBadSignature) {
        self.wrongTurn_ = depth + 1;
        return 0;
    }
    // A name that an issuer may not certify is reported at the certificate that has it.
    const bool isForbidden =
        error == X509_V_ERR_PERMITTED_VIOLATION || error == X509_V_ERR_EXCLUDED_VIOLATION;
    self.unfitIssuer_ = std::max(self.unfitIssuer_, isForbidden ? depth + 1 : depth);
    return 1;
}

int Verification::CheckSignatures(X509_STORE_CTX* context) {
    Verification& self = Of(context);
    if (self.request_.needsAnchor && (self.errors_ & kNoAnchor) != 0) {
        self.CheckTimes();
        self.lacksAnchor_ = true;
        return 0;
    }
    self.signatureCount_ += self.Length();
    const int result = self.checkSignatures_(context);
    self.nameChecks_ += result == 1 ? self.CountNameChecks() : 0;
    return self.nameChecks_ > kMostNameChecks ? 0 : result;
}

std::int64_t Verification::CountNameChecks() const {
    std::int64_t names = 0, checks = 0;
    for (int depth = 0; depth < Length(); depth++) {
        checks += names * CountConstraints(At(depth));
        names += CountNames(At(depth));
    }
    return checks;
}

std::int64_t Verification::CountNames(X509* certificate) const {
    auto* const names = static_cast<GENERAL_NAMES*>(
        crypto_.X509_get_ext_d2i(certificate, NID_subject_alt_name, nullptr, nullptr));
    const int count = CountOf(names);
    crypto_.GENERAL_NAMES_free(names);
    return count + crypto_.X509_NAME_entry_count(crypto_.X509_get_subject_name(certificate));
}

std::int64_t Verification::CountConstraints(X509* certificate) const {
    auto* const constraints = static_cast<NAME_CONSTRAINTS*>(
        crypto_.X509_get_ext_d2i(certificate, NID_name_constraints, nullptr, nullptr));
    if (constraints == nullptr) {
        return 0;
    }
    const int count =
        CountOf(constraints->permittedSubtrees) + CountOf(constraints->excludedSubtrees);
    crypto_.NAME_CONSTRAINTS_free(constraints);
    return count;
}

// The verifier does this together with the signatures.
void Verification::CheckTimes() {
    const X509_VERIFY_PARAM* now = crypto_.X509_STORE_CTX_get0_param(context_.get());
    for (int depth = 0; depth < Length(); depth++) {
        X509* certificate = At(depth);
        if (crypto_.X509_cmp_timeframe(now, crypto_.X509_getm_notBefore(certificate),
                                       crypto_.X509_getm_notAfter(certificate)) != 0) {
            errors_ |= kTrustBadTime;
        }
    }
}

// Whether a complaint about what the certificate is for, or made with, doesn't count.
bool Verification::IsExcused(int error) const {
    const int depth = crypto_.X509_STORE_CTX_get_error_depth(context_.get());
    X509* certificate = crypto_.X509_STORE_CTX_get_current_cert(context_.get());
    if (certificate == nullptr) {
        return false;
    }
    if (error == X509_V_ERR_CA_MD_TOO_WEAK) {
        return IsAdmittedSha1(certificate);
    }
    if (error != X509_V_ERR_INVALID_PURPOSE) {
        return false;
    }
    // An issuer that is no CA has been reported as that. It is then called unfit for every use,
    // which says something new only when its own list of uses lacks this one.
    const std::uint32_t use =
        request_.use == CertificateUse::Server ? XKU_SSL_SERVER : XKU_SSL_CLIENT;
    return IsForAnyUse(certificate, depth == 0) ||
           (depth > 0 && crypto_.X509_check_ca(certificate) == 0 &&
            (crypto_.X509_get_extended_key_usage(certificate) & use) != 0);
}

bool Verification::IsAdmittedSha1(X509* certificate) const {
    static constexpr std::pair<int, std::uint32_t> kSigners[] = {
        {NID_rsaEncryption, ChainStrength::kRsa},
        {NID_dsa, ChainStrength::kDsa},
        {NID_X9_62_id_ecPublicKey, ChainStrength::kEcdsa}};
    int hash = NID_undef, key = NID_undef;
    crypto_.X509_get_signature_info(certificate, &hash, &key, nullptr, nullptr);
    return hash == NID_sha1 && std::ranges::any_of(kSigners, [&](const auto& signer) {
               return signer.first == key && (request_.strength.sha1Signers & signer.second) != 0;
           });
}

// The verifier wants the use by its name, where a certificate for any use will do.
bool Verification::IsForAnyUse(X509* certificate, bool isLeaf) const {
    const std::uint32_t keyUses =
        KU_DIGITAL_SIGNATURE | KU_KEY_AGREEMENT |
        (request_.use == CertificateUse::Server ? KU_KEY_ENCIPHERMENT : 0);
    return (crypto_.X509_get_extension_flags(certificate) & (EXFLAG_XKUSAGE | EXFLAG_NSCERT)) ==
               EXFLAG_XKUSAGE &&
           (crypto_.X509_get_extended_key_usage(certificate) & XKU_ANYEKU) != 0 &&
           (!isLeaf || (crypto_.X509_get_key_usage(certificate) & keyUses) != 0);
}

// The verifier takes these hashes, for which anyone can make collisions.
bool Verification::IsBadlySigned(X509* certificate) const {
    int hash = NID_undef;
    crypto_.X509_get_signature_info(certificate, &hash, nullptr, nullptr, nullptr);
    return hash == NID_md2 || hash == NID_md4 || hash == NID_md5;
}

std::string Verification::Encode(X509* certificate) const {
    std::string der(std::max(crypto_.i2d_X509(certificate, nullptr), 0), '\0');
    auto* out = reinterpret_cast<unsigned char*>(der.data());
    if (!der.empty()) {
        crypto_.i2d_X509(certificate, &out);
    }
    return der;
}

void Verification::AddNameConstraints(X509* certificate, std::vector<std::string>& list) const {
    const int index = crypto_.X509_get_ext_by_NID(certificate, NID_name_constraints, -1);
    if (index >= 0) {
        const ASN1_STRING* value =
            crypto_.X509_EXTENSION_get_data(crypto_.X509_get_ext(certificate, index));
        list.emplace_back(reinterpret_cast<const char*>(crypto_.ASN1_STRING_get0_data(value)),
                          crypto_.ASN1_STRING_length(value));
    }
}

Chain Verification::Verify() {
    Chain chain;
    if (!Start()) {
        return chain;
    }
    // It says yes whatever else was wrong. Any other no means that it gave up.
    if (crypto_.X509_verify_cert(context_.get()) != 1 && !lacksAnchor_ &&
        (errors_ & kTrustBadSignature) == 0) {
        errors_ |= kTrustOtherError;
    }
    for (int depth = 0; depth < Length(); depth++) {
        X509* certificate = At(depth);
        if (depth < Length() - 1 && IsBadlySigned(certificate)) {
            errors_ |= kTrustBadSignature;
            unfitIssuer_ = std::max(unfitIssuer_, depth);
        }
        if (depth > 0) {
            AddNameConstraints(certificate, chain.nameConstraints);
        }
        chain.certificates.push_back(Encode(certificate));
    }
    if (wrongTurn_ == 0) {
        wrongTurn_ = (errors_ & kNoAnchor) != 0 ? Length() - 1 : unfitIssuer_;
    }
    chain.trustErrors = errors_;
    return chain;
}

// Whether the first of two results has no error that the second lacks, or at least leads somewhere.
bool Verification::IsBetter(std::uint32_t errors, std::uint32_t others) {
    constexpr std::uint32_t kDeadEnd = kTrustBadSignature | kNoAnchor;
    return errors != others &&
           ((errors & ~others) == 0 || ((errors & kDeadEnd) == 0 && (others & kDeadEnd) != 0));
}

Chain Verification::Run() {
    if (!Prepare()) {
        return {};
    }
    Chain best = Verify();
    for (int detours = 0;
         wrongTurn_ > 0 && detours < kMaxDetours && signatureCount_ < kManySignatures; detours++) {
        barred_.emplace_back(At(wrongTurn_ - 1), At(wrongTurn_));
        if (Chain other = Verify(); IsBetter(other.trustErrors, best.trustErrors)) {
            best = std::move(other);
        }
    }
    return best;
}

}  // namespace

int IsIssuer(X509_STORE_CTX* context, X509* certificate, X509* issuer) {
    const LibCrypto& crypto = *LibCrypto::Load();
    const auto* self = static_cast<Verification*>(crypto.X509_STORE_CTX_get_ex_data(context, 0));
    // Whether it may sign certificates is checked, and reported, when the chain is complete.
    const int code = crypto.X509_check_issued(issuer, certificate);
    return (code == X509_V_OK || code == X509_V_ERR_KEYUSAGE_NO_CERTSIGN) &&
           !self->IsBarred(certificate, issuer);
}

bool HasCryptoEnded() {
    const LibCrypto* crypto = LibCrypto::Load();
    return crypto != nullptr && crypto->OPENSSL_init_crypto(0, nullptr) == 0;
}

bool IsRequestSigned(std::string_view der) {
    const LibCrypto* crypto = LibCrypto::Load();
    if (crypto == nullptr || HasCryptoEnded()) {
        return false;
    }
    const ErrorQueueMark mark(*crypto);
    const auto* bytes = reinterpret_cast<const unsigned char*>(der.data());
    const std::unique_ptr<X509_REQ, decltype(&X509_REQ_free)> request(
        crypto->d2i_X509_REQ(nullptr, &bytes, std::ssize(der)), crypto->X509_REQ_free);
    EVP_PKEY* key = request == nullptr ? nullptr : crypto->X509_REQ_get0_pubkey(request.get());
    return key != nullptr && crypto->X509_REQ_verify(request.get(), key) == 1;
}

Chain BuildChain(const ChainRequest& request) {
    const LibCrypto* crypto = LibCrypto::Load();
    if (crypto == nullptr || HasCryptoEnded()) {
        return {};
    }
    const ErrorQueueMark mark(*crypto);
    return Verification(*crypto, request).Run();
}

}  // namespace platform
