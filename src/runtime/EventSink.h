// Events on their way from an engine object to whoever listens.
//
// An engine declares each of its events once, as an EventType, and raises it with its arguments
// (ObjectBase::RaiseEvent). A component lists the types that it hands on to the host; the sink
// finds the event by the address of its type.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "runtime/ByteString.h"

enum class EventParameterKind : std::uint8_t {
    None,
    Text,
    Bytes,  // never converted; travels with its length
    Integer,
    Boolean,
    Int64,
    IntegerInOut,  // the host may change these, and the raiser sees the change
    BooleanInOut,
    TextInOut,
    BytesInOut,
};

struct EventParameter {
    const char* name = nullptr;
    EventParameterKind kind = EventParameterKind::None;
};

struct EventType {
    const char* name;
    EventParameter parameters[12] = {};

    constexpr int ParameterCount() const {
        int count = 0;
        while (count < 12 && parameters[count].kind != EventParameterKind::None) {
            ++count;
        }
        return count;
    }
};

// One argument of a raised event, borrowed from the raiser for the time of the event. Where a
// handler may change the property behind a text, the raiser passes a copy.
class EventArgument {
public:
    EventArgument(const char* text) : text_(text == nullptr ? kEmptyText : text) {}
    EventArgument(const ByteString& text) : text_(text.Data()), number_(text.Length()) {}
    EventArgument(std::string_view bytes)
        : text_(bytes.data() == nullptr ? kEmptyText : bytes.data()),
          number_(static_cast<std::int64_t>(bytes.size())) {}
    EventArgument(int value) : number_(value) {}
    EventArgument(bool value) : number_(value ? 1 : 0) {}
    EventArgument(std::int64_t value) : number_(value) {}
    // In/out: the value that the host leaves is written back.
    EventArgument(int* value) : number_(*value), out_(value), outKind_(OutKind::Integer) {}
    EventArgument(bool* value) : number_(*value ? 1 : 0), out_(value), outKind_(OutKind::Boolean) {}
    EventArgument(ByteString* text) : EventArgument(*text) {
        out_ = text;
        outKind_ = OutKind::Text;
    }

    const char* Text() const { return text_; }
    int Length() const { return static_cast<int>(number_); }
    std::int64_t& Number() { return number_; }

    // Write a value back; nothing happens for arguments that only inform.
    void StoreNumber(std::int64_t value);
    [[nodiscard]] int StoreText(std::string_view text);

private:
    enum class OutKind : std::uint8_t { None, Integer, Boolean, Text };

    const char* text_ = kEmptyText;
    std::int64_t number_ = 0;  // the value, or the length of the text
    void* out_ = nullptr;
    OutKind outKind_ = OutKind::None;
};

class EventSink {
public:
    // Returns what the host's handler returned, or the event error code.
    virtual int OnEvent(const EventType& type, std::span<EventArgument> arguments) = 0;
    // Between these two the sink and the objects behind it stay, whatever a handler does.
    virtual void BeginDelivery() {}
    virtual void EndDelivery() {}

protected:
    ~EventSink() = default;
};

// Brackets work that raises events although the host called another instance or none, such as that
// of an event loop: a handler may destroy the instance, which then goes at the end of the scope.
class EventDelivery {
public:
    explicit EventDelivery(EventSink* sink) : sink_(sink) {
        if (sink_ != nullptr) {
            sink_->BeginDelivery();
        }
    }
    ~EventDelivery() {
        if (sink_ != nullptr) {
            sink_->EndDelivery();
        }
    }
    EventDelivery(const EventDelivery&) = delete;
    EventDelivery& operator=(const EventDelivery&) = delete;

private:
    EventSink* sink_;
};

// The event that tells the host of failures, those of its own handlers included.
inline constexpr EventType kErrorEvent{
    "Error",
    {{"ErrorCode", EventParameterKind::Integer}, {"Description", EventParameterKind::Text}}};

inline constexpr EventType kLogEvent{"Log",
                                     {{"LogLevel", EventParameterKind::Integer},
                                      {"Message", EventParameterKind::Text},
                                      {"LogType", EventParameterKind::Text}}};
