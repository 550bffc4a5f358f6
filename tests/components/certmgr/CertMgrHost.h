// A CertMgr as a host uses it, and a test with stores of its own and other programs at hand.
#pragma once

#include <cstdlib>
#include <variant>
#include <vector>

#include "TempFolder.h"
#include "Texts.h"
#include "components/ComponentHost.h"
#include "peers/Process.h"

#define PROPERTY(name) QUORVELEDI_CERTMGR_##name
#define METHOD(name) QUORVELEDI_CERTMGR_DO_##name

inline std::string KeyFile(const std::string& name) {
    return TEST_DATA "/pki/keyfiles/" + name;
}

class CertMgrHost : public ComponentHost {
public:
    CertMgrHost() : ComponentHost(EXPORTS_OF(CertMgr)) {
        // Capturing `this` is fine, as a host cannot be copied. The texts of all log events are
        // strung together, so a test can search the whole run at its end.
        handler = [this](int event, void** parameters) {
            if (event == QUORVELEDI_CERTMGR_ON_LOG) {
                log += static_cast<const char*>(parameters[1]);
            }
            return 0;
        };
    }

    // A text that follows the arguments lands in `result`.
    int Do(int method, const std::vector<std::variant<std::string, int>>& values = {}) {
        // At most three values fit, because the slot after the last one is read for the result.
        // The rest stay null.
        void* arguments[4] = {};
        int sizes[4] = {};
        for (std::size_t i = 0; i < values.size(); i++) {
            const auto* text = std::get_if<std::string>(&values[i]);
            // The pointers lead into the strings of the caller's list, which outlives the call.
            arguments[i] =
                text ? const_cast<char*>(text->c_str()) : QUORVELEDI_INT(std::get<int>(values[i]));
            sizes[i] = text ? static_cast<int>(text->size()) : 0;
        }
        const int code = CallRaw(method, static_cast<int>(values.size()), arguments, sizes);
        const void* text = arguments[values.size()];
        // Copied at once, so the text no longer depends on memory of the component. A method that
        // answers nothing leaves an empty result and not the one before.
        result = text == nullptr ? "" : static_cast<const char*>(text);
        return code;
    }

    std::string Config(const std::string& request) {
        // Reads with "Name" and writes with "Name=value". A refusal fails the test but does not
        // stop it; use Do where an error is expected.
        EXPECT_EQ(Do(METHOD(CONFIG), {request}), 0) << request;
        return result;
    }
    void AddExtension(const std::string& oid, const std::string& hex) {
        const std::string index = Config("CertCustomExtensionCount");
        // The count goes up first, so the new index is in range when it is written. From "0" it
        // becomes "1", and the entry lands at [0].
        Config("CertCustomExtensionCount=" + std::to_string(std::stoi(index) + 1));
        Config("CertCustomExtensionOID[" + index + "]=" + oid);
        Config("CertCustomExtensionValue[" + index + "]=" + hex);
    }

    void NameStore(const std::string& name, int type, const std::string& password = "secret") {
        // As bytes, because the name may also be the content of a store, as when ExportTest reads
        // back an export.
        SetBytes(PROPERTY(CERT_STORE_NAME), name);
        SetNumber(PROPERTY(CERT_STORE_TYPE), type);
        Set(PROPERTY(CERT_STORE_PASSWORD), password);
    }
    int Select(const std::string& name, int type = 99, const std::string& subject = "*") {
        NameStore(name, type);
        // Comes last: the subject is looked for in the store named before, and the code of that
        // search is the answer.
        return Set(PROPERTY(CERT_SUBJECT), subject);
    }

    std::string result, log;
};

class CertMgrTest : public testing::Test {
protected:
    // Keeps data that belongs to the user out of the real home directory. The last argument
    // replaces a value that is already set.
    CertMgrTest() { setenv("XDG_DATA_HOME", folder_.At("data").c_str(), 1); }

    // The output of a program that must succeed, run in the folder.
    std::string Tool(const std::vector<std::string>& arguments, std::string_view input = {}) {
        // The folder is the working directory, so arguments can name files in it without a path.
        const peers::Result result = peers::Run({arguments, {}, folder_.Path()}, input);
        EXPECT_EQ(result.exitCode, 0) << arguments[0] << ": " << result.errors;
        return result.output;
    }

    bool IsPrivate(const std::string& name) const {
        // Exactly read and write for the owner: 0644 is not private, and neither is 0400.
        return std::filesystem::status(folder_.At(name)).permissions() ==
               std::filesystem::perms{0600};
    }

    // A new CA in the file ca.pfx, selected, with its certificate in ca.crt.
    void MakeAuthority(CertMgrHost& host, const std::string& algorithm = "ECDSA_P256") {
        host.NameStore(folder_.At("ca.pfx"), 2);
        host.Config("CertPublicKeyAlgorithm=" + algorithm);
        // The X.509 basic constraints, with a DER sequence that holds the boolean true: this is
        // what makes it a CA.
        host.AddExtension("2.5.29.19", "30030101ff");
        ASSERT_EQ(host.Do(METHOD(CREATE_CERTIFICATE), {"CN=Müller CA, O=Test", 1}), 0);
        ASSERT_EQ(host.Do(METHOD(SAVE_CERTIFICATE), {folder_.At("ca.crt")}), 0);
        // Otherwise the next certificate made with this host would carry the extension too.
        host.Config("CertCustomExtensionCount=0");
    }

    // Declared before the host, so it is destroyed after it and the files outlast their user.
    TempFolder folder_;
    CertMgrHost host_;
};
