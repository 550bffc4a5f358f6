// The bytes as a challenge of HTTP Digest and of DIGEST-MD5. Whatever they hold, the answer is one
// line that reads back with the same nonce and our own user.

#include "auth/AuthText.h"
#include "auth/DigestAuthState.h"
#include "auth/DigestMd5State.h"
#include "auth/Directives.h"
#include "fuzz/Require.h"

namespace {

constexpr const char* kUser = "EX\\\"al\"";

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    ByteString answer, challenge, text;

    DigestAuthState digest;
    digest.SetRequest("GET", "/own");
    Require(digest.SetCredentials(kUser, "secret") == 0 && digest.ParseChallenge(input) == 0);
    if (digest.BuildHeader(answer, true) == 0 && !answer.IsEmpty()) {
        Require(answer.View().find_first_of("\r\n") == std::string_view::npos);
        Require(SaslGetDirective(answer.View(), "Digest username") == kUser);
        Require(SaslGetDirective(answer.View(), "uri") == "/own");
    }

    DigestMd5State sasl;
    Require(EncodeBase64Line({input}, challenge) == 0);
    if (sasl.ParseChallenge(challenge.View()) == 0 &&
        sasl.BuildResponse(kUser, "secret", "boss", answer) == 0) {
        Require(DecodeBase64Line(answer.View(), text) == 0);
        Require(SaslGetDirective(text.View(), "nonce") == SaslGetDirective(input, "nonce"));
        Require(SaslGetDirective(text.View(), "authzid") == "boss");
        Require(sasl.ParseChallenge(challenge.View()) == DigestMd5State::kRefused);
    }
    return 0;
}
