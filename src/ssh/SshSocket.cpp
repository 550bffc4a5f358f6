#include "ssh/SshSocket.h"

#include "runtime/SettingTable.h"

void SshSocket::RequestClose(const Failure& reason) {
    if (IsSocketOpen() && !closeReason_) {
        closeReason_ = reason;
    }
    CloseIfAsked();
}

void SshSocket::CloseIfAsked() {
    if (closeReason_ && handlers_ == 0) {
        CloseFor(*std::exchange(closeReason_, std::nullopt));
    }
}

void SshSocket::CloseSocket(platform::CloseMode mode) {
    closeReason_.reset();
    ProtocolClient::CloseSocket(mode);
}

const SettingTable& SshSocket::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FieldSetting<&SshSocket::usesPlatformDsa_>("UsePlatformDSAProvider", "False",
                                                   "Only stored: the library checks DSA itself"),
    };
    static const SettingTable kTable{"SSH sockets", kRows, &ProtocolClient::GetSettingTable()};
    return kTable;
}
