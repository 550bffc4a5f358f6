// The engine of the MLLPServer component: HL7 messages both ways with many clients.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "mllp/DaemonConnectionEx.h"

// Adds MLLP to a TCP daemon: one set of settings for the whole server, and properties of the
// single connections, reached by id. The inline accessors go through At, which finds the
// connection and passes the call to it or to its session and receiver. The base class hands
// control back through the overrides for connecting, disconnecting and arriving data. While
// earliestDeadline_ still lies ahead, no connection can have run out of time to receive.
class MLLPServer final : public TcpDaemon {
public:
    void Init() override;

    [[nodiscard]] int SendMessage(int id);
    int DoEvents() override;

    int GetVersion() const { return settings_.values.version; }
    [[nodiscard]] int SetVersion(int version) { return settings_.SetVersion(version, *this); }

    // --- The properties of a connection. The id must name one. ---
    bool IsConnected(int id) { return At(id).IsTransportUp(); }
    const char* GetConnectionId(int id) { return At(id).IdText(); }
    int GetInputData(int id, std::string_view& bytes);
    [[nodiscard]] int SetInputData(int id, std::string_view bytes);
    const char* GetInputFile(int id) { return At(id).session.InputFile().Data(); }
    [[nodiscard]] int SetInputFile(int id, const char* name);
    const char* GetConnectionLocalAddress(int id) { return At(id).GetLocalAddress(); }
    int GetOutputData(int id, std::string_view& bytes);
    // The text belongs to the connection's receiver, so copy it before the name is set again or
    // the connection goes.
    const char* GetOutputFile(int id) { return At(id).session.Receiver().outputFile.Data(); }
    [[nodiscard]] int SetOutputFile(int id, const char* name);
    const char* GetRemoteHost(int id) { return At(id).GetRemoteHost(); }
    int GetRemotePort(int id) { return At(id).GetRemotePort(); }
    int GetConnectionTimeout(int id) { return At(id).GetTimeout(); }
    void SetConnectionTimeout(int id, int seconds) { At(id).SetTimeout(seconds, true); }

    const SettingTable& GetSettingTable() const override;

private:
    std::unique_ptr<DaemonConnection> CreateConnection() override;
    void OnConnected(int id, int code, const char* text) override;
    void OnDisconnected(int id, int code, const char* text) override;
    void OnConnectionData(DaemonConnection& connection, std::string_view bytes,
                          bool endOfLine) override;

    // The cast relies on each connection being a DaemonConnectionEx, so CreateConnection must make
    // nothing else.
    DaemonConnectionEx& At(int id) { return static_cast<DaemonConnectionEx&>(*FindConnection(id)); }
    void NoteReceiveDeadline(const MllpSession& session);
    void CheckReceiveTimeouts();

    MllpSettings settings_;
    // No connection's receive deadline is earlier.
    std::uint64_t earliestDeadline_ = kNever;
};
