// Where sockets leave their notifications, and where every wait sleeps.
//
// Each instance of a network component has one mailbox, which all its socket objects share. A wait
// delivers the messages of its own mailbox and also those of the other instances that the same
// thread created, so that a client and a server can work on one thread. Once another thread has
// held a mailbox it is private for good, and so are those that a child process inherits.
#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <vector>

namespace platform {

// Each is queued at most once at a time for one number, Own once with each value.
enum class Event : std::uint8_t { Read, Write, Accept, Connect, Close, Timer, Own };

struct Message {
    Event event;
    std::uint32_t error = 0;
    std::intptr_t value = 0;  // of an Own message: whatever its sender means by it
};

class Receiver {
public:
    virtual void HandleMessage(const Message& message) = 0;

protected:
    ~Receiver() = default;
};

// What has changed on a watched descriptor. It is told once, and not again while it lasts.
struct Readiness {
    bool readable;
    bool writable;
    bool urgent;
    bool ended;  // the peer has closed its side, or there is an error
};

// Turns the readiness of a descriptor into messages. It may post, and do nothing else.
class Source {
public:
    virtual void OnReady(const Readiness& readiness) = 0;

protected:
    ~Source() = default;
};

// Owned through a shared_ptr, since a delivery may destroy the instance that it belongs to.
class Mailbox : public std::enable_shared_from_this<Mailbox> {
public:
    // A handler that blocks lets the next one run inside it, so peers could choose the depth of the
    // stack. At this depth a mailbox serves only the connection that waits, and accepts no more.
    static constexpr int kMaxNesting = 32;

    Mailbox();
    Mailbox(const Mailbox&) = delete;
    Mailbox& operator=(const Mailbox&) = delete;
    ~Mailbox();

    // A recursive lock; where several threads are involved, only the holder calls the rest.
    void Hold();
    void Release();
    // Whether a delivery, or a call besides the present one, is under way.
    bool IsInNestedCall() const { return holds_ > 1 || deliveries_ > 0; }

    // A new number for each connection, never used again and never 0. The mailbox keeps the owner
    // of the receiver, if one is given, until the number is removed.
    std::uint64_t Add(Receiver& receiver, std::shared_ptr<void> owner = nullptr);
    // Its messages, queued and later ones, are dropped.
    void Remove(std::uint64_t number);
    // Tells the source about the descriptor until that is closed or the number removed. 0 or errno.
    // A descriptor that is watched already changes over to this number.
    int Watch(int descriptor, std::uint64_t number, Source& source);
    void Unwatch(std::uint64_t number);

    void Post(std::uint64_t number, const Message& message);
    // Posts when Ticks() has reached the time.
    void PostAt(std::uint64_t ticks, std::uint64_t number, const Message& message);

    // The waits of other instances pass a private mailbox by.
    void SetPrivate(bool isPrivate) { private_ = isPrivate; }

    // Delivers one message and returns true; without one, sleeps for up to `millis` first.
    // `waiting` is the number of the connection whose wait this is.
    bool Pump(std::uint64_t waiting, bool othersToo, int millis);
    // Delivers one message of this number, if there is one now.
    bool PumpOnly(std::uint64_t number);

private:
    struct Letter {
        std::uint64_t number;
        Message message;
    };
    using Letters = std::list<Letter>;
    struct Entry {
        Receiver* receiver;
        std::shared_ptr<void> owner;
        Source* source = nullptr;
        // One for each event that is not queued. They come with the entry: the system tells of an
        // event only once, and no memory may be missing then.
        Letters unused{};
    };
    using Only = std::optional<std::uint64_t>;
    using Siblings = std::vector<std::weak_ptr<Mailbox>>;
    class Visit;

    static bool IsWanted(const Letter& letter, Only only);
    bool TryHold();
    bool DeliverDue(Only only);
    int SleepLimit(Only only, int millis) const;
    void Collect(int millis);
    void StartRound();
    bool DeliverDueOfSiblings(const Siblings& siblings);
    void CollectWithSiblings(const Siblings& siblings, int millis);

    std::mutex mutex_;
    std::atomic<const void*> holder_{nullptr};
    int holds_ = 0;
    const std::uint64_t creator_;
    std::atomic<bool> takenOver_{false};
    bool private_ = false;
    bool listed_ = false;

    int epoll_ = -1;
    int deliveries_ = 0;
    std::uint64_t lastNumber_ = 0;
    std::unordered_map<std::uint64_t, Entry> entries_;
    Letters queue_;
    // Messages go out in rounds, with a look at the descriptors between two rounds: who posts to
    // itself again and again cannot starve the others. So many at the front are of this round.
    std::size_t due_ = 0;
    std::multimap<std::uint64_t, Letter> timers_;
};

// Makes the mailboxes that a child process inherits private to it. Repeating it is harmless.
void WatchForks();

}  // namespace platform
