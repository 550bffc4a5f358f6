// What the receipt for a request says (RFC 4130, section 7). No value can add a line.
#pragma once

#include <string>
#include <string_view>

#include "as2/receiver/IncomingRequest.h"
#include "as2/receiver/ReceiverOptions.h"

// Empty when the receipt is to carry no MIC.
std::string_view MdnMicAlgorithmName(const ReceiverOptions& options,
                                     const IncomingRequest& request);
// With which it is signed: the strongest digest that the partner names and the host allows for
// signatures, or the host's own choice.
std::string_view ReceiptSignatureDigest(const ReceiverOptions& options,
                                        const IncomingRequest& request);
// Empty when it is not to be signed.
std::string_view MdnSigningProtocol(const ReceiverOptions& options, const IncomingRequest& request);
// The MIC, its algorithm and CR LF; empty without a MIC.
std::string FormatReceivedContentMic(const ReceiverOptions& options,
                                     const IncomingRequest& request);

struct ReceiptTexts {
    std::string Human() const;
    // The host's text follows the fields; after an "@" it takes their place.
    std::string Notification(std::string_view hostText) const;
    // Those of AS2, which stand before the entity's.
    std::string Headers() const;

    const ReceiverOptions& options;
    const IncomingRequest& request;
    std::string_view as2From, as2To, messageId;  // of the request

private:
    std::uint32_t ReportedStatus() const;
    const std::string& Warning() const;
    std::string Disposition() const;
};
