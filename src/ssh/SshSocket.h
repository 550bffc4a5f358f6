// The socket under an SSH client, and the way of its events to the host: a close that a handler
// asks for takes effect when the handler has returned.
#pragma once

#include <optional>

#include "net/ProtocolClient.h"
#include "runtime/ScopedValue.h"

class SshSocket : public ProtocolClient {
public:
    // RaiseEvent, and then the close that the handler has asked for.
    template <class... Arguments>
    int Raise(const EventType& type, Arguments&&... arguments) {
        int result = 0;
        {
            const ScopedValue counted(handlers_, handlers_ + 1);
            result = RaiseEvent(type, std::forward<Arguments>(arguments)...);
        }
        CloseIfAsked();
        return result;
    }

    const SettingTable& GetSettingTable() const override;

protected:
    // `reason`, if it has a code, is what the running operation is to answer.
    void RequestClose(const Failure& reason);
    virtual void CloseFor(const Failure& reason) = 0;
    void CloseSocket(platform::CloseMode mode) override;

private:
    void CloseIfAsked();

    int handlers_ = 0;
    std::optional<Failure> closeReason_;
    bool usesPlatformDsa_ = false;
};
