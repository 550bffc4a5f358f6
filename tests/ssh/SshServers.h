// The SSH servers of tests and benchmarks. Each serves files from its own folder, and knows the
// user "tester" with the password "secret".
#pragma once

#include <string>
#include <vector>

#include "peers/Server.h"

// Made once for the program, by ssh-keygen and openssl: "host_TYPE_key" and "user_TYPE" for rsa,
// dsa, ecdsa, ecdsa384, ecdsa521 and ed25519, and "ca", all with their ".pub"; "x509.key" and
// "x509.crt".
const TempFolder& SshKeys();

// Has "ca" sign one of those keys with these options of ssh-keygen, and gives the line.
std::string SignSshKey(const std::string& name, std::vector<std::string> options);

struct OpenSshSetup {
    std::vector<std::string> hostKeys{"ed25519"};
    std::string configuration{};  // further lines, which win
    std::string subsystem = "internal-sftp";
    std::map<std::string, std::string> files{};
    std::vector<std::string> environment{};
};

// It accepts the user keys, and what "ca" has signed.
[[nodiscard]] testing::AssertionResult StartOpenSsh(peers::Server& server, OpenSshSetup setup = {});

// One of tests/ssh/peers, without its ".py".
[[nodiscard]] testing::AssertionResult StartPythonSsh(peers::Server& server,
                                                      const std::string& name);
