// An AS2Receiver as the tests use it: with our key, the partner's certificate and a folder.
#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <string>

#include "as2/TestTexts.h"
#include "as2/partner/Partner.h"
#include "components/ComponentHost.h"

#define RECEIVER(name) QUORVELEDI_AS2RECEIVER_##name

using Files = std::map<std::string, std::string>;

// All files below the folder, hidden ones too, with their content.
inline Files FilesIn(const std::string& folder) {
    Files files;
    std::error_code missing;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder, missing)) {
        if (!entry.is_directory()) {
            files[entry.path().string().substr(folder.size() + 1)] = ReadFile(entry.path());
        }
    }
    return files;
}

// A request without protection, for which no partner is needed. Headers end with CR LF.
inline std::string PlainRequest(const std::string& body, const std::string& headers = "",
                                const std::string& id = "<1@partner>") {
    return headers + "AS2-From: partner\r\nAS2-To: us\r\nMessage-ID: " + id +
           "\r\nContent-Type: application/edi-x12\r\n"
           "Content-Disposition: attachment; filename=order.edi\r\n\r\n" +
           body;
}

class ReceiverHost : public ComponentHost {
public:
    // No partner's name gives no signer certificate. With one, unsigned messages need a word of the
    // host.
    explicit ReceiverHost(const std::string& partnerName = "partner", bool takesUnsigned = true)
        : ComponentHost(EXPORTS_OF(AS2Receiver)) {
        EXPECT_EQ(Select(RECEIVER(CERT_STORE), "us.pem"), 0);
        if (!partnerName.empty()) {
            EXPECT_EQ(Select(RECEIVER(SIGNER_CERT_STORE), partnerName + ".crt"), 0);
        }
        Set(RECEIVER(INCOMING_DIRECTORY), folder.At("in"));
        if (takesUnsigned) {
            Config("RequireSign=False");
        }
    }

    // The store, its password, its type and the subject follow each other in every slot.
    int Select(int storeProperty, const std::string& keyFile) {
        constexpr int kPemFile = 6;
        SetBytes(storeProperty, partner::KeyFile(keyFile));
        SetNumber(storeProperty + 2, kPemFile);
        return Set(storeProperty + 3, "*");
    }
    std::string Config(const std::string& request) {
        EXPECT_EQ(Call(RECEIVER(DO_CONFIG), request), 0) << request;
        return second == nullptr ? "" : static_cast<const char*>(second);
    }
    void Configure(const std::vector<std::string>& requests) {
        for (const std::string& request : requests) {
            Config(request);
        }
    }

    int Process(std::string_view request) {
        EXPECT_EQ(SetBytes(RECEIVER(REQUEST), request), 0);
        return Call(RECEIVER(DO_PROCESS_REQUEST));
    }
    int Process(const partner::Message& request) { return Process(request.Whole()); }
    int Status() { return Number(RECEIVER(PROCESSING_STATUS)); }
    Files Stored() const { return FilesIn(folder.At("in")); }

    partner::Message Receipt() {
        return {Text(RECEIVER(RECEIPT_HEADERS)), Bytes(RECEIVER(RECEIPT_CONTENT)), {}};
    }
    // Empty when the receipt lacks it.
    std::string ReceiptField(const std::string& name) {
        const std::string fields = "\n" + Text(RECEIVER(RECEIPT_MDN));
        const std::size_t line = fields.find("\n" + name + ": ");
        const std::size_t start = line + name.size() + 3;
        return line == std::string::npos ? ""
                                         : fields.substr(start, fields.find('\r', start) - start);
    }
    // Without the mode of the action.
    std::string Disposition() {
        const std::string value = ReceiptField("Disposition");
        return value.substr(value.find("; ") + 2);
    }

    TempFolder folder;
};
