// A client that writes down its events, a stream in memory, and a server that plays a list of
// replies.
#pragma once

#include <algorithm>
#include <cstring>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "Texts.h"
#include "http/HttpClient.h"
#include "peers/Process.h"
#include "peers/ScriptedPeer.h"

class TestClient : public HttpClient, private EventSink {
public:
    TestClient() {
        SetSink(this);
        SetTimeout(peers::kPatienceSeconds, true);
    }

    // The reply to a query.
    std::string Set(const std::string& request) {
        const char* reply = "";
        EXPECT_EQ(ConfigText(request.c_str(), reply), 0) << request << ": " << LastErrorText();
        return reply;
    }
    // "0", or code and text.
    std::string Result(int code) const {
        return code == 0 ? "0" : std::to_string(code) + " " + LastErrorText();
    }
    std::string Run(HttpAction action, const std::string& url) {
        const int code = SetUrl(url);
        return Result(code != 0 ? code : DoAction(action));
    }
    // The body of the reply, or the failure.
    std::string Fetch(HttpAction action, const std::string& url) {
        const std::string result = Run(action, url);
        return result == "0" ? Body() : result;
    }
    std::string Body() const { return std::string(Response().data.View()); }
    // The events with one of these names, each as "Name(arguments) ".
    std::string Events(std::initializer_list<std::string_view> names) const {
        std::string text;
        for (const std::string& event : events) {
            if (std::ranges::count(names, event.substr(0, event.find('('))) > 0) {
                text += event + " ";
            }
        }
        return text;
    }

    std::vector<std::string> events;
    std::function<void(std::string_view name, std::span<EventArgument>)> onEvent;
    std::vector<int> endedActions;

private:
    int OnEvent(const EventType& type, std::span<EventArgument> arguments) override {
        std::string event = std::string(type.name) + "(";
        for (std::size_t i = 0; i < arguments.size(); ++i) {
            const EventParameterKind kind = type.parameters[i].kind;
            event += i == 0 ? "" : ",";
            if (kind == EventParameterKind::Text) {
                event += arguments[i].Text();
            } else {
                event += std::to_string(arguments[i].Number());  // of bytes, their count
            }
        }
        events.push_back(event + ")");
        if (onEvent) {
            onEvent(type.name, arguments);
        }
        return 0;
    }
    void OnActionEnded(int code) override { endedActions.push_back(code); }
};

struct MemoryStream : HostStream {
    explicit MemoryStream(std::string content = "") : bytes(std::move(content)) {}

    std::int64_t Read(void* buffer, std::int64_t count) override {
        count = std::min({count, std::ssize(bytes) - position, std::int64_t{70000}});
        std::memcpy(buffer, bytes.data() + position, static_cast<std::size_t>(count));
        position += count;
        return count;
    }
    std::int64_t Write(const void* buffer, std::int64_t count) override {
        bytes.append(static_cast<const char*>(buffer), static_cast<std::size_t>(count));
        return isBroken ? -1 : count;
    }
    void Close() override { ++closes; }
    std::int64_t GetLength() override { return claimedLength.value_or(std::ssize(bytes)); }
    std::int64_t Seek(std::int64_t offset, int origin) override {
        return isBroken ? -1 : position = offset + (origin == SEEK_CUR ? position : 0);
    }

    std::string bytes;
    std::int64_t position = 0;
    std::optional<std::int64_t> claimedLength;
    bool isBroken = false;  // it cannot seek or write
    int closes = 0;
};

inline std::string Reply(const std::string& status, const std::string& headers = "",
                         const std::string& body = "") {
    return "HTTP/1.1 " + status + "\r\n" + headers +
           "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

// Answers each request with the next reply, and keeps the connection unless the reply says kClose.
class ReplyServer {
public:
    static constexpr std::string_view kClose = "<close>";  // behind a reply
    static constexpr std::string_view kTaken = "<taken>";  // closes behind the body, without one
    static constexpr std::string_view kEarly = "<early>";  // before one: the body is read after it

    explicit ReplyServer(std::vector<std::string> replies) : replies_(std::move(replies)) {}

    int Port() const { return peer_.Port(); }
    std::string Authority() const { return "127.0.0.1:" + std::to_string(Port()); }
    std::string Url(const std::string& path = "/") const { return "http://" + Authority() + path; }
    // Head and body as they came; waits until the request has ended.
    std::string Request(std::size_t index) {
        const auto isThere = [&] { return RequestCount() > index; };
        if (!peers::WaitUntil(isThere)) {
            return "none";
        }
        const std::lock_guard lock(mutex_);
        return requests_[index];
    }
    std::size_t RequestCount() {
        const std::lock_guard lock(mutex_);
        return requests_.size();
    }
    int Connections() const { return connections_; }

private:
    static std::string ReadBody(const peers::ScriptedPeer::Connection& client,
                                const std::string& head) {
        if (Contains(head, "Transfer-Encoding: chunked")) {
            return client.ReadThrough("0\r\n\r\n");
        }
        const std::size_t at = head.find("Content-Length: ");
        const std::size_t length = at == head.npos ? 0 : std::stoul(head.substr(at + 16));
        return length == 0 ? "" : client.Read(length);
    }

    void Serve(const peers::ScriptedPeer::Connection& client) {
        ++connections_;
        for (bool closes = false; !closes;) {
            const std::string head = client.ReadThrough("\r\n\r\n");
            if (head.empty() || next_ == replies_.size()) {
                return;
            }
            std::string_view reply = replies_[next_++];
            const bool isTaken = reply == kTaken;
            closes = reply.ends_with(kClose) || isTaken;
            reply.remove_suffix(isTaken ? kTaken.size() : closes ? kClose.size() : 0);
            if (reply.starts_with(kEarly)) {
                client.Send(std::exchange(reply, {}).substr(kEarly.size()));
            }
            const bool readsBody = isTaken || !closes || !reply.empty();
            const std::string body = readsBody ? ReadBody(client, head) : "";
            {
                const std::lock_guard lock(mutex_);
                requests_.push_back(head + body);
            }
            client.Send(reply);
        }
    }

    const std::vector<std::string> replies_;
    std::size_t next_ = 0;
    std::atomic<int> connections_ = 0;
    std::mutex mutex_;
    std::vector<std::string> requests_;
    peers::ScriptedPeer peer_{{.onConnection = [this](auto& client) { Serve(client); }}};
};

inline std::string BodyOf(const std::string& request) {
    return request.substr(request.find("\r\n\r\n") + 4);
}
