// The failures of our own engine.
#pragma once

#include "net/TlsChannel.h"
#include "runtime/Errors.h"

// The record failures below carry this value too. It stands alone because HandleAlert makes the
// text from the name of the alert received.
inline constexpr int kTlsRecordRefused = 286;

// Besides a client's bad first byte, this reports too many bytes after close_notify.
inline constexpr Failure kNotTls{276, "Unrecognized SSL packet data received."};
// It shares its code with kNotTls, so only the text tells the two apart.
inline constexpr Failure kClosedInHandshake{276,
                                            "Remote host disconnected during SSL negotiation."};
inline constexpr Failure kNoCommonVersion{
    276,
    "Error during handshake: The client and server cannot communicate, because they do not "
    "possess a common algorithm."};
inline constexpr Failure kSsl3Disabled{
    276, "Client wants SSL3 protocol and it's disabled, or both SSL3 and TLS1 are disabled"};
inline constexpr Failure kNoClientCertificate{
    276, "Client did not send any certificates and SSLAuthenticateClients is true"};
inline constexpr Failure kNoClientDhKey{276,
                                        "Client has no certificate and didn't provide DH keys"};
// That signature ties the ephemeral key to the certificate; without it anyone could have sent the
// key.
inline constexpr Failure kBadKeyExchangeSignature{276, "Failed to verify key exchange signature"};
inline constexpr Failure kBadCertificateVerify{276,
                                               "Could not verify certificate verify signature"};

// Raised by the first record received, not when the engine is made.
inline constexpr Failure kNoVersionEnabled{278, "No supported protocol versions enabled"};
inline constexpr Failure kUnknownContentType{278, "SSL data packet with unknown Content Type"};
inline constexpr Failure kSsl2Message{278, "SSL 2.0 not supported"};
inline constexpr Failure kSsl2Hello{278, "SSL2 not supported"};
inline constexpr Failure kShortChallenge{278, "SSL2 ClientHello challenge too short"};
inline constexpr Failure kNoCommonCompression{278, "Could not agree on a compression method"};
inline constexpr Failure kNoCommonSuite{278, "Could not agree on a cipher suite"};
inline constexpr Failure kOnlyTls13{278,
                                    "Could not agree on tls version. Only tls 1.3 is accepted."};
inline constexpr Failure kNoNamedCurve{278, "Only named curves are supported"};
// In this exchange the client encrypts the secret with the key from the certificate, so no other
// kind of key will do.
inline constexpr Failure kNoRsaKey{278,
                                   "Public Key Encryption only supported with RSA certificates"};
inline constexpr Failure kFixedDhKey{
    278, "Certificates with Fixed Diffie-Hellman keys not supported at this time"};

inline constexpr Failure kNoOwnChain{279, "Could not get certificate chain for our certificate"};

inline constexpr Failure kBadRecordPadding{286, "Invalid padding found in encrypted packet"};
inline constexpr Failure kBadRecordMac{286, "Invalid MAC found in encrypted packet"};
// A protected record holds at least its authentication tag; a shorter one would give a negative
// length of text.
inline constexpr Failure kShortAeadRecord{286, "AEAD encrypted packet is too short."};
// Finished covers all messages before it, so a mismatch means that the two sides saw different
// handshakes or hold different keys.
inline constexpr Failure kBadFinished{286, "Could not verify the Finished message received"};
// The bound itself passes: 1023 bits are too few, 1024 are enough.
inline constexpr Failure kWeakPrime{
    286,
    "Received a weak ephemeral Diffie-Hellman key (less than 1024 bits) in Server Key Exchange "
    "handshake message."};
