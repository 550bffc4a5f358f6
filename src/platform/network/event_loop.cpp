/*
 * Queues messages under connection numbers and delivers them to receivers, at most one per pump.
 * Add gives out the number and Watch ties a descriptor to it; epoll readiness then goes to the
 * source, which posts letters to the queue, and DeliverDue hands them to the receiver. Letters and
 * expired timers go out in rounds that StartRound marks off. Mailboxes of one thread find one
 * another through a shared map under its own mutex, and a wait visits its siblings by try-lock.
 */
#include "platform/network/event_loop.h"

#include <poll.h>
#include <pthread.h>
#include <sys/epoll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "platform/system.h"

namespace platform {
namespace {

using MailboxList = std::vector<std::weak_ptr<Mailbox>>;

// The mailboxes by the thread that created them. A list is replaced and never changed, so that a
// wait can walk it without the lock. The map exists only while it has entries: a host may destroy
// instances after static objects have gone.
std::mutex familiesMutex;
std::map<std::uint64_t, std::shared_ptr<const MailboxList>>* families = nullptr;

// Counted, since the system uses the ids of ended threads again.
std::atomic<std::uint64_t> lastThreadNumber{0};
thread_local std::uint64_t threadNumber = 0;
thread_local std::size_t siblingInTurn = 0;

std::uint64_t ThisThread() {
    if (threadNumber == 0) {
        threadNumber = ++lastThreadNumber;
    }
    return threadNumber;
}

// Tells living threads apart and, unlike their numbers, survives a fork.
const void* LockToken() {
    return &threadNumber;
}

// Drops the dead members of a family, and adds the newcomer if there is one.
void RenewFamily(std::uint64_t thread, const std::weak_ptr<Mailbox>& newcomer) {
    const std::lock_guard lock(familiesMutex);
    if (families == nullptr) {
        families = new std::remove_pointer_t<decltype(families)>;
    }
    auto& family = (*families)[thread];
    MailboxList members = family == nullptr ? MailboxList() : *family;
    // An empty newcomer counts as expired, so the same sweep removes it: a family of one dead and
    // one living member, renewed with nothing, keeps one.
    members.push_back(newcomer);
    std::erase_if(members, [](const auto& member) { return member.expired(); });
    if (!members.empty()) {
        family = std::make_shared<const MailboxList>(std::move(members));
        return;
    }
    families->erase(thread);
    if (families->empty()) {
        delete families;
        families = nullptr;
    }
}

std::shared_ptr<const MailboxList> FamilyOfThisThread() {
    const std::lock_guard lock(familiesMutex);
    if (families == nullptr) {
        return nullptr;
    }
    const auto found = families->find(ThisThread());
    return found == families->end() ? nullptr : found->second;
}

}  // namespace

// Holds a sibling for the wait of another instance, if it is open to that and free at once.
class Mailbox::Visit {
public:
    Visit(const std::weak_ptr<Mailbox>& sibling, const Mailbox* visitor) : box_(sibling.lock()) {
        // The try-lock comes last, so a refused sibling is left unlocked, and it does not wait, so
        // two threads cannot block each other here.
        held_ = box_ != nullptr && box_.get() != visitor && !box_->takenOver_ && box_->TryHold();
    }
    Visit(const Visit&) = delete;
    Visit& operator=(const Visit&) = delete;
    ~Visit() {
        if (held_) {
            box_->Release();
        }
    }

    explicit operator bool() const {
        // Asked again under the lock: another thread sets takenOver_ before it waits for the
        // mutex, and the two plain fields may be read by the holder alone.
        return held_ && !box_->takenOver_ && !box_->private_ && box_->deliveries_ < kMaxNesting;
    }
    const std::shared_ptr<Mailbox>& operator->() const { return box_; }

private:
    std::shared_ptr<Mailbox> box_;
    bool held_;
};

Mailbox::Mailbox() : creator_(ThisThread()) {}

// The entries are moved out first, so that an owner's destructor that calls Unwatch or Remove
// finds an empty map instead of one half destroyed.
Mailbox::~Mailbox() {
    // What it owns may call it until the end.
    const auto owned = std::exchange(entries_, {});
    if (epoll_ >= 0) {
        close(epoll_);
    }
    if (listed_) {
        try {
            RenewFamily(creator_, {});
        } catch (const std::bad_alloc&) {
            // The dead member stays listed until the family changes again.
        }
    }
}

// Marks the takeover before locking, so that a visitor which holds the mailbox just now can notice
// it. The mark stays when the foreign thread has released.
void Mailbox::Hold() {
    if (creator_ != ThisThread()) {
        takenOver_ = true;
    }
    if (holder_.load(std::memory_order_relaxed) != LockToken()) {
        mutex_.lock();
        holder_.store(LockToken(), std::memory_order_relaxed);
    }
    ++holds_;
}

bool Mailbox::TryHold() {
    if (holder_.load(std::memory_order_relaxed) != LockToken()) {
        if (!mutex_.try_lock()) {
            return false;
        }
        holder_.store(LockToken(), std::memory_order_relaxed);
    }
    ++holds_;
    return true;
}

void Mailbox::Release() {
    if (--holds_ == 0) {
        // Cleared before the unlock; afterwards it could wipe out the token of the next holder.
        holder_.store(nullptr, std::memory_order_relaxed);
        mutex_.unlock();
    }
}

std::uint64_t Mailbox::Add(Receiver& receiver, std::shared_ptr<void> owner) {
    // Not done in the constructor, where weak_from_this() is still empty. If the renewal throws,
    // listed_ stays false and the next Add tries again.
    if (!listed_) {
        RenewFamily(creator_, weak_from_this());
        listed_ = true;
    }
    Entry entry{&receiver, std::move(owner)};
    for (auto event = static_cast<int>(Event::Read); event <= static_cast<int>(Event::Own);
         ++event) {
        entry.unused.push_back({0, {static_cast<Event>(event)}});
    }
    entries_.emplace(++lastNumber_, std::move(entry));
    return lastNumber_;
}

void Mailbox::Remove(std::uint64_t number) {
    const auto removed = entries_.extract(number);  // whose owner may look for it once more
}

// A descriptor is never taken out of the epoll, which a forked child shares with its parent:
// closing it does that, and a late event finds its number gone.
int Mailbox::Watch(int descriptor, std::uint64_t number, Source& source) {
    if (epoll_ < 0 && (epoll_ = epoll_create1(EPOLL_CLOEXEC)) < 0) {
        return errno;
    }
    epoll_event event{};
    event.events = EPOLLIN | EPOLLOUT | EPOLLPRI | EPOLLRDHUP | EPOLLET;
    event.data.u64 = number;
    // A descriptor that came from another socket is still registered, which gives EEXIST; the
    // change to the new number also makes epoll report its present state again.
    if (epoll_ctl(epoll_, EPOLL_CTL_ADD, descriptor, &event) != 0 &&
        (errno != EEXIST || epoll_ctl(epoll_, EPOLL_CTL_MOD, descriptor, &event) != 0)) {
        return errno;
    }
    entries_.at(number).source = &source;
    return 0;
}

void Mailbox::Unwatch(std::uint64_t number) {
    if (const auto entry = entries_.find(number); entry != entries_.end()) {
        entry->second.source = nullptr;
    }
}

void Mailbox::Post(std::uint64_t number, const Message& message) {
    const auto entry = entries_.find(number);
    if (entry == entries_.end()) {
        return;
    }
    Letters& unused = entry->second.unused;
    // Except for Own, no spare letter means that this event is queued already, and the earlier
    // message stands with its error and value.
    auto letter = std::ranges::find_if(
        unused, [&](const Letter& each) { return each.message.event == message.event; });
    if (letter == unused.end()) {
        const auto isSame = [&](const Letter& queued) {
            return queued.number == number && queued.message.event == message.event &&
                   queued.message.value == message.value;
        };
        if (message.event != Event::Own || std::ranges::any_of(queue_, isSame)) {
            return;
        }
        letter = unused.insert(unused.end(), Letter());
    }
    *letter = {number, message};
    // Moving the node allocates nothing. At the end it lies beyond due_ and so waits for the next
    // round.
    queue_.splice(queue_.end(), unused, letter);
}

void Mailbox::PostAt(std::uint64_t ticks, std::uint64_t number, const Message& message) {
    timers_.emplace(ticks, Letter{number, message});
}

bool Mailbox::Pump(std::uint64_t waiting, bool othersToo, int millis) {
    // With 31 deliveries under way any letter will do, with 32 just those for `waiting`.
    const Only only = deliveries_ < kMaxNesting ? Only() : Only(waiting);
    if (DeliverDue(only)) {
        return true;
    }
    const auto siblings = othersToo ? FamilyOfThisThread() : nullptr;
    if (siblings == nullptr || (siblings->size() == 1 && siblings->front().lock().get() == this)) {
        Collect(SleepLimit(only, millis));
        return DeliverDue(only);
    }
    if (DeliverDueOfSiblings(*siblings)) {
        return true;
    }
    CollectWithSiblings(*siblings, SleepLimit(only, millis));
    return DeliverDue(only) || DeliverDueOfSiblings(*siblings);
}

bool Mailbox::PumpOnly(std::uint64_t number) {
    Collect(0);
    return DeliverDue(number);
}

bool Mailbox::IsWanted(const Letter& letter, Only only) {
    return !only || (letter.number == *only && letter.message.event != Event::Accept);
}

bool Mailbox::DeliverDue(Only only) {
    auto next = queue_.begin();
    // The first due_ letters belong to this round, and unwanted ones keep their place. With due_
    // at 3, numbers 5, 7, 7 and only 7 wanted, the walk passes the 5, takes the first 7 and leaves
    // due_ at 2 for the 5 and the other 7.
    for (std::size_t position = 0; position < due_;) {
        const auto letter = next++;
        if (!IsWanted(*letter, only)) {
            ++position;
            continue;
        }
        --due_;
        const auto entry = entries_.find(letter->number);
        if (entry == entries_.end()) {
            queue_.erase(letter);
            continue;
        }
        // Copied, and the letter put back before the call, so that the handler can post the same
        // event again, which overwrites the letter.
        const Message message = letter->message;
        Letters& unused = entry->second.unused;
        unused.splice(unused.begin(), queue_, letter);
        // Counts down even if the handler throws. This touches the mailbox after the handler has
        // run, so the caller must keep the mailbox alive until then.
        struct Counted {
            int& count;
            ~Counted() { --count; }
        } const delivery{++deliveries_};
        entry->second.receiver->HandleMessage(message);
        return true;
    }
    return false;
}

int Mailbox::SleepLimit(Only only, int millis) const {
    const auto isWanted = [&](const Letter& letter) { return IsWanted(letter, only); };
    if (millis <= 0 || std::ranges::any_of(queue_, isWanted)) {
        return 0;
    }
    if (timers_.empty()) {
        return millis;
    }
    // The unsigned difference turns negative in the cast once the time is past: a timer at 5000
    // gives 300 at tick 4700, and -200, clamped to 0, at 5200.
    const auto left = static_cast<std::int64_t>(timers_.begin()->first - Ticks());
    return static_cast<int>(std::clamp<std::int64_t>(left, 0, millis));
}

void Mailbox::Collect(int millis) {
    epoll_event events[256];
    int count = 0;
    if (epoll_ >= 0) {
        // An interrupted wait returns -1, which skips the loop; the round starts all the same.
        // Events beyond 256 stay with the epoll for the next call.
        count = epoll_wait(epoll_, events, std::size(events), millis);
    } else if (millis > 0) {
        poll(nullptr, 0, millis);
    }
    for (int i = 0; i < count; ++i) {
        const std::uint64_t number = events[i].data.u64;
        const std::uint32_t bits = events[i].events;
        const auto entry = entries_.find(number);
        if (entry != entries_.end() && entry->second.source != nullptr) {
            entry->second.source->OnReady({(bits & EPOLLIN) != 0, (bits & EPOLLOUT) != 0,
                                           (bits & EPOLLPRI) != 0,
                                           (bits & (EPOLLRDHUP | EPOLLHUP | EPOLLERR)) != 0});
        }
    }
    StartRound();
}

void Mailbox::StartRound() {
    while (!timers_.empty() && timers_.begin()->first <= Ticks()) {
        Post(timers_.begin()->second.number, timers_.begin()->second.message);
        timers_.erase(timers_.begin());
    }
    due_ = queue_.size();
}

bool Mailbox::DeliverDueOfSiblings(const Siblings& siblings) {
    // A delivery returns before the increment, so the scan can resume at the same sibling until
    // its round is used up. With three siblings and a turn of 4, the order is 1, 2, 0.
    for (std::size_t tried = 0; tried < siblings.size(); ++tried, ++siblingInTurn) {
        const Visit sibling(siblings[siblingInTurn % siblings.size()], this);
        if (sibling && sibling->DeliverDue({})) {
            return true;
        }
    }
    return false;
}

// Sleeps without holding a sibling, and consumes nothing of theirs meanwhile: another thread may
// take one over at any time.
void Mailbox::CollectWithSiblings(const Siblings& siblings, int millis) {
    // An epoll descriptor can itself be polled and is readable while events wait in it. A mailbox
    // without one contributes -1, which poll ignores.
    std::vector<pollfd> descriptors{{epoll_, POLLIN, 0}};
    std::vector<std::shared_ptr<Mailbox>> watched;  // keeps their descriptors open
    for (const auto& member : siblings) {
        if (const Visit sibling(member, this); sibling) {
            millis = sibling->SleepLimit({}, millis);
            descriptors.push_back({sibling->epoll_, POLLIN, 0});
            watched.push_back(sibling->shared_from_this());
        }
    }
    poll(descriptors.data(), descriptors.size(), millis);
    const auto startRound = [](Mailbox& box, const pollfd& descriptor) {
        descriptor.revents != 0 ? box.Collect(0) : box.StartRound();
    };
    startRound(*this, descriptors[0]);
    for (std::size_t i = 0; i < watched.size(); ++i) {
        // Visited anew after the sleep; if it has been taken over meanwhile, its events stay in
        // its epoll for the new holder.
        if (const Visit sibling(watched[i], this); sibling) {
            startRound(*watched[i], descriptors[i + 1]);
        }
    }
}

// The lock is held across the fork so that the child does not inherit the map in the middle of a
// change. The static makes one registration of many calls.
void WatchForks() {
    // With a new number, the child's thread is not the creator of anything that it inherits.
    [[maybe_unused]] static const int registered =
        pthread_atfork([] { familiesMutex.lock(); }, [] { familiesMutex.unlock(); },
                       [] {
                           threadNumber = 0;
                           familiesMutex.unlock();
                       });
}

}  // namespace platform
