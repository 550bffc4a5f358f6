// The engine of the MLLPClient component: HL7 messages both ways over one connection.
#pragma once

#include <string_view>

#include "mllp/MllpSession.h"
#include "net/FramedMessageClient.h"

// Joins the socket of its base to an MLLP session. The public message calls mostly forward to the
// session, and the private overrides carry received bytes, finished sends and closes to it.
// Settings live here and are handed to the session when it is built.
class MLLPClient final : public FramedMessageClient {
public:
    MLLPClient();

    void Init() override;

    [[nodiscard]] int ConnectToServer(const char* host, int port);
    [[nodiscard]] int DisconnectFromServer();
    [[nodiscard]] int SendMessage() { return session_.Send(); }
    int DoEvents() override;

    int GetVersion() const { return settings_.values.version; }
    [[nodiscard]] int SetVersion(int version) { return settings_.SetVersion(version, *this); }
    int GetInputData(std::string_view& bytes);
    [[nodiscard]] int SetInputData(std::string_view bytes) { return session_.SetInputData(bytes); }
    // The pointer belongs to the session's string, so it must not be kept beyond the next change
    // of the name.
    const char* GetInputFile() const { return session_.InputFile().Data(); }
    [[nodiscard]] int SetInputFile(const char* name) { return session_.SetInputFile(name); }
    int GetOutputData(std::string_view& bytes);
    const char* GetOutputFile() { return session_.Receiver().outputFile.Data(); }
    [[nodiscard]] int SetOutputFile(const char* name) {
        return session_.Receiver().outputFile.AssignStr(name);
    }

    // Covers two layers: what the session has yet to hand over, and what the base has yet to send.
    bool HasUnsentOutput() const override;
    const SettingTable& GetSettingTable() const override;

private:
    void OnConnected(int code) override;
    void OnDisconnected(int code) override;
    // Line ends mean nothing to the session, so that flag is dropped.
    void OnMessageData(std::string_view bytes, bool /*endOfLine*/) override {
        session_.OnDataIn(bytes);
    }
    void OnAfterSend() override { session_.OnWritable(); }
    bool PostponesClose() override { return session_.PostponeClose(); }
    void CloseSocket(platform::CloseMode mode) override;
    void LogKeepingError(const char* text);

    // Must stay ahead of session_, whose initializer uses these values; members are built in the
    // order of their declaration.
    MllpSettings settings_;
    MllpSession session_{settings_.values, *this};
};
