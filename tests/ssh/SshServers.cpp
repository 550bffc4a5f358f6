#include "ssh/SshServers.h"

namespace {

constexpr const char* kKeyTypes[][3] = {
    {"rsa", "rsa", "2048"},       {"dsa", "dsa", "1024"},       {"ecdsa", "ecdsa", "256"},
    {"ecdsa384", "ecdsa", "384"}, {"ecdsa521", "ecdsa", "521"}, {"ed25519", "ed25519", "256"}};

std::string Use(const TempFolder& folder, const std::vector<std::string>& arguments) {
    const peers::Result result = peers::Run({.arguments = arguments, .folder = folder.Path()});
    EXPECT_EQ(result.exitCode, 0) << result.errors;
    return result.output;
}

struct Keys : TempFolder {
    Keys() {
        const auto make = [&](const std::string& name, const char* type, const char* bits) {
            Use(*this,
                {"ssh-keygen", "-q", "-t", type, "-b", bits, "-N", "", "-C", "c", "-f", name});
        };
        for (const auto& [name, type, bits] : kKeyTypes) {
            make("host_" + std::string(name) + "_key", type, bits);
            make("user_" + std::string(name), type, bits);
        }
        make("ca", "rsa", "2048");
        Use(*this, {"openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=Gate",
                    "-keyout", "x509.key", "-out", "x509.crt"});
    }
};

}  // namespace

const TempFolder& SshKeys() {
    static const Keys keys;
    return keys;
}

std::string SignSshKey(const std::string& name, std::vector<std::string> options) {
    const TempFolder folder;
    options.insert(options.begin(), {"ssh-keygen", "-q", "-s", SshKeys().At("ca"), "-I", "test"});
    options.push_back(folder.Put("key.pub", SshKeys().Content(name + ".pub")));
    Use(folder, options);
    return folder.Content("key-cert.pub");
}

testing::AssertionResult StartOpenSsh(peers::Server& server, OpenSshSetup setup) {
    std::string configuration = setup.configuration + "\nSubsystem sftp " + setup.subsystem + R"(
ListenAddress 127.0.0.1:@PORT@
StrictModes no
PidFile none
AuthorizedKeysFile @FOLDER@/authorized
TrustedUserCAKeys @FOLDER@/ca.pub
)";
    for (const std::string& type : setup.hostKeys) {
        const std::string name = "host_" + type + "_key";
        setup.files[name] = SshKeys().Content(name);
        configuration += "HostKey @FOLDER@/" + name + "\n";
    }
    for (const auto& type : kKeyTypes) {
        setup.files["authorized"] += SshKeys().Content("user_" + std::string(type[0]) + ".pub");
    }
    static const std::string hash = Use(SshKeys(), {"openssl", "passwd", "-6", "secret"});
    setup.files["passwd"] =
        "tester:" + hash.substr(0, hash.size() - 1) + ":@UID@:@GID@::@FOLDER@:/bin/sh\n";
    setup.files["group"] = "testers:x:@GID@:\n";
    setup.files["ca.pub"] = SshKeys().Content("ca.pub");
    setup.files["conf"] = configuration;
    setup.environment.insert(setup.environment.end(),
                             {"LD_PRELOAD=libnss_wrapper.so", "NSS_WRAPPER_PASSWD=@FOLDER@/passwd",
                              "NSS_WRAPPER_GROUP=@FOLDER@/group"});
    return server.Start(
        {.arguments = {"@PACKAGES@/usr/sbin/sshd", "-D", "-e", "-f", "@FOLDER@/conf"},
         .environment = setup.environment,
         .files = setup.files,
         .ordinaryUser = true});
}

testing::AssertionResult StartPythonSsh(peers::Server& server, const std::string& name) {
    return server.Start({.arguments = {"python3", TEST_DATA "/../ssh/peers/" + name + ".py",
                                       "@PORT@", SshKeys().Path()}});
}
