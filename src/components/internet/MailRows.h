// The properties and methods that the mail components share, each under the component's own id.
#pragma once

#include "components/internet/SocketRows.h"
#include "mail/MailClient.h"
#include "net/NetEvents.h"

namespace mail_rows {

using namespace socket_rows;

// --- The session ---

constexpr PropertyRow Mechanism(int id, const char* summary) {
    return Property<&MailClient::authMechanism, &MailClient::authMechanism>(id, "AuthMechanism",
                                                                            summary);
}
constexpr PropertyRow Session(int id) {
    return Property<&TcpSocket::IsConnected, &TcpSocket::SetConnected>(
        id, "Connected", "True connects and logs in; False closes without a word to the server");
}
constexpr PropertyRow Idle(int id) {
    return Property<&MailClient::IsIdle>(id, "Idle", "No action is running");
}
constexpr PropertyRow LastReply(int id) {
    return Property<&MailClient::GetLastReply>(id, "LastReply", "The server's last line");
}
constexpr PropertyRow LocalFile(int id, const char* summary) {
    return Property<&MailClient::localFile, &MailClient::localFile>(id, "LocalFile", summary);
}
constexpr PropertyRow MailPort(int id) {
    return Property<&TcpSocket::GetRemotePort, &MailClient::SetServerPort>(id, "MailPort",
                                                                           "Port of the server");
}
constexpr PropertyRow MailServer(int id) {
    return Property<&TcpSocket::GetRemoteAddressText, &MailClient::SetServer>(
        id, "MailServer", RemoteHost(id).summary);
}
constexpr PropertyRow MailTimeout(int id) {
    PropertyRow row = Timeout(id);
    row.summary = "Seconds of silence that end an action, 0 for no limit";
    return row;
}
constexpr PropertyRow Password(int id) {
    return Property<&MailClient::GetPassword, &MailClient::SetPassword>(id, "Password",
                                                                        "Password of the login");
}
constexpr PropertyRow User(int id) {
    return Property<&MailClient::GetUser, &MailClient::SetUser>(
        id, "User", "Name of the login: with NTLM DOMAIN\\user, with GSSAPI user@REALM");
}

// --- Headers ---

inline constexpr IndexRange kHeaders =
    Range<&MailClient::GetHeaderCount>("Invalid index (MessageHeaderIndex).");

constexpr PropertyRow HeaderCount(int id, const char* summary) {
    return Property<&MailClient::GetHeaderCount>(id, "MessageHeaderCount", summary);
}
template <auto kSetter = nullptr>
constexpr PropertyRow HeaderField(int id) {
    return IndexedProperty<&MailClient::GetHeaderField, kSetter>(id, "MessageHeaderField", kHeaders,
                                                                 "Name of a header");
}
template <auto kSetter = nullptr>
constexpr PropertyRow HeaderValue(int id) {
    return IndexedProperty<&MailClient::GetHeaderValue, kSetter>(id, "MessageHeaderValue", kHeaders,
                                                                 "Value of a header");
}

// --- Recipients: those of a received message are read only. ---

inline constexpr IndexRange kRecipients =
    Range<&MailClient::GetRecipientCount>("Invalid index (MessageRecipientIndex).");

constexpr PropertyRow ReadOnly(PropertyRow row) {
    row.set = nullptr;
    return row;
}
template <auto kField>
constexpr PropertyRow RecipientField(int id, const char* name, const char* summary) {
    return IndexedProperty<&MailClient::GetRecipientField<kField>,
                           &MailClient::SetRecipientField<kField>>(id, name, kRecipients, summary);
}
constexpr PropertyRow RecipientCount(int id) {
    return Property<&MailClient::GetRecipientCount, &MailClient::SetRecipientCount>(
        id, "MessageRecipientCount", "Number of recipients, of all types");
}
constexpr PropertyRow RecipientAddress(int id) {
    return RecipientField<&MailAddress::address>(id, "MessageRecipientAddress",
                                                 "Address of a recipient");
}
constexpr PropertyRow RecipientName(int id) {
    return RecipientField<&MailAddress::name>(id, "MessageRecipientName", "Its display name");
}
constexpr PropertyRow RecipientOptions(int id) {
    return RecipientField<&MailAddress::extra>(
        id, "MessageRecipientOptions",
        "Parameters of its RCPT command; empty in a received message");
}
constexpr PropertyRow RecipientType(int id) {
    return IndexedProperty<&MailClient::GetRecipientType, &MailClient::SetRecipientType>(
        id, "MessageRecipientType", kRecipients, "0 To, 1 Cc, 2 Bcc");
}

// --- Methods ---

constexpr MethodRow Connect(int id) {
    return Method<&MailClient::ConnectAndLogIn>(id, "Connect", {}, "Connects and logs in");
}
constexpr MethodRow InterruptAction(int id) {
    return Method<&MailClient::InterruptOperation>(
        id, "Interrupt", {}, "From a handler: ends the running action with 301");
}
constexpr MethodRow LocalDate(int id, const char* name) {
    return Method<&MailClient::ConvertDateToLocal>(
        id, name, {"date", "localDate"},
        "The date of a header as MM/dd/yyyy HH:mm:ss in local time");
}

}  // namespace mail_rows
