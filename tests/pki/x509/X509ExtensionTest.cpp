/*
 * Checks that extension settings given as text turn into the right DER and back into readable
 * text. Settings pass through BuildExtensionList into an ExtensionList; a test then reads one
 * extension with GeneralNamesToText, or has EncodeExtensions write the whole list for
 * DumpRequestedExtensions. Key usage needs a step before that, as the settings carry it as a
 * number made by KeyUsageBitsFromText.
 */
#include <gtest/gtest.h>

#include "pki/Hex.h"
#include "pki/x509/Dumps.h"
#include "pki/x509/GeneralNames.h"
#include "pki/x509/X509Extension.h"

TEST(X509ExtensionTest, ShowsNamesThatWereWrittenAsText) {
    const std::string names = Element(0x87, "127.0.0.1") + Element(0xA3, "") +
                              Element(0x84, "CN=a") + Element(0x88, "1.2.3") +
                              Element(0x82, Unhex("610062"));
    // The low bits of a tag choose the kind of name: 0x82 is a DNS name, 0x87 an address. The 0xA3
    // element must leave no trace, not even a comma, and the zero byte inside the last name must
    // show as \00 instead of ending it.
    ByteString text;
    EXPECT_EQ(GeneralNamesToText(Element(0x30, names), text, true), 0);
    EXPECT_EQ(text.View(), "ip:127.0.0.1,dirname:CN=a,rid:1.2.3,dns:a\\00b");
}

// The results are those of Python's idna and urllib.
TEST(X509ExtensionTest, WritesNamesOutsideAsciiInTheirAsciiForm) {
    // Only the host becomes xn--; the local part of an address keeps its capitals, and the rest of
    // a URI gets its UTF-8 bytes as percent escapes, so ö becomes %C3%B6. A URI that is ASCII
    // already stays as it is, capitals and space included.
    const std::pair<const char*, const char*> kCases[] = {
        {"dns:MÜLLER.example", "dns:xn--mller-kva.example"},
        {"email:Sales@müller.example", "email:Sales@xn--mller-kva.example"},
        {"uri:http://jörg@Müller.example:80/Größe?ü",
         "uri:http://j%C3%B6rg@xn--mller-kva.example:80/Gr%C3%B6%C3%9Fe?%C3%BC"},
        {"uri:urn:größe", "uri:urn:gr%C3%B6%C3%9Fe"},
        {"uri:http://A.example/%7E a", "uri:http://A.example/%7E a"},
    };
    for (const auto& [given, written] : kCases) {
        ExtensionList list;
        ByteString text;
        ASSERT_EQ(BuildExtensionList({.subjectAltNames = given}, list, text), 0);
        ASSERT_EQ(GeneralNamesToText(list[0].Content(), text, true), 0);
        EXPECT_EQ(text.View(), written);
    }
}

TEST(X509ExtensionTest, RefusesWhatCannotBeEncoded) {
    const CustomExtension named[] = {{"basicConstraints", ""}};
    // A DNS label may have 63 characters at most, so 64 is the shortest that must fail.
    const std::string kLongLabel = "dns:" + std::string(64, 'a') + ".example";
    const std::pair<ExtensionSettings, const char*> kCases[] = {
        {{.subjectAltNames = "ip:1.2.3"}, "Failed to encode SubjectAltNames extension."},
        {{.subjectAltNames = "ip:host"}, "Failed to encode SubjectAltNames extension."},
        {{.subjectAltNames = "rid:x"}, "Failed to encode SubjectAltNames extension."},
        {{.subjectAltNames = "dirname:XY=a"}, "Failed to encode SubjectAltNames extension."},
        {{.subjectAltNames = "email:jörg@a.example"},
         "Failed to encode SubjectAltNames extension."},
        {{.subjectAltNames = kLongLabel}, "Failed to encode SubjectAltNames extension."},
        {{.extendedKeyUsage = "1.2.3,serverAuth"}, "Failed to encode ExtendedKeyUsage extension."},
        {{.custom = named}, "Failed to encode Custom extension."},
    };
    for (const auto& [settings, text] : kCases) {
        ExtensionList list;
        ByteString error;
        EXPECT_EQ(BuildExtensionList(settings, list, error), 445);
        EXPECT_EQ(error.View(), text);
    }
}

TEST(X509ExtensionTest, KeyUsageNeedsAKnownNameInEachPiece) {
    // Names add up by bit: in 0xBA they are 0x80, 0x20, 0x08, 0x10 and 0x02. One unknown piece
    // spoils the whole text, even beside a known one. decipherOnly fails too, as its bit lies
    // beyond the first eight.
    const std::pair<const char*, int> kCases[] = {
        {"", 0},
        {"Certificate Signing,CRL Signing", 0x06},
        {"Digital Signature and key encipherment", 0xA0},
        {" keyCertSign ; cRLSign; digitalSignatures,", 0x86},
        {"Digital Signatures, Key Authentication, Key Encryption, Data Encryption, Key Agreement, "
         "Certificate Signing, Key Signing, Encryption Only",
         0xFF},
        {"Digital Signatures & Key Encryption|key agreement/Data Encryption+cRLSign", 0xBA},
        {"use: Digital Signatures Key Encryption", 0xA0},
        {"Certificate Signing, Server", -1},
        {"decipherOnly", -1},
    };
    for (const auto& [text, bits] : kCases) {
        int found = -1;
        EXPECT_EQ(KeyUsageBitsFromText(text, found), bits < 0 ? 432 : 0) << text;
        EXPECT_EQ(found, bits) << text;
    }
}

TEST(X509ExtensionTest, DumpsWhatWasAskedFor) {
    const CustomExtension custom[] = {{"1.2.3", "0123456789:;<=>?@", true}, {"2.5.29.19", ""}};
    ExtensionList list;
    ByteString text;
    int keyUsage = 0;
    ASSERT_EQ(KeyUsageBitsFromText("Certificate Signing;digital signatures", keyUsage), 0);
    // Pieces without a known prefix are skipped, not refused. Prefixes are matched in lower case,
    // so DNS:b is lost along with other, while ip:::1 is the prefix ip: and the address ::1.
    ASSERT_EQ(BuildExtensionList({.subjectAltNames = ",dns:a , DNS:b, other, ip:::1",
                                  .keyUsageBits = keyUsage,
                                  .custom = custom},
                                 list, text),
              0);
    DerWriter writer;
    ASSERT_EQ(EncodeExtensions(list, writer), 0);
    ASSERT_EQ(DumpRequestedExtensions(true, ">", writer.View(), text), 0);
    // 03:02:00:84 is a bit string of two bytes: no unused bits, then 0x80 and 0x04 for the two
    // usages. The 17 bytes of 1.2.3 break after 16, and an extension without content gets its
    // heading only.
    EXPECT_EQ(text.View(),
              ">Requested Extension:\n"
              ">    X509 Subject Alternative Name:\n"
              ">        dns:a,ip:::1\n"
              ">    X509 Key Usage:\n"
              ">    03:02:00:84:\n"
              ">    1.2.3:\n"
              ">    30:31:32:33:34:35:36:37:38:39:3A:3B:3C:3D:3E:3F:\n"
              ">    40:\n"
              ">    X509 Basic Constraints:\n"
              "\n");
}
