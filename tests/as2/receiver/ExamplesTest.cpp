// The example hosts, on the way that docs/as2.md shows.
#include <regex>

#include "as2/receiver/ReceiverHost.h"

namespace {

// Runs the commands of the guide themselves, so that a guide that no longer works fails the test.
TEST(ExamplesTest, TheGuideLeadsFromTwoCertificatesToAVerifiedReceipt) {
    const std::string guide = ReadFile(GUIDE);
    // Skips the 6 characters of the opening fence, so that the script begins with its first
    // command. It ends at the next fence.
    const std::size_t start = guide.find("```sh\n") + 6;
    const peers::Port port;
    // Replaces the port of the guide wherever it occurs, so that the sender and the receiver in
    // the script still meet and a busy port 4080 does no harm.
    const std::string script =
        std::regex_replace(guide.substr(start, guide.find("```", start) - start),
                           std::regex("4080"), std::to_string(port.Number()));
    const TempFolder folder;
    // The script is read from standard input. With -e and pipefail it stops at the first command
    // that fails, even inside a pipeline, and the exit code tells it.
    const peers::Result result =
        peers::Run({.arguments = {"bash", "-eo", "pipefail"}, .folder = folder.Path()},
                   "PATH='" EXAMPLES "':$PATH\n" + script);
    EXPECT_EQ(result.exitCode, 0) << result.output << result.errors;
    EXPECT_PRED2(Has, result.output, "accepted: ");
    EXPECT_PRED2(Has, result.output, "receipt verified: signed by CN=BOB");

    // The host that the README shows, for the order that was sent.
    const peers::Result segments =
        peers::Run({.arguments = {EXAMPLES "/readme_host"}, .folder = folder.Path()});
    // This host works in the same folder, on what the script has left there, so it has to run
    // after it.
    EXPECT_EQ(segments.exitCode, 0) << segments.output;
    EXPECT_PRED2(Has, segments.output, "BEG*00*SA*PO-10042**20260709~");
}

// Starts the example receiver with four profiles and sends one request per case. Each reply is
// judged by its status and receipt, and at the end the folder shows which orders were kept.
TEST(ExamplesTest, TheReceiverServesOnlyPartnersWhoSign) {
    peers::Server host;
    // The folders must exist before the start, which puts a partner.cfg into each.
    for (const char* name : {"nameless", "partner", "strict"}) {
        std::filesystem::create_directory(host.Folder().At(name));
    }
    // Only "partner" is complete: "strict" demands encryption and has no certificate, and
    // "nameless" lacks its organization.
    ASSERT_TRUE(host.Start(
        {.arguments = {EXAMPLES "/as2_receive", "@FOLDER@", "@PORT@"},
         .files = {{"me.cfg", "<MyInfo><Organization>us</Organization><SigningCert>" +
                                  partner::KeyFile("us.pem") + "</SigningCert></MyInfo>"},
                   {"strict/partner.cfg",
                    "<PartnerInfo><Organization>strict</Organization>"
                    "<RequireEncrypt>true</RequireEncrypt></PartnerInfo>"},
                   {"nameless/partner.cfg", "<PartnerInfo><SigningCert>" +
                                                partner::KeyFile("partner.crt") +
                                                "</SigningCert></PartnerInfo>"},
                   {"partner/partner.cfg",
                    "<PartnerInfo><Organization>partner</Organization><SigningCert>" +
                        partner::KeyFile("partner.crt") + "</SigningCert></PartnerInfo>"}}}));
    // A refused order from a known partner is still answered with 200, and the receipt names the
    // error. Senders that may not be served, such as the own profile in any spelling or a path,
    // get 403 and no receipt to check.
    const struct {
        partner::Options options;
        const char *status, *disposition;
    } cases[] = {
        {{"layers=sign,encrypt"}, "200", "; processed\r\n"},
        {{"layers=sign", "from=strict"}, "200", "processed/Error"},
        {{"layers=sign", "name=next.edi"}, "200", "; processed\r\n"},  // need not be encrypted
        {{"layers="}, "200", "processed/Error"},
        {{"layers=sign,encrypt", "signer=stranger"}, "200", "decryption-failed"},
        {{"layers=sign", "from=SeLf"}, "403", ""},
        {{"layers=sign", "from=../partner"}, "403", ""},
        {{"layers=sign", "from=nameless"}, "500", ""},  // once confirmed, and kept nowhere
    };
    for (const auto& [options, status, disposition] : cases) {
        const partner::Message reply = partner::Post(
            "http://127.0.0.1:" + std::to_string(host.Port()), partner::Make("order", options));
        // The last option names the case in a failure, so no list of options may be empty.
        EXPECT_EQ(reply["status"], status) << options.back();
        // An empty text is found in any body, so for the last three cases only the status counts.
        EXPECT_PRED2(Has, reply.body, disposition);
    }
    EXPECT_PRED2(Has, host.Log(), "error event 196: ");
    // Of the eight requests just the two with a plain "processed" have left a file. The
    // unencrypted one is among them, since this partner's profile does not demand encryption.
    EXPECT_EQ(FilesIn(host.Folder().At("partner/Incoming")),
              (Files{{"next.edi", "order"}, {"order.edi", "order"}}));
}

}  // namespace
