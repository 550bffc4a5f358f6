#include "auth/AuthText.h"
#include "auth/NtlmBuffer.h"
#include "auth/TaggedFields.h"
#include "auth/TokenDump.h"
#include "runtime/codec/Escapes.h"

namespace {

constexpr std::size_t kVersionLength = 8;

enum class Form { Narrow, Wide, Hex };

Form TextForm(std::uint32_t flags) {
    return (flags & NtlmFlag::kUnicode) != 0 ? Form::Wide : Form::Narrow;
}

std::string Line(std::string_view label, std::string_view data, Form form) {
    ByteString value(data);
    if (data.empty() || (form == Form::Wide && value.Utf16LeToUtf8() != 0)) {
        return {};
    }
    return '\t' + std::string(label) + ": " +
           (form == Form::Hex ? HexText(data) : std::string(value.View())) + "\r\n";
}

std::string VersionLine(const NtlmView& message, std::size_t offset, std::size_t headLength) {
    if (headLength < offset + kVersionLength) {
        return {};
    }
    const auto number = [&](int at, int size) {
        return static_cast<int>(message.ReadLittleEndian(offset + at, size));
    };
    return FormatText("\tOS Version: Version %d.%d (Build %d); NTLM Current Revision %d\r\n",
                      number(0, 1), number(1, 1), number(2, 2), number(7, 1));
}

std::string TargetTypeName(std::uint32_t type) {
    static constexpr const char* kNames[] = {
        nullptr, "1 (Server name)", "2 (Domain name)", "3 (DNS server name)", "4 (DNS domain name)",
        nullptr, nullptr,           "7 (Timestamp)"};
    return type < std::size(kNames) && kNames[type] != nullptr ? kNames[type]
                                                               : std::to_string(type);
}

void DumpTargetInfo(const NtlmView& pairs, std::string& trace) {
    trace += "\tTarget Information: ";
    for (std::size_t at = 0; pairs.ReadLittleEndian(at, 2) != 0;) {
        const std::uint32_t length = pairs.ReadLittleEndian(at + 2, 2);
        trace += "Type: " + TargetTypeName(pairs.ReadLittleEndian(at, 2)) + ", Data: ";
        trace += pairs.ReadBytes(at + 4, length);
        trace += '\t';
        at += 4 + length;
    }
    trace += "\r\n";
}

void DumpNegotiate(const NtlmView& message, std::string& trace) {
    namespace At = NtlmAt::Negotiate;
    trace += FormatText("\tNTLM Message Type: Negotiate\r\n\tFlags: 0x%x\r\n",
                        message.ReadLittleEndian(At::kFlags));
    trace +=
        VersionLine(message, At::kVersion, message.PayloadStart({At::kDomain, At::kWorkstation}));
    trace += Line("Supplied Domain", message.ReadSecurityBuffer(At::kDomain), Form::Narrow);
    trace +=
        Line("Supplied Workstation", message.ReadSecurityBuffer(At::kWorkstation), Form::Narrow);
}

void DumpChallenge(const NtlmView& message, std::string& trace) {
    namespace At = NtlmAt::Challenge;
    const std::uint32_t flags = message.ReadLittleEndian(At::kFlags);
    trace += FormatText("\tNTLM Message Type: Challenge\r\n\tFlags: 0x%x\r\n", flags);
    trace += Line("Target Name", message.ReadSecurityBuffer(At::kTargetName), TextForm(flags));
    trace += Line("Challenge", message.ReadBytes(At::kChallenge, 8), Form::Hex);
    if ((flags & NtlmFlag::kHasReserved) != 0) {
        trace += Line("Reserved", message.ReadBytes(At::kReserved, 8), Form::Hex);
    }
    const std::string_view targetInfo = message.ReadSecurityBuffer(At::kTargetInfo);
    if ((flags & NtlmFlag::kTargetInfo) != 0 && !targetInfo.empty()) {
        DumpTargetInfo(NtlmView(targetInfo), trace);
    }
    if ((flags & NtlmFlag::kVersion) != 0) {
        trace += VersionLine(message, At::kVersion, message.Length());
    }
}

void DumpAuthenticate(const NtlmView& message, std::string& trace) {
    namespace At = NtlmAt::Authenticate;
    trace += "\tNTLM Message Type: Authenticate\r\n";
    // The head of old clients ends before the session key.
    const std::size_t headLength = message.PayloadStart(
        {At::kLmResponse, At::kNtResponse, At::kDomain, At::kUser, At::kWorkstation});
    const bool hasFlags = headLength >= At::kVersion;
    const std::uint32_t flags = hasFlags ? message.ReadLittleEndian(At::kFlags) : 0;
    if (hasFlags) {
        trace += FormatText("\tFlags: 0x%x\r\n", flags);
        trace += VersionLine(message, At::kVersion, headLength);
    }
    trace += Line("Domain Name", message.ReadSecurityBuffer(At::kDomain), TextForm(flags));
    trace += Line("User", message.ReadSecurityBuffer(At::kUser), TextForm(flags));
    trace += Line("Workstation", message.ReadSecurityBuffer(At::kWorkstation), TextForm(flags));
    trace += Line("LM/LMv2 Response", message.ReadSecurityBuffer(At::kLmResponse), Form::Hex);
    trace += Line("NTLM/NTLMv2 Response", message.ReadSecurityBuffer(At::kNtResponse), Form::Hex);
    if (hasFlags) {
        trace += Line("Session Key", message.ReadSecurityBuffer(At::kSessionKey), Form::Hex);
    }
}

void DumpNtlmMessage(std::string_view token, std::string& trace) {
    trace += FormatText("Found NTLM token:\r\n\tLength: %d\r\n", static_cast<int>(token.size()));
    trace += FormatText("\tNTLMSSP Signature: %s\r\n", std::string(token.substr(0, 8)).c_str());
    const NtlmView message(token);
    switch (message.Type()) {
        case NtlmMessageType::Negotiate:
            return DumpNegotiate(message, trace);
        case NtlmMessageType::Challenge:
            return DumpChallenge(message, trace);
        case NtlmMessageType::Authenticate:
            return DumpAuthenticate(message, trace);
    }
}

}  // namespace

void NtlmDumpToken(std::string_view token, std::string& trace) {
    if (token.empty()) {
        trace += "Token is empty.\r\n";
        return;
    }
    if (token.starts_with("NTLMSSP")) {
        DumpNtlmMessage(token, trace);
    } else if (IsApplicationElement(token)) {
        DumpGssToken(token, trace);
    } else {
        trace += "Unknown token type.\r\n";
    }
    if (ByteString raw; raw.AppendBase64(token.data(), std::ssize(token), true) == 0) {
        trace += "\tRaw Data: " + std::string(raw.View()) + "\r\n";
    }
}

void TraceInputToken(std::string_view token, std::string& trace) {
    if (token.empty()) {
        trace += "Generating negotiate data.\r\n";
        return;
    }
    trace += "Input token - ";
    NtlmDumpToken(token, trace);
    trace += "Generating authentication data.\r\n";
}

void TraceGeneratedToken(std::string_view token, std::string& trace) {
    if (!token.empty()) {
        trace += "Generated token - ";
        NtlmDumpToken(token, trace);
    }
}
