// The failures that stores and the certificate manager share.
#pragma once

#include "platform/system.h"
#include "runtime/ObjectBase.h"

inline constexpr int kStoreNotOpened = 271;
inline constexpr int kCertificateNotFound = 272;
inline constexpr std::uint32_t kBadEncodingNumber = 0x80092002;  // a published system number

inline constexpr Failure kWrongStoreType{kStoreNotOpened,
                                         "The certificate store could not be opened (0x80092002)."};
inline constexpr Failure kSystemStoreNotOpened{kStoreNotOpened,
                                               "The certificate store could not be opened."};
inline constexpr Failure kNoSuchSubject{kCertificateNotFound, "Cannot find specified certificate."};
inline constexpr Failure kTokenNotSupported{
    278, "The SecurityKey store type is not supported for this operation."};
inline constexpr Failure kNothingSelected{
    144, "No certificate selected.  Please select a certificate first."};

// "text (error 0x5)."
inline int ReportSystemFailure(ObjectBase& object, const Failure& failure, std::uint32_t number) {
    platform::SetError(number);
    object.SetErrorTextWithLastError(failure.text);
    object.SetLastErrorCode(failure.code);
    return failure.code;
}

// For a result that brings no text: that of an earlier failure must not pass for its own.
inline int ReportResult(ObjectBase& object, int code, std::string_view text = {}) {
    return code == 0 ? 0 : object.ReportFailure(code, text);
}

// For a result of another object, whose text it takes over.
inline int ReportResultOf(ObjectBase& object, const ObjectBase& source, int code) {
    return ReportResult(object, code, source.LastErrorText());
}
