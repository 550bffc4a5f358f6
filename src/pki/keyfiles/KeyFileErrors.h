// The failures of reading and writing key files. Those of malformed DER come from the DER codec.
#pragma once

#include "runtime/Errors.h"

inline constexpr int kKeyFileRefused = 271;     // an algorithm, or a cost, that we don't take
inline constexpr int kKeyFileMalformed = 280;   // of the SSH formats and XML
inline constexpr int kKeyNotPrivate = 290;      // nothing to write into a private key file
inline constexpr int kKeyBagUnreadable = 500;   // of PKCS#12: as a rule, a wrong password
inline constexpr int kKeyFileOtherForm = 1424;  // not this format, or a key that it can't carry

// A name that leads nowhere can't be told from content that is none.
inline constexpr Failure kStoreNotFound{kKeyFileRefused,
                                        "The certificate store could not be opened (0x2)."};
inline constexpr Failure kStoreNotRecognised{
    kKeyFileRefused, "The certificate store could not be opened: its form is not known."};
inline constexpr Failure kStoreIsBareKey{
    kKeyFileRefused,
    "The certificate store could not be opened: it is a private key as bare DER, not as PEM."};
inline constexpr Failure kStoreFileUnreadable{kKeyFileRefused,
                                              "The certificate store could not be opened (0x5)."};
inline constexpr Failure kWrongStorePassword{
    kKeyFileRefused, "The certificate store could not be opened (Wrong password)."};
inline constexpr Failure kWrongPuttyPassword{
    kKeyFileMalformed, "Error decoding key: The specified password is not correct."};
