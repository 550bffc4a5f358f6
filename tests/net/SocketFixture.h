// A client of the chain that writes down what happens to it, connected to a scripted peer.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "net/ProtocolClient.h"
#include "net/RawSocket.h"

using Lines = std::vector<std::string>;

inline std::string Configure(ObjectBase& object, const std::string& request) {
    const char* reply = nullptr;
    const int code = object.ConfigText(request.c_str(), reply);
    return code == 0 ? reply : "error " + std::to_string(code);
}

template <class Base>
class Recorded : public Base {
public:
    Lines events;
    Lines data;  // a piece that does not end a line ends with "..."
    std::function<void()> onData;
    std::function<void()> onConnected;
    std::function<void()> onOwnMessage;

    [[nodiscard]] bool Until(const std::function<bool()>& condition) {
        return StepUntil([this] { this->DoEvents(); }, condition);
    }

protected:
    int FireConnected(int code, const char* text) override {
        events.push_back("Connected " + std::to_string(code) + " " + text);
        return Call(onConnected);
    }
    int FireDisconnected(int code, const char* text) override {
        events.push_back("Disconnected " + std::to_string(code) + " " + text);
        return 0;
    }
    int FireDataIn(std::string_view bytes, bool endOfLine) override {
        data.push_back(std::string(bytes) + (endOfLine ? "" : "..."));
        Base::FireDataIn(bytes, endOfLine);
        return Call(onData);
    }
    void HandleMessage(const platform::Message& message) override {
        message.event == platform::Event::Own ? (void)Call(onOwnMessage)
                                              : Base::HandleMessage(message);
    }

private:
    static int Call(const std::function<void()>& hook) {
        if (hook) {
            std::function<void()>{hook}();
        }
        return 0;
    }
};

template <class Client>
class SocketFixture : public testing::Test {
protected:
    void StartConnect() {
        ASSERT_EQ(client.SetRemoteHost("127.0.0.1"), 0);
        ASSERT_EQ(client.SetRemotePort(listener.Port()), 0);
        ASSERT_EQ(client.Connect(true), 0);
        peer = listener.Accept();
    }
    void Connect() {
        StartConnect();
        ASSERT_TRUE(client.Until([&] { return client.IsConnected(); }));
        client.events.clear();
    }
    // Runs the step again and again inside the client's waits.
    void WhileWaiting(std::function<void()> step) {
        client.onOwnMessage = [this, step] {
            step();
            client.PostToSelf();
        };
        client.PostToSelf();
    }

    RawSocket listener = RawSocket::Listener();
    RawSocket peer;
    Client client;
};
