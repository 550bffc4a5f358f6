// The system's authentication mechanisms (GSS-API, RFC 2743), which also know the tickets of the
// logged-on user. Their library is loaded on first use and stays. It talks to the KDC itself, and
// blocks the thread meanwhile.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace platform {

// Whether the library is there with all its functions. Without it every operation fails.
bool HasSecurityLibrary();

// 0, or the library's code when no realm is configured; 0xFFFFFFFF without the library.
[[nodiscard]] std::uint32_t GetDefaultRealm(std::string& realm);

// Of "DOMAIN\user": the default realm, if the domain is its name or the first label of that, in any
// case. Another domain passes for a realm.
std::string RealmOfDomain(const std::string& domain);

// One credential and one exchange that is made with it. Operations answer false when they fail,
// and Status and Message then say why.
class SecurityContext {
public:
    static constexpr std::uint32_t kMissingMechanism = 0x10000;  // as a status
    static constexpr std::uint32_t kBadBindings = 0x40000;

    // Without a user it is the logged-on one; without a password, the user's stored tickets count.
    struct Account {
        std::string_view user{};
        std::string_view domain{};
        std::string_view password{};
    };
    // What only a client says, and the bindings that a server insists on.
    struct Request {
        std::string_view target{};  // "service/host", "service/host@REALM" or "host"
        std::string_view channelBindings{};
        bool mutual = false;
        bool integrity = false;
        bool delegation = false;
    };

    SecurityContext();
    ~SecurityContext();

    // The package is "Negotiate", "Kerberos" or "NTLM", in any case.
    [[nodiscard]] bool Acquire(std::string_view package, const Account& account, bool serverSide);
    bool HasCredentials() const;
    void FreeCredentials();

    // Takes the other side's token and gives the next one; either may be empty. Begins an exchange
    // when there is none.
    [[nodiscard]] bool Step(const Request& request, std::string_view input, std::string& output);
    bool HasContext() const;
    bool IsComplete() const;
    void DeleteContext();

    // These need a complete exchange.
    [[nodiscard]] bool Wrap(std::string_view data, bool encrypt, std::string& output);
    [[nodiscard]] bool Unwrap(std::string_view token, std::string& data, bool& wasEncrypted);
    [[nodiscard]] bool Sign(std::string_view data, std::string& signature);
    [[nodiscard]] bool GetClientName(std::string& name);

    // Of the last failure: the major status, and the most exact words that there are for it.
    std::uint32_t Status() const;
    const std::string& Message() const;

private:
    bool AcquireFor(std::string_view oid, const Account& account, bool serverSide);

    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace platform
