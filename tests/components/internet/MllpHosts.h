// The two MLLP components as a host sees them, each with a record of its events.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "components/ComponentHost.h"
#include "net/RawSocket.h"

using Lines = std::vector<std::string>;

inline std::string Frame(std::string_view content) {
    return "\x0B" + std::string(content) + "\x1C\r";
}
inline const std::string kAck = Frame("\x06");
inline const std::string kNak = Frame("\x15");

inline std::ptrdiff_t CountDescriptors() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

// The descriptor under which this process has the file open; -1 without one.
inline int DescriptorOf(const std::string& path) {
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        if (std::error_code gone; std::filesystem::equivalent(entry, path, gone)) {
            return std::stoi(entry.path().filename());
        }
    }
    return -1;
}

// What the two have in common. `on` holds further handlers, by event.
class MllpHost : public ComponentHost {
public:
    std::map<int, std::function<void(void** parameters)>> on;
    Lines messages;
    Lines errors;          // the code and the text
    Lines disconnections;  // likewise

    std::string Config(const std::string& request) {
        const int code = Call(2, request);
        return code == 0 ? static_cast<const char*>(second) : "error " + std::to_string(code);
    }
    void DoEvents() { CallWith(doEvents_); }
    [[nodiscard]] bool Until(const std::function<bool()>& condition) {
        return StepUntil([this] { DoEvents(); }, condition);
    }

protected:
    MllpHost(const ComponentExports& exports, int doEvents)
        : ComponentHost(exports), doEvents_(doEvents) {}

    static std::string CodeAndText(void** parameters) {
        return std::to_string(QUORVELEDI_TO_INT(parameters[0])) + " " +
               static_cast<const char*>(parameters[1]);
    }
    int Dispatch(int event, void** parameters) {
        if (const auto found = on.find(event); found != on.end()) {
            std::function{found->second}(parameters);
        }
        return 0;
    }

private:
    int doEvents_;
};

class MllpClientHost : public MllpHost {
public:
    explicit MllpClientHost(int version = 2)
        : MllpHost(EXPORTS_OF(MLLPClient), QUORVELEDI_MLLPCLIENT_DO_DO_EVENTS) {
        SetNumber(QUORVELEDI_MLLPCLIENT_VERSION, version);
        handler = [this](int event, void** parameters) {
            if (event == QUORVELEDI_MLLPCLIENT_ON_END_TRANSFER) {
                messages.push_back(Bytes(QUORVELEDI_MLLPCLIENT_OUTPUT_DATA));
            } else if (event == QUORVELEDI_MLLPCLIENT_ON_ERROR) {
                errors.push_back(CodeAndText(parameters));
            } else if (event == QUORVELEDI_MLLPCLIENT_ON_DISCONNECTED) {
                disconnections.push_back(CodeAndText(parameters));
            }
            return Dispatch(event, parameters);
        };
    }

    int Connect(int port, const char* host = "127.0.0.1") {
        return CallWith(QUORVELEDI_MLLPCLIENT_DO_CONNECT, host, port);
    }
    int Disconnect() { return CallWith(QUORVELEDI_MLLPCLIENT_DO_DISCONNECT); }
    bool IsConnected() { return Number(QUORVELEDI_MLLPCLIENT_CONNECTED) != 0; }
    int Send(std::string_view content) {
        SetBytes(QUORVELEDI_MLLPCLIENT_INPUT_DATA, content);
        return CallWith(QUORVELEDI_MLLPCLIENT_DO_SEND);
    }
};

class MllpServerHost : public MllpHost {
public:
    explicit MllpServerHost(int version = 2)
        : MllpHost(EXPORTS_OF(MLLPServer), QUORVELEDI_MLLPSERVER_DO_DO_EVENTS) {
        SetNumber(QUORVELEDI_MLLPSERVER_VERSION, version);
        handler = [this](int event, void** parameters) {
            if (event == QUORVELEDI_MLLPSERVER_ON_END_TRANSFER) {
                messages.push_back(Output(QUORVELEDI_TO_INT(parameters[0])));
            } else if (event == QUORVELEDI_MLLPSERVER_ON_ERROR) {
                errors.push_back(CodeAndText(parameters + 1));
            } else if (event == QUORVELEDI_MLLPSERVER_ON_DISCONNECTED) {
                disconnections.push_back(CodeAndText(parameters + 1));
            } else if (event == QUORVELEDI_MLLPSERVER_ON_CONNECTED) {
                lastId = QUORVELEDI_TO_INT(parameters[0]);
            }
            return Dispatch(event, parameters);
        };
    }

    int lastId = 0;

    // Answers the port.
    int Listen(const char* address = "127.0.0.1") {
        EXPECT_EQ(Set(QUORVELEDI_MLLPSERVER_LOCAL_HOST, address), 0);
        EXPECT_EQ(SetNumber(QUORVELEDI_MLLPSERVER_LISTENING, 1), 0) << LastError();
        return Port();
    }
    int Port() { return Number(QUORVELEDI_MLLPSERVER_LOCAL_PORT); }
    int Count() { return Number(QUORVELEDI_MLLPSERVER_CONNECTION_COUNT); }
    // A scripted client, whose id is then lastId.
    RawSocket Join(RawSocket client = RawSocket::Open()) {
        lastId = 0;
        client.Connect(Port());
        EXPECT_TRUE(Until([&] { return lastId != 0; }));
        return client;
    }
    std::string Output(int id) { return Bytes(QUORVELEDI_MLLPSERVER_OUTPUT_DATA, id); }
    int Disconnect(int id) { return CallWith(QUORVELEDI_MLLPSERVER_DO_DISCONNECT, id); }
    int Send(int id, std::string_view content) {
        SetBytes(QUORVELEDI_MLLPSERVER_INPUT_DATA, content, id);
        return CallWith(QUORVELEDI_MLLPSERVER_DO_SEND, id);
    }
    // Sends every message back, behind "re:".
    void Echo() {
        on[QUORVELEDI_MLLPSERVER_ON_END_TRANSFER] = [this](void** parameters) {
            const int id = QUORVELEDI_TO_INT(parameters[0]);
            EXPECT_EQ(Send(id, "re:" + Output(id)), 0) << LastError();
        };
    }
};
