// Whoever runs an HTTP client on behalf of another one. It hears of the steps of an action, and
// takes the reply that ends it in place of file, stream and memory.
#pragma once

#include <cstdint>
#include <string_view>

enum class HttpStep : std::uint8_t {
    Resolving,
    Resolved,
    Connecting,
    Connected,
    Sending,
    Sent,
    Waiting,
    Received,
    Closing,
    Closed,
    Redirecting,
    InterimReply,
    Count,
};

// A result other than 0 ends the action.
class HttpObserver {
public:
    virtual void OnStep(HttpStep step) = 0;
    // Not for a reply that a retry or a redirect will follow.
    virtual int OnLastHead() = 0;
    virtual int OnLastBody(std::string_view bytes) = 0;

protected:
    ~HttpObserver() = default;
};
