// What FTP reads without a socket.
#include <gtest/gtest.h>

#include "ftp/FtpAddresses.h"
#include "ftp/FtpListing.h"
#include "ftp/FtpReplyReader.h"
#include "ftp/FtpUrl.h"
#include "net/RemoteFolder.h"

namespace {

using Found = FtpReplyReader::Found;

TEST(FtpReplyReaderTest, AReplyEndsWithItsOwnCode) {
    // The 230 reply runs over five lines. "226 not ours" has another code, "230-on" a hyphen and "
    // 230 on" a leading blank, so none of them ends it; the bare "230" does. The empty line
    // between the two replies yields nothing.
    const std::string bytes =
        "150 Soon\r\n\r\n230-Hello\r\n226 not ours\n230-on\r\n 230 on\r\n230\r\n";
    // Pieces of one byte split the text at each possible place, also between a carriage return and
    // its line feed. 100 is longer than the whole text, so there one piece holds several lines.
    for (const std::size_t pieceLength : {1, 100}) {
        FtpReplyReader reader;
        std::string kinds, line;
        for (std::size_t at = 0; at < bytes.size(); at += pieceLength) {
            reader.Add(bytes.substr(at, pieceLength));
            // Drains the reader after each piece, as one piece may complete more than one line.
            // The string below turns the enum value into a letter, so it depends on the order of
            // Found: inner line, preliminary reply, final reply.
            for (Found found; (found = reader.Next(line)) != Found::Nothing;) {
                kinds += " ipf"[static_cast<int>(found)];
            }
        }
        EXPECT_EQ(kinds, "piiiif");
        EXPECT_EQ(line, "230");
        // The first and the last line of the reply are not part of the inner text, and the lines
        // between keep their ends and their leading blanks.
        EXPECT_EQ(reader.InnerText(), "226 not ours\r\n230-on\r\n 230 on\r\n");
    }
    std::string path;
    // Inside the quotes a doubled one stands for one. The first single quote ends the path, and
    // the quoted word behind it is ignored.
    EXPECT_TRUE(ReadQuotedPath(R"(257 "/a ""b""" is "here")", path));
    EXPECT_EQ(path, R"(/a "b")");
    // The doubled quote does not close the path, and no other follows, so there is no path to
    // read.
    EXPECT_FALSE(ReadQuotedPath(R"(257 "/a"" open)", path));
}

TEST(FtpReplyReaderTest, TellsSizesAndMissingFiles) {
    // A file name may have parentheses too. "(1)" is passed over because no "bytes" follows the
    // number.
    EXPECT_EQ(AnnouncedSize("150 Opening BINARY mode data connection for a (1) (120 bytes)."), 120);
    // None of these has a size to offer: a name in parentheses, no parentheses, a number of 20
    // digits that does not fit 64 bits, and an end right after the opening one.
    for (const char* line : {"150 Opening (file)", "150 Ok to send data.",
                             "150 (99999999999999999999 bytes)", "150 ("}) {
        EXPECT_EQ(AnnouncedSize(line), std::nullopt) << line;
    }
    EXPECT_TRUE(TellsOfMissingFile("550 f: No such file or directory"));
    EXPECT_TRUE(TellsOfMissingFile("550 f: No such file or directory", true));
    EXPECT_TRUE(TellsOfMissingFile("450 No files found"));
    // With the flag set, the code 550 and the words "No such" are not enough, since a server may
    // speak of an unknown command in this way.
    for (const char* line : {"550 MLST: command not understood", "550 No such command", "550 ?"}) {
        EXPECT_FALSE(TellsOfMissingFile(line, true)) << line;
    }
    // These replies say that something else went wrong. Taking one for a missing file would tell
    // the host that a file is not there when it is merely locked or forbidden. The 450 lines show
    // that the text decides along with the code.
    for (const char* line :
         {"550 Permission denied.", "550 Not enough privileges.",
          "550 It is being used by another process.", "450 File busy",
          "450 Requested file action not taken.", "500 Unknown command.", "530 Log in first"}) {
        EXPECT_FALSE(TellsOfMissingFile(line)) << line;
    }
}

TEST(FtpAddressesTest, ReadsPassiveReplies) {
    static constexpr struct {
        const char *reply, *address;
    } kCases[] = {
        {"227 Entering Passive Mode (10,0,0,5,19,137).", "10.0.0.5:5001 local"},
        {"227 =192,0,2,7,0,1", "192.0.2.7:1"},
        {"227 (172,32,0,1,1,1)", "172.32.0.1:257"},
        {"227 (169,254,1,1,1,1)", "169.254.1.1:257 local"},
        {"227 (1,2,3,4,5)", ""},
        {"227 (1,2,3,4,256,1)", ""},
        {"227 (1,2,3,4,0,0)", ""},
        {"227 (1,2,3,4,5,4294967297)", ""},
        {"229 Entering (|||6446|)", ":6446"},
        {"229 (|2|::1|7|)", "::1:7"},
        {"229 (|||0|)", ""},
        {"229 (|||65536|)", ""},
        {"229 (|1|a name|7|)", ""},
        {"229 (|||7", ""},
    };
    for (const auto& c : kCases) {
        PassiveAddress a;
        // The third digit picks the reader: 227 goes to ReadPasvReply and 229 to ReadEpsvReply.
        const bool isRead = (c.reply[2] == '7' ? ReadPasvReply : ReadEpsvReply)(c.reply, a);
        // A refused reply becomes an empty text, so one table serves for good and bad replies.
        EXPECT_EQ(isRead ? a.host + ":" + std::to_string(a.port) + (a.isLocal ? " local" : "") : "",
                  c.address)
            << c.reply;
    }
    // The way back from the first case above: 5001 / 256 is 19, and 137 remains.
    EXPECT_EQ(PortArgument("192.0.2.7", 5001), "192,0,2,7,19,137");
    // The zone behind the percent sign has a meaning on this machine alone, so it is not sent.
    EXPECT_EQ(EprtArgument("fe80::1%2", true, 7), "|2|fe80::1|7|");

    std::string ports;
    for (int port = 0, i = 0; i < 5; ++i) {
        // Each call gets the port of the one before, and 0 for the start. "x" and 70000 are no
        // ports and are passed over, so 6000 follows 5001, and after the last one the range begins
        // again.
        port = NextPortOfRange("5000-5001, x,70000,6000", port);
        ports += std::to_string(port) + " ";
    }
    EXPECT_EQ(ports, "5000 5001 6000 5000 5001 ");
}

// Each step, what the server calls the folder then, and the way there for any account and for this.
TEST(RemoteFolderTest, TakesTheServersWordForAStepUp) {
    // The rows build on each other, since one folder walks through them in order. An empty place
    // means that the server did not say where the step led. After ".." with "/data", the text for
    // another account is "a/link/..", while this one can go straight to "/data"; the next step "b"
    // extends both, to "a/link/../b" and "/data/b". An absolute step such as "/c" starts both
    // afresh.
    static constexpr struct {
        const char *step, *place, *text, *wayHere;
    } kSteps[] = {
        {"a", "", "a", "a"},
        {"./link/", "", "a/link", "a/link"},
        {"..", "/data", "a/link/..", "/data"},  // not "a": the link leads elsewhere
        {"b", "", "a/link/../b", "/data/b"},
        {"..", "/data", "a/link/..", "/data"},            // there again, by the short way
        {"../..", "", "a/link/../../..", "/data/../.."},  // a server that does not tell
        {"/c", "", "/c", "/c"},
        {"..", "/", "/c/..", "/"},
    };
    RemoteFolder folder;
    for (const auto& [step, place, text, wayHere] : kSteps) {
        folder.Go(step, place);
        EXPECT_EQ(folder.Text() + " " + folder.Place(), text + std::string(" ") + wayHere);
    }
    // What the server said holds for one account. Without it the way falls back to the steps
    // themselves, "/c/..", and no longer to "/".
    folder.ForgetPlaces();
    EXPECT_EQ(folder.Place(), "/c/..");
}

TEST(FtpListingTest, FindsNameSizeTimeAndKind) {
    // The expected text is name, size, time and kind. Runs of blanks in a time shrink to one. A
    // unit counts in steps of 1024 and the fraction is cut off: 1.2K is 1228.8 and gives 1228, and
    // 2,5M gives 2621440 with the comma as decimal sign. In 1,234, without a unit, the comma
    // separates thousands. 99999P exceeds 64 bits and stops at the largest value. A line that does
    // not fit the form becomes the name as a whole, with size 0.
    static constexpr struct {
        ListingForm form;
        const char *line, *entry;
    } kCases[] = {
        {ListingForm::Long, "drwxr-xr-x 2 owner group 4096 Jan  5 10:30 my docs",
         "my docs|4096|Jan 5 10:30|dir"},
        {ListingForm::Long, "-rw-r--r-- 1 owner 120 Jan 5 2021 a.txt", "a.txt|120|Jan 5 2021|"},
        {ListingForm::Long, "lrwxrwxrwx 1 500 500 5000000000 Jan 5 2021 a -> b",
         "a -> b|5000000000|Jan 5 2021|"},
        // Owners and groups with blanks, without one, as numbers that look like a year or a day,
        // and dates in other orders and languages.
        {ListingForm::Long, "-rw-r--r--   1 jo smith domain users   8711 Dec 27 10:59 order.edi",
         "order.edi|8711|Dec 27 10:59|"},
        {ListingForm::Long, "-rw-r--r-- 1 may 12 2021 Jan 5 10:30 a.txt",
         "a.txt|2021|Jan 5 10:30|"},
        {ListingForm::Long, "-rw-r--r-- 1 2021 31 31 Jan 5 10:30 1 2 Jan 5 2021 b",
         "1 2 Jan 5 2021 b|31|Jan 5 10:30|"},
        {ListingForm::Long, "drwxrwx---   folder        2 May 10  1996 network",
         "network|2|May 10 1996|dir"},
        {ListingForm::Long, "-rw-r--r-- 1 ftp ftp 17  5. M\xC3\xA4r 9:05 a",
         "a|17|5. M\xC3\xA4r 9:05|"},
        {ListingForm::Long, "-rw-r--r-- 1 ftp ftp 17  5 M\xC3\xA4r 9:05 a",
         "a|17|5 M\xC3\xA4r 9:05|"},
        {ListingForm::Long, "-rw-r--r-- 1 ftp ftp 17 2021-01-05 09:05 a", "a|17|2021-01-05 09:05|"},
        {ListingForm::Long, "-rw-r--r-- 1 ftp ftp 17 Jan 5, 2021 a b", "a b|17|Jan 5, 2021|"},
        // Rounded sizes, and some with separators.
        {ListingForm::Long, "-rw-r--r-- 1 ftp 1.2K Jan 5 10:30 a", "a|1228|Jan 5 10:30|"},
        {ListingForm::Long, "-rw-r--r-- 1 ftp ftp 2,5M Jan 5 10:30 a", "a|2621440|Jan 5 10:30|"},
        {ListingForm::Long, "-rw-r--r-- 1 ftp ftp 99999P Jan 5 10:30 a",
         "a|9223372036854775807|Jan 5 10:30|"},
        {ListingForm::Long, "-rw-r--r-- 1 ftp ftp 1,234 Jan 5 10:30 a", "a|1234|Jan 5 10:30|"},
        {ListingForm::Long, "01-05-21  10:30AM            1,234,567 a",
         "a|1234567|01-05-21 10:30AM|"},
        {ListingForm::Long, "-rw-r--r-- 1 ftp ftp 17 Jan 5 9:05AM a b", "a b|17|Jan 5 9:05AM|"},
        {ListingForm::Long, "-rw-r--r-- 1 ftp", "-rw-r--r-- 1 ftp|0||"},
        {ListingForm::Long, "01-05-21  10:30AM       <DIR>          my docs",
         "my docs|0|01-05-21 10:30AM|dir"},
        {ListingForm::Long, "01-05-21  10:30AM                  120 a.txt",
         "a.txt|120|01-05-21 10:30AM|"},
        {ListingForm::Facts, "Type=Dir;junk;size=120;modify=20210105103000; a; b=1;",
         "a; b=1;|120|20210105103000|dir"},
        {ListingForm::Facts, "type=cdir; .", ".|0||"},
        {ListingForm::Names, "total 1", "total 1|0||"},
        {ListingForm::Long, "Total 1", "skipped"},
        {ListingForm::Names, ".Hidden", "skipped"},
    };
    // The filter compares beginnings without regard to case, so ".h" also hides ".Hidden". The
    // line with the total is dropped from long listings alone, because in a list of names "total
    // 1" may be a file.
    const ListingFilter filter{{".h"}};
    for (const auto& c : kCases) {
        const ListingEntry e = ParseListingLine(c.line, c.form);
        // The filter looks at the raw line and wins over whatever the parser made of it.
        EXPECT_EQ(filter.Skips(c.line, c.form) ? "skipped"
                                               : e.name + "|" + std::to_string(e.size) + "|" +
                                                     e.time + (e.isDirectory ? "|dir" : "|"),
                  c.entry);
    }
}

TEST(FtpUrlTest, TakesUrlsApart) {
    // The first colon ends the user, so the password may contain another. In a file name "+"
    // becomes a blank, and ";type=" is cut off while ";x=1" stays. Without a port, ftps gives 990
    // and ftp 21. 4294967317 is 2^32 + 21 and would look like port 21 if it wrapped; it gives 0
    // instead.
    static constexpr struct {
        const char *url, *parts;
    } kCases[] = {
        {"ftps://me%40x:p:w@h:2121/pub/a+b.txt;type=I", "me@x|p:w|h|2121|/pub|a b.txt|binary"},
        {"ftps://[::1]/a;x=1", "||::1|990|/|a;x=1|"},
        {"ftp://u@h", "u||h|21|||"},
        {"ftp://h:4294967317/d/;type=a", "||h|0|/d||"},
    };
    for (const auto& c : kCases) {
        FtpUrl u;
        // Parse returns 0 for each of these, even for the port that is out of range; that one
        // shows only in the port value.
        ASSERT_EQ(u.Parse(c.url), 0);
        ByteString parts;
        ASSERT_EQ(
            parts.Format("%s|%s|%s|%d|%s|%s|%s", u.user.Data(), u.password.Data(), u.host.Data(),
                         u.port, u.path.Data(), u.file.Data(), u.isBinary ? "binary" : ""),
            0);
        EXPECT_EQ(parts.View(), c.parts);
    }
}

}  // namespace
