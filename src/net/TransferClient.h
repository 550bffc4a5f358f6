// A protocol client that reports the progress of its blocking sends, and whose server answers each
// of them.
#pragma once

#include <cstdint>

#include "net/ProtocolClient.h"

class TransferClient : public ProtocolClient {
protected:
    int OnTransfer(std::int64_t bytesSent) override { return OnTransferProgress(bytesSent, 0); }

    bool NeedsFarewell() const override { return false; }

    // So many bytes of the present send are out. A result other than 0 ends the send.
    virtual int OnTransferProgress(std::int64_t /*bytesSent*/, int code) { return code; }
};
