// An accepted connection that speaks MLLP.
#pragma once

#include "mllp/MllpSession.h"
#include "net/server/TcpDaemon.h"

class DaemonConnectionEx final : public DaemonConnection {
public:
    DaemonConnectionEx(TcpDaemon& server, const MllpSettings::Values& settings)
        : DaemonConnection(server), session(settings, *this, server) {}

    MllpSession session;

    bool IsSendingFile() const override { return session.IsSendingFile(); }
    bool HasUnsentOutput() const override {
        return session.HasUnsentOutput() || DaemonConnection::HasUnsentOutput();
    }
    // Whether the close has cut off a message on its way to a file.
    bool HasCutFileStream() const { return cutFileStream_; }

private:
    void OnAfterSend() override { session.OnWritable(); }
    bool PostponesClose() override { return session.PostponeClose(); }
    void CloseSocket(platform::CloseMode mode) override {
        cutFileStream_ = session.Receiver().IsWritingFile();
        session.OnClosed();
        DaemonConnection::CloseSocket(mode);
    }

    bool cutFileStream_ = false;
};
