/*
 * Turns SFTP packets, status codes and file times into text. A packet is read from the front by a
 * single reader: its type, then the id where there is one, then the fields that DescribeFields
 * knows, so each step relies on the one before having consumed its part. A time is built by
 * cutting the pattern into runs of one repeated character and formatting each run by itself.
 * Nothing is kept between calls.
 */
#include "ssh/sftp/SftpTexts.h"

#include <algorithm>

#include "runtime/codec/Escapes.h"
#include "runtime/text/TextHelpers.h"
#include "runtime/time/DateTime.h"
#include "ssh/SshWire.h"
#include "ssh/sftp/SftpProtocol.h"
#include "ssh/transport/SshPacketLog.h"

using namespace sftp_message;

namespace {

constexpr struct PacketName {
    int type;
    const char* name;
} kNames[] = {
    {1, "SSH_FXP_INIT"},       {2, "SSH_FXP_VERSION"},    {3, "SSH_FXP_OPEN"},
    {4, "SSH_FXP_CLOSE"},      {5, "SSH_FXP_READ"},       {6, "SSH_FXP_WRITE"},
    {7, "SSH_FXP_LSTAT"},      {8, "SSH_FXP_FSTAT"},      {9, "SSH_FXP_SETSTAT"},
    {10, "SSH_FXP_FSETSTAT1"}, {11, "SSH_FXP_OPENDIR"},   {12, "SSH_FXP_READDIR"},
    {13, "SSH_FXP_REMOVE"},    {14, "SSH_FXP_MKDIR"},     {15, "SSH_FXP_RMDIR"},
    {16, "SSH_FXP_REALPATH"},  {17, "SSH_FXP_STAT"},      {18, "SSH_FXP_RENAME"},
    {19, "SSH_FXP_READLINK"},  {20, "SSH_FXP_SYMLINK"},   {101, "SSH_FXP_STATUS"},
    {102, "SSH_FXP_HANDLE"},   {103, "SSH_FXP_DATA"},     {104, "SSH_FXP_NAME"},
    {105, "SSH_FXP_ATTRS"},    {200, "SSH_FXP_EXTENDED"}, {201, "SSH_FXP_EXTENDED_REPLY"},
};

std::string DescribeFields(std::uint8_t type, ByteReader& fields) {
    switch (type) {
        case kRead:
        case kWrite: {
            // The handle comes first in the packet but last in the text, so it is read ahead. The
            // braces below then evaluate from left to right, which keeps offset before length.
            const std::string handle = HexText(fields.Text());
            return JoinPieces({" (Offset=", std::to_string(fields.U64()),
                               " Len=", std::to_string(fields.U32()), " Handle=", handle, ")"});
        }
        case kOpen:
        case kStat:
            return JoinPieces({" (Path=", fields.Text(), ")"});
        case kHandle:
            return JoinPieces({" (Handle=", HexText(fields.Text()), ")"});
        case kData:
            return JoinPieces({" (Len=", std::to_string(fields.U32()), ")"});
        default:
            return {};
    }
}

// Listings know fewer runs than FormatDateTime does, and their clock of 12 hours starts at 0.
std::string FormatRun(std::string_view run, DateTimeParts time) {
    if (run == "h" || run == "hh") {
        // 15 becomes 3, while 0 and 12 stay as they are. The parts are a copy, so a later run
        // still sees the hour of 24.
        time.hour -= time.hour > 12 ? 12 : 0;
        run = run == "h" ? "H" : "HH";
    } else if (run == "yyy") {
        run = "yyyy";
    } else if (!ListHolds("yy,yyyy,M,MM,MMM,d,dd,H,HH,m,mm,s,ss,tt", run)) {
        // Separators such as "/" and runs outside the list go into the text unchanged.
        return std::string(run);
    }
    ByteString text;
    if (FormatDateTime(text, run, time) != 0) {
        throw std::bad_alloc();
    }
    return text.Data();
}

}  // namespace

std::string DescribeSftpPacket(std::string_view packet, bool outgoing, bool dump) {
    ByteReader reader(packet);
    const std::uint8_t type = reader.U8();
    const PacketName* row = std::ranges::find(kNames, type, &PacketName::type);
    std::string line = JoinPieces({"[SFTP] ", outgoing ? "Outgoing" : "Incoming", " packet type (",
                                   std::to_string(type), ")", PaddingAfterType(type), ": ",
                                   row == std::end(kNames) ? "Unknown" : row->name});
    // These two carry the protocol version where the other packets have their id.
    if (type != kInit && type != kVersion) {
        line += ", RequestId: " + std::to_string(reader.U32());
    }
    // The size counts the whole packet from its type on, not what the reader has left.
    line += ", Size: " + std::to_string(packet.size()) + DescribeFields(type, reader);
    if (dump) {
        AppendPacketDump(packet, line);
    }
    return line;
}

std::string_view DescribeSftpStatus(std::uint32_t status) {
    constexpr std::string_view kTexts[] = {"OK",
                                           "end of file reached",
                                           "no such file",
                                           "permission denied",
                                           "general failure",
                                           "bad message",
                                           "no connection",
                                           "connection lost",
                                           "unsupported"};
    // Codes 0 to 8 have a text, so 4 gives "general failure"; from 9 on the result is empty.
    return status < std::size(kTexts) ? kTexts[status] : "";
}

std::string FormatFileTime(std::int64_t millis, std::string_view pattern, bool asUtc,
                           bool exactDaylightRules) {
    DateTimeParts time;
    UnixMillisToParts(millis, time);
    if (!asUtc) {
        UtcToLocalTimeParts(time, exactDaylightRules);
    }
    std::string text;
    for (pattern = pattern.empty() ? "MM/dd/yyyy HH:mm:ss" : pattern; !pattern.empty();) {
        // "MM/dd" falls into "MM", "/" and "dd". In the last run nothing differs from its first
        // character, and substr then takes all that is left.
        const std::string_view run = pattern.substr(0, pattern.find_first_not_of(pattern[0]));
        text += FormatRun(run, time);
        pattern.remove_prefix(run.size());
    }
    return text;
}
