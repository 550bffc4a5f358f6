#include "ssh/transport/SshPacketLog.h"

#include <algorithm>

#include "runtime/SecretString.h"
#include "runtime/text/TextHelpers.h"
#include "ssh/SshProtocol.h"
#include "ssh/SshWire.h"

namespace {

constexpr struct MessageName {
    int type;
    const char* name;
} kNames[] = {
    {1, "SSH_MSG_DISCONNECT"},
    {2, "SSH_MSG_IGNORE"},
    {3, "SSH_MSG_UNIMPLEMENTED"},
    {4, "SSH_MSG_DEBUG"},
    {5, "SSH_MSG_SERVICE_REQUEST"},
    {6, "SSH_MSG_SERVICE_ACCEPT"},
    {20, "SSH_MSG_KEXINIT"},
    {21, "SSH_MSG_NEWKEYS"},
    {30, "SSH_MSG_KEXDH_INIT"},
    {31, "SSH_MSG_KEXDH_REPLY"},
    {32, "SSH_MSG_KEX_DH_GEX_INIT"},
    {33, "SSH_MSG_KEX_DH_GEX_REPLY"},
    {34, "SSH_MSG_KEX_DH_GEX_REQUEST"},
    {50, "SSH_MSG_USERAUTH_REQUEST"},
    {51, "SSH_MSG_USERAUTH_FAILURE"},
    {52, "SSH_MSG_USERAUTH_SUCCESS"},
    {53, "SSH_MSG_USERAUTH_BANNER"},
    {60, "SSH_MSG_USERAUTH_PK_OK  SSH_MSG_USERAUTH_INFO_REQUEST"},
    {61, "SSH_MSG_USERAUTH_INFO_RESPONSE"},
    {63, "SSH_MSG_USERAUTH_GSSAPI_EXCHANGE_COMPLETE"},
    {64, "SSH_MSG_USERAUTH_GSSAPI_ERROR"},
    {65, "SSH_MSG_USERAUTH_GSSAPI_ERRTOK"},
    {66, "SSH_MSG_USERAUTH_GSSAPI_MIC"},
    {80, "SSH_MSG_GLOBAL_REQUEST"},
    {81, "SSH_MSG_REQUEST_SUCCESS"},
    {82, "SSH_MSG_REQUEST_FAILURE"},
    {90, "SSH_MSG_CHANNEL_OPEN"},
    {91, "SSH_MSG_CHANNEL_OPEN_CONFIRMATION"},
    {92, "SSH_MSG_CHANNEL_OPEN_FAILURE"},
    {93, "SSH_MSG_CHANNEL_WINDOW_ADJUST"},
    {94, "SSH_MSG_CHANNEL_DATA"},
    {95, "SSH_MSG_CHANNEL_EXTENDED_DATA"},
    {96, "SSH_MSG_CHANNEL_EOF"},
    {97, "SSH_MSG_CHANNEL_CLOSE"},
    {98, "SSH_MSG_CHANNEL_REQUEST"},
    {99, "SSH_MSG_CHANNEL_SUCCESS"},
    {100, "SSH_MSG_CHANNEL_FAILURE"},
};

// Leaves the reader at the secret strings that end the message; false when it has none.
bool SkipToSecrets(ByteReader& reader) {
    const std::uint8_t type = reader.U8();
    if (type == ssh_message::kAuthResponse) {
        reader.U32();
        return true;
    }
    if (type != ssh_message::kAuthRequest) {
        return false;
    }
    reader.Text();  // the user
    reader.Text();  // the service
    const bool isPassword = reader.Text() == "password";
    reader.Flag();
    return isPassword;
}

// What is no string, as a token of GSS-API, is masked whole.
void MaskSecrets(ByteString& payload) {
    ByteReader reader(payload.View());
    if (!SkipToSecrets(reader)) {
        return;
    }
    while (!reader.Rest().empty()) {
        const std::string_view rest = reader.Rest();
        const std::string_view text = reader.Text();
        const std::string_view secret = reader.HasFailed() ? rest : text;
        std::fill_n(payload.Data() + (secret.data() - payload.Data()), secret.size(), '*');
    }
}

}  // namespace

void AppendPacketDump(std::string_view bytes, std::string& line) {
    ByteString dump;
    if (dump.AppendHexDump(bytes.data(), std::ssize(bytes)) != 0) {
        throw std::bad_alloc();
    }
    line.append("\r\n").append(dump.View());
}

std::string DescribeSshPacket(std::string_view payload, bool outgoing, bool dump) {
    const int type = TypeOf(payload);
    const MessageName* row = std::ranges::find(kNames, type, &MessageName::type);
    std::string line = JoinPieces({"[SSH] ", outgoing ? "Outgoing" : "Incoming", " packet type (",
                                   std::to_string(type), ")", PaddingAfterType(type),
                                   row == std::end(kNames) ? "Unknown" : row->name, "."});
    if (dump) {
        SecretString masked(payload);
        MaskSecrets(masked);
        AppendPacketDump(masked.View(), line);
    }
    return line;
}
