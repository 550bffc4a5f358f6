// An AS2Sender that is "us", and asks "partner" for signed receipts.
#pragma once

#include <string>
#include <vector>

#include "as2/TestTexts.h"
#include "as2/partner/Partner.h"
#include "components/ComponentHost.h"

#define SENDER(name) QUORVELEDI_AS2SENDER_##name

class SenderHost : public ComponentHost {
public:
    static constexpr int kPemFile = 6;

    // Knows nothing.
    SenderHost() : ComponentHost(EXPORTS_OF(AS2Sender)) {}
    // Sets all that a plain post needs. An empty URL suits instances that only verify, or that get
    // a URL later.
    explicit SenderHost(const std::string& url) : SenderHost() {
        Set(SENDER(URL), url);
        Set(SENDER(AS2_FROM), "us");
        Set(SENDER(AS2_TO), "partner");
        Set(SENDER(MDN_TO), "as2@us.invalid");
        SetBytes(SENDER(EDI_DATA), "ISA*00~");
        Trust("partner");
    }

    // An empty name clears the certificate, so no signer is known through it.
    void Trust(const std::string& name) {
        EXPECT_EQ(SetBytes(SENDER(RECEIPT_SIGNER_CERT_ENCODED),
                           name.empty() ? "" : ReadFile(partner::KeyFile(name + ".crt"))),
                  0);
    }
    // The store and its type come first, because setting the subject searches that store and
    // returns the result of the search.
    int Sign(const std::string& file = "us.pem") {
        SetBytes(SENDER(SIGNING_CERT_STORE), partner::KeyFile(file));
        SetNumber(SENDER(SIGNING_CERT_STORE_TYPE), kPemFile);
        return Set(SENDER(SIGNING_CERT_SUBJECT), "*");
    }
    void Encrypt() {
        SetNumber(SENDER(RECIPIENT_CERT_COUNT), 1);
        SetBytes(SENDER(RECIPIENT_CERT_ENCODED), ReadFile(partner::KeyFile("partner.crt")));
    }
    // Such as "sign,encrypt".
    void Protect(const std::string& layers) {
        if (Has(layers, "sign")) {
            EXPECT_EQ(Sign(), 0);
        }
        if (Has(layers, "encrypt")) {
            Encrypt();
        }
        SetNumber(SENDER(COMPRESSION_FORMAT), Has(layers, "compress"));
    }

    // "0", or the code and its text.
    std::string Do(int method, const std::string& argument = "") {
        const int code = Call(method, argument);
        return code == 0 ? "0" : std::to_string(code) + " " + LastError();
    }
    std::string Post() { return Do(SENDER(DO_POST)); }
    // A setting that was accepted gives "", a query gives its value, and a failure gives the code
    // and its text. The value is read through second, which the call has filled in and which may
    // be null.
    std::string Config(const std::string& request) {
        const std::string result = Do(SENDER(DO_CONFIG), request);
        return result == "0" ? std::string(second == nullptr ? "" : static_cast<char*>(second))
                             : result;
    }
    void Configure(const std::vector<std::string>& requests) {
        for (const std::string& request : requests) {
            EXPECT_EQ(Config(request), "");
        }
    }
    int SetHeader(const char* name, const char* value) {
        return CallWith(SENDER(DO_SET_REQUEST_HEADER), name, value);
    }
    // Replaces the receipt an instance holds, including one loaded through MDNFile, before
    // checking it.
    int Verify(const partner::Message& receipt) {
        SetBytes(SENDER(MDN_RECEIPT_CONTENT), receipt.body);
        Set(SENDER(MDN_RECEIPT_HEADERS), receipt.headers);
        return Call(SENDER(DO_VERIFY_RECEIPT));
    }
};

// Each test gets its own partner and folder. If the partner does not start, the fatal assertion in
// SetUp keeps the test body from running.
class SenderTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(partner_.Start()); }

    partner::Server partner_;
    TempFolder folder_;
};
