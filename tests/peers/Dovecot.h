// A mail server for IMAP, POP and submission. Every user has the password "secret", which is also
// the XOAUTH2 token, and an empty mailbox. Its certificate is tests/data/tls/rsa.pem.
#pragma once

#include "peers/Kdc.h"
#include "peers/Server.h"

namespace peers {

struct DovecotSetup {
    int relayPort = 25;        // where submitted mail goes: a MailSink
    const Kdc* kdc = nullptr;  // with the services imap/localhost, pop/localhost and smtp/localhost
    std::string settings{};    // further lines of its configuration
};

class Dovecot {
public:
    enum class Protocol { Imap, Pop, Smtp };

    [[nodiscard]] testing::AssertionResult Start(const DovecotSetup& setup = {});

    // The plain port offers STARTTLS.
    int Port(Protocol protocol, bool implicitTls = false) const {
        return server_.Port(static_cast<std::size_t>(protocol) * 2 + (implicitTls ? 1 : 0));
    }
    // Runs Python with `imap`, a session of imaplib that is logged in as the user.
    Result RunImaplib(const std::string& user, const std::string& script,
                      std::string_view input = {}) const;

private:
    Server server_;
};

}  // namespace peers
