/*
 * Pins down how X.509 names travel between DER and text. One test reads hand-built DER, another
 * rewrites text into a sorted normal form, and the rest turn text into DER, which is then read
 * back or inspected by position. Each call is judged by its return code as well as its output.
 */
#include <gtest/gtest.h>

#include "pki/Hex.h"
#include "pki/x509/DistinguishedName.h"

TEST(DistinguishedNameTest, ShowsOddNames) {
    const auto attribute = [](const char* oidAndValue) {
        return Element(0x30, Unhex(oidAndValue));
    };
    const struct {
        // Holds only the content of the SET, which the loop wraps, so the empty string is an RDN
        // without attributes. Of two attributes only the first is shown. In the long OID, 90 80 80
        // 80 03 is 16 * 2^28 + 3 = 4294967299, an arc beyond 32 bits.
        std::string rdn;
        int code;
        const char* text;
    } kCases[] = {
        {attribute("0603550403 1303 610062"), 0, "CN=a\\00b"},
        {attribute("0603550403 1302 fc20"), 0, "CN=\"\xfc \""},
        {attribute("060755049080808003 130161"), 0, "2.5.4.4294967299=a"},
        {attribute("060355040a 130161") + attribute("0603550403 130162"), 0, "O=a"},
        {attribute("0603550403 1e02 dc00"), 434, ""},
        {attribute("0603550403"), 447, ""},
        {"", 447, ""},
    };
    for (const auto& c : kCases) {
        ByteString text;
        EXPECT_EQ(DistinguishedNameToText(Element(0x30, Element(0x31, c.rdn)), text), c.code);
        EXPECT_EQ(text.View(), c.text);
    }
}

TEST(DistinguishedNameTest, Normalizes) {
    const std::pair<const char*, const char*> kCases[] = {
        {" o = Acme , cn=a b,C=DE", "C=DE,CN=a b,O=Acme"},
        {"S=x, Email=y, Title=z, 2.5.4.17=1, dc=d", "DC=d,E=y,POSTALCODE=1,ST=x,T=z"},
        {"OU=b, OU=C, OU=B, OU=a", "OU=a,OU=b,OU=B,OU=C"},
        {R"(O = "a, \"b\"" , CN=c\,d)", R"(CN=c\,d,O="a, \"b\"")"},
        {"O=, CN=a", "CN=a,O="},  // must not pass for every other name with an empty value
        {"CN=a, O", ""},
        {"CN=a=b", ""},
    };
    for (const auto& [text, normal] : kCases) {
        // Filled beforehand to prove that refused text empties the output although the code is 0.
        // Equal keys sort by value regardless of case, and b stays before B as in the input.
        ByteString out("old");
        EXPECT_EQ(NormalizeDistinguishedName(text, out), 0);
        EXPECT_EQ(out.View(), normal);
    }
}

TEST(DistinguishedNameTest, WritesWhatItReadsBack) {
    const std::pair<const char*, const char*> kCases[] = {
        {"cn=a,  st=b, EMAIL=c@d, title=e, postalcode=1, ", "CN=a, S=b, E=c@d, T=e, PostalCode=1"},
        {R"(O="a, b", CN=c)", R"(O="a, b", CN=c)"},
        {R"(O="5\" disk", CN=c)", R"(O="5\" disk", CN=c)"},
        {R"(O="plain")", R"(O="\"plain\"")"},
        {"CN = a", "CN=\" a\""},
        {"2.5.4.97=x", "2.5.4.97=x"},
        {"DC=example", "0.9.2342.19200300.100.1.25=example"},
        {"", ""},
    };
    for (const auto& [text, shown] : kCases) {
        DerWriter writer;
        ByteString out;
        EXPECT_EQ(EncodeNameFromText(text, writer), 0) << text;
        EXPECT_EQ(DistinguishedNameToText(writer.View(), out), 0);
        EXPECT_EQ(out.View(), shown);
    }
    for (const char* text : {"XY=a", "just words", "CN=a,,O=b", "=a"}) {
        DerWriter writer;
        EXPECT_EQ(EncodeNameFromText(text, writer), 445) << text;
    }
}

TEST(DistinguishedNameTest, ChoosesTheStringType) {
    const std::pair<const char*, int> kCases[] = {{"CN=a", 0x13}, {"CN=*", 0x0C},
                                                  {"CN=ü", 0x0C}, {"CN=\xfc", 0x13},
                                                  {"E=@", 0x16},  {"DC=a", 0x16}};
    for (const auto& [text, tag] : kCases) {
        DerWriter writer;
        ASSERT_EQ(EncodeNameFromText(text, writer), 0);
        // The value ends the DER, right after its tag and one length byte. CN=a takes 14 bytes, so
        // its tag is at 14 - 1 - 2 = 11.
        const std::size_t valueLength = std::strlen(std::strchr(text, '=') + 1);
        EXPECT_EQ(writer.View()[writer.View().size() - valueLength - 2], tag) << text;
    }
}
