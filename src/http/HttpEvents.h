// The events of the HTTP client, besides those of net/NetEvents.h.
#pragma once

#include "runtime/EventSink.h"

// The Direction of the three transfer events.
inline constexpr int kHttpUpload = 0;
// Marks the reply's events; bodies that the exchange sends use the other value.
inline constexpr int kHttpDownload = 1;

// A start need not be followed by this event: an upload that an early reply or a lost connection
// cuts short returns before it.
inline constexpr EventType kHttpEndTransferEvent{"EndTransfer",
                                                 {{"Direction", EventParameterKind::Integer}}};
inline constexpr EventType kHttpHeaderEvent{
    "Header", {{"Field", EventParameterKind::Text}, {"Value", EventParameterKind::Text}}};
// Accept is the one parameter in these events that is declared for both ways, so a handler can
// answer through it.
inline constexpr EventType kHttpRedirectEvent{
    "Redirect",
    {{"Location", EventParameterKind::Text}, {"Accept", EventParameterKind::BooleanInOut}}};
inline constexpr EventType kHttpSetCookieEvent{"SetCookie",
                                               {{"Name", EventParameterKind::Text},
                                                {"Value", EventParameterKind::Text},
                                                {"Expires", EventParameterKind::Text},
                                                {"Domain", EventParameterKind::Text},
                                                {"Path", EventParameterKind::Text},
                                                {"Secure", EventParameterKind::Boolean}}};
inline constexpr EventType kHttpStartTransferEvent{"StartTransfer",
                                                   {{"Direction", EventParameterKind::Integer}}};
// Raised when the reply's fields already hold the new status, so a handler that reads them finds
// the values of this event.
inline constexpr EventType kHttpStatusEvent{"Status",
                                            {{"HTTPVersion", EventParameterKind::Text},
                                             {"StatusCode", EventParameterKind::Integer},
                                             {"Description", EventParameterKind::Text}}};
// For a download, BytesTransferred counts what came over the wire, while Text holds the decoded
// bytes. A compressed body of 1000 bytes that unpacks to 4000 ends at 1000, though the Texts add
// up to 4000.
inline constexpr EventType kHttpTransferEvent{"Transfer",
                                              {{"Direction", EventParameterKind::Integer},
                                               {"BytesTransferred", EventParameterKind::Int64},
                                               {"PercentDone", EventParameterKind::Integer},
                                               {"Text", EventParameterKind::Bytes}}};
