#include "net/proxy/ProxyAuthenticator.h"

#include "net/proxy/ChallengeAuthenticators.h"
#include "net/tcp/TcpSocket.h"

namespace {

class BasicAuthenticator final : public ProxyAuthenticator {
public:
    explicit BasicAuthenticator(const FirewallSettings& proxy)
        : user_(proxy.User().View()), password_(proxy.Password().View()) {}

    std::string_view Scheme() const override { return "Basic"; }

    int Respond(std::string_view /*challenge*/, Answer& answer) override {
        if (user_.empty() && password_.IsEmpty()) {
            return 0;
        }
        SecretString pair;
        RETURN_IF_ERROR(pair.AppendAll({user_, ":", password_.View()}));
        RETURN_IF_ERROR(answer.value.Assign("Basic "));
        return answer.value.AppendBase64(pair.Data(), pair.Length());
    }

private:
    const std::string user_;
    const SecretString password_;
};

}  // namespace

std::unique_ptr<ProxyAuthenticator> CreateProxyAuthenticator(TcpSocket& socket,
                                                             const std::string& authority) {
    const FirewallSettings& proxy = socket.ConnectionProxy();
    // NTLM needs it too: the system's client refuses a challenge that names another service.
    const std::string service = "HTTP/" + proxy.HostAsSet();
    switch (proxy.GetFirewallType()) {
        case FirewallType::Tunnel:
            return std::make_unique<BasicAuthenticator>(proxy);
        case FirewallType::NtlmTunnel:
            return std::make_unique<TokenAuthenticator>(socket, "NTLM", service);
        case FirewallType::NegotiateTunnel:
            return std::make_unique<TokenAuthenticator>(socket, "Negotiate", service);
        case FirewallType::DigestTunnel:
            return std::make_unique<DigestAuthenticator>(socket, authority);
        default:
            return nullptr;
    }
}
