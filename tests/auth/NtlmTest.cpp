/*
 * Tests the NTLM client code and the readable dumps of security tokens. Responses are compared
 * with fixed values, a complete login runs against the system's acceptor, and altered copies of
 * one challenge check what is refused and with which message. AuthTokenProvider exchanges tokens
 * in Base64, while NtlmAuthenticator is given the raw challenge. The dump tests build small nested
 * tokens and look at where the description ends.
 */
#include "auth/AuthTokenProvider.h"
#include "auth/GssAcceptor.h"
#include "auth/NtlmBuffer.h"
#include "auth/NtlmResponses.h"
#include "auth/TokenDump.h"
#include "pki/Hex.h"
#include "runtime/codec/Escapes.h"

namespace {

// Flags 0x02880205, the target "EX", and the server name "S" as target information.
const std::string kChallenge = Unhex(
    "4e544c4d53535000 02000000 0400040038000000 05028802 0123456789abcdef 0000000000000000"
    "0a000a003c000000 0601b11d0000000f 45005800 010002005300 00000000");

// Overwrites bytes in place and keeps the length: two digits make one byte, so "050080" replaces
// three. The digits must hold no spaces, since those would be counted as well.
std::string Changed(std::string bytes, std::size_t at, std::string_view digits) {
    return bytes.replace(at, digits.size() / 2, Unhex(digits));
}

// The expected values are those of impacket.
TEST(NtlmTest, ComputesTheResponsesOfVersionOne) {
    // With kNtOnly the NT response also fills the LM field, hence kPlain twice in that case. With
    // session security the LM field holds the eight client bytes AA followed by 16 zero bytes,
    // which is kFilled.
    constexpr const char* kPlain = "67c43011f30298a2ad35ece64f16331c44bdbed927841f94";
    constexpr const char* kFilled = "aaaaaaaaaaaaaaaa00000000000000000000000000000000";
    static constexpr struct {
        const char* password;
        std::uint32_t flags, codePage;
        const char *lm, *nt;
    } kCases[] = {
        {"Password", 0, 0, "98f0c4d0369b4567fea66138811999832e6e9354604419db", kPlain},
        {"Password", NtlmFlag::kNtOnly, 0, kPlain, kPlain},
        {"", 0, 0, "bada4716c630d691180e163fbdd87cde5f3231384d879388",
         "3a2eb2b1b13b01b8491ab00c070dd7e1da0b98040b02c03f"},
        {"a long pass phrase", 0, 0, "6b925ba4bf7c56f4e1dc4bff05a26ec120a89d4f2a8a78fb",
         "e32ea2bf0fe4824e4eb644b44c5870f4cd63a8da8c39d03e"},
        {"pässword", NtlmFlag::kSessionSecurity, 0, kFilled,
         "f96508a952b563a0f660453c53b507c5c98f7c6dd47d8a98"},
        {"p\x84ssword", NtlmFlag::kSessionSecurity, 850, kFilled,
         "f96508a952b563a0f660453c53b507c5c98f7c6dd47d8a98"},
    };
    // The last two cases hold the same password, once in UTF-8 and once in code page 850, where 84
    // is the letter ä. They must give the same NT response.
    for (const auto& c : kCases) {
        NtlmResponses responses;
        ASSERT_EQ(responses.Compute(c.flags, c.password, c.codePage, Unhex("0123456789abcdef"),
                                    std::string(8, '\xAA')),
                  0);
        EXPECT_EQ(HexText(responses.lm.View()), c.lm) << c.password;
        EXPECT_EQ(HexText(responses.nt.View()), c.nt) << c.password;
    }
}

TEST(NtlmTest, TheSystemsAcceptorTakesOnlyTheRightPassword) {
    const NtlmUsers users("EXAMPLE:alice:pässword\n");
    const peers::ScopedVariable versionOne("LM_COMPAT_LEVEL", "2");
    for (const std::string password : {"pässword", "wrong"}) {
        AuthTokenProvider provider;
        provider.useSystemSspi = false;
        ByteString token;
        ASSERT_EQ(provider.SetCredentials("NTLM", "EXAMPLE\\alice", password), 0);
        ASSERT_EQ(provider.GetToken(token, "NTLM", "localhost"), 0);
        // The domain field gives length 7 and offset 0x28, which is 40, the size of the fixed
        // part, so "EXAMPLE" follows directly. The password has no influence on this first
        // message.
        EXPECT_EQ(FromBase64(token.View()),
                  Unhex("4e544c4d53535000 01000000 079208a2 0700070028000000 0000000000000000"
                        "000000000000000f") +
                      "EXAMPLE");
        EXPECT_FALSE(IsKerberosNegotiateToken(token.View()));

        GssAcceptor server;
        const std::string challenge = Base64(server.Accept(FromBase64(token.View())));
        ASSERT_EQ(provider.GetToken(token, "NTLM", "localhost", challenge), 0);
        server.Accept(FromBase64(token.View()));
        // A wrong password shows up at the server alone: the client still builds its last token
        // without an error.
        EXPECT_EQ(server.Client(), password == "wrong" ? "" : "EXAMPLE\\alice") << server.Refusal();
        EXPECT_EQ(provider.TraceText().find(password), std::string::npos);
    }
}

TEST(NtlmTest, RefusesWhatIsNoUsableChallenge) {
    // Byte 7 ends the signature, byte 8 begins the message type and byte 20 begins the flags,
    // lowest byte first. Writing 04 there clears the lowest bit, and 05 00 80 turns 0x02880205
    // into 0x02800005. A message of 31 bytes stops inside the eight challenge bytes at 24 to 31.
    const struct {
        std::string challenge, reason;
    } kCases[] = {
        {Base64(Changed(kChallenge, 7, "01")), "invalid signature."},
        {"***", "invalid signature."},
        {Base64(Changed(kChallenge, 8, "03")), "invalid message type."},
        {Base64(kChallenge.substr(0, 31)), "invalid message type."},
        {Base64(Changed(kChallenge, 20, "04")), "no charset negotiated."},
        {Base64(Changed(kChallenge, 20, "050080")), "no NTLM version negotiated."},
    };
    ObjectBase owner;
    AuthTokenProvider provider;
    provider.SetOwner(&owner);
    provider.useSystemSspi = false;
    // The old content shows that a refusal empties the token.
    ByteString token("old");
    for (const auto& c : kCases) {
        EXPECT_EQ(provider.GetToken(token, "NTLM", "h", c.challenge), -1);
        EXPECT_EQ(owner.LastErrorText(),
                  "Could not process server's NTLM authentication token: " + c.reason);
        EXPECT_TRUE(token.IsEmpty());
    }
    // 32 bytes reach just to the end of the server's challenge, and that is enough for an answer.
    EXPECT_EQ(provider.GetToken(token, "NTLM", "h", Base64(kChallenge.substr(0, 32))), 0);

    // In two-byte characters the name takes 80000 bytes, more than a 16-bit length field can hold.
    ASSERT_EQ(provider.SetCredentials("NTLM", std::string(40000, 'u'), ""), 0);
    EXPECT_EQ(provider.GetToken(token, "NTLM", "h", Base64(kChallenge)), 508);
    // Without the system library there is no security layer for NTLM, so the request itself is
    // turned down and "AAAA" does not matter.
    EXPECT_EQ(provider.SecurityLayerReply(token, "AAAA", "alice"), 306);
    EXPECT_STREQ(owner.LastErrorText(), "This functionality is not currently available.");
}

TEST(NtlmTest, TracesAWholeHandshake) {
    NtlmAuthenticator client;
    ByteString token;
    ASSERT_EQ(client.SetCredentials("EX\\al", "secret"), 0);
    ASSERT_EQ(client.GetToken(token, "NTLM", "host", ""), 0);
    ASSERT_EQ(client.GetToken(token, "NTLM", "host", kChallenge), 0);
    // The length of 42 is 40 bytes of fixed fields plus "EX". The password appears by its length
    // alone. The server name is dumped as raw two-byte text, hence the zero byte after S.
    const std::string parts[] = {
        "Getting authentication token.\r\nParameters:\r\n\tprotocol=\"NTLM\", user=\"al\", "
        "domain=\"EX\", password(len)=\"6\", server=\"host\", server side=\"False\"\r\n"
        "Generating negotiate data.\r\nGenerated token - Found NTLM token:\r\n\tLength: 42\r\n"
        "\tNTLMSSP Signature: NTLMSSP\r\n\tNTLM Message Type: Negotiate\r\n\tFlags: 0xa2089207\r\n"
        "\tOS Version: Version 0.0 (Build 0); NTLM Current Revision 15\r\n"
        "\tSupplied Domain: EX\r\n\tRaw Data: TlRMTVNTUAAB",
        "\tFlags: 0x2880205\r\n\tTarget Name: EX\r\n\tChallenge: 0123456789abcdef\r\n"
        "\tTarget Information: Type: 1 (Server name), Data: S" +
            Unhex("00") +
            "\t\r\n\tOS Version: Version 6.1 (Build 7601); NTLM Current Revision 15\r\n",
        "Authenticate\r\n\tFlags: 0xa2888205\r\n",
        "\tDomain Name: EX\r\n\tUser: al\r\n\tLM/LMv2 Response: ",
    };
    for (const std::string& part : parts) {
        EXPECT_NE(client.TraceText().find(part), std::string::npos) << part << client.TraceText();
    }

    std::string trace;
    // Moves the offset of the target name far outside the message. Added in 32 bits, 0xffffffff
    // and the length 4 would wrap to 3 and seem to fit, so the name must be left out.
    NtlmDumpToken(Changed(kChallenge, 16, "ffffffff"), trace);
    EXPECT_EQ(trace.find("Target Name"), std::string::npos);
}

TEST(TokenDumpTest, DescribesWhatItKnowsOfOtherTokens) {
    const std::string spnego = Unhex("06062b0601050502");
    // Wraps a mechanism token in the layers of a first SPNEGO message, so the cases can
    // concentrate on the innermost part.
    const auto init = [&](const std::string& token) {
        return Element(0x60,
                       spnego + Element(0xA0, Element(0x30, Element(0xA2, Element(4, token)))));
    };
    const std::string kerberos = Unhex("06092a864886f712010202");
    const struct {
        std::string token, ending;
        int code;
    } kCases[] = {
        {Element(0x60, kerberos), "\tOID: 1.2.840.113554.1.2.2\r\nUnknown token OID.", 0},
        {Element(0x60, spnego + Unhex("a100")), "Response token (NegTokenTarg).\r\n", 0},
        {Element(0x60, spnego + Unhex("a500")), "Unknown token type (165).\r\n", 0},
        {init("NTLMSSP"), "\t\tFound mech token, length is 7. \r\n", 0},
        {init(Element(0x60, spnego)), "Unknown mech token, OID is 1.3.6.1.5.5.2\r\n", 0},
        {init(Element(0x60, kerberos + Unhex("0400"))), "Unknown type(4)\r\n", 0},
        {init(Element(0x60, kerberos + Unhex("0300 7e0c300a a003020105 a10302011e"))),
         "KRB_ERROR token:\r\n\t\t\tPvno : 5\r\nNSG Type : KRB-ERROR (30)\r\n", 0},
        {Element(0x60, spnego + Unhex("a005")), "Found SPNEGO token. ", 447},
    };
    // Unknown kinds are named and still return 0. Just the last case fails, as a005 announces five
    // bytes and none follow; the text written up to that point stays in the trace.
    for (const auto& c : kCases) {
        std::string trace;
        EXPECT_EQ(DumpGssToken(c.token, trace), c.code);
        EXPECT_TRUE(trace.ends_with(c.ending)) << trace;
    }
}

}  // namespace
