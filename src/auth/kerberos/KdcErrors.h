// The codes of KRB-ERROR (RFC 4120, section 7.5.9).
#pragma once

inline constexpr int kPreauthenticationRequired = 25;
inline constexpr int kReplyTooBigForUdp = 52;

// Both are "UNKNOWN" for a code that we lack.
const char* KdcErrorName(int code);
const char* KdcErrorDescription(int code);
