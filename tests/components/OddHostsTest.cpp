// Hosts that pass odd values, or have run out of memory, get an answer and no crash.
#include <gtest/gtest.h>

#include <climits>
#include <cstdlib>
#include <filesystem>
#include <new>

#include "component/Components.h"
#include "component/Exports.h"
#include "components/ComponentHost.h"
#include "pki/stores/OwnStores.h"
#include "runtime/SettingTable.h"

namespace {

// One counter per thread, so allocations on other threads neither use it up nor fail because of
// it.
thread_local int allocationsLeft = -1;  // the one after them fails; negative for none

void* Allocate(std::size_t size) {
    // With 2, two allocations succeed and the third gets null, which leaves -1. From then on the
    // first condition is false, the counter stands still and memory is to be had again, so exactly
    // one allocation fails.
    return allocationsLeft >= 0 && allocationsLeft-- == 0 ? nullptr : std::malloc(size);
}

void* AllocateOrThrow(std::size_t size) {
    void* memory = Allocate(size);
    // Callers of the plain operator new do not look for null, so a failure has to reach them as an
    // exception.
    return memory == nullptr ? throw std::bad_alloc() : memory;
}

}  // namespace

// All of them: the address sanitizer wants both ends of an allocation from one hand.
void* operator new(std::size_t size) {
    return AllocateOrThrow(size);
}
void* operator new[](std::size_t size) {
    return AllocateOrThrow(size);
}
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    // This form must not throw. It reports the failure as null, and takes part in the same
    // countdown.
    return Allocate(size);
}
void* operator new[](std::size_t size, const std::nothrow_t&) noexcept {
    return Allocate(size);
}
void operator delete(void* memory) noexcept {
    std::free(memory);
}
void operator delete[](void* memory) noexcept {
    std::free(memory);
}
void operator delete(void* memory, std::size_t) noexcept {
    // The size is not needed, as the memory came from malloc.
    std::free(memory);
}
void operator delete[](void* memory, std::size_t) noexcept {
    std::free(memory);
}

namespace {

// The ends of the range and their neighbours around zero, used both as indexes and as values.
constexpr int kNumbers[] = {0, 1, -1, INT_MIN, INT_MAX, 70'000};
// A high surrogate without its low half, which is not valid UTF-16, and a format directive that
// must stay plain text.
constexpr const char16_t* kWide = u"\xD800 %n";

// Bytes of any kind, but no name that would be looked up outside this machine.
std::vector<const char*> Texts() {
    // Static, because the list below hands out a pointer into it that has to outlive the call.
    static const std::string longText = [] {
        std::string text;
        for (int i = 0; i < 10'000; ++i) {
            // Seven bytes each time, so 70,000 in all: a directive, a byte that is not valid
            // UTF-8, a quote, a line break and a separator.
            text += "%n\xFF'\r\n;";
        }
        return text;
    }();
    return {nullptr, "", "127.0.0.1", longText.c_str()};
}

int LengthOf(const char* text) {
    // Null goes with the greatest length, so code that trusts the length without a look at the
    // pointer would be found out.
    return text == nullptr ? INT_MAX : static_cast<int>(std::strlen(text));
}

bool TakesText(ValueKind kind) {
    return kind == ValueKind::Text || kind == ValueKind::Bytes;
}

// Puts odd values into one instance through the frame, below the exported functions. The results
// are dropped: the calls have to come back, whatever they answer.
class OddHost {
public:
    // The callback answers 0 to each event. The type is kept by reference and must outlive the
    // host.
    OddHost(const ComponentType& type, int flags)
        : type_(type),
          instance_(frame::Create(
              type, [](void*, int, int, void*[], int[]) { return 0; }, nullptr, flags)) {}
    ~OddHost() { frame::Destroy(instance_); }

    void ReadAll() {
        for (const PropertyRow& row : type_.properties) {
            for (const int index : kNumbers) {
                for (const int form : {0, QUORVELEDI_WIDE, QUORVELEDI_BYTES_AS_WIDE}) {
                    Run([&](ComponentInstance& self) {
                        // The form is added to the id of the property, as a host does that wants
                        // wide text. The index is tried with the getter first and then with the
                        // check, whatever the getter said.
                        self.Get(row.id + form, index, nullptr, nullptr);
                        return self.CheckIndex(row.id, index);
                    });
                }
            }
        }
    }

    void WriteAll() {
        for (const PropertyRow& row : type_.properties) {
            for (const int index : kNumbers) {
                Write(row, index);
            }
        }
    }

    void CallAll() {
        for (const MethodRow& row : type_.methods) {
            // No arguments at all, not even arrays, also for methods that expect some.
            Run([&](ComponentInstance& self) { return self.Do(row.id, 0, nullptr, nullptr); });
            for (const char* text : Texts()) {
                Call(row, row.id, text, LengthOf(text));
            }
            Call(row, row.id + QUORVELEDI_WIDE, kWide, 0);
        }
    }

    void ConfigAll() {
        // An engine of its own, made just to list the names. The requests below go to the engine
        // inside the instance.
        const std::unique_ptr<ObjectBase> engine = type_.create();
        for (const SettingTable* table : ListSettingTables(*engine)) {
            for (const SettingRow& row : table->rows) {
                const std::string name(row.NameWithoutIndex());
                // A plain read, an empty value, a number one above INT_MAX, indexes below zero and
                // at INT_MAX, and texts of the wrong shape. Joined to a name, "=-1" gives a
                // request such as "Name=-1".
                for (const char* rest : {"", "=", "=-1", "=2147483648", "[-1]", "[2147483647]=1",
                                         "[0]=1", "=127.0.0.1", "=%n\xFF\r\n", "=1,2;3:4*5=6"}) {
                    Run([&](ComponentInstance& self) {
                        const char* reply = nullptr;
                        return self.Engine().ConfigText((name + rest).c_str(), reply);
                    });
                }
            }
        }
    }

private:
    // As the exports do.
    template <class Action>
    void Run(Action action) {
        frame::CodeOf(instance_, action);
    }

    void Set(const PropertyRow& row, int form, int index, const void* value, int length) {
        Run([&](ComponentInstance& self) { return self.Set(row.id + form, index, value, length); });
    }

    void Write(const PropertyRow& row, int index) {
        if (TakesText(row.kind)) {
            for (const char* text : Texts()) {
                Set(row, 0, index, text, LengthOf(text));
                // The same text again with a negative length. For the null text the two calls pass
                // INT_MAX and -1.
                Set(row, 0, index, text, -1);
            }
            Set(row, row.kind == ValueKind::Text ? QUORVELEDI_WIDE : QUORVELEDI_BYTES_AS_WIDE,
                index, kWide, INT_MAX);
        } else if (row.kind == ValueKind::Int64) {
            // A 64-bit number is passed by its address, unlike the smaller ones, so a null address
            // is one more case to try.
            for (const std::int64_t number : {INT64_MIN, INT64_MAX, std::int64_t{-1}}) {
                Set(row, 0, index, &number, 0);
            }
            Set(row, 0, index, nullptr, 0);
        } else {
            for (const int number : kNumbers) {
                // Here the number travels in the pointer itself, and the length beside it is one
                // more odd value.
                Set(row, 0, index, QUORVELEDI_INT(number), INT_MAX);
            }
        }
    }

    // The id is separate from the row because CallAll adds the wide flag to it, while the kinds of
    // the arguments still come from the row.
    void Call(const MethodRow& row, int id, const void* text, int length) {
        // The slots after the arguments stay null and leave room for results.
        void* arguments[kMaxArguments] = {};
        int lengths[kMaxArguments] = {};
        for (int i = 0; i < row.argumentCount; ++i) {
            const ValueKind kind = row.arguments[i].kind;
            // Any text that is not null goes with 1 for the other arguments. A null text goes with
            // -1, except that a stream gets 0.
            const int number = text != nullptr ? 1 : kind == ValueKind::Stream ? 0 : -1;
            arguments[i] = TakesText(kind) ? const_cast<void*>(text) : QUORVELEDI_INT(number);
            lengths[i] = TakesText(kind) ? length : INT_MIN;
        }
        Run([&](ComponentInstance& self) {
            return self.Do(id, row.argumentCount, arguments, lengths);
        });
    }

    const ComponentType& type_;
    void* instance_;
};

TEST(OddHostsTest, NoValueBreaksAComponent) {
    const OwnStores folder;
    const std::filesystem::path before = std::filesystem::current_path();
    // The folder is declared first and so outlives the hosts, and whatever they write under a
    // relative name lands in it.
    std::filesystem::current_path(folder.Path());  // some values are names of files
    for (const ComponentType* type : Components()) {
        for (const int flags : {0, QUORVELEDI_UTF16}) {
            OddHost host(*type, flags);
            host.ReadAll();
            host.WriteAll();
            // Once more, as the getters now meet the odd values that were just written. The calls
            // that follow run with them too.
            host.ReadAll();
            host.CallAll();
            // Apart: a local port that equals the peer's would connect a client to itself.
            OddHost configured(*type, flags);
            configured.ConfigAll();
            configured.ReadAll();
        }
    }
    // The tests after this one must not be left in a folder that is about to go.
    std::filesystem::current_path(before);
}

TEST(OddHostsTest, NoFailedAllocationEndsTheProcess) {
    const TempFolder folder;
    // The name is meant to be too long for the buffer inside a std::string, so that copies of it
    // have to allocate.
    const std::string order = folder.Put("a file with a name that is not short", "ISA*00*~");
    const std::string queue = folder.Path();
    int code = -1;
    // Round 0 fails the first allocation of the call, round 1 the second, and so on. The loop ends
    // with the first round that succeeds, when the count exceeds what the call needs.
    for (int count = 0; code != 0; ++count) {
        // Stops the test if the call goes on failing for another reason.
        ASSERT_LT(count, 10'000);
        // A new mailer for each round, so that nothing a failed call left behind helps or hurts
        // the next.
        ComponentHost mailer(EXPORTS_OF(HTMLMailer));
        mailer.Set(QUORVELEDI_HTMLMAILER_FROM, "a@example.test");
        mailer.Set(QUORVELEDI_HTMLMAILER_TO, "b@example.test");
        mailer.Call(QUORVELEDI_HTMLMAILER_DO_ADD_ATTACHMENT, order);
        // Armed just before the call, so the preparations above do not count. Once an allocation
        // has failed the counter is back at -1, and the lookup in Checked can allocate as usual.
        allocationsLeft = count;
        code = mailer.Call(QUORVELEDI_HTMLMAILER_DO_QUEUE, queue);
        // A round that succeeds leaves the counter at zero or above, and the checks below would
        // then run into the failure.
        allocationsLeft = -1;
        EXPECT_EQ(mailer.LastErrorCode(), code);
    }
}

}  // namespace
