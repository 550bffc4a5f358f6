// The failures that several parts of the HTTP client report.
#pragma once

#include "runtime/Errors.h"

// Five of the failures below carry this same number, so the code alone does not tell them apart:
// their texts do.
inline constexpr int kHttpProtocolError = 151;
inline constexpr int kHttpInvalidScheme = 153;
inline constexpr int kHttpProxyLoginFailed = 157;
inline constexpr int kHttp2StreamReset = 162;

inline constexpr Failure kHttpBusy{143, "Busy performing current action."};
inline constexpr Failure kHttpBadRequest{151, "HTTP protocol error. Invalid request."};
inline constexpr Failure kHttpBadReply{151, "HTTP protocol error. Invalid response."};
// Counted against the body after decoding, or against the raw bytes of a redirect's body that is
// read and dropped.
inline constexpr Failure kHttpReplyTooLarge{151, "HTTP protocol error. The response is too large."};
inline constexpr Failure kHttpIdenticalRedirect{
    151, "Attempting to redirect to identical URL.  Aborting connection."};
inline constexpr Failure kHttpNoLocation{
    151, "HTTP protocol error. Expected header 'redirectlocation' was not found."};
inline constexpr Failure kHttpNoServer{152, "No server specified in URL"};
inline constexpr Failure kHttpCannotOpenLocalFile{302, "Can't open local file for writing."};
inline constexpr Failure kHttpTooManyRedirects{310, "There were too many redirects."};
// Also the answer when a whole reply below 300 has come although the request did not go out whole
// and no cause was recorded.
inline constexpr Failure kHttpConnectionClosed{10057, "Connection closed."};

// A text without a number: the code comes from the append that failed.
inline constexpr char kHttpCannotKeepData[] = "Error appending to TransferredData.";
// Follows the text of a refused login.
inline constexpr char kLacksTicket[] =
    " Negotiate got no Kerberos ticket for the user, who must be written with the realm: "
    "user@EXAMPLE.COM.";
