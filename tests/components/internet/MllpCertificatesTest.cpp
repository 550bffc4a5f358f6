// The certificate properties, which all network components share.
#include "components/internet/MllpHosts.h"
#include "peers/Server.h"

namespace {

const std::string kKeyFile = TEST_DATA "/tls/rsa.pem";

std::string Convert(const char* form) {
    return peers::Run({{"openssl", "x509", "-in", kKeyFile, "-outform", form}}).output;
}

TEST(MllpCertificatesTest, TheAcceptedCertificateIsReadInEitherFormAndShownAsBase64) {
    constexpr int kAccepted = QUORVELEDI_MLLPCLIENT_SSL_ACCEPT_SERVER_CERT_ENCODED;
    const std::string pem = Convert("PEM");
    std::string lines;
    for (const char c :
         pem.substr(pem.find('\n') + 1, pem.find("\n-----END") - pem.find('\n') - 1)) {
        lines += c == '\n' ? "\r\n" : std::string(1, c);
    }
    MllpClientHost client;
    for (const std::string& given : {pem, Convert("DER"), lines}) {
        ASSERT_EQ(client.SetBytes(kAccepted, given), 0);
        EXPECT_EQ(client.Bytes(kAccepted), lines);
    }
    EXPECT_EQ(client.SetBytes(kAccepted, "\x30\x82 no certificate"), 280);
    EXPECT_TRUE(client.LastError().starts_with("The certificate could not be decoded"));
    EXPECT_EQ(client.Bytes(kAccepted), "");
}

TEST(MllpCertificatesTest, AServerListensWithTlsOnlyOnceACertificateIsSelected) {
    MllpServerHost server;
    EXPECT_EQ(server.Bytes(QUORVELEDI_MLLPSERVER_SSL_CERT_STORE), "MY");
    server.SetNumber(QUORVELEDI_MLLPSERVER_SSL_ENABLED, 1);
    EXPECT_EQ(server.SetNumber(QUORVELEDI_MLLPSERVER_LISTENING, 1), 282);
    EXPECT_EQ(server.SetNumber(QUORVELEDI_MLLPSERVER_SSL_CERT_STORE_TYPE, 20), 278);
    ASSERT_EQ(server.SetNumber(QUORVELEDI_MLLPSERVER_SSL_CERT_STORE_TYPE, 6), 0);
    ASSERT_EQ(server.SetBytes(QUORVELEDI_MLLPSERVER_SSL_CERT_STORE, kKeyFile), 0);
    EXPECT_EQ(server.Set(QUORVELEDI_MLLPSERVER_SSL_CERT_SUBJECT, "CN=nobody"), 272);
    EXPECT_EQ(server.LastError(), "Cannot find specified certificate.");
    EXPECT_EQ(server.SetNumber(QUORVELEDI_MLLPSERVER_LISTENING, 1), 282);  // nor with another's
    ASSERT_EQ(server.Set(QUORVELEDI_MLLPSERVER_SSL_CERT_SUBJECT, "*"), 0);
    std::string shown = server.Bytes(QUORVELEDI_MLLPSERVER_SSL_CERT_ENCODED);
    std::erase(shown, '\r');
    EXPECT_EQ(shown, Convert("PEM"));

    // Whatever becomes of the handshake, plain frames never count.
    RawSocket client = RawSocket::To(server.Listen());
    client.Write(Frame("plain text, and no hello"));
    client.Close();
    int status = 0;
    server.on[QUORVELEDI_MLLPSERVER_ON_CONNECTED] = [&](void** parameters) {
        status = QUORVELEDI_TO_INT(parameters[1]);
    };
    ASSERT_TRUE(server.Until([&] { return server.lastId != 0; }));
    EXPECT_NE(status, 0);
    EXPECT_EQ(server.Count(), 0);
    EXPECT_EQ(server.messages, Lines{});
}

}  // namespace
