// The rows that SMTP and HTMLMailer share.
#pragma once

#include "components/internet/MailRows.h"
#include "mail/smtp/SMTP.h"

namespace sender_rows {

using namespace mail_rows;

template <int kType>
constexpr PropertyRow RecipientList(int id, const char* name) {
    return Property<&SMTP::GetRecipientText<kType>, &SMTP::SetRecipients<kType>>(
        id, name, "The recipients of this type, separated by commas or semicolons");
}
template <auto kField, auto kSetter = &SMTP::SetText<kField>>
constexpr PropertyRow MessageField(int id, const char* name, const char* summary) {
    return Property<&SMTP::GetField<kField>, kSetter>(id, name, summary);
}
template <auto kField>
constexpr PropertyRow MessageNumber(int id, const char* name, const char* summary) {
    return MessageField<kField, &SMTP::SetNumber<kField>>(id, name, summary);
}

constexpr PropertyRow SmtpMechanism(int id) {
    return Mechanism(id,
                     "0 LOGIN, 1 CRAM-MD5, 2 NTLM, 4 PLAIN, 6 GSSAPI, 7 XOAUTH2; the first two "
                     "only with User and Password");
}
constexpr PropertyRow Command(int id) {
    return WriteOnlyProperty<&SMTP::SetCommand>(id, "Command",
                                                "Sends the text as it is, and checks the reply");
}
constexpr PropertyRow From(int id) {
    return MessageField<&MailMessage::from, &SMTP::SetFrom>(id, "From", "The sender");
}
constexpr PropertyRow ReplyTo(int id) {
    return MessageField<&MailMessage::replyTo, &SMTP::SetReplyTo>(id, "ReplyTo",
                                                                  "Where answers go");
}
constexpr PropertyRow Subject(int id) {
    return MessageField<&MailMessage::subject, &SMTP::SetSubject>(id, "Subject", "The subject");
}
constexpr PropertyRow ReturnReceiptTo(int id) {
    return MessageField<&MailMessage::returnReceiptTo>(id, "ReturnReceiptTo",
                                                       "Who is told of the delivery");
}
constexpr PropertyRow DispositionNotificationTo(int id) {
    return MessageField<&MailMessage::dispositionNotificationTo>(
        id, "DispositionNotificationTo", "Who is told that the message was read");
}
constexpr PropertyRow Importance(int id) {
    return MessageNumber<&MailMessage::importance>(id, "Importance",
                                                   "0 none, 1 High, 2 Normal, 3 Low");
}
constexpr PropertyRow Priority(int id) {
    return MessageNumber<&MailMessage::priority>(id, "Priority",
                                                 "0 none, 1 Normal, 2 Urgent, 3 Non-Urgent");
}
constexpr PropertyRow Sensitivity(int id) {
    return MessageNumber<&MailMessage::sensitivity>(
        id, "Sensitivity", "0 none, 1 Personal, 2 Private, 3 Company-Confidential");
}
constexpr PropertyRow MessageDate(int id) {
    return Property<&SMTP::GetMessageDate, &SMTP::SetMessageDate>(
        id, "MessageDate", "The Date header; with *, as it starts, the time of sending");
}
constexpr PropertyRow MessageId(int id) {
    return Property<&SMTP::GetMessageId, &SMTP::SetText<&MailMessage::messageId>>(
        id, "MessageId",
        "With *, as it starts, each message gets a new one, which it then reads as");
}
constexpr PropertyRow OtherHeaders(int id) {
    return Property<&SMTP::GetOtherHeaders, &SMTP::SetOtherHeaders>(
        id, "OtherHeaders", "Further header lines; behind a first CR LF they replace all others");
}
constexpr MethodRow Disconnect(int id) {
    return Method<&SMTP::Run<SmtpAction::Disconnect>>(id, "Disconnect", {},
                                                      "Sends QUIT and closes");
}
constexpr MethodRow ProcessQueue(int id) {
    return Method<&SMTP::ProcessQueue>(
        id, "ProcessQueue", {"folder"},
        "Sends the queued files of the folder, the oldest first, up to the first failure");
}
constexpr MethodRow Reset(int id) {
    return Method<&SMTP::Reset>(id, "Reset", {},
                                "Closes, and restores the settings of connection and protocol; "
                                "account, recipients and texts stay");
}
constexpr MethodRow ResetHeaders(int id) {
    return Method<&SMTP::Run<SmtpAction::ResetHeaders>>(
        id, "ResetHeaders", {}, "Empties the recipients and the fields of the message");
}

inline constexpr char kSendSummary[] =
    "Sends the message; without a connection it opens one, and closes it after a success";
inline constexpr char kQueueSummary[] = "Writes the message into a queue folder";

}  // namespace sender_rows
