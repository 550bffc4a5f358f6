#include "auth/DigestAuthState.h"

#include "auth/AuthText.h"
#include "auth/Directives.h"
#include "crypto/symmetric/Random.h"
#include "runtime/codec/Escapes.h"

namespace {

constexpr Failure kUnknownQop{1, "Digest authentication error: unknown qop value."};
constexpr Failure kUnknownAlgorithm{1, "Digest authentication error: unknown algorithm."};
constexpr Failure kLineBreak{1, "Digest authentication error: a value holds a line break."};

bool IsSession(std::string_view algorithm) {
    return EqualsNoCase(algorithm, "MD5-sess");
}

bool IsKnown(std::string_view algorithm) {
    return algorithm.empty() || EqualsNoCase(algorithm, "MD5") || IsSession(algorithm);
}

std::string ChooseQop(const std::string& offered) {
    if (!offered.starts_with("auth,") && offered.find("auth-int") != offered.npos) {
        return "auth-int";
    }
    return offered.find("auth") != offered.npos ? "auth" : offered;
}

}  // namespace

void DigestAuthState::Clear() {
    Reset();
    user_.clear();
    password_.Wipe();
    SetRequest("", "");
    SetErrorText("");
}

int DigestAuthState::ParseChallenge(std::string_view text) {
    static constexpr struct {
        std::string_view name;
        std::string Challenge::*field;
    } kParameters[] = {
        {"realm", &Challenge::realm},         {"qop", &Challenge::qop},
        {"algorithm", &Challenge::algorithm}, {"nonce", &Challenge::nonce},
        {"opaque", &Challenge::opaque},
    };
    Challenge found;
    DirectiveReader reader(text);
    std::string_view name;
    for (std::string value; reader.Next(name, value);) {
        for (const auto& parameter : kParameters) {
            if (EqualsNoCase(name, parameter.name)) {
                found.*parameter.field = value;
            }
        }
    }
    if (HasNonce() && !IsKnown(found.algorithm)) {
        return 0;  // servers offer the same login with several algorithms
    }
    challenge_ = std::move(found);
    challenge_.qop = ChooseQop(challenge_.qop);
    if (!challenge_.qop.empty()) {
        ByteString random;
        RETURN_IF_ERROR(RandomBytes(4, random));
        challenge_.cnonce = HexText(random.View());
    }
    return 0;
}

int DigestAuthState::SetCredentials(std::string_view user, std::string_view password) {
    user_ = user;
    return password_.Replace(password);
}

void DigestAuthState::SetRequest(std::string_view method, std::string_view uri, BodyFeeder body) {
    method_ = method;
    uri_ = uri;
    body_ = std::move(body);
}

int DigestAuthState::BuildHeader(ByteString& output, bool includeAlgorithm) {
    output.Clear();
    if (!HasNonce() || user_.empty()) {
        return 0;
    }
    Challenge& c = challenge_;
    if (!IsKnown(c.algorithm)) {
        return ReportFailure(kUnknownAlgorithm);
    }
    std::string header = "Digest username=" + QuoteDirective(user_) +
                         ", realm=" + QuoteDirective(c.realm) +
                         ", nonce=" + QuoteDirective(c.nonce) + ", uri=" + QuoteDirective(uri_);
    // Without a name it would be MD5.
    if (IsSession(c.algorithm) || (includeAlgorithm && !c.algorithm.empty())) {
        header += ", algorithm=" + c.algorithm;
    }
    std::string nonceCount;
    if (!c.qop.empty()) {
        if (c.qop != "auth" && c.qop != "auth-int") {
            return ReportFailure(kUnknownQop);
        }
        nonceCount = FormatText("%08x", ++c.nonceCount);
        header += ", qop=" + QuoteDirective(c.qop) + ", nc=" + nonceCount +
                  ", cnonce=" + QuoteDirective(c.cnonce);
    }
    ByteString response;
    RETURN_IF_ERROR(ComputeResponse(nonceCount, response));
    header += ", response=" + QuoteDirective(response.View());
    if (!c.opaque.empty()) {
        header += ", opaque=" + QuoteDirective(c.opaque);
    }
    if (header.find_first_of(std::string_view("\r\n\0", 3)) != header.npos) {
        return ReportFailure(kLineBreak);
    }
    return output.Assign(header);
}

// H(A1).
int DigestAuthState::HashCredentials(ByteString& digits) const {
    RETURN_IF_ERROR(Md5Hex({user_, challenge_.realm, password_.View()}, digits));
    return IsSession(challenge_.algorithm)
               ? Md5Hex({digits.View(), challenge_.nonce, challenge_.cnonce}, digits)
               : 0;
}

// H(A2).
int DigestAuthState::HashRequest(ByteString& digits) const {
    if (challenge_.qop != "auth-int") {
        return Md5Hex({method_, uri_}, digits);
    }
    Md5Context md5;
    if (body_) {
        RETURN_IF_ERROR(body_(md5));
    }
    ByteString body;
    RETURN_IF_ERROR(body.AppendHexLower(md5.Final(), Md5Context::kDigestLength));
    return Md5Hex({method_, uri_, body.View()}, digits);
}

int DigestAuthState::ComputeResponse(std::string_view nonceCount, ByteString& digits) const {
    SecretString credentials;
    ByteString request;
    RETURN_IF_ERROR(HashCredentials(credentials));
    RETURN_IF_ERROR(HashRequest(request));
    const Challenge& c = challenge_;
    if (c.qop.empty()) {
        return Md5Hex({credentials.View(), c.nonce, request.View()}, digits);
    }
    return Md5Hex({credentials.View(), c.nonce, nonceCount, c.cnonce, c.qop, request.View()},
                  digits);
}
