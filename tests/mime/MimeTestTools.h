// What the tests of MIME and compression share.
#pragma once

#include <algorithm>
#include <cstring>
#include <functional>
#include <string>
#include <string_view>

#include <gtest/gtest.h>

#include "Texts.h"
#include "peers/Process.h"
#include "runtime/ObjectBase.h"
#include "runtime/io/HostStream.h"

// What the program writes for the input; it must succeed.
inline std::string Filter(std::vector<std::string> arguments, std::string_view input) {
    const peers::Result result = peers::Run({std::move(arguments)}, input);
    EXPECT_EQ(result.exitCode, 0) << result.errors;
    return result.output;
}

// The script finds the input in `data`, and answers with print() or write().
inline std::string Python(std::string_view script, std::string_view input = {}) {
    const std::string start =
        "import sys, zlib, email, email.policy, email.header\n"
        "data = sys.stdin.buffer.read()\n"
        "write = sys.stdout.buffer.write\n";
    return Filter({"python3", "-X", "utf8", "-c", start + std::string(script)}, input);
}

// A host's stream that moves at most `step` bytes in a call, and fails from `failsAt` on.
class TestHostStream : public HostStream {
public:
    explicit TestHostStream(std::string content = {}, std::int64_t mostInCall = 1 << 20)
        : bytes(std::move(content)), step(mostInCall) {}

    std::int64_t Read(void* buffer, std::int64_t count) override {
        if (position >= failsAt) {
            return -1;
        }
        count = std::min({count, step, failsAt - position, std::ssize(bytes) - position});
        std::memcpy(buffer, bytes.data() + position, count);
        position += count;
        return count;
    }
    std::int64_t Write(const void* buffer, std::int64_t count) override {
        if (std::ssize(bytes) >= failsAt) {
            return -1;
        }
        bytes.append(static_cast<const char*>(buffer), std::min(count, step));
        return std::min(count, step);
    }
    void Close() override { ++timesClosed; }
    std::int64_t GetLength() override { return knowsLength ? std::ssize(bytes) : -1; }
    std::int64_t Seek(std::int64_t offset, int origin) override {
        offset += origin == 0 ? 0 : origin == 1 ? position : std::ssize(bytes);
        return offset < 0 || offset > std::ssize(bytes) ? -1 : position = offset;
    }

    std::string bytes;
    std::int64_t step;
    std::int64_t position = 0;
    std::int64_t failsAt = INT64_MAX;
    bool knowsLength = true;
    int timesClosed = 0;
};

// Hands the events of an object to a function.
class Listener : public EventSink {
public:
    using Handler = std::function<void(const EventType&, std::span<EventArgument>)>;

    Listener(ObjectBase& object, Handler handler) : object_(object), handler_(std::move(handler)) {
        object_.SetSink(this);
    }
    ~Listener() { object_.SetSink(nullptr); }

    int OnEvent(const EventType& type, std::span<EventArgument> arguments) override {
        handler_(type, arguments);
        return 0;
    }

private:
    ObjectBase& object_;
    Handler handler_;
};

inline std::string TextOf(const EventArgument& argument) {
    return {argument.Text(), static_cast<std::size_t>(argument.Length())};
}

// The answer to the request, which must succeed.
inline std::string Configure(ObjectBase& object, const std::string& request) {
    const char* reply = nullptr;
    EXPECT_EQ(object.ConfigText(request.c_str(), reply), 0) << request;
    return reply;
}
