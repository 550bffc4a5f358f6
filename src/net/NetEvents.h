// The events that all network clients have, besides kErrorEvent.
#pragma once

#include "runtime/EventSink.h"

inline constexpr EventType kConnectedEvent{
    "Connected",
    {{"StatusCode", EventParameterKind::Integer}, {"Description", EventParameterKind::Text}}};
inline constexpr EventType kConnectionStatusEvent{"ConnectionStatus",
                                                  {{"ConnectionEvent", EventParameterKind::Text},
                                                   {"StatusCode", EventParameterKind::Integer},
                                                   {"Description", EventParameterKind::Text}}};
inline constexpr EventType kDataInEvent{
    "DataIn", {{"Text", EventParameterKind::Bytes}, {"EOL", EventParameterKind::Boolean}}};
inline constexpr EventType kDisconnectedEvent{
    "Disconnected",
    {{"StatusCode", EventParameterKind::Integer}, {"Description", EventParameterKind::Text}}};
inline constexpr EventType kReadyToSendEvent{"ReadyToSend"};
inline constexpr EventType kSslServerAuthenticationEvent{
    "SSLServerAuthentication",
    {{"CertEncoded", EventParameterKind::Bytes},
     {"CertSubject", EventParameterKind::Text},
     {"CertIssuer", EventParameterKind::Text},
     {"Status", EventParameterKind::Text},
     {"Accept", EventParameterKind::BooleanInOut}}};
inline constexpr EventType kSslStatusEvent{"SSLStatus", {{"Message", EventParameterKind::Text}}};
