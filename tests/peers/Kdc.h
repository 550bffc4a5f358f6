// A KDC of the realm EXAMPLE.TEST, on UDP and TCP:
//
//     peers::Kdc kdc;
//     ASSERT_TRUE(kdc.Start({.users = {{"alice", "secret"}}, .services = {"HTTP/localhost"}}));
//
// While it lives, the GSS-API library of this process uses it too. Other programs need Variables().
#pragma once

#include <deque>

#include "peers/Server.h"

namespace peers {

// Sets a variable of this process, for a while.
class ScopedVariable {
public:
    ScopedVariable(std::string name, const std::string& value);
    ScopedVariable(const ScopedVariable&) = delete;
    ~ScopedVariable();

private:
    std::string name_;
    std::optional<std::string> before_;
};

struct KdcSetup {
    std::map<std::string, std::string> users{};  // name and password; they must pre-authenticate
    std::vector<std::string> services{};         // their keys go into Keytab()
    std::vector<std::string> commands{};         // further lines for kadmin.local
    std::string libraryDefaults{};               // further lines of these two sections
    std::string kdcDefaults{};
};

class Kdc {
public:
    static constexpr const char* kRealm = "EXAMPLE.TEST";

    [[nodiscard]] testing::AssertionResult Start(const KdcSetup& setup);

    int Port() const { return server_.Port(); }
    // A server that runs as another user needs copies of these two: Folder().Content("keytab") and
    // Folder().Content("krb5.conf").
    std::string Keytab() const { return Folder().At("keytab"); }
    std::vector<std::string> Variables() const;
    std::string TicketCache() const { return Folder().At("cache"); }
    const TempFolder& Folder() const { return server_.Folder(); }
    std::string Log() const { return server_.Log(); }

    // Puts a forwardable ticket into the cache: the user is then the logged-on one.
    [[nodiscard]] testing::AssertionResult LogOn(const std::string& user,
                                                 const std::string& password) const;

private:
    Server server_;
    std::deque<ScopedVariable> exported_;
};

}  // namespace peers
