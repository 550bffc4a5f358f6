// The jobs of the MLLP components.
#include <list>
#include <mutex>

#include "components/whole/UsedInstance.h"
#include "peers/ScriptedPeer.h"

namespace {

// For one job, whose instance may hold its connection while another one works.
class MllpPeer {
public:
    explicit MllpPeer(Ending ending) : ending_(ending) {}

    int Port() const { return peer_.Port(); }
    std::string Received() {
        const std::lock_guard lock(mutex_);
        return received_;
    }

private:
    // Reads frame by frame, each up to the bytes 1C 0D that end it in MLLP; empty text means that
    // the client has gone. The lock covers only the append, so Received need not wait for the next
    // frame.
    void Serve(const peers::ScriptedPeer::Connection& client) {
        for (std::string frame; !(frame = client.ReadThrough("\x1C\r")).empty();) {
            {
                const std::lock_guard lock(mutex_);
                received_ += frame;
            }
            if (ending_ == Ending::Cut) {
                return;
            }
            if (ending_ != Ending::Silence) {
                // The answer is a frame around one byte, 06 for an acknowledgement or 15 for a
                // refusal.
                client.Send(ending_ == Ending::Refused ? "\x0B\x15\x1C\r" : "\x0B\x06\x1C\r");
            }
        }
    }

    const Ending ending_;
    std::mutex mutex_;
    std::string received_;
    // Declared last, as its callback uses the members above.
    peers::ScriptedPeer peer_{{.onConnection = [this](auto& client) { Serve(client); }}};
};

class MllpOtherSide final : public OtherSide {
public:
    // Needs a Begin before it, since the list starts out empty.
    int Port() const override { return peers_.back().Port(); }
    void Begin(Ending ending) override {
        constexpr std::size_t kMostAtOnce = 4;  // the clients of older ones are gone
        // Each job gets a peer with a port and an ending of its own, so older connections keep the
        // ending they began with. The fifth peer pushes out the first.
        peers_.emplace_back(ending);
        if (peers_.size() > kMostAtOnce) {
            peers_.pop_front();
        }
    }
    std::string Received() override { return peers_.back().Received(); }

private:
    // A list builds the peers in place and never moves them, which their mutex and the captured
    // `this` forbid.
    std::list<MllpPeer> peers_;
};

}  // namespace

// Every job connects to a new peer, which is why RemotePort differs each time.
UsedComponent UsedMllpClient() {
    return {
        .name = "MLLPClient",
        .basics = {"Disconnect()", "Config(TimeoutInMilliseconds=False)", "Timeout=60",
                   "Connect(127.0.0.1, {port})"},
        .jobs = {{"a file", {"InputFile={folder}/a.hl7", "Send()"}},
                 {"data", {"InputData=MSH|for B", "Send()"}},
                 {"a file that is not there", {"InputFile={folder}/none", "Send()"}, true}},
        .files = {{"a.hl7", "MSH|for A"}},
        .start = [] { return std::make_unique<MllpOtherSide>(); },
        .ownEachTime = {"LocalPort", "RemotePort", "setting LocalPort", "setting SocketHandle"},
        .lastAnswers = {"InputData"},  // it lies behind a file that is written after it
    };
}

// Port 0 lets the system choose, so LocalPort differs between instances. The second job's address
// is reserved for documentation, so listening there fails on a new instance too.
UsedComponent UsedMllpServer() {
    return {
        .name = "MLLPServer",
        .basics = {"LocalHost=127.0.0.1", "LocalPort=0"},
        .jobs = {{"listen", {"Listening=1", "Shutdown()"}},
                 {"listen where nobody can", {"LocalHost=192.0.2.1", "Listening=1"}, true}},
        .ownEachTime = {"LocalPort", "setting LocalPort"},
    };
}
