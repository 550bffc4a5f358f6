/*
 * Takes certificate exchange messages through both directions. The first test writes a response as
 * XML and parses it back to the same text. The second builds a request with two certificates,
 * damages copies of it in one place each, and then lets a receiving agent store the certificates
 * of the intact one. Return codes, the events raised and the files left in the folder are judged
 * together, because a message can be accepted while one of its files could not be written.
 */
#include "as2/exchange/CemRequestRecord.h"

#include "as2/As2Agent.h"
#include "as2/partner/Partner.h"

namespace {

// An agent that is its own event sink. Each event adds one line to events, so that a test can
// compare their text and order in a single string.
struct Receiver : As2Agent, EventSink {
    Receiver() { SetSink(this); }
    int OnEvent(const EventType& type, std::span<EventArgument> arguments) override {
        // The comparison is by address and gives the index: 1, the second argument, for the error
        // event and 0, the first, for the others.
        events += std::string(type.name) + " " + arguments[&type == &kErrorEvent].Text() + "\n";
        return 0;
    }
    // Clears what the previous message left in cem and events, so that each call is judged by
    // itself.
    int Take(const std::string& type, const std::string& body, const CemFolder& folder) {
        cem.Reset();
        events.clear();
        return ProcessIncomingCem("Content-Type: " + type, body, folder);
    }

    std::string events;
};

TEST(CemRequestRecordTest, WritesAResponseAndReadsItBack) {
    CemRequestRecord record;
    record.name = ByteString("A & B");
    record.requestId = ByteString("\"1\"");
    record.messageOriginated = ByteString("1999-01-02T03:04:05");
    ASSERT_EQ(record.SetCount(1), 0);
    record.SetAccepted(0, false);
    record.At(0).rejectionReason = ByteString("<old>");
    record.At(0).issuer = ByteString("O=A & B");
    // The entry has an issuer but no serial number yet, and a response is refused with 620 until
    // it has both.
    EXPECT_EQ(record.PrepareEntries(CemKind::Response), 620);
    // The serial number is given in hex and written in decimal: "80" becomes the 128 in the XML
    // below.
    ASSERT_EQ(SerialHexToDecimal("80", record.At(0).serialNumber), 0);
    EXPECT_EQ(record.PrepareEntries(CemKind::Response), 0);
    // Preparing replaces the time that was set above, so a fixed one is put back before the exact
    // text is compared.
    EXPECT_FALSE(record.GetMessageOriginated().StartsWith("1999"));
    record.messageOriginated = ByteString("2020-01-02T03:04:05");
    const std::string xml = record.WriteResponseXml();
    // The comparison starts at requestId. What stands before it is covered by the round trip at
    // the end of the test.
    EXPECT_EQ(xml.substr(xml.find("   requestId")),
              "   requestId=\"&quot;1&quot;\">\r\n"
              "  <TradingPartnerInfo>\r\n"
              "    <Name qualifier=\"AS2\">A &amp; B</Name>\r\n"
              "    <MessageOriginated>\r\n      2020-01-02T03:04:05\r\n    </MessageOriginated>\r\n"
              "  </TradingPartnerInfo>\r\n"
              "  <TrustResponse>\r\n"
              "    <CertStatus>Rejected</CertStatus>\r\n"
              "    <ReasonForRejection>&lt;old&gt;</ReasonForRejection>\r\n"
              "    <CertificateReference>\r\n"
              "      <ds:X509IssuerName>O=A &amp; B</ds:X509IssuerName>\r\n"
              "      <ds:X509SerialNumber>128</ds:X509SerialNumber>\r\n"
              "    </CertificateReference>\r\n"
              "  </TrustResponse>\r\n"
              "</EDIINTCertificateExchangeResponse>\r\n");

    CemRequestRecord read;
    CemKind kind = CemKind::Request;
    // A document with a foreign root is no error: the call returns 0 and tells it by the kind,
    // which starts as Request here so that None must really be written.
    ASSERT_EQ(read.ParseXml(ByteString("<Other/>"), kind), 0);
    EXPECT_EQ(kind, CemKind::None);
    ASSERT_EQ(read.ParseXml(ByteString(xml), kind), 0);
    EXPECT_EQ(kind, CemKind::Response);
    EXPECT_EQ(read.WriteResponseXml(), xml);
}

TEST(CemRequestRecordTest, StoresOnlyTheCertificatesThatARequestNames) {
    CemRequestRecord record;
    record.requestId = ByteString("../r");
    ASSERT_EQ(record.SetCount(2), 0);
    for (const int index : {0, 1}) {
        ASSERT_EQ(record.SetStore(index, partner::KeyFile(index == 0 ? "us.pem" : "second.crt")),
                  0);
        record.SetStoreType(index, StoreType::PemFile);
        // The usages differ so that a mix-up of the two entries would show after the way through
        // the message.
        record.SetUsage(index, index == 0 ? 1 : 12);
        record.At(index).subject = ByteString("*");
        record.At(index).contentId = ByteString("c/" + std::to_string(index) + ".x");
    }
    ASSERT_EQ(record.PrepareEntries(CemKind::Request), 0);
    ByteString type, body;
    ASSERT_EQ(record.BuildCemMessage(CemKind::Request, type, body), 0);

    TempFolder folder;
    Receiver receiver;
    // A wrong serial number, an unknown part, no document.
    for (const auto& [right, wrong] :
         {std::pair{">4098<", ">4099<"}, {"<c/1.x>", "<c/2.x>"}, {"ExchangeRequest", "Other"}}) {
        // Each damage is done to a fresh copy of the body, so that one fault alone must be enough
        // for the 508.
        ByteString changed(body.View());
        ASSERT_EQ(changed.ReplaceAll(right, wrong), 0);
        EXPECT_EQ(receiver.Take(type.Data(), changed.Data(), {folder.Path()}), 508) << wrong;
        // The folder must stay empty even when only the second certificate is at fault, so nothing
        // may be written before the whole request has been checked.
        EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));
        EXPECT_EQ(receiver.events, "");
    }

    // The request id "../r" and the content id "c/0.x" make the name r_c0.cer, without the slashes
    // and dots that could lead out of the folder. This file is there beforehand to force a clash.
    folder.Put("r_c0.cer", "taken");
    ASSERT_EQ(receiver.Take(type.Data(), body.Data(), {folder.Path()}), 0);
    EXPECT_EQ(receiver.events, "Error Failed to create local certificate file \"" +
                                   folder.At("r_c0.cer") +
                                   "\": It already exists.\nCEMRequest ../r\n");
    EXPECT_EQ(folder.Content("r_c0.cer"), "taken");
    // The certificate that found its name taken is not lost: its entry keeps it as a blob, while
    // the other entry points to its new file.
    EXPECT_EQ(receiver.cem.GetStoreType(0), StoreType::P7bBlob);
    EXPECT_EQ(receiver.cem.At(0).subject.View(), "CN=us");
    EXPECT_EQ(receiver.cem.At(1).store.View(), folder.At("r_c1.cer"));
    EXPECT_EQ(receiver.cem.GetUsage(1), 12);

    // With true as its second member the folder lets the existing file be replaced. The new
    // content is proved by the serial number, which openssl prints in hex: 1001 is 4097.
    ASSERT_EQ(receiver.Take(type.Data(), body.Data(), {folder.Path(), true}), 0);
    EXPECT_EQ(
        peers::Run({{"openssl", "x509", "-noout", "-serial", "-in", folder.At("r_c0.cer")}}).output,
        "serial=1001\n");
}

}  // namespace
