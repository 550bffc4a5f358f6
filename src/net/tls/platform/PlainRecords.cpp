/*
 * Reads handshake messages straight from an unprotected record: HandshakeContent strips the five
 * header bytes, and both public functions step through the rest by three-byte lengths.
 */
#include "net/tls/platform/PlainRecords.h"

#include "runtime/ByteReader.h"

namespace {

std::string_view HandshakeContent(std::string_view bytes) {
    ByteReader record(bytes);
    const auto type = static_cast<ContentType>(record.U8());
    record.U16();
    return type == ContentType::Handshake ? record.Field(2) : std::string_view();
}

}  // namespace

std::optional<HandshakeType> TlsHandshakeMessageType(std::string_view bytes) {
    ByteReader messages(HandshakeContent(bytes));
    const auto first = static_cast<HandshakeType>(messages.U8());
    messages.Field(3);
    // Later messages are read only to prove that they are whole; a length that runs past the end
    // withholds the type.
    while (messages.HasMore()) {
        messages.U8();
        messages.Field(3);
    }
    return messages.HasFailed() ? std::nullopt : std::optional(first);
}

std::string_view FindServerCertificate(std::string_view bytes) {
    ByteReader messages(HandshakeContent(bytes));
    while (messages.HasMore()) {
        const auto type = static_cast<HandshakeType>(messages.U8());
        ByteReader body = messages.Open(3);
        if (type == HandshakeType::Certificate) {
            // The outer length spans the whole certificate list, the inner one its first entry.
            return body.Open(3).Field(3);
        }
    }
    return {};
}
