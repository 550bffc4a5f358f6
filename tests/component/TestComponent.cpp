// A component that exists only in the tests, with every kind of property, method argument and event
// parameter, and a second one that shows the order of load and unload.
#include "component/Components.h"
#include "component/Exports.h"
#include "runtime/SettingTable.h"
#include "runtime/lists/PtrArray.h"

namespace {

// Defines two component types from constexpr tables: one whose rows bind numbers to members of
// TestEngine, and one over plain ObjectBase with empty tables. Calls reach the engine through
// kProperties and kMethods, and it answers through output arguments or by raising the events
// described here. Properties, methods and events share the same few fields, so a value set as a
// property appears in the next Tell, and Ask hands the handler pointers to those fields. SetSource
// and SetTarget have to come before Copy, and Sleep before Wake.
constexpr EventType kAsk{"Ask",
                         {{"Number", EventParameterKind::IntegerInOut},
                          {"Accept", EventParameterKind::BooleanInOut},
                          {"Answer", EventParameterKind::TextInOut},
                          {"CertStore", EventParameterKind::BytesInOut}}};
// As some components do, this one tells more than code and text.
constexpr EventType kError{"Error",
                           {{"ErrorCode", EventParameterKind::Integer},
                            {"Description", EventParameterKind::Text},
                            {"Message", EventParameterKind::Text}}};
constexpr EventType kStep{"Step", {}};
// The order must match the arguments in TestEngine::Tell: xpath, data_, buildDom, accept,
// totalSize.
constexpr EventType kTell{"Tell",
                          {{"Message", EventParameterKind::Text},
                           {"Data", EventParameterKind::Bytes},
                           {"Number", EventParameterKind::Integer},
                           {"Accept", EventParameterKind::Boolean},
                           {"TotalSize", EventParameterKind::Int64}}};

constexpr int kBrokenData = 77;
constexpr int kBadItem = 156;
constexpr int kFailsWithText = 9;

class TestEngine;
// Shared by all instances: the last Sleep wins. The pointer owns nothing, so that instance must
// still exist when Wake starts.
TestEngine* sleeper = nullptr;

class TestEngine : public ObjectBase {
public:
    ByteString xpath;
    int buildDom = 0;
    bool accept = false;
    std::int64_t totalSize = 0;

    // Both tables are static, so the returned reference stays valid. The first call builds kTable
    // once, even with several threads, and links it to the settings of ObjectBase.
    const SettingTable& GetSettingTable() const override {
        static constexpr SettingRow kRows[] = {
            FieldSetting<&TestEngine::accept>("Accept", "False", "a boolean: True|False"),
            InheritedSetting("CodePage", Varies("that of the test")),
        };
        static const SettingTable kTable{"Test engines", kRows, &ObjectBase::GetSettingTable()};
        return kTable;
    }

    // Hands out a view into data_ rather than a copy, so the bytes hold only until SetData,
    // Combine or an Ask handler changes data_.
    int GetData(std::string_view& bytes) {
        bytes = data_.View();
        return 0;
    }
    int SetData(std::string_view bytes) { return data_.Assign(bytes); }
    // Fails without touching the output, to show how a getter's error code travels.
    int GetBrokenData(std::string_view&) { return kBrokenData; }

    // Stores into xpath, so a written Command can be read back through XPath.
    int SetCommand(const char* command) { return xpath.AssignStr(command); }

    int GetItemCount() { return items_.Count(); }
    // Serves as the range check of kItemsById. The item getters dereference what GetOrCreate
    // returns without testing it, so they rely on a check like this having passed.
    bool HasItem(int index) { return items_.GetOrCreate(index) != nullptr; }
    int GetItemLength(int index) { return items_.GetOrCreate(index)->Length(); }
    int SetItemCount(int count) { return items_.SetCount(count); }
    const ByteString& GetItemName(int index) { return *items_.GetOrCreate(index); }
    int SetItemName(int index, const char* name) {
        return items_.GetOrCreate(index)->AssignStr(name);
    }
    int GetItemData(int index, std::string_view& bytes) {
        bytes = items_.GetOrCreate(index)->View();
        return 0;
    }

    // Every kind of argument, and every kind of result.
    int Combine(const char* text, std::string_view bytes, int number, bool quoted,
                const char*& joined, std::string_view& data, int& length, bool& isLong) {
        RETURN_IF_ERROR(data_.Assign(bytes));
        // With text "abcdef", number 12 and quoted true this gives "abcdef" 12 with its quotes: 11
        // characters, so isLong becomes true. If formatting fails, data_ already holds the new
        // bytes but no output has been set.
        RETURN_IF_ERROR(joined_.Format(quoted ? "\"%s\" %d" : "%s %d", text, number));
        // The outputs point into members and not into locals, so they survive the return; the next
        // Combine replaces them.
        joined = joined_.Data();
        data = data_.View();
        length = joined_.Length();
        isLong = length > 9;
        return 0;
    }

    // Answers with what the host's handler returned.
    int Ask(int& handlerCode) {
        // Passes addresses in the order of kAsk, so a handler can change the fields themselves.
        // The handler's code goes out as a value, while the method itself succeeds.
        handlerCode = RaiseEvent(kAsk, &buildDom, &accept, &xpath, &data_);
        return 0;
    }
    void Tell() { RaiseEvent(kTell, xpath, data_, buildDom, accept, totalSize); }
    // Raises Step `count` times, or until a handler destroys the instance when it is 0.
    void Repeat(int count) {
        // A count of 3 raises three events and a negative one raises none. Only 0 consults
        // KeepsWaiting, before each round.
        for (int i = 0; count == 0 ? KeepsWaiting() : i < count; ++i) {
            RaiseEvent(kStep);
        }
    }
    int Fail(int code) {
        if (code == kFailsWithText) {
            // The text is reported before Step is raised, so the handler runs while the failure is
            // known but not yet returned.
            ReportFailure(code, "out of steps");
            RaiseEvent(kStep);
        }
        return code;
    }
    void Sleep() { sleeper = this; }
    // Raises Step in the instance that sleeps, as an event loop does, and then uses it again.
    void Wake(bool& stayed) {
        // Taken once, so a handler that calls Sleep on another instance does not change which one
        // is asked below.
        TestEngine& other = *sleeper;
        // Has to stay in scope until the end: it spans both the event and the KeepsWaiting call
        // made after the handler has returned.
        const EventDelivery delivery(other.Sink());
        other.RaiseEvent(kStep);
        stayed = other.KeepsWaiting();
    }

    void SetSource(HostStream* stream) { source_ = stream; }
    void SetTarget(HostStream* stream) { target_ = stream; }
    // Copies the source from its third byte on, and answers with the last count of each side.
    int Copy(int& length, int& read, int& written) {
        // One read and no loop: a source of 5 bytes gives length 5 and read 3, and a source of 40
        // gives at most 16.
        char buffer[16];
        length = static_cast<int>(source_->GetLength());
        if (source_->Seek(2, 0) != 2) {
            return 1;
        }
        read = static_cast<int>(source_->Read(buffer, sizeof buffer));
        // A failed read must not reach Write as a size, so written becomes -1 and the target gets
        // no call.
        written = read < 0 ? -1 : static_cast<int>(target_->Write(buffer, read));
        source_->Close();
        target_->Close();
        return 0;
    }

private:
    ByteString data_;
    ByteString joined_;
    PtrArray<ByteString> items_;
    HostStream* source_ = nullptr;
    HostStream* target_ = nullptr;
};

constexpr char kBadIndex[] = "Invalid ItemIndex (out of bounds).";
// Checks an index against the item count, whereas kItemsById asks HasItem and carries its own
// code, kBadItem.
constexpr IndexRange kItems = Range<&TestEngine::GetItemCount>(kBadIndex);
constexpr IndexRange kItemsById = Range<&TestEngine::HasItem>(kBadIndex, kBadItem, false);

// A row with two members can be read and written; one with a getter alone is read-only. Fields
// appear twice, once for each direction.
constexpr PropertyRow kProperties[] = {
    Property<&TestEngine::xpath, &TestEngine::xpath>(1, "XPath", "a text"),
    Property<&TestEngine::buildDom, &TestEngine::buildDom>(2, "BuildDOM", "an integer"),
    Property<&TestEngine::accept, &TestEngine::accept>(3, "Accept", "a boolean"),
    Property<&TestEngine::totalSize, &TestEngine::totalSize>(4, "TotalSize", "a 64-bit integer"),
    Property<&TestEngine::GetData, &TestEngine::SetData>(5, "SSLCertEncoded", "bytes"),
    Property<&TestEngine::GetBrokenData>(6, "BrokenData", "bytes that cannot be read"),
    Property<&TestEngine::GetItemCount, &TestEngine::SetItemCount>(7, "ItemCount",
                                                                   "the size of the item lists"),
    IndexedProperty<&TestEngine::GetItemName, &TestEngine::SetItemName>(8, "ItemName", kItems,
                                                                        "a text of a list"),
    IndexedProperty<&TestEngine::GetItemData>(9, "ItemData", kItemsById, "bytes of a list"),
    IndexedProperty<&TestEngine::GetItemLength>(10, "ItemLength", kItemsById, "a number of a list"),
    WriteOnlyProperty<&TestEngine::SetCommand>(11, "Command", "has no value of its own"),
};

// The names in braces follow the parameter order of each function. Number 4 is deliberately a
// missing method that carries code 702.
constexpr MethodRow kMethods[] = {
    Method<&ObjectBase::ConfigText>(2, "Config", {"request", "reply"}, "Reads or writes a setting"),
    Method<&TestEngine::Combine>(
        3, "Combine", {"text", "bytes", "number", "quoted", "joined", "data", "length", "isLong"},
        "Takes and gives every kind of value"),
    MissingMethod<702>(4),
    Method<&TestEngine::Ask>(5, "Ask", {"handlerCode"}, "Raises Ask"),
    Method<&TestEngine::Tell>(6, "Tell", {}, "Raises Tell"),
    Method<&TestEngine::Repeat>(7, "Repeat", {"count"}, "Raises Step again and again"),
    Method<&TestEngine::Fail>(8, "Fail", {"code"}, "Fails; with 9 it has a text, and raises Step"),
    Method<&TestEngine::SetSource>(9, "SetSource", {"stream"}, "Takes the stream to read"),
    Method<&TestEngine::SetTarget>(10, "SetTarget", {"stream"}, "Takes the stream to write"),
    Method<&TestEngine::Copy>(11, "Copy", {"length", "read", "written"},
                              "Copies from stream to stream"),
    Method<&TestEngine::Sleep>(12, "Sleep", {}, "Waits for Wake"),
    Method<&TestEngine::Wake>(13, "Wake", {"stayed"}, "Raises Step in the instance that sleeps"),
};

constexpr const EventType* kEvents[] = {&kAsk, &kError, &kStep, &kTell};

}  // namespace

// A host that wants to see load and unload defines this.
extern "C" __attribute__((weak)) void RecordHook(const char* name);

// Each instantiation is a separate plain function with its mark built in: Hook<'a', true> records
// "a+" and Hook<'b', false> records "b-".
template <char kMark, bool kLoading>
void Hook() {
    constexpr char kName[] = {kMark, kLoading ? '+' : '-', '\0'};
    // A weak function that no host defines has a null address, so it must be tested before the
    // call.
    if (RecordHook != nullptr) {
        RecordHook(kName);
    }
}

// Without extern, a constexpr variable would be visible in this file only.
extern constexpr ComponentType kTestComponent{
    "TestComponent", CreateEngine<TestEngine>, kProperties,     kMethods,
    kEvents,         Hook<'a', true>,          Hook<'a', false>};
EXPORT_COMPONENT(TestComponent, kTestComponent)

extern constexpr ComponentType kTestNeighbour{"TestNeighbour", CreateEngine<ObjectBase>, {}, {}, {},
                                              Hook<'b', true>, Hook<'b', false>};
EXPORT_COMPONENT(TestNeighbour, kTestNeighbour)

std::span<const ComponentType* const> Components() {
    // Static, because the returned span refers to this array after the function ends.
    static constexpr const ComponentType* kComponents[] = {&kTestComponent, &kTestNeighbour};
    return kComponents;
}
