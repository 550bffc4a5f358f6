// A client whose received bytes are no replies: they go as they come, or in records of a fixed
// length, to a consumer, or without one to the DataIn event.
#pragma once

#include <string_view>

#include "net/ProtocolClient.h"

class FramedMessageClient : public ProtocolClient {
public:
    class Consumer {
    public:
        virtual int OnMessageData(std::string_view bytes, const char* address, int port) = 0;

    protected:
        ~Consumer() = default;
    };

    FramedMessageClient() { SetPauseAfterReply(false); }

    void Init() override;
    // Borrowed; null for none. Init keeps it.
    void SetConsumer(Consumer* consumer) { consumer_ = consumer; }

protected:
    void OnDataIn(std::string_view bytes, bool endOfLine) override;
    void OnRawData(std::string_view bytes, bool endOfLine) override {
        OnMessageData(bytes, endOfLine);
    }
    virtual void OnMessageData(std::string_view bytes, bool endOfLine);
    int FireDataIn(std::string_view bytes, bool endOfLine) override;

private:
    Consumer* consumer_ = nullptr;
};
