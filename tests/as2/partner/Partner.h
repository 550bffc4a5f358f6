// The AS2 partner of the tests, for C++. The top of partner.py lists its commands, options and
// facts.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "peers/Server.h"

namespace partner {

using Options = std::vector<std::string>;  // "layers=sign,encrypt", "pss"
using Facts = std::map<std::string, std::string>;

// A request or a receipt.
struct Message {
    static Message Split(std::string_view whole, Facts facts = {});
    std::string Whole() const { return headers + "\r\n" + body; }
    // Empty when it is not there.
    std::string operator[](const std::string& fact) const;

    std::string headers;  // each line with its CR LF, without the empty one
    std::string body;
    Facts facts;
};

// The path of "us.pem" (key and certificate), "partner.crt" and so on.
std::string KeyFile(std::string_view name);

// A command that fails also fails the test.
Message Make(std::string_view payload, const Options& options = {});
Message Receive(const Message& request, const TempFolder& folder, const Options& options = {});
Message Check(const Message& receipt, const Options& options = {});
Message Post(const std::string& url, const Message& request);

class Server {
public:
    // With the path of a key and its certificate it speaks TLS.
    [[nodiscard]] testing::AssertionResult Start(const std::string& tlsKeyFile = {});
    std::string Url(const Options& options = {}, std::string_view path = "/as2") const;

    // Posts count from 1, and 0 is the last one. Each is here before it is answered.
    int PostCount() const;
    Message Request(int post = 0) const;  // with the facts; a restarted one is whole
    Message Receipt(int post = 0) const;  // also one that was to come later
    std::string Part(int index = 0, int post = 0) const;

private:
    std::string Read(int post, const std::string& name) const;

    peers::Server server_;
    bool usesTls_ = false;
};

}  // namespace partner
