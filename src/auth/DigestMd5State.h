// The client of SASL DIGEST-MD5 (RFC 2831), without a security layer. One login is: Reset,
// ParseChallenge, BuildResponse, and ParseChallenge again for the server's proof.
// Challenges and the response are base64, as they travel.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "runtime/ByteString.h"

class DigestMd5State {
public:
    static constexpr int kRefused = 1;

    void Reset() { *this = {}; }
    // As in "imap/host".
    void SetDigestUri(std::string_view uri) { digestUri_ = uri; }
    // One that begins with "*" is used, without it, in place of a random one.
    void SetCnonce(std::string_view cnonce) { cnonce_ = cnonce; }

    // kRefused for a first challenge that offers only security layers, and for a second one whose
    // "rspauth" is wrong or missing.
    [[nodiscard]] int ParseChallenge(std::string_view text);
    // kRefused before the first challenge.
    [[nodiscard]] int BuildResponse(std::string_view user, std::string_view password,
                                    std::string_view authorizationId, ByteString& output);

private:
    enum class Step { Challenge, Proof, Done };

    int TakeChallenge(std::string_view directives);
    int CheckProof(std::string_view directives);
    std::string_view Cnonce() const;
    int HashCredentials(std::string_view user, std::string_view password,
                        std::string_view authorizationId, ByteString& digits) const;
    int ComputeDigest(std::string_view credentials, std::string_view nonceCount,
                      std::string_view method, ByteString& digits) const;

    Step step_ = Step::Challenge;
    std::uint32_t nonceCount_ = 0;  // of the last response
    std::string digestUri_, algorithm_, realm_, nonce_, cnonce_;
    ByteString expectedProof_;
};
