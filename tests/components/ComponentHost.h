// A host in C++: one instance of a component, used through its exported functions alone.
//
//     ComponentHost writer(EXPORTS_OF(X12Writer));
//     writer.handler = [&](int event, void** parameters) { return 0; };
//     EXPECT_EQ(writer.Call(QUORVELEDI_X12WRITER_DO_START_SEGMENT, "BEG"), 0);
#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>

#include "components/ResultsPage.h"
#include "quorveledi.h"

// All components have functions of the same types.
struct ComponentExports {
    // The types come from one component, so EXPORTS_OF compiles for another one just as long as
    // its functions convert to the same signatures.
    decltype(&QuorvelEDI_X12Reader_Create) create;
    decltype(&QuorvelEDI_X12Reader_Destroy) destroy;
    decltype(&QuorvelEDI_X12Reader_Get) get;
    decltype(&QuorvelEDI_X12Reader_Set) set;
    decltype(&QuorvelEDI_X12Reader_Do) run;
    decltype(&QuorvelEDI_X12Reader_CheckIndex) checkIndex;
    decltype(&QuorvelEDI_X12Reader_GetLastError) lastError;
    decltype(&QuorvelEDI_X12Reader_GetLastErrorCode) lastErrorCode;
    decltype(&QuorvelEDI_X12Reader_GetEventError) eventError;
    decltype(&QuorvelEDI_X12Reader_GetEventErrorCode) eventErrorCode;
};
// The braces fill the struct by position, so this list must keep the order of the members of
// ComponentExports. The name is pasted between the prefix and the function, and has to be spelled
// as in the exports.
#define EXPORTS_OF(name)                                                                     \
    ComponentExports {                                                                       \
        QuorvelEDI_##name##_Create, QuorvelEDI_##name##_Destroy, QuorvelEDI_##name##_Get,    \
            QuorvelEDI_##name##_Set, QuorvelEDI_##name##_Do, QuorvelEDI_##name##_CheckIndex, \
            QuorvelEDI_##name##_GetLastError, QuorvelEDI_##name##_GetLastErrorCode,          \
            QuorvelEDI_##name##_GetEventError, QuorvelEDI_##name##_GetEventErrorCode         \
    }

class ComponentHost {
public:
    // The instance gets `this` as the context of its events, and OnEvent casts it back. The host
    // must therefore stay at one address for as long as the instance lives.
    explicit ComponentHost(const ComponentExports& exports)
        : exports_(exports), self_(exports.create(&ComponentHost::OnEvent, this, nullptr, 0)) {}
    // A copy would hold the same handle and destroy it a second time, while the events still went
    // to the first host.
    ComponentHost(const ComponentHost&) = delete;
    ComponentHost& operator=(const ComponentHost&) = delete;
    ~ComponentHost() { Destroy(); }

    // A test may end the instance early with this. The handle is cleared, so the destructor then
    // passes null and not the old pointer.
    void Destroy() {
        exports_.destroy(self_);
        self_ = nullptr;
    }

    // --- Properties ---
    int Number(int property, int index = 0) {
        // A number comes back inside the pointer itself, and the macro takes it out again. Nothing
        // is dereferenced.
        return QUORVELEDI_TO_INT(exports_.get(self_, property, index, nullptr, nullptr));
    }
    std::int64_t Int64(int property, int index = 0) {
        // The value arrives through the last parameter, as 64 bits need not fit a pointer. If the
        // getter writes nothing, the answer stays -1.
        std::int64_t value = -1;
        exports_.get(self_, property, index, nullptr, &value);
        return value;
    }
    std::string Text(int property, int index = 0) {
        const void* text = exports_.get(self_, property, index, nullptr, nullptr);
        // A std::string must not be built from null, and the marker lets a test tell null from an
        // empty text.
        return text == nullptr ? "(null)" : static_cast<const char*>(text);
    }
    std::string Bytes(int property, int index = 0) {
        // The length bounds the copy and not a terminator, so zero bytes inside the value survive.
        int length = 0;
        const void* bytes = exports_.get(self_, property, index, &length, nullptr);
        return {static_cast<const char*>(bytes), static_cast<std::size_t>(length)};
    }
    int Set(int property, const std::string& text, int index = 0) {
        // The text goes with length 0 and relies on its terminator. What may hold zero bytes goes
        // through SetBytes, which passes its size.
        return Checked(exports_.set(self_, property, index, text.c_str(), 0));
    }
    int SetBytes(int property, std::string_view bytes, int index = 0) {
        return Checked(
            exports_.set(self_, property, index, bytes.data(), static_cast<int>(bytes.size())));
    }
    int SetNumber(int property, int value, int index = 0) {
        return Checked(exports_.set(self_, property, index, QUORVELEDI_INT(value), 0));
    }
    int CheckIndex(int property, int index) { return exports_.checkIndex(self_, property, index); }

    // --- Methods, with one text as the argument ---
    int Call(int method, const std::string& argument = "") {
        // The count passed is 1, yet there are four slots: the method may write results into the
        // ones after the argument, and these start as null.
        void* arguments[4] = {const_cast<char*>(argument.c_str())};
        int lengths[4] = {};
        const int code = exports_.run(self_, method, 1, arguments, lengths, nullptr);
        // If the method leaves slot 0 alone, this still points into the argument, which may be a
        // temporary that ends with the statement. Read it just where the method answers there.
        first = arguments[0];
        second = arguments[1];
        return Checked(code);
    }
    // With any texts and integers.
    template <class... Arguments>
    int CallWith(int method, Arguments... values) {
        // More than eight values do not compile. Results that the method writes into these slots
        // are dropped with the array; use CallRaw to see them.
        void* arguments[8] = {QUORVELEDI_INT(values)...};
        int lengths[8] = {};
        return Checked(exports_.run(self_, method, sizeof...(values), arguments, lengths, nullptr));
    }
    // With the arrays of the caller, for bytes and later results.
    int CallRaw(int method, int count, void* arguments[], int sizes[]) {
        // The arrays need room beyond the count for what the method writes back.
        return Checked(exports_.run(self_, method, count, arguments, sizes, nullptr));
    }
    void* first = nullptr;  // what the last call left in its arguments
    void* second = nullptr;

    std::string LastError() { return exports_.lastError(self_); }
    int LastErrorCode() { return exports_.lastErrorCode(self_); }
    std::string EventError() { return exports_.eventError(self_); }
    int EventErrorCode() { return exports_.eventErrorCode(self_); }

    // --- Events ---
    std::function<int(int event, void** parameters)> handler;
    const int* lengths = nullptr;  // of the bytes among the parameters, inside the handler

private:
    // Static, as the exports take a plain function pointer. The host is the `this` given to
    // create.
    static int OnEvent(void* host, int event, int, void* parameters[], int lengths[]) {
        auto* self = static_cast<ComponentHost*>(host);
        // The handler has no parameter for the lengths, so they must be in place before it runs.
        self->lengths = lengths;
        const int code = self->handler ? self->handler(event, parameters) : 0;
        if (code != 0) {
            // Remembered for Checked: if a handler returns 7000 and the call then answers 7000,
            // that number is the test's own and need not be on the results page.
            self->ownCodes_.insert(code);
        }
        return code;
    }

    // A call may answer with what a handler has returned; any other number has its meaning.
    int Checked(int code) {
        // Success is not looked up. Codes of the handler stay accepted for the life of the host,
        // even in later calls that raise no event.
        if (code != 0 && !ownCodes_.contains(code)) {
            ExpectOnResultsPage(code);
        }
        return code;
    }

    ComponentExports exports_;
    void* self_;
    std::set<int> ownCodes_;
};
