// One exchange of HTTP Digest authentication (RFC 2617), with a server or with a proxy:
// MD5 and MD5-sess; without a quality of protection, with "auth" or with "auth-int".
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "crypto/symmetric/hash/BlockHash.h"
#include "runtime/ObjectBase.h"
#include "runtime/SecretString.h"

class DigestAuthState : public ObjectBase {
public:
    // Passes the whole body of the request to the hash; its failure is that of BuildHeader.
    // Called for "auth-int" only, once for each header.
    using BodyFeeder = std::function<int(Md5Context&)>;

    // Forgets the challenge; Clear also forgets the credentials, the request and the error text.
    void Reset() { challenge_ = {}; }
    void Clear();

    // The text behind "Digest ". It replaces an earlier challenge, but for one that can be answered
    // when this one cannot.
    [[nodiscard]] int ParseChallenge(std::string_view text);
    bool HasNonce() const { return !challenge_.nonce.empty(); }

    [[nodiscard]] int SetCredentials(std::string_view user, std::string_view password);
    void SetRequest(std::string_view method, std::string_view uri, BodyFeeder body = {});

    // `output` becomes the value of the header, with the next nonce count; it becomes empty while
    // there is no nonce or no user. 1 with an error text when the challenge cannot be answered.
    [[nodiscard]] int BuildHeader(ByteString& output, bool includeAlgorithm);

private:
    struct Challenge {
        std::string realm, qop, nonce, cnonce, opaque;
        std::string algorithm;  // empty: MD5, which the answer does not name either
        std::uint32_t nonceCount = 0;
    };

    int HashCredentials(ByteString& digits) const;
    int HashRequest(ByteString& digits) const;
    int ComputeResponse(std::string_view nonceCount, ByteString& digits) const;

    Challenge challenge_;
    std::string user_, method_, uri_;
    SecretString password_;
    BodyFeeder body_;
};
