// A PKCS #11 token in a folder of the test, made with softhsm2. It sets SOFTHSM2_CONF for the test
// process, which the module reads when its first user initialises it: so one token at a time.
// Beside it there always is a second slot that fails to open.
#pragma once

#include <cstdlib>

#include "TempFolder.h"
#include "peers/Process.h"

namespace peers {

class SoftToken {
public:
    static constexpr char kPin[] = "1234";

    SoftToken() {
        std::filesystem::create_directory(folder_.At("tokens"));
        folder_.Put("conf", "directories.tokendir = " + folder_.At("tokens") + "\n");
        setenv("SOFTHSM2_CONF", folder_.At("conf").c_str(), 1);
        Use("softhsm2-util", {"--init-token", "--free", "--label", "t", "--so-pin", "5678"});
    }

    static std::string ModulePath() { return PackagesFolder() + "/usr/lib/softhsm/libsofthsm2.so"; }

    // From a PKCS#8 file in PEM. Ids are hex.
    void AddKey(const std::string& path, const std::string& id) const {
        Use("softhsm2-util", {"--import", path, "--token", "t", "--label", "key" + id, "--id", id});
    }
    void AddCertificate(const std::string& derPath, const std::string& id) const {
        Use("pkcs11-tool", {"--login", "--write-object", derPath, "--type", "cert", "--id", id});
    }
    void AddSecretKey(const std::string& id) const {
        Use("pkcs11-tool",
            {"--login", "--keygen", "--key-type", "AES:16", "--sensitive", "--id", id});
    }

private:
    void Use(const char* tool, std::vector<std::string> arguments) const {
        arguments.insert(arguments.begin(), {tool, "--module", ModulePath(), "--pin", kPin});
        const Result result = Run({arguments, {"SOFTHSM2_CONF=" + folder_.At("conf")}});
        EXPECT_EQ(result.exitCode, 0) << result.output << result.errors;
    }

    TempFolder folder_;
};

}  // namespace peers
