/*
 * Puts protocol numbers and raw record bytes into words for logs and events. Numbers are looked up
 * in small tables, and those without a row are mostly shown as "Unknown" with the number. The
 * functions that take apart a hello read all fields first and test the reader once afterwards, so
 * their text is written only after that test. Two styles of suite names exist side by side:
 * CipherSuiteName() and CipherSuiteTableName() differ for TLS 1.3, for anonymous ECDH and for
 * unknown ids.
 */
#include "net/tls/TlsNames.h"

#include <vector>

#include "runtime/ByteReader.h"

namespace {

struct NameRow {
    int number;
    std::string_view name;
};

constexpr NameRow kAlerts[] = {
    {0, "CLOSE_NOTIFY"},
    {10, "UNEXPECTED_MESSAGE"},
    {20, "BAD_RECORD_MAC"},
    {21, "DECRYPTION_FAILED"},
    {22, "RECORD_OVERFLOW"},
    {30, "DECOMPRESSION_FAILURE"},
    {40, "HANDSHAKE_FAILURE"},
    {41, "NO_CERTIFICATE_RESERVED"},
    {42, "BAD_CERTIFICATE"},
    {43, "UNSUPPORTED_CERTIFICATE"},
    {44, "CERTIFICATE_REVOKED"},
    {45, "CERTIFICATE_EXPIRED"},
    {46, "CERTIFICATE_UNKNOWN"},
    {47, "ILLEGAL_PARAMETER"},
    {48, "UNKNOWN_CA"},
    {49, "ACCESS_DENIED"},
    {50, "DECODE_ERROR"},
    {51, "DECRYPT_ERROR"},
    {60, "EXPORT_RESTRICTION_RESERVED"},
    {70, "PROTOCOL_VERSION"},
    {71, "INSUFFICIENT_SECURITY"},
    {80, "INTERNAL_ERROR"},
    {90, "USER_CANCELED"},
    {100, "NO_RENEGOTIATION"},
};

constexpr NameRow kMessages[] = {
    {0, "Hello Request"},      {1, "Client Hello"},         {2, "Server Hello"},
    {4, "New Session Ticket"}, {6, "Hello Retry Request"},  {8, "Encrypted Extensions"},
    {11, "Certificate"},       {12, "Server Key Exchange"}, {13, "Certificate Request"},
    {14, "Server Hello Done"}, {15, "Certificate Verify"},  {16, "Client Key Exchange"},
    {20, "Finished"},
};

constexpr NameRow kContentTypes[] = {
    {20, "ChangeCipherSpecProtocol: ChangeCipherSpec"},
    {21, "Alert"},
    {23, "Application Data Protocol: Application Data"},
};

// TLS 1.3 is left out, so VersionName() reports it as unknown; NameOfAnyVersion() adds it for the
// lines that need it.
constexpr NameRow kVersions[] = {
    {kSsl30, "SSL3.0"}, {kTls10, "TLS1.0"}, {kTls11, "TLS1.1"}, {kTls12, "TLS1.2"}};

constexpr char kSelectedVersion[] = "Selected TLS Version: ";

// Empty without a row.
std::string_view NameOf(int number, std::span<const NameRow> rows) {
    for (const NameRow& row : rows) {
        if (row.number == number) {
            return row.name;
        }
    }
    return {};
}

std::string NameOrNumber(int number, std::span<const NameRow> rows, const char* unknown) {
    const std::string_view name = NameOf(number, rows);
    // The inner parentheses make a std::string first, since two character pointers can't be added.
    // A content type of 99 gives "Unknown SSL Content Type (99)".
    return name.empty() ? unknown + (" (" + std::to_string(number) + ")") : std::string(name);
}

std::string NameOfAnyVersion(TlsVersion version) {
    return version == kTls13 ? "TLS1.3" : VersionName(version);
}

// Whole bytes, and at least two.
std::string WithId(std::string name, std::uint32_t id) {
    name += " (0x";
    // The first shift sets the number of digits: 12 gives four, 20 gives six and 28 gives eight.
    // So 0x2F becomes (0x002f), and 0x010080 becomes (0x010080).
    for (int shift = id >> 24 != 0 ? 28 : id >> 16 != 0 ? 20 : 12; shift >= 0; shift -= 4) {
        name += "0123456789abcdef"[id >> shift & 15];
    }
    return name += ')';
}

template <class Ids>
std::string ListSuites(const Ids& ids, std::string (*nameOf)(std::uint32_t)) {
    std::string line = "Cipher Suites:\r\n    ";
    // Empty for the first name only, so the list has no separator at its end. Without ids just the
    // heading and the indent remain.
    const char* separator = "";
    for (const auto id : ids) {
        line.append(separator).append(nameOf(id));
        separator = ";\r\n    ";
    }
    return line;
}

std::string DescribeRecord(std::string_view record) {
    ByteReader reader(record);
    const int type = reader.U8();
    if (type != static_cast<int>(ContentType::Handshake)) {
        return NameOrNumber(type, kContentTypes, "Unknown SSL Content Type");
    }
    // The type byte has been read already, so one byte less than the header is skipped. The next
    // byte is the type of the handshake message, and only the first message of a record is named.
    reader.Bytes(kRecordHeaderLength - 1);
    return "Handshake Protocol: " + NameOrNumber(reader.U8(), kMessages, "Unknown");
}

// From behind the record header to behind the session id.
void SkipToSuites(ByteReader& hello) {
    // The size of TlsVersion serves as the width of the version field, so the type must stay as
    // wide as that field.
    hello.Bytes(kMessageHeaderLength + sizeof(TlsVersion) + kHelloRandomLength);
    // The session id has a length byte in front and may be empty.
    hello.Field(1);
}

}  // namespace

std::string_view AlertName(Alert description, bool isTls13) {
    // Only TLS 1.3 gives this alert its own name; for older versions its number goes through the
    // table like any other.
    if (description == Alert::EndOfEarlyData && isTls13) {
        return "ENDOFEARLYDATA";
    }
    const std::string_view name = NameOf(static_cast<int>(description), kAlerts);
    return name.empty() ? "UNKOWN_ALERT" : name;  // spelt so: hosts may compare the text
}

std::string VersionName(TlsVersion version) {
    return NameOrNumber(version, kVersions, "Unknown");
}

std::string CipherSuiteName(std::uint32_t id) {
    const char* registered = RegisteredSuiteName(id);
    std::string name = registered == nullptr ? "Unknown" : registered;
    if (constexpr std::string_view kAnonymousEcdh = "TLS_ECDH_anon";
        name.starts_with(kAnonymousEcdh)) {
        // Only the ECDH names are respelt, as in "TLS_ECDH_ANON_WITH_AES_128_CBC_SHA (0xc018)";
        // DH_anon stays as registered.
        name.replace(0, kAnonymousEcdh.size(), "TLS_ECDH_ANON");
    }
    return WithId(std::move(name), id);
}

std::string CipherSuiteTableName(std::uint32_t id) {
    // Suites of TLS 1.3 have 0x13 as their high byte and are reported as unknown here: 0x1301
    // gives "Unknown (4865)".
    const bool isOfTls13 = id >> 8 == 0x13;
    const char* name = isOfTls13 ? nullptr : RegisteredSuiteName(id);
    return name == nullptr ? "Unknown (" + std::to_string(id) + ")" : WithId(name, id);
}

std::string DescribeEnabledVersions(std::uint32_t protocolMask) {
    std::string line = "Enabling TLS versions: ";
    for (TlsVersion version = kTls13; version >= kSsl30; version--) {
        if (HasVersionBits(protocolMask, version)) {
            // SSL 3.0 comes last and gets no space behind it. When it is disabled, the line ends
            // with the space of the version before.
            line.append(NameOfAnyVersion(version)).append(version == kSsl30 ? "" : " ");
        }
    }
    return line;
}

std::string DescribeSelectedVersion(TlsVersion version) {
    return kSelectedVersion + NameOfAnyVersion(version);
}

std::string DescribeCipherSuites(std::span<const std::uint32_t> ids) {
    return ListSuites(ids, CipherSuiteName);
}

int DescribePacket(std::string_view record, std::string_view protectedRecord, bool isOutgoing,
                   ByteString& out) {
    const int length = static_cast<int>(record.size());
    const int protectedLength = static_cast<int>(protectedRecord.size());
    RETURN_IF_ERROR(out.Format("[TLS] %s %s (%d bytes)\r\n", isOutgoing ? "Outgoing" : "Incoming",
                               DescribeRecord(record).c_str(),
                               protectedLength > 0 ? protectedLength : length));
    if (protectedLength > 0) {
        RETURN_IF_ERROR(out.AppendHexDump(protectedRecord.data(), protectedLength));
        RETURN_IF_ERROR(out.AppendFormat("\r\n-----Decrypted (%d bytes)-----\r\n", length));
    }
    return out.AppendHexDump(record.data(), length);
}

int DescribeNegotiatedHello(std::string_view bytes, std::string& versionLine,
                            std::string& suiteLine, int& recordLength) {
    ByteReader reader(bytes);
    reader.U8();
    // This is the version in the record header, not the one inside the hello.
    const TlsVersion version = reader.U16();
    ByteReader hello = reader.Open(2);
    // Counts what follows the record header, and is set even when the call then fails.
    recordLength = static_cast<int>(hello.Rest().size());
    SkipToSuites(hello);
    const std::uint16_t suite = hello.U16();
    if (reader.HasFailed()) {
        return -1;
    }
    versionLine = kSelectedVersion + VersionName(version);
    suiteLine = "Selected Cipher Suite: " + CipherSuiteTableName(suite);
    return 0;
}

int DescribeOfferedSuites(std::string_view bytes, std::string& line) {
    ByteReader reader(bytes);
    reader.Bytes(kRecordHeaderLength);
    SkipToSuites(reader);
    const std::vector<std::uint16_t> ids = reader.U16List(2);
    if (reader.HasFailed()) {
        return -1;
    }
    // Appends to what the caller already has in the line, which stays as it was on failure.
    line += ListSuites(ids, CipherSuiteTableName);
    return 0;
}
