/*
 * Runs the server's event loop on a thread of its own while clients work on others. Serving calls
 * DoEvents until it is destroyed, so handlers are set before it is created and run on its thread,
 * and it must go before the server does. One test sends large messages both ways at once. The
 * other hands connected clients from thread to thread through a pool guarded by a mutex, with
 * replies still outstanding, and finally checks that no descriptor is left over.
 */
#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>

#include "components/internet/MllpHosts.h"

namespace {

// The thread sanitizer beside other work needs a minute and more for a large message.
constexpr int kPatienceSeconds = 600;

// Serves on a thread of its own until it is destroyed.
class Serving {
public:
    explicit Serving(MllpServerHost& server)
        : thread_([this, &server] {
              while (!stop_) {
                  server.DoEvents();
              }
          }) {}
    ~Serving() {
        // The flag is looked at between two calls of DoEvents, so the join lasts until the current
        // call has returned.
        stop_ = true;
        thread_.join();
    }

private:
    // The flag stands before the thread because members are initialised in order, and the thread
    // reads it at once.
    std::atomic<bool> stop_{false};
    std::thread thread_;
};

TEST(MllpThreadsTest, AClientAndAServerTalkAcrossTwoThreads) {
    MllpServerHost server;
    server.Config("UseWindowsMessages=False");
    server.SetNumber(QUORVELEDI_MLLPSERVER_DEFAULT_TIMEOUT, kPatienceSeconds);
    const int port = server.Listen();
    const std::string large = LargeText();
    // No message is complete when the first frame begins, so the large text goes back against the
    // client's large one. At the second frame the list is no longer empty and "small" is sent.
    server.on[QUORVELEDI_MLLPSERVER_ON_START_TRANSFER] = [&](void**) {
        EXPECT_EQ(server.Send(1, server.messages.empty() ? large : "small"), 0);
    };
    server.on[QUORVELEDI_MLLPSERVER_ON_ACK_OUT] = [&](void** parameters) {
        parameters[1] = QUORVELEDI_INT(server.messages.back() == large);
    };
    const Serving serving(server);
    MllpClientHost client;
    client.SetNumber(QUORVELEDI_MLLPCLIENT_TIMEOUT, kPatienceSeconds);
    ASSERT_EQ(client.Connect(port), 0);
    EXPECT_EQ(client.Send(large), 0);
    EXPECT_EQ(client.Send("other"), 670);
    EXPECT_TRUE(client.messages == (Lines{large, "small"}));
}

// The replies arrive while a client lies in the pool, where its creator's waits deliver to it until
// another thread takes it.
TEST(MllpThreadsTest, FourThreadsPassConnectedClientsAround) {
    const auto descriptors = CountDescriptors();
    {
        MllpServerHost server(1);
        server.Echo();
        const int port = server.Listen();
        const Serving serving(server);

        struct Traveller {
            // Version 1 lets Send return before the reply has come, so a client can enter the pool
            // with one reply outstanding.
            MllpClientHost client{1};
            std::size_t sent = 0;
        };
        std::mutex mutex;
        std::deque<std::unique_ptr<Traveller>> pool;
        const auto work = [&] {
            for (int round = 0; round < 200; ++round) {
                std::unique_ptr<Traveller> one;
                // Each thread makes a new client in every tenth round, 20 in its 200 rounds. In
                // the others it takes the oldest from the pool, or skips the round if there is
                // none.
                if (round % 10 == 0) {
                    one = std::make_unique<Traveller>();
                    ASSERT_EQ(one->client.Connect(port), 0);
                } else if (const std::lock_guard lock(mutex); !pool.empty()) {
                    one = std::move(pool.front());
                    pool.pop_front();
                } else {
                    continue;
                }
                ASSERT_TRUE(one->client.IsConnected());
                // The previous thread left without waiting for the last reply. As many replies as
                // messages sent must come in here, whichever thread receives them.
                ASSERT_TRUE(
                    one->client.Until([&] { return one->client.messages.size() == one->sent; }));
                ASSERT_EQ(one->client.Send("m"), 0);
                // After its twelfth message a client does not return to the pool. Its last reply
                // is awaited, and it is destroyed at the end of the round on whichever thread
                // holds it.
                if (++one->sent < 12) {
                    const std::lock_guard lock(mutex);
                    pool.push_back(std::move(one));
                } else {
                    ASSERT_TRUE(one->client.Until(
                        [&] { return one->client.messages.size() == one->sent; }));
                }
            }
        };
        std::thread threads[] = {std::thread(work), std::thread(work), std::thread(work),
                                 std::thread(work)};
        for (std::thread& thread : threads) {
            thread.join();
        }
        // The threads have been joined, so the pool needs no lock. Clients left in it may still
        // lack their last reply.
        for (const auto& one : pool) {
            EXPECT_TRUE(
                one->client.Until([&] { return one->client.messages.size() == one->sent; }));
        }
    }
    EXPECT_EQ(CountDescriptors(), descriptors);
}

}  // namespace
