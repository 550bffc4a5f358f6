// The error numbers of the platform path, which are those that hosts of it have always read.
#pragma once

#include <string>

inline constexpr int kPlatformHeadersTooLong = 122;
inline constexpr int kPlatformInternalError = 12004;
inline constexpr int kPlatformUnknownHost = 12007;
inline constexpr int kPlatformCancelled = 12017;
inline constexpr int kPlatformCannotConnect = 12029;
inline constexpr int kPlatformConnectionReset = 12031;
inline constexpr int kPlatformCertificateDate = 12037;
inline constexpr int kPlatformCertificateName = 12038;
inline constexpr int kPlatformUnknownAuthority = 12045;
inline constexpr int kPlatformBadReply = 12152;
inline constexpr int kPlatformRedirectFailed = 12156;
inline constexpr int kPlatformTlsFailed = 12157;

std::string DescribePlatformHttpError(int code);
