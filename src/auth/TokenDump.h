// Readable accounts of NTLM, SPNEGO and Kerberos tokens, appended to a trace. They take any bytes
// and decide nothing.
#pragma once

#include <string>
#include <string_view>

// Any token, followed by its base64.
void NtlmDumpToken(std::string_view token, std::string& trace);

// Both end at the first error of DER and return it; the text so far stays.
int DumpGssToken(std::string_view token, std::string& trace);
int DumpKerberosMessage(std::string_view message, std::string& trace, const char* indent = "");

// The lines before and after one step of a handshake. Either token may be empty.
void TraceInputToken(std::string_view token, std::string& trace);
void TraceGeneratedToken(std::string_view token, std::string& trace);
