/*
 * Drives the library's MLLP server and client through their C interface, for the benchmark to time
 * and weigh. Serve creates a server whose events reach OnServerEvent with a ServerHost as their
 * parameter, and then pumps events until a call fails; the replies are sent from inside that
 * callback. The two client functions connect first and send afterwards, both through CallClient.
 * MeasureClient also pumps events, until CountReplies has seen the reply to each message.
 */
#include "bench/NetBenchHosts.h"

#include <chrono>
#include <cstdio>
#include <fstream>
#include <string_view>

#include "quorveledi.h"

namespace {

struct ServerHost {
    // Null until Create has returned, because Create itself needs the address of this struct. The
    // callback uses it for its calls back into the server.
    void* self;
    std::string outputFile;
};

int OnServerEvent(void* parameter, int event, int, void* values[], int[]) {
    const auto& [self, outputFile] = *static_cast<ServerHost*>(parameter);
    const int id = QUORVELEDI_TO_INT(values[0]);
    if (event == QUORVELEDI_MLLPSERVER_ON_CONNECTED) {
        // Set for each connection as soon as it exists, before its first message can end.
        QuorvelEDI_MLLPServer_Set(self, QUORVELEDI_MLLPSERVER_OUTPUT_FILE, id, outputFile.c_str(),
                                  0);
    }
    if (event != QUORVELEDI_MLLPSERVER_ON_END_TRANSFER) {
        return 0;
    }
    if (!outputFile.empty()) {
        std::printf("peak %.1f\n", PeakMegabytes());
        // The server goes on running, so without the flush the line could stay in the buffer while
        // the benchmark looks for it. Success gives 0, which is also the callback's result.
        return std::fflush(stdout);
    }
    int length = 0;
    const void* bytes =
        QuorvelEDI_MLLPServer_Get(self, QUORVELEDI_MLLPSERVER_OUTPUT_DATA, id, &length, nullptr);
    std::string_view reply(static_cast<const char*>(bytes), static_cast<std::size_t>(length));
    // Kept in a string of its own, because reply may become a view of it and must stay valid until
    // the Set below.
    const std::string peak = reply == "peak" ? std::to_string(PeakMegabytes()) : "";
    // The length decides first: 256 MiB gives "ok", while a message of 1024 bytes is sent back as
    // it is.
    reply = length > 4096 ? "ok" : peak.empty() ? reply : peak;
    QuorvelEDI_MLLPServer_Set(self, QUORVELEDI_MLLPSERVER_INPUT_DATA, id, reply.data(),
                              static_cast<int>(reply.size()));
    int lengths[1] = {};
    // The values of the event are passed on, and the first is still the connection's id, so the
    // reply goes to the sender.
    return QuorvelEDI_MLLPServer_Do(self, QUORVELEDI_MLLPSERVER_DO_SEND, 1, values, lengths,
                                    nullptr);
}

int CountReplies(void* replies, int event, int, void*[], int[]) {
    *static_cast<int*>(replies) += event == QUORVELEDI_MLLPCLIENT_ON_END_TRANSFER ? 1 : 0;
    return 0;
}

// Passes host and port with every method, though only connecting is given a port; the others leave
// it at 0.
int CallClient(void* client, int method, int port = 0) {
    void* arguments[] = {const_cast<char*>("127.0.0.1"), QUORVELEDI_INT(port)};
    int lengths[2] = {};
    return QuorvelEDI_MLLPClient_Do(client, method, 2, arguments, lengths, nullptr);
}

}  // namespace

double PeakMegabytes() {
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;) {
        // Reads the status word by word until the label, whose number is in kB: 20480 gives 20.
        // Without the label the result is 0.
        if (double kilobytes = 0; word == "VmHWM:" && status >> kilobytes) {
            return kilobytes / 1024;
        }
    }
    return 0;
}

int Serve(int port, const std::string& outputFile) {
    ServerHost host{nullptr, outputFile};
    void* self = host.self = QuorvelEDI_MLLPServer_Create(OnServerEvent, &host, nullptr, 0);
    void* request[2] = {const_cast<char*>("MaxConnections=20000")};
    int lengths[2] = {};
    QuorvelEDI_MLLPServer_Do(self, QUORVELEDI_MLLPSERVER_DO_CONFIG, 1, request, lengths, nullptr);
    QuorvelEDI_MLLPServer_Set(self, QUORVELEDI_MLLPSERVER_VERSION, 0,
                              QUORVELEDI_INT(outputFile.empty() ? 1 : 2), 0);
    QuorvelEDI_MLLPServer_Set(self, QUORVELEDI_MLLPSERVER_LOCAL_HOST, 0, "127.0.0.1", 0);
    QuorvelEDI_MLLPServer_Set(self, QUORVELEDI_MLLPSERVER_LOCAL_PORT, 0, QUORVELEDI_INT(port), 0);
    // Comes last, so that the first connection already meets the limit, the version and the
    // address set above. If listening fails, the loop is skipped and the code returned.
    int code =
        QuorvelEDI_MLLPServer_Set(self, QUORVELEDI_MLLPSERVER_LISTENING, 0, QUORVELEDI_INT(1), 0);
    while (code == 0) {
        code = QuorvelEDI_MLLPServer_Do(self, QUORVELEDI_MLLPSERVER_DO_DO_EVENTS, 0, nullptr,
                                        nullptr, nullptr);
    }
    return code;
}

int SendFile(int port, const std::string& file) {
    void* client = QuorvelEDI_MLLPClient_Create(nullptr, nullptr, nullptr, 0);
    QuorvelEDI_MLLPClient_Set(client, QUORVELEDI_MLLPCLIENT_INPUT_FILE, 0, file.c_str(), 0);
    // Does not send when connecting has failed. The peak is printed in either case, and the exit
    // code tells them apart.
    const bool sent = CallClient(client, QUORVELEDI_MLLPCLIENT_DO_CONNECT, port) == 0 &&
                      CallClient(client, QUORVELEDI_MLLPCLIENT_DO_SEND) == 0;
    std::printf("%.1f\n", PeakMegabytes());
    QuorvelEDI_MLLPClient_Destroy(client);
    return sent ? 0 : 1;
}

double MeasureClient(int port, const std::string& message, int count) {
    int replies = 0;
    void* client = QuorvelEDI_MLLPClient_Create(CountReplies, &replies, nullptr, 0);
    QuorvelEDI_MLLPClient_Set(client, QUORVELEDI_MLLPCLIENT_VERSION, 0, QUORVELEDI_INT(1), 0);
    int code = CallClient(client, QUORVELEDI_MLLPCLIENT_DO_CONNECT, port);
    const auto start = std::chrono::steady_clock::now();
    // One message is under way at a time: sent counts from 1, and the inner loop waits until as
    // many replies have ended. It tests before it pumps, since the reply may have come during the
    // send.
    for (int sent = 1; sent <= count && code == 0; ++sent) {
        QuorvelEDI_MLLPClient_Set(client, QUORVELEDI_MLLPCLIENT_INPUT_DATA, 0, message.data(),
                                  static_cast<int>(message.size()));
        code = CallClient(client, QUORVELEDI_MLLPCLIENT_DO_SEND);
        while (code == 0 && replies < sent) {
            code = CallClient(client, QUORVELEDI_MLLPCLIENT_DO_DO_EVENTS);
        }
    }
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    QuorvelEDI_MLLPClient_Destroy(client);
    // After a failure the rate is 0, which cannot become the best of the rounds.
    return code == 0 ? count / time.count() : 0;
}
