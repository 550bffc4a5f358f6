// The events of the certificate manager.
#pragma once

#include "runtime/EventSink.h"

// Names the kinds of event the certificate manager can raise and fixes, for each, the parameter
// names, their order and their value kinds. The constants hold no state and call nothing: code
// that raises an event has to supply values that fit the list here. Being inline constexpr, each
// is one object shared by the sources that include the header.
inline constexpr EventType kCertChainEvent{"CertChain",
                                           {{"CertEncoded", EventParameterKind::Bytes},
                                            {"CertSubject", EventParameterKind::Text},
                                            {"CertIssuer", EventParameterKind::Text},
                                            {"CertSerialNumber", EventParameterKind::Text},
                                            {"ErrorStatus", EventParameterKind::Integer},
                                            {"InfoStatus", EventParameterKind::Integer}}};

// Begins with the same four parameters as kCertChainEvent, in the same order; only what follows
// differs, one Integer instead of the two status numbers.
inline constexpr EventType kCertListEvent{"CertList",
                                          {{"CertEncoded", EventParameterKind::Bytes},
                                           {"CertSubject", EventParameterKind::Text},
                                           {"CertIssuer", EventParameterKind::Text},
                                           {"CertSerialNumber", EventParameterKind::Text},
                                           {"HasPrivateKey", EventParameterKind::Integer}}};

inline constexpr EventType kKeyListEvent{"KeyList",
                                         {{"KeyContainer", EventParameterKind::Text},
                                          {"KeySpec", EventParameterKind::Integer},
                                          {"Algorithm", EventParameterKind::Text},
                                          {"KeyLength", EventParameterKind::Integer}}};

inline constexpr EventType kStoreListEvent{"StoreList", {{"StoreName", EventParameterKind::Text}}};
