#include "ssh/SshCommandClient.h"

#include "runtime/SettingTable.h"
#include "runtime/codec/Escapes.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

int SshCommandClient::Start(std::string_view command) {
    RETURN_IF_ERROR(IsConnected() ? 0 : Logon());
    ClearInterruptRequest();
    StartTimeoutClock();
    outputFilter_ = errorFilter_ = {};
    hasEnded_ = false;
    RETURN_IF_ERROR(OpenSessionChannel(channel_));
    if (!terminalType.empty()) {
        RETURN_IF_ERROR(RequestTerminal(channel_, terminalType, terminalSize, encodedModes_));
    }
    RETURN_IF_ERROR(StartChannelService(channel_, command.empty() ? "shell" : "exec", command));
    return stdInFile_.empty() ? 0 : SendStdInFile(std::exchange(stdInFile_, {}));
}

int SshCommandClient::SendStdIn(std::string_view bytes) {
    NoteTransfer();
    const int code =
        channel_ == nullptr ? ReportFailure(kSshNotConnected) : SendChannelData(channel_, bytes);
    return code == 0
               ? 0
               : ReportFailure(code, JoinPieces({"Could not send std in to executing command: ",
                                                 LastErrorText()}));
}

int SshCommandClient::WaitForEnd() {
    NoteTransfer();
    return Await([this] { return hasEnded_; });
}

int SshCommandClient::SendStdInFile(const std::string& name) {
    File file;
    ByteString path;
    int code = PathToUtf8(name, GetCodePage(), path);
    code = code != 0 ? code : file.OpenRead(path.View());
    if (code != 0) {
        return ReportFailure(code, {"Cannot open file \"", name, "\" for reading."});
    }
    Status({"[StdInFile] Start sending \"", name, "\"."});
    char block[16384];
    for (std::int64_t total = 0, count = 0;;) {
        if (IsInterruptRequested()) {
            ClearInterruptRequest();
            return ReportFailure(kInterrupted.code, "[StdInFile] Interruptd.");
        }
        if (code = file.Read(block, sizeof block, count); code != 0) {
            return ReportFailure(
                code, {"An I/O exception has occurred when reading file \"", name, "\"."});
        }
        if (count == 0) {
            break;
        }
        RETURN_IF_ERROR(SendStdIn({block, static_cast<std::size_t>(count)}));
        total += count;
        Status({"[StdInFile] ", std::to_string(total), " bytes sent for \"", name, "\"."});
    }
    Status({"[StdInFile] Finish sending \"", name, "\"."});
    return 0;
}

int SshCommandClient::OnChannelData(SshChannel& channel, std::string_view bytes) {
    if (&channel == channel_.get()) {
        filtersEscapes ? OnStdOut(outputFilter_.Filter(bytes)) : OnStdOut(bytes);
    }
    return 0;
}

void SshCommandClient::OnChannelExtendedData(SshChannel& channel, std::uint32_t type,
                                             std::string_view bytes) {
    constexpr std::uint32_t kStdErr = 1;
    if (type != kStdErr) {
        const std::string text =
            JoinPieces({"Unexpected channel extended data type: ", std::to_string(type), "."});
        FireError(304, text.c_str());
    } else if (&channel == channel_.get()) {
        filtersEscapes ? OnStdErr(errorFilter_.Filter(bytes)) : OnStdErr(bytes);
    }
}

void SshCommandClient::OnChannelClosed(SshChannel& channel) {
    if (&channel == channel_.get()) {
        hasEnded_ = true;
        if (disconnectsOnClose_) {
            Logoff();
        }
    }
}

// RFC 4254, section 8: a byte and a number for each mode, and 0 at the end.
int SshCommandClient::ConfigTerminalModes(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        ByteReader reader(encodedModes_);
        for (std::uint8_t opcode; (opcode = reader.U8()) != 0;) {
            RETURN_IF_ERROR(reply.AppendAll({reply.IsEmpty() ? "" : ",", std::to_string(opcode),
                                             "=", std::to_string(reader.U32())}));
        }
        return 0;
    }
    SshWriter modes;
    for (const std::string_view item : SplitList(request.value.View())) {
        const std::size_t sign = item.find('=');
        if (sign == item.npos) {
            continue;
        }
        // A number ends at the "=" or "," behind it.
        const auto opcode = static_cast<std::uint8_t>(StrToInt(item.data()));
        if (opcode == 0) {
            break;
        }
        modes.U8(opcode).U32(static_cast<std::uint32_t>(StrToInt64(item.data() + sign + 1)));
    }
    encodedModes_ = modes.U8(0).View();
    return 0;
}

int SshCommandClient::ConfigEncodedModes(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.Assign(HexText(encodedModes_));
    }
    ByteString bytes;
    RETURN_IF_ERROR(bytes.AppendHexDecoded(request.value.Data()));
    encodedModes_ = bytes.View();
    return 0;
}

int SshCommandClient::ConfigStdInFile(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return ReportUnknownSetting(reply);
    }
    if (IsRunning()) {
        return SendStdInFile(request.value.Data());
    }
    stdInFile_ = request.value.View();
    return 0;
}

const SettingTable& SshCommandClient::GetSettingTable() const {
    using Self = SshCommandClient;
    static constexpr SettingRow kRows[] = {
        FieldSetting<&Self::commandEol_>("CommandEOL", "", "Only stored"),
        FieldSetting<&Self::disconnectsOnClose_>("DisconnectOnChannelClose", "False",
                                                 "The end of the command ends the connection"),
        FunctionSetting<&Self::ConfigEncodedModes>("EncodedTerminalModes", "",
                                                   "The modes as they travel, in hex"),
        FunctionSetting<&Self::ConfigStdInFile>(
            "StdInFile", kWriteOnly, "A file for the input of the running or next command"),
        FunctionSetting<&Self::ConfigTerminalModes>("TerminalModes", "",
                                                    "Items opcode=value, separated by commas"),
    };
    static const SettingTable kTable{"SSH commands", kRows, &SshClient::GetSettingTable()};
    return kTable;
}
