#include "net/proxy/SocksHandshake.h"

#include <span>

using namespace std::string_view_literals;

namespace {

constexpr const char* kSocks4Refusals[] = {
    // from 91 on
    "firewall request rejected or failed",
    "firewall request rejected because identd is not available",
    "firewall request rejected because identd reports different user",
};

constexpr const char* kSocks5Refusals[] = {
    // from 1 on
    "general SOCKS server failure", "connection not allowed by ruleset",
    "network unreachable",          "host unreachable",
    "connection refused",           "TTL expired",
    "command not supported",        "address type not supported",
};

constexpr char kNoLogin = 0, kPasswordLogin = 2, kNoMethod = '\xFF';
constexpr char kName = 3, kIpv6 = 4;  // kinds of addresses

// The refusals follow the code of success.
void Conclude(signed char code, int granted, std::span<const char* const> refusals,
              ProxyStep& step) {
    if (code == granted) {
        step.outcome = ProxyStep::Outcome::TunnelUp;
    } else if (code > granted && code - granted <= std::ssize(refusals)) {
        step.Fail(refusals[static_cast<std::size_t>(code - granted - 1)]);
    } else {
        step.Fail("unknown firewall error: " + std::to_string(code));
    }
}

std::string PortBytes(const SocksTarget& target) {
    return {static_cast<char>(target.port >> 8), static_cast<char>(target.port)};
}

std::string AddressBytes(const SocksTarget& target) {
    return {target.address.bytes.begin(), target.address.bytes.begin() + 4};
}

std::string LengthByte(std::string_view text) {
    return {static_cast<char>(text.size())};
}

}  // namespace

void SocksHandshake::Start(ProxyStep& step) {
    if (target_.name.empty() && target_.address.IsUnspecified()) {
        return step.Fail("Could not resolve remote host: No such host is known.");
    }
    SendFirstRequest(step);
}

void SocksHandshake::Receive(std::string_view bytes, ProxyStep& step) {
    while (step.consumed < bytes.size() && step.outcome == ProxyStep::Outcome::GoesOn) {
        const std::string_view piece =
            bytes.substr(step.consumed, ReplyLength(reply_) - reply_.size());
        reply_ += piece;
        step.consumed += piece.size();
        if (reply_.size() == ReplyLength(reply_)) {
            OnReply(reply_, step);
            reply_.clear();
        }
    }
}

void Socks4Handshake::SendFirstRequest(ProxyStep& step) {
    step.Send("\4\1" + PortBytes(target_));
    if (target_.name.empty()) {
        step.Send(AddressBytes(target_) + user_ + '\0');
    } else {
        step.Send("\0\0\0\1"sv);  // no address: the name follows
        step.Send(user_ + '\0' + target_.name + '\0');
    }
}

void Socks4Handshake::OnReply(std::string_view reply, ProxyStep& step) {
    Conclude(static_cast<signed char>(reply[1]), 90, kSocks4Refusals, step);
}

void Socks5Handshake::SendFirstRequest(ProxyStep& step) {
    step.Send(user_.empty() || password_.IsEmpty() ? "\5\1\0"sv : "\5\2\0\2"sv);
}

std::size_t Socks5Handshake::ReplyLength(std::string_view start) const {
    // A refusal needs no address, and proxies close behind whatever part of one they send.
    if (awaited_ != Awaited::Connection || start.size() < 2 || start[1] != 0) {
        return 2;
    }
    if (start.size() < 5) {
        return 5;
    }
    const std::size_t nameLength = static_cast<unsigned char>(start[4]);
    return 4 + (start[3] == kName ? 1 + nameLength : start[3] == kIpv6 ? 16 : 4) + 2;
}

void Socks5Handshake::OnReply(std::string_view reply, ProxyStep& step) {
    const auto code = static_cast<signed char>(reply[1]);
    // Replies to a login have a version of their own, on which proxies don't agree. What is no
    // success fails with a text that says more.
    const bool isGranted = code == 0 || (awaited_ == Awaited::Method && code == kPasswordLogin);
    if (awaited_ != Awaited::Login && isGranted && reply[0] != 5) {
        step.Fail("firewall replied in another version: " + std::to_string(reply[0]));
    } else if (awaited_ == Awaited::Method) {
        OnMethod(reply[1], step);
    } else if (awaited_ == Awaited::Connection) {
        Conclude(code, 0, kSocks5Refusals, step);
    } else if (code != 0) {
        step.Fail("firewall authentication failed: " + std::to_string(code));
    } else {
        SendConnect(step);
    }
}

void Socks5Handshake::OnMethod(char method, ProxyStep& step) {
    if (method == kNoLogin) {
        SendConnect(step);
    } else if (method == kPasswordLogin) {
        awaited_ = Awaited::Login;
        step.Send("\1" + LengthByte(user_) + user_ + LengthByte(password_.View()));
        step.SendSecret(password_.View());
    } else {
        step.Fail(method == kNoMethod ? "no acceptable firewall authentication methods"
                                      : "unknown firewall authentication method");
    }
}

void Socks5Handshake::SendConnect(ProxyStep& step) {
    awaited_ = Awaited::Connection;
    step.Send("\5\1\0"sv);
    step.Send(target_.name.empty() ? "\1" + AddressBytes(target_)
                                   : kName + LengthByte(target_.name) + target_.name);
    step.Send(PortBytes(target_));
}
