// Plays a proxy's bytes to a handshake, for its tests and its fuzz target.
#pragma once

#include <algorithm>
#include <string>

#include "net/proxy/ProxyHandshake.h"
#include "net/proxy/TunnelHandshake.h"

// Answers "Scheme <challenge>"; as Digest, nothing without a challenge.
class EchoAuthenticator final : public ProxyAuthenticator {
public:
    explicit EchoAuthenticator(const char* scheme) : scheme_(scheme) {}

    std::string_view Scheme() const override { return scheme_; }
    // An answer left empty with code 0 means that there is nothing to send yet. The challenge
    // "abc" gives "NTLM <abc>", and an empty one gives "NTLM <>" but no answer for Digest.
    int Respond(std::string_view challenge, Answer& answer) override {
        return challenge.empty() && scheme_ == "Digest"
                   ? 0
                   : answer.value.AppendAll({scheme_, " <", challenge, ">"});
    }

private:
    // Just a view, so the text given to the constructor must outlive the object, as a literal
    // does.
    std::string_view scheme_;
};

inline std::unique_ptr<ProxyHandshake> MakeEchoTunnel(FirewallType type) {
    const char* scheme = type == FirewallType::DigestTunnel ? "Digest" : "NTLM";
    return std::make_unique<TunnelHandshake>(type, "h:7", "",
                                             std::make_unique<EchoAuthenticator>(scheme));
}

struct ProxyTalk {
    std::string sent, logged;
    std::string end = "waits";  // or "up:" and the target's bytes, or the error text
};

// Starts the handshake and then feeds it the bytes in pieces, until it ends or the bytes run out.
// Five bytes in pieces of 2 arrive as 2, 2 and 1. pieceLength must be at least 1, or the input
// would never shrink.
inline ProxyTalk PlayProxy(ProxyHandshake& handshake, std::string_view bytes,
                           std::size_t pieceLength) {
    ProxyTalk talk;
    for (bool first = true; first || !bytes.empty(); first = false) {
        ProxyStep step;
        const std::string_view piece = bytes.substr(0, first ? 0 : pieceLength);
        first ? handshake.Start(step) : handshake.Receive(piece, step);
        talk.sent += step.request.View();
        talk.logged += step.maskedRequest;
        if (step.outcome != ProxyStep::Outcome::GoesOn) {
            const bool isUp = step.outcome == ProxyStep::Outcome::TunnelUp;
            // Earlier pieces are already cut off, so consumed counts from the start of the current
            // piece. What follows is the target's, including bytes not yet handed over.
            talk.end = isUp ? "up:" + std::string(bytes.substr(step.consumed)) : step.errorText;
            break;
        }
        bytes.remove_prefix(piece.size());
    }
    return talk;
}
