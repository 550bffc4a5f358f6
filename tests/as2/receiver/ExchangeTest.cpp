// The certificates of an exchange that OpenSSL has packed: each entry gets its own, or none.
#include "as2/receiver/ReceiverHost.h"

namespace {

constexpr char kCertsOnly[] = "application/pkcs7-mime; smime-type=certs-only";

struct Offer {
    std::string name, serialNumber, contentId;
    std::string type = kCertsOnly;
};

// Builds one request in which the Content-ID ties each XML entry to its part. The entry's name and
// number come from the offer, while the part holds what the .crt file really contains, so a test
// can make the two disagree. With -nocrl, crl2pkcs7 wraps the certificate in a PKCS #7 structure
// that has no signers.
std::string Exchange(const std::vector<Offer>& offers) {
    std::string entries, parts;
    for (const auto& [name, serialNumber, contentId, type] : offers) {
        entries += "<TrustRequest><EndEntity><CertificateIdentifier><X509IssuerName>CN=" + name +
                   "</X509IssuerName><X509SerialNumber>" + serialNumber +
                   "</X509SerialNumber></CertificateIdentifier><CertificateContentID>" + contentId +
                   "</CertificateContentID></EndEntity></TrustRequest>";
        parts += "\r\n--b\r\nContent-Type: " + type + "\r\nContent-ID: <" + contentId +
                 ">\r\n\r\n" +
                 peers::Run({{"openssl", "crl2pkcs7", "-nocrl", "-outform", "DER", "-certfile",
                              partner::KeyFile(name + ".crt")}})
                     .output;
    }
    return PlainRequest(
        "--b\r\nContent-Type: application/ediint-cert-exchange+xml\r\n\r\n"
        "<EDIINTCertificateExchangeRequest requestId='r'>" +
            entries + "</EDIINTCertificateExchangeRequest>" + parts + "\r\n--b--\r\n",
        "Content-Type: multipart/related; boundary=b; "
        "type=\"application/ediint-cert-exchange+xml\"\r\n");
}

struct ExchangeTest : testing::Test {
    ExchangeTest() {
        receiver.Configure({"CEMCertDir=" + receiver.folder.Path(), "OverwriteCEMCerts=1"});
    }
    // With the line ends of OpenSSL.
    std::string CertificateIn(const std::string& file) const {
        // OpenSSL writes the stored certificate out as PEM, so that it can be compared with the
        // .crt file letter by letter.
        return peers::Run({{"openssl", "x509", "-in", receiver.folder.At(file)}}).output;
    }

    ReceiverHost receiver;
};

TEST_F(ExchangeTest, TwoIdsWithOneFileNameKeepTheirCertificatesApart) {
    int errors = 0;
    receiver.handler = [&](int event, void** values) {
        errors += event == RECEIVER(ON_ERROR) && QUORVELEDI_TO_INT(values[0]) == 776;
        return 0;
    };
    receiver.folder.Put("r_a.cer", "of an earlier exchange");
    // Both a.1@x and a.2@x lead to r_a.cer. The first entry replaces the file of the earlier
    // exchange, but the second must not replace the first's: it costs one error 776 and still
    // shows its subject.
    ASSERT_EQ(receiver.Process(Exchange({{"second", "4098", "a.1@x"}, {"us", "4097", "a.2@x"}})),
              0);
    EXPECT_EQ(receiver.Bytes(RECEIVER(CEM_DETAIL_CERT_STORE), 0), receiver.folder.At("r_a.cer"));
    EXPECT_EQ(CertificateIn("r_a.cer"), ReadFile(partner::KeyFile("second.crt")));
    EXPECT_EQ(receiver.Text(RECEIVER(CEM_DETAIL_CERT_SUBJECT), 1), "CN=us");
    EXPECT_EQ(errors, 1);
}

TEST_F(ExchangeTest, APartThatAnEntryNamesCountsUnderAnyType) {
    ASSERT_EQ(receiver.Process(Exchange({{"second", "4098", "a", "application/x-pkcs7-mime"}})), 0);
    EXPECT_EQ(CertificateIn("r_a.cer"), ReadFile(partner::KeyFile("second.crt")));
}

TEST_F(ExchangeTest, OneWrongOrMissingCertificateLeavesNoFileAndNoEntry) {
    std::string missing = Exchange({{"second", "4098", "a"}, {"us", "4097", "b", "text/plain"}});
    // The angle brackets occur in the Content-ID header and not in the XML, so the entry goes on
    // naming b while no part answers to it.
    missing.replace(missing.find("<b>"), 3, "<c>");
    for (const std::string& request :
         {Exchange({{"second", "4098", "a"}, {"us", "1", "b"}}), missing}) {
        // In the first request the number 1 contradicts the certificate of us, which has 4097. The
        // entry for second is right in both requests, and still nothing of it may remain.
        EXPECT_EQ(receiver.Process(request), 508);
        EXPECT_EQ(FilesIn(receiver.folder.Path()), Files());
        EXPECT_EQ(receiver.Number(RECEIVER(CEM_DETAIL_COUNT)), 0);
    }
}

}  // namespace
