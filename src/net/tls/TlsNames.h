// The texts in which both engines describe their work: versions, suites, alerts and records.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "net/tls/TlsProtocol.h"
#include "runtime/ByteString.h"

std::string_view AlertName(Alert description, bool isTls13);
// Of a version in a record header or a hello, where TLS 1.3 never stands.
std::string VersionName(TlsVersion version);

// Null for an unknown id. Ids of SSL 2.0 have three bytes.
const char* RegisteredSuiteName(std::uint32_t id);
// Name and id, as our own engine logs them, and as the platform path does.
std::string CipherSuiteName(std::uint32_t id);
std::string CipherSuiteTableName(std::uint32_t id);

// Lines of our own engine.
std::string DescribeEnabledVersions(std::uint32_t protocolMask);
std::string DescribeSelectedVersion(TlsVersion version);
std::string DescribeCipherSuites(std::span<const std::uint32_t> ids);
// What "LogSSLPackets" shows of a record with its header. `protectedRecord` is the same record as
// it travels, and empty when it has no protection.
[[nodiscard]] int DescribePacket(std::string_view record, std::string_view protectedRecord,
                                 bool isOutgoing, ByteString& out);

// Lines of the platform path, from bytes that start with the record of a ServerHello or of a
// ClientHello. -1 when they are too few. `recordLength` is without the header.
[[nodiscard]] int DescribeNegotiatedHello(std::string_view bytes, std::string& versionLine,
                                          std::string& suiteLine, int& recordLength);
[[nodiscard]] int DescribeOfferedSuites(std::string_view bytes, std::string& line);
