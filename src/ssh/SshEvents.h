// The events of an SSH client.
#pragma once

#include "runtime/EventSink.h"

inline constexpr EventType kSshCustomAuthEvent{"SSHCustomAuth",
                                               {{"Packet", EventParameterKind::TextInOut}}};
inline constexpr EventType kSshKeyboardInteractiveEvent{
    "SSHKeyboardInteractive",
    {{"Name", EventParameterKind::Text},
     {"Instruction", EventParameterKind::Text},
     {"Prompt", EventParameterKind::Text},
     {"Response", EventParameterKind::TextInOut},
     {"EchoResponse", EventParameterKind::Boolean}}};
inline constexpr EventType kSshServerAuthenticationEvent{
    "SSHServerAuthentication",
    {{"HostKey", EventParameterKind::Bytes},
     {"Fingerprint", EventParameterKind::Text},
     {"KeyAlgorithm", EventParameterKind::Text},
     {"CertSubject", EventParameterKind::Text},
     {"CertIssuer", EventParameterKind::Text},
     {"Status", EventParameterKind::Text},
     {"Accept", EventParameterKind::BooleanInOut}}};
inline constexpr EventType kSshStatusEvent{"SSHStatus", {{"Message", EventParameterKind::Text}}};
