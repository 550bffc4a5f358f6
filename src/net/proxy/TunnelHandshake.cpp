#include "net/proxy/TunnelHandshake.h"

#include <algorithm>

namespace {

constexpr char kKeepAlive[] = "\r\nProxy-Connection: Keep-Alive\r\nConnection: Keep-Alive";

// The scheme stays readable.
void SendAuthorization(std::string_view value, ProxyStep& step) {
    if (!value.empty()) {
        const std::size_t secret = value.find(' ') + 1;
        step.Send("\r\nProxy-Authorization: ");
        step.Send(value.substr(0, secret));
        step.SendSecret(value.substr(secret));
    }
}

}  // namespace

std::string TunnelAuthority(std::string_view host, int port) {
    const bool isBareIpv6 = host.find(':') != host.npos && !host.starts_with('[');
    const std::string name(host);
    return (isBareIpv6 ? "[" + name + "]" : name) + ":" + std::to_string(port);
}

TunnelHandshake::TunnelHandshake(FirewallType type, std::string authority, std::string agent,
                                 std::unique_ptr<ProxyAuthenticator> authenticator)
    : type_(type),
      authority_(std::move(authority)),
      agent_(std::move(agent)),
      authenticator_(std::move(authenticator)),
      reply_(authenticator_->Scheme()) {
    std::ranges::replace_if(
        agent_, [](char c) { return c == '\r' || c == '\n'; }, ' ');
}

void TunnelHandshake::SendRequest(std::string_view challenge, ProxyStep& step) {
    ProxyAuthenticator::Answer answer;
    const int code = authenticator_->Respond(challenge, answer);
    step.trace = answer.trace;
    if (code != 0) {
        return step.Fail(code == kOutOfMemory.code && answer.errorText.empty() ? kOutOfMemory.text
                                                                               : answer.errorText);
    }
    step.Send("CONNECT " + authority_ + " HTTP/1.0");
    if (type_ == FirewallType::DigestTunnel) {
        step.Send("\r\nHost: " + authority_ + "\r\nContent-Length: 0" + kKeepAlive +
                  "\r\nPragma: no-cache");
    }
    SendAuthorization(answer.value.View(), step);
    if (type_ == FirewallType::NtlmTunnel || type_ == FirewallType::NegotiateTunnel) {
        step.Send(kKeepAlive);
    }
    step.Send(agent_.empty() ? "" : "\r\nUser-Agent: " + agent_);
    step.Send("\r\n\r\n");
}

void TunnelHandshake::Receive(std::string_view bytes, ProxyStep& step) {
    using Progress = TunnelReplyReader::Progress;
    std::string_view unread = bytes;
    while (!unread.empty() && step.outcome == ProxyStep::Outcome::GoesOn) {
        const Progress progress = reply_.Read(unread);
        if (progress == Progress::Malformed) {
            step.Fail("Firewall error. The reply is malformed or too long.");
        } else if (progress == Progress::StatusRead) {
            CheckStatus(unread, step);
        } else if (progress == Progress::Complete && reply_.OpensTunnel()) {
            step.outcome = ProxyStep::Outcome::TunnelUp;
        } else if (progress == Progress::Complete) {
            AnswerChallenge(step);
        }
    }
    step.consumed = bytes.size() - unread.size();
}

// A refusal is not read to its end, which may be the proxy's close.
void TunnelHandshake::CheckStatus(std::string_view unread, ProxyStep& step) {
    const std::string& line = reply_.StatusLine();
    const std::string_view code = reply_.Code();
    if (type_ == FirewallType::Tunnel) {
        if (!reply_.OpensTunnel()) {
            step.Fail("Firewall error. " + line + (line.ends_with('.') ? "" : "."),
                      line + "\r\n" + std::string(unread));
        }
    } else if (answered_ ? !reply_.OpensTunnel()
                         : code != "200" && code != "401" && code != "407") {
        FailLogin(step);
    }
}

void TunnelHandshake::AnswerChallenge(ProxyStep& step) {
    answered_ = true;
    challenge_ = reply_.Challenge();
    if (challenge_.empty()) {
        return FailLogin(step);  // the first request again would get this reply again
    }
    reply_ = TunnelReplyReader(authenticator_->Scheme());
    SendRequest(challenge_, step);
}

void TunnelHandshake::FailLogin(ProxyStep& step) {
    // Negotiate is called NTLM here too: hosts may compare the texts.
    static constexpr const char* kTexts[2][2] = {
        {"Firewall error while attempting NTLM authentication. Expected 401 or 407 but got: ",
         "Firewall error after NTLM authentication. Expected a status code beginning with 2 but "
         "got: "},
        {"Firewall error while attempting digest authentication. Expected 401 or 407 but got: ",
         "Firewall error after digest authentication. Expected a status code beginning with 2 but "
         "got: "}};
    const bool isDigest = type_ == FirewallType::DigestTunnel;
    step.Fail(kTexts[isDigest][answered_] + std::string(reply_.Code()) + " " +
                  std::string(reply_.Reason()),
              isDigest ? reply_.StatusLine() : challenge_);
}
