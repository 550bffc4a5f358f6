// The events of the two MLLP components, beside those of the sockets.
#pragma once

#include "net/server/DaemonEvents.h"

// One event in its two forms.
struct MllpEvent {
    constexpr explicit MllpEvent(const EventType& type)
        : client(type), server(WithConnectionId(type)) {}

    EventType client;
    EventType server;
};

namespace mllp_events {

inline constexpr MllpEvent kAckIn({"AckIn", {{"Ack", EventParameterKind::Integer}}});
inline constexpr MllpEvent kAckOut({"AckOut", {{"Ack", EventParameterKind::IntegerInOut}}});
inline constexpr MllpEvent kEndTransfer(EventType{"EndTransfer"});
inline constexpr MllpEvent kStartTransfer(EventType{"StartTransfer"});
inline constexpr MllpEvent kTransfer({"Transfer",
                                      {{"BytesTransferred", EventParameterKind::Int64},
                                       {"Text", EventParameterKind::Bytes}}});

}  // namespace mllp_events
