// Runs a command or a shell on the server. No component is made of it; a derived class takes its
// output.
#pragma once

#include "ssh/SshClient.h"
#include "ssh/channels/VtEscapeFilter.h"

class SshCommandClient : public SshClient {
public:
    std::string terminalType;  // empty for no terminal
    TerminalSize terminalSize{80, 24};
    bool filtersEscapes = false;

    // Logs on if need be, and starts the command or, without one, a shell. Then sends "StdInFile".
    [[nodiscard]] int Start(std::string_view command);
    [[nodiscard]] int SendStdIn(std::string_view bytes);
    // Until the server closes the channel.
    [[nodiscard]] int WaitForEnd();

    const SettingTable& GetSettingTable() const override;

protected:
    virtual void OnStdOut(std::string_view bytes) = 0;
    virtual void OnStdErr(std::string_view bytes) = 0;
    int OnChannelData(SshChannel& channel, std::string_view bytes) override;

private:
    void OnChannelExtendedData(SshChannel& channel, std::uint32_t type,
                               std::string_view bytes) override;
    void OnChannelClosed(SshChannel& channel) override;
    bool IsRunning() const { return channel_ != nullptr && channel_->IsOpen(); }
    int SendStdInFile(const std::string& name);
    int ConfigTerminalModes(const ConfigSetting& request, ByteString& reply);
    int ConfigEncodedModes(const ConfigSetting& request, ByteString& reply);
    int ConfigStdInFile(const ConfigSetting& request, ByteString& reply);

    SshChannelPtr channel_;
    VtEscapeFilter outputFilter_, errorFilter_;
    std::string commandEol_;
    std::string encodedModes_;
    std::string stdInFile_;
    bool disconnectsOnClose_ = false;
    bool hasEnded_ = false;
};
