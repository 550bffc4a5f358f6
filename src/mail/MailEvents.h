// The events that the mail components share.
#pragma once

#include "runtime/EventSink.h"

namespace mail_events {

using Kind = EventParameterKind;

// The values of every Direction. Only PITrail has the last.
inline constexpr int kSent = 0;
inline constexpr int kReceived = 1;
inline constexpr int kInformation = 2;

inline constexpr EventType kEndTransfer{"EndTransfer", {{"Direction", Kind::Integer}}};
inline constexpr EventType kHeader{"Header", {{"Field", Kind::Text}, {"Value", Kind::Text}}};
inline constexpr EventType kPITrail{"PITrail",
                                    {{"Direction", Kind::Integer}, {"Message", Kind::Text}}};
inline constexpr EventType kStartTransfer{"StartTransfer", {{"Direction", Kind::Integer}}};

}  // namespace mail_events
