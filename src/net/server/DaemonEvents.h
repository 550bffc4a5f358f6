// The events of a listener. All but ConnectionRequest start with the ConnectionId, which is 0 in an
// error of the listener itself.
#pragma once

#include "net/NetEvents.h"

// An event of clients, with the ConnectionId in front.
constexpr EventType WithConnectionId(const EventType& type, const char* name = nullptr) {
    EventType result{name == nullptr ? type.name : name,
                     {{"ConnectionId", EventParameterKind::Integer}}};
    for (int i = 0; i < type.ParameterCount(); ++i) {
        result.parameters[i + 1] = type.parameters[i];
    }
    return result;
}

namespace daemon_events {

inline constexpr EventType kConnected = WithConnectionId(kConnectedEvent);
inline constexpr EventType kConnectionRequest{"ConnectionRequest",
                                              {{"Address", EventParameterKind::Text},
                                               {"Port", EventParameterKind::Integer},
                                               {"Accept", EventParameterKind::BooleanInOut}}};
inline constexpr EventType kDataIn = WithConnectionId(kDataInEvent);
inline constexpr EventType kDisconnected = WithConnectionId(kDisconnectedEvent);
inline constexpr EventType kError = WithConnectionId(kErrorEvent);
inline constexpr EventType kLog = WithConnectionId(kLogEvent);
inline constexpr EventType kReadyToSend = WithConnectionId(kReadyToSendEvent);
inline constexpr EventType kSslClientAuthentication =
    WithConnectionId(kSslServerAuthenticationEvent, "SSLClientAuthentication");
inline constexpr EventType kSslConnectionRequest{
    "SSLConnectionRequest",
    {{"ConnectionId", EventParameterKind::Integer},
     {"SupportedCipherSuites", EventParameterKind::Text},
     {"SupportedSignatureAlgs", EventParameterKind::Text},
     {"CertStoreType", EventParameterKind::IntegerInOut},
     {"CertStore", EventParameterKind::BytesInOut},
     {"CertPassword", EventParameterKind::TextInOut},
     {"CertSubject", EventParameterKind::TextInOut}}};
inline constexpr EventType kSslStatus = WithConnectionId(kSslStatusEvent);

}  // namespace daemon_events
