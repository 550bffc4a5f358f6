// "SSLEnabledCipherSuites" on the platform path: CALG names, separated by semicolons.
//
// A name belongs to one class: exchange, signature, cipher or hash. Where the list names members of
// a class, a suite must use one of them. The few names of kinds of keys narrow nothing.
#pragma once

#include <string_view>
#include <vector>

#include "platform/security/secure_channel.h"

// In any letter case. False for an unknown name.
bool AlgorithmIdFromName(std::string_view name, platform::AlgorithmId& id);
bool IsAlgorithmName(std::string_view name);

// The first 32 known names.
std::vector<platform::AlgorithmId> BuildAlgorithmList(std::string_view text);
bool IsSuiteListed(std::span<const platform::AlgorithmId> list,
                   const platform::SuiteAlgorithms& suite);
