/*
 * Makes jobs that carry 20000 bytes over TLS, by MLLP and by FTP, with one setting choosing whose
 * TLS does the work. An MLLP round has a server and a client of its own, while the FTP rounds
 * share one server that lives as long as the job.
 */
#include <memory>

#include "components/internet/MllpHosts.h"
#include "components/whole/Job.h"
#include "ftp/FtpHost.h"

namespace {

const char* EngineSetting(bool ownTls) {
    return ownTls ? "UseInternalSecurityAPI=True" : "UseInternalSecurityAPI=False";
}

}  // namespace

Job MllpJob(bool ownTls) {
    const std::string certificate = TlsFile("p256.pem");
    return {ownTls ? "MLLP, own TLS" : "MLLP, system's TLS", [ownTls, certificate] {
                MllpServerHost server;
                MllpClientHost client;
                server.Config(EngineSetting(ownTls));
                client.Config(EngineSetting(ownTls));
                server.SetNumber(QUORVELEDI_MLLPSERVER_SSL_ENABLED, 1);
                client.SetNumber(QUORVELEDI_MLLPCLIENT_SSL_ENABLED, 1);
                EXPECT_EQ(server.SetBytes(QUORVELEDI_MLLPSERVER_SSL_CERT_ENCODED, certificate), 0);
                // The client is given the very certificate that the server presents, so acceptance
                // doesn't hang on an authority known to the system.
                client.SetBytes(QUORVELEDI_MLLPCLIENT_SSL_ACCEPT_SERVER_CERT_ENCODED, certificate);

                EXPECT_EQ(client.Connect(server.Listen(), "127.0.0.1"), 0) << client.LastError();
                const std::string message(20000, 'm');
                EXPECT_EQ(client.Send(message), 0) << client.LastError();
                // By the time Send has returned, the server must hold exactly one message, whole
                // and unsplit.
                EXPECT_TRUE(server.messages == Lines{message});
            }};
}

Job FtpJob(bool ownTls) {
    // The closure holds the server through a shared pointer, so it outlives this function.
    const auto server = std::make_shared<peers::Server>();
    EXPECT_TRUE(server->Start(Vsftpd("max_clients=0\n")));
    const auto numbers = std::make_shared<std::atomic<int>>();
    return {ownTls ? "FTP, own TLS" : "FTP, system's TLS", [=] {
                FtpHost ftp(server->Port(), {EngineSetting(ownTls)});
                constexpr int kExplicit = 2;
                ftp.SetNumber(FTP_ID(SSL_START_MODE), kExplicit);
                ftp.SetBytes(FTP_ID(SSL_ACCEPT_SERVER_CERT_ENCODED), TlsFile("rsa.pem"));
                // Rounds may overlap on the shared server, so each takes the next number, file1,
                // file2 and so on, and deletes its file at the end.
                const std::string name = "file" + std::to_string(++*numbers);
                const std::string content(20000, 'f');
                EXPECT_EQ(ftp.Upload(name, content), "0");
                EXPECT_TRUE(ftp.Fetch(name) == content);
                EXPECT_EQ(ftp.Result(ftp.Call(FTP_ID(DO_DELETE_FILE), name)), "0");
            }};
}
