// The debug log and the escapes of connection transcripts: operations of ObjectBase.
#include <cinttypes>
#include <cstdint>

#include "runtime/ObjectBase.h"
#include "runtime/io/File.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/time/DateTime.h"

namespace {

constexpr std::string_view kEscapedByBackslash = "\\$\"{}[]";

}  // namespace

int FormatLogLinePrefix(const ObjectBase& object, ByteString& prefix, bool local) {
    DateTimeParts now;
    GetUtcTimeParts(now);
    if (local) {
        UtcToLocalTimeParts(now, true);
    }
    // The address tells living objects apart, and stays.
    return prefix.Format("[%" PRIdPTR "][%04d/%02d/%02d %02d:%02d:%02d] ",
                         reinterpret_cast<std::intptr_t>(&object), now.year, now.month, now.day,
                         now.hour, now.minute, now.second);
}

int ObjectBase::WriteDebugLog(std::string_view text) {
    if (logDebugFile_.IsEmpty()) {
        return 0;
    }
    ByteString line;
    RETURN_IF_ERROR(FormatLogLinePrefix(*this, line, true));
    RETURN_IF_ERROR(line.Append(text));
    RETURN_IF_ERROR(line.Append("\r\n"));
    return WriteToDebugFile(line.View());
}

int ObjectBase::WriteDebugDump(std::string_view label, const void* bytes, std::int64_t count) {
    if (logDebugFile_.IsEmpty()) {
        return 0;
    }
    ByteString dump;
    RETURN_IF_ERROR(FormatLogLinePrefix(*this, dump, true));
    RETURN_IF_ERROR(dump.Append("------"));
    RETURN_IF_ERROR(dump.Append(label));
    RETURN_IF_ERROR(dump.Append("------("));
    RETURN_IF_ERROR(dump.AppendInt64(count));
    RETURN_IF_ERROR(dump.Append(" bytes)\r\n"));
    RETURN_IF_ERROR(dump.AppendHexDump(bytes, count, "    "));
    RETURN_IF_ERROR(dump.Append("\r\n"));
    return WriteToDebugFile(dump.View());
}

// One write, so that other writers cannot come between its parts.
int ObjectBase::WriteToDebugFile(std::string_view text) {
    ByteString path;
    RETURN_IF_ERROR(PathToUtf8(logDebugFile_.View(), GetCodePage(), path));
    File file;
    RETURN_IF_ERROR(file.OpenAppend(path.View()));
    return file.Write(text);
}

int ObjectBase::AppendEscapedLogData(std::string_view bytes) {
    if (bytes.empty()) {
        return 0;
    }
    ByteString escaped;
    for (const char byte : bytes) {
        const auto value = static_cast<unsigned char>(byte);
        if ((value < 32 && byte != '\r' && byte != '\n') || value >= 127) {
            const char digits[] = {'\\', static_cast<char>('0' + (value >> 6)),
                                   static_cast<char>('0' + (value >> 3 & 7)),
                                   static_cast<char>('0' + (value & 7))};
            RETURN_IF_ERROR(escaped.Append(digits, sizeof digits));
            continue;
        }
        if (kEscapedByBackslash.find(byte) != std::string_view::npos) {
            RETURN_IF_ERROR(escaped.AppendChar('\\'));
        }
        RETURN_IF_ERROR(escaped.AppendChar(byte));
    }
    return WriteTranscript(escaped.View());
}

int ObjectBase::WriteTranscript(std::string_view /*text*/) {
    return 0;
}
