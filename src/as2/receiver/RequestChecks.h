// The rules by which a request is refused. A fault that "ErrorProcessingFlags" allows only leaves
// its bit in the status.
#pragma once

#include <string_view>

#include "as2/receiver/IncomingRequest.h"
#include "as2/receiver/ReceiverOptions.h"
#include "as2/receiver/Refusal.h"
#include "as2/receiver/payload/PayloadNames.h"

inline constexpr int kIncomingFileFailed = 304;
inline constexpr Failure kReceiptPosted{
    735,
    "WARNING!!! This looks like an AsyncMDN, please ensure your partner is posting to the correct "
    "URL."};

// Whether we can give the receipt that is asked for.
[[nodiscard]] Verdict CheckReceiptOptions(const ReceiverOptions& options, IncomingRequest& request);

// A warning also gives a line for the log.
[[nodiscard]] Verdict CheckFileName(const ReceiverOptions& options,
                                    const payload_names::PayloadName& name, bool isTaken,
                                    IncomingRequest& request, std::string_view& logLine);

// For a certificate, DER, that only the message itself has brought.
[[nodiscard]] Verdict CheckUnknownSigner(const ReceiverOptions& options, std::string_view signer);

[[nodiscard]] Verdict CheckPartnerAndSecurity(const ReceiverOptions& options,
                                              const Protection& protection,
                                              std::string_view as2From, std::string_view as2To);

// Gives a failure of the decoder the code, text and bits that hosts and partners know.
Refusal MapDecodingFailure(const ReceiverOptions& options, Refusal failure);
Refusal MissingData();
