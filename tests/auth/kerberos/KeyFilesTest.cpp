// The files of real tools are read in KerberosClientTest; these are the odd ones.
#include <gtest/gtest.h>

#include "auth/kerberos/CredentialCache.h"
#include "auth/kerberos/KeytabFile.h"
#include "pki/Hex.h"

namespace {

// Only the last byte of the big-endian length is filled, so the content must be shorter than 256
// bytes. Counted("R", 2) gives 00 01 52.
std::string Counted(const std::string& bytes, int width = 4) {
    return std::string(width - 1, '\0') + static_cast<char>(bytes.size()) + bytes;
}

// With the key type 17.
std::string KeytabEntry(const char* name, const char* middle, const char* key, const char* end) {
    // One name part, the realm and the name come first. middle holds the name type, the time and
    // the 8-bit key version; a version 1 file has no name type, so it is shorter there. end can
    // add a 32-bit key version.
    return Counted(Unhex("0001") + Counted("R", 2) + Counted(name, 2) + Unhex(middle) +
                   Unhex("0011") + Counted(key, 2) + Unhex(end));
}

TEST(KeytabFileTest, ChoosesTheClientsNewestKeyOrElseTheFirst) {
    const std::string entries = KeytabEntry("web", "00000001 00000000 09", "first", "") +
                                KeytabEntry("al", "00000001 00000000 ff", "old", "00000000") +
                                Unhex("fffffffd 010203") +
                                KeytabEntry("al", "00000001 00000000 00", "new", "00000100 ffff") +
                                KeytabEntry("al", "00000001 00000000 07", "older", "");
    KeytabFile keytab;
    ASSERT_EQ(keytab.Parse(Unhex("0502") + entries + Unhex("00000000 ffff")), 0);
    // The hole of length -3 (fffffffd) is stepped over without being counted, and the zero length
    // ends the reading before ffff.
    EXPECT_EQ(keytab.EntryCount(), 4);
    // "new" has 0 in its 8-bit version but 0x100, that is 256, in the 32-bit one, which beats the
    // 255 of "old" and the 7 of "older".
    EXPECT_EQ(keytab.SelectByEncType(17, {"al", "R"})->key.bytes.View(), "new");
    EXPECT_EQ(keytab.SelectByEncType(17, {"al", "OTHER"})->key.bytes.View(), "first");
    EXPECT_EQ(keytab.SelectByEncType(18, {"al", "R"}), nullptr);

    ASSERT_EQ(keytab.Parse(Unhex("0501") + KeytabEntry("bo", "00000000 01", "version 1", "")), 0);
    EXPECT_EQ(keytab.SelectByEncType(17, {"bo", "R"})->key.bytes.View(), "version 1");
    // Half a version, half a length, a length of -2^31, which has no positive counterpart in 32
    // bits, and an entry of 4 bytes that announces 65,535 name parts.
    for (const char* cut : {"05", "0502 0000", "0502 80000000", "0502 00000004 ffff0000"}) {
        EXPECT_EQ(keytab.Parse(Unhex(cut)), 1080) << cut;
    }
    // Parse adds to the entries it already has: four, then the one of version 1. The failed calls
    // add none.
    EXPECT_EQ(keytab.EntryCount(), 5);
}

// The fixture is itself the log handed to Choose, so the tests can read the lines in log_.
class CredentialCacheTest : public testing::Test, public KerberosLog {
protected:
    static std::string Principal(const char* name, const char* realm = "R") {
        return Unhex("00000001 00000001") + Counted(realm) + Counted(name);
    }
    static std::string Entry(const std::string& client, const char* ticket,
                             const char* lists = "00000000 00000000") {
        // The 21 zero bytes are four times of 4 bytes, a flag of 1 byte and the ticket flags of 4.
        // The empty item at the end is the second ticket.
        return client + Principal("krbtgt") + Unhex("0011") + Counted("key") +
               std::string(21, '\0') + Unhex(lists) + Counted(ticket) + Counted("");
    }
    // The chosen ticket, or code and text of the failure.
    std::string Choose(const std::string& file) {
        ObjectBase owner;
        CredentialCache cache;
        cache.SetOwner(&owner);
        const CredentialCacheEntry* entry = nullptr;
        log_.clear();
        int code = cache.Parse(file);
        // After a failed Parse nothing is chosen, so code and text belong to the first failure.
        code = code != 0 ? code : cache.Choose({"al", "R"}, *this, entry);
        return code != 0 ? std::to_string(code) + " " + owner.LastErrorText()
                         : entry->credential.ticket.Data();
    }

    void Log(int, std::string_view text, const char*) override { log_.append(text) += '\n'; }
    void LogMessage(KdcDirection, const char*, std::string_view) override {}

    // The header is 10 bytes long: tag 9, length 6 and six bytes of content, all to be skipped
    // before the client's principal.
    const std::string head_ = Unhex("0504 000a 0009 0006 010203040506") + Principal("al");
    const std::string al_ = Principal("al");
    std::string log_;
};

TEST_F(CredentialCacheTest, ChoosesTheClientsTicketOrElseTheFirst) {
    // "Al" wins here merely as the first usable entry. Upper and lower case differ in names, as
    // "own" is preferred to it below.
    const std::string others = Entry(Principal("al", ""), "no realm") + Entry(al_, "") +
                               Entry(Principal("Al"), "first") + Entry(Principal("bo"), "second");
    EXPECT_EQ(Choose(head_ + others), "first");
    EXPECT_TRUE(log_.starts_with(
        "Skip invalid credential entry: client principal: al@R, server principal: krbtgt@R, Key "
        "type: 17, Key length: 3, Ticket length: 0\nLoaded credential entry: Client principal: "
        "Al@R"))
        << log_;
    // An address and an authorization item stand before this ticket, so it is found only if both
    // lists are read at their exact length.
    EXPECT_EQ(
        Choose(head_ + others +
               Entry(al_, "own", "00000001 0002 00000004 7f000001 00000001 0001 00000001 aa")),
        "own");
}

TEST_F(CredentialCacheTest, SaysWhatIsWrongWithAFile) {
    // 0503 is 1283 in decimal. The next files promise a header of 9 bytes but have one, or count
    // -1, 0 and 2^31 - 1 name parts. Address type 2 is IPv4, which needs four bytes, not one. The
    // lone x after a whole entry is read as the start of another that is cut off.
    const std::pair<std::string, const char*> kCases[] = {
        {Unhex("0503"), "202 Unsupported Credential Cache version: 1283"},
        {Unhex("0504 0009 00"), "202 Invalid Credentials Cache"},
        {Unhex("0504 0000 00000001 ffffffff"), "202 No realm or principal"},
        {Unhex("0504 0000 00000001 00000000") + Counted("R"), "202 No principal name components"},
        {Unhex("0504 0000 00000001 7fffffff"), "1080 "},
        {head_, "202 No valid credential entries fount in the kerberos cache file"},
        {head_ + Entry(al_, "t", "00000001 0002 00000001 7f 00000000"),
         "202 Invalid address length"},
        {head_ + Entry(al_, "t", "00000000 ffffffff"), "202 Invalid authorization data length"},
        {head_ + Entry(al_, "t") + "x", "1080 "},
    };
    for (const auto& [file, result] : kCases) {
        EXPECT_EQ(Choose(file), result);
    }
}

}  // namespace
