// The settings of TLS that are lists of names: their checks, and what they mean.
//
// The checks are loose on purpose: hosts have stored values that only just pass. What a list names
// in vain is passed over when it is used.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/ByteString.h"
#include "runtime/TlsSettings.h"

// The trimmed items between the separators, without the empty ones, as views of the list.
std::vector<std::string_view> ListItems(std::string_view list, char separator);

// The checks of a value that is being written; a blank one passes. The first two answer -1.
// `allowed` is kDefaultTls12Groups or kDefaultTls13Groups, whose curves also go without "ecdhe_".
[[nodiscard]] int ValidateGroupList(std::string_view value, std::string_view allowed);
[[nodiscard]] int ValidateTls13SignatureList(std::string_view value);
// 202 with its text.
[[nodiscard]] int ValidateTls12SignatureList(std::string_view value, ByteString& errorText);

// The check of "SSLEnabledCipherSuites" when a connection is made: 202 with its text for the first
// name that the chosen engine doesn't know.
using SuiteNameTest = bool (*)(std::string_view name);
bool IsOwnSuiteName(std::string_view name);
[[nodiscard]] int ValidateCipherSuiteList(std::string_view list, SuiteNameTest isKnown,
                                          ByteString& errorText);

// The pairs of "TLS12SignatureAlgorithms" as they go on the wire: the hash is the high byte.
inline constexpr std::uint8_t kAnyPairCode = 255;  // "all"
std::vector<std::uint16_t> EncodeTls12SignatureAlgorithms(std::string_view list);
// Whether the list names the hash and the signature, though maybe in different items.
bool IsSignaturePairAllowed(std::string_view list, std::string_view hash,
                            std::string_view signature);

// "ALPNExtension" as it goes on the wire: each name that can have one behind its length.
std::string BuildAlpnList(std::string_view list);

// Whether the remote host is sent as server name; addresses are not.
bool IsServerNameHost(std::string_view host);
