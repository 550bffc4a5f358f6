#include "auth/AuthText.h"
#include "auth/TaggedFields.h"
#include "auth/TokenDump.h"
#include "runtime/codec/Escapes.h"

namespace {

constexpr std::string_view kSpnegoOid = "1.3.6.1.5.5.2";
constexpr int kApReq = 14, kKrbError = 30;

int ReadText(DerReader& reader, ByteString& text) {
    std::string_view content;
    RETURN_IF_ERROR(reader.ReadContent(kGeneralStringTag, content));
    text.Clear();
    return text.AppendAnsiAsUtf8(std::string(content).c_str());
}

int DumpOptions(const TaggedFields& request, std::string& trace, const char* indent) {
    std::string_view bits;
    RETURN_IF_ERROR(request.GetContent(2, DerTag::kBitString, bits));
    if (bits.size() < 4) {
        trace += FormatText("%sAPOptions: Unknown\r\n", indent);
        return 0;
    }
    const char first = bits[bits.size() - 4];
    trace += FormatText("%sAPOptions: use-session-key(%d) mutual-required(%d) ", indent,
                        (first & 0x40) != 0, (first & 0x20) != 0);
    trace += HexText(bits) + "\r\n";
    return 0;
}

int DumpTicket(const TaggedFields& ticket, std::string& trace, const char* indent) {
    std::int32_t number;
    RETURN_IF_ERROR(ticket.GetInteger(0, number));
    trace += FormatText("%sTicket: \r\n%s\tTkt-vno: %d\r\n", indent, indent, number);
    ByteString text;
    DerReader reader(ticket.Element(1));
    RETURN_IF_ERROR(ReadText(reader, text));
    trace += FormatText("%s\tRealm: %s\r\n", indent, text.Data());

    TaggedFields name;
    RETURN_IF_ERROR(ticket.GetFields(2, name));
    RETURN_IF_ERROR(name.GetInteger(0, number));
    trace += FormatText("%s\tPrincipal Name: type(%d)\r\n", indent, number);
    RETURN_IF_ERROR(name.GetList(1, reader));
    while (!reader.AtEnd()) {
        RETURN_IF_ERROR(ReadText(reader, text));
        trace += FormatText("%s\t\tName: %s\r\n", indent, text.Data());
    }
    return 0;
}

// The frame of a first token (RFC 2743, section 3.1): the mechanism, and what follows it.
int EnterFrame(std::string_view token, ByteString& oid, DerReader& inner) {
    DerElement frame;
    RETURN_IF_ERROR(DerReader(token).Read(frame));
    inner = DerReader(frame.content);
    return inner.ReadOid(oid);
}

int DumpMechanismToken(std::string_view token, std::string& trace) {
    static constexpr const char* kKinds[] = {"Kerberos KRB_AP_REQ token:\r\n",
                                             "Kerberos KRB_AP_REP token:\r\n",
                                             "Kerberos KRB_ERROR token:\r\n"};
    trace += FormatText("\t\tFound mech token, length is %d. ", static_cast<int>(token.size()));
    if (!IsApplicationElement(token)) {
        trace += "\r\n";
        return 0;
    }
    ByteString oid;
    DerReader inner;
    RETURN_IF_ERROR(EnterFrame(token, oid, inner));
    if (!oid.Equals(kKerberosOid)) {
        trace += FormatText("\t\tUnknown mech token, OID is %s\r\n", oid.Data());
        return 0;
    }
    DerElement tokenId;  // its two bytes look like an empty element
    RETURN_IF_ERROR(inner.Read(tokenId));
    if (tokenId.tag < 1 || tokenId.tag > std::size(kKinds)) {
        trace += FormatText("Unknown type(%d)\r\n", tokenId.tag);
        return 0;
    }
    trace += kKinds[tokenId.tag - 1];
    return DumpKerberosMessage(inner.Rest(), trace, "\t\t\t");
}

int DumpNegTokenInit(std::string_view der, std::string& trace) {
    TaggedFields fields;
    RETURN_IF_ERROR(fields.Parse(der));
    if (fields.Has(0)) {
        trace += "\t\tFound mech types: \r\n";
        DerReader list;
        RETURN_IF_ERROR(fields.GetList(0, list));
        for (ByteString oid; !list.AtEnd();) {
            RETURN_IF_ERROR(list.ReadOid(oid));
            trace += FormatText("\t\t\t%s\r\n", oid.Data());
        }
    }
    if (!fields.Has(2)) {
        return 0;
    }
    std::string_view token;
    RETURN_IF_ERROR(fields.GetOctets(2, token));
    return DumpMechanismToken(token, trace);
}

}  // namespace

int DumpGssToken(std::string_view token, std::string& trace) {
    trace += "Found GSS-API token:\r\n";
    ByteString oid;
    DerReader inner;
    RETURN_IF_ERROR(EnterFrame(token, oid, inner));
    trace += FormatText("\tOID: %s\r\n", oid.Data());
    if (!oid.Equals(kSpnegoOid)) {
        trace += "Unknown token OID.";
        return 0;
    }
    trace += "\tFound SPNEGO token. ";
    DerElement choice;
    RETURN_IF_ERROR(inner.Read(choice));
    if (choice.tag == DerTag::ContextConstructed(0)) {
        trace += "Init token (NegTokenInit):\r\n";
        return DumpNegTokenInit(choice.content, trace);
    }
    trace += choice.tag == DerTag::ContextConstructed(1)
                 ? "Response token (NegTokenTarg).\r\n"
                 : FormatText("Unknown token type (%d).\r\n", choice.tag);
    return 0;
}

// "NSG" stays: hosts may compare the texts.
int DumpKerberosMessage(std::string_view message, std::string& trace, const char* indent) {
    if (message.empty()) {
        return 0;
    }
    TaggedFields fields, inner;
    std::int32_t number;
    RETURN_IF_ERROR(fields.Parse(message));
    RETURN_IF_ERROR(fields.GetInteger(0, number));
    trace += FormatText("%sPvno : %d\r\n", indent, number);
    RETURN_IF_ERROR(fields.GetInteger(1, number));
    if (number != kApReq) {
        trace += number == kKrbError ? "NSG Type : KRB-ERROR (30)\r\n"
                                     : FormatText("\t\tNSG Type : Unknown (%d)\r\n", number);
        return 0;
    }
    trace += FormatText("%sNSG Type : AP-REQ (14)\r\n", indent);
    RETURN_IF_ERROR(DumpOptions(fields, trace, indent));
    RETURN_IF_ERROR(fields.GetFields(3, inner));
    RETURN_IF_ERROR(DumpTicket(inner, trace, indent));
    RETURN_IF_ERROR(fields.GetFields(4, inner));
    RETURN_IF_ERROR(inner.GetInteger(0, number));
    trace += FormatText("%sAuthenticator Encryption Type: %d\r\n", indent, number);
    return 0;
}
