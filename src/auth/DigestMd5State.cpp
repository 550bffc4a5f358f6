#include "auth/DigestMd5State.h"

#include "auth/AuthText.h"
#include "auth/Directives.h"
#include "crypto/symmetric/ConstantTime.h"
#include "crypto/symmetric/Random.h"
#include "runtime/text/TextHelpers.h"

namespace {

bool OffersAuth(std::string_view list) {
    while (!list.empty()) {
        if (Trimmed(TakeUntil(list, ',')) == "auth") {
            return true;
        }
    }
    return false;
}

}  // namespace

int DigestMd5State::ParseChallenge(std::string_view text) {
    ByteString directives;
    RETURN_IF_ERROR(DecodeBase64Line(text, directives));
    if (step_ == Step::Proof) {
        return CheckProof(directives.View());
    }
    return step_ == Step::Challenge && !text.empty() ? TakeChallenge(directives.View()) : 0;
}

int DigestMd5State::TakeChallenge(std::string_view directives) {
    const std::string qop = SaslGetDirective(directives, "qop");
    if (!qop.empty() && !OffersAuth(qop)) {
        return kRefused;
    }
    algorithm_ = SaslGetDirective(directives, "algorithm");
    realm_ = SaslGetDirective(directives, "realm");
    nonce_ = SaslGetDirective(directives, "nonce");
    if (!cnonce_.starts_with('*')) {
        ByteString random, text;
        RETURN_IF_ERROR(RandomBytes(16, random));
        RETURN_IF_ERROR(EncodeBase64Line({random.View()}, text));
        cnonce_ = text.View();
    }
    step_ = Step::Proof;
    return 0;
}

int DigestMd5State::CheckProof(std::string_view directives) {
    const std::string proof = SaslGetDirective(directives, "rspauth");
    if (proof.empty() || std::ssize(proof) != expectedProof_.Length() ||
        !EqualConstantTime(proof.data(), expectedProof_.Data(), proof.size())) {
        return kRefused;
    }
    step_ = Step::Done;
    return 0;
}

std::string_view DigestMd5State::Cnonce() const {
    return std::string_view(cnonce_).substr(cnonce_.starts_with('*') ? 1 : 0);
}

// HEX(H(A1)).
int DigestMd5State::HashCredentials(std::string_view user, std::string_view password,
                                    std::string_view authorizationId, ByteString& digits) const {
    if (!EqualsNoCase(algorithm_, "md5-sess")) {
        return Md5Hex({user, realm_, password}, digits);
    }
    SecretString secret;
    RETURN_IF_ERROR(Md5OfFields({user, realm_, password}, secret));
    if (authorizationId.empty()) {
        return Md5Hex({secret.View(), nonce_, Cnonce()}, digits);
    }
    return Md5Hex({secret.View(), nonce_, Cnonce(), authorizationId}, digits);
}

// Our response and the server's proof differ only in the method.
int DigestMd5State::ComputeDigest(std::string_view credentials, std::string_view nonceCount,
                                  std::string_view method, ByteString& digits) const {
    ByteString request;
    RETURN_IF_ERROR(Md5Hex({method, digestUri_}, request));
    return Md5Hex({credentials, nonce_, nonceCount, Cnonce(), "auth", request.View()}, digits);
}

int DigestMd5State::BuildResponse(std::string_view user, std::string_view password,
                                  std::string_view authorizationId, ByteString& output) {
    output.Clear();
    if (step_ == Step::Challenge) {
        return kRefused;
    }
    const std::string nonceCount = FormatText("%08x", ++nonceCount_);
    SecretString credentials;
    ByteString response;
    RETURN_IF_ERROR(HashCredentials(user, password, authorizationId, credentials));
    RETURN_IF_ERROR(ComputeDigest(credentials.View(), nonceCount, "AUTHENTICATE", response));
    RETURN_IF_ERROR(ComputeDigest(credentials.View(), nonceCount, "", expectedProof_));

    std::string text = "username=" + QuoteDirective(user) + ",realm=" + QuoteDirective(realm_) +
                       ",nonce=" + QuoteDirective(nonce_) + ",cnonce=" + QuoteDirective(Cnonce()) +
                       ",nc=" + nonceCount + ",qop=auth";
    if (!digestUri_.empty()) {
        text += ",digest-uri=" + QuoteDirective(digestUri_);
    }
    text += ",response=" + std::string(response.View()) + ",charset=utf-8";
    if (!authorizationId.empty()) {
        text += ",authzid=" + QuoteDirective(authorizationId);
    }
    return EncodeBase64Line({text}, output);
}
