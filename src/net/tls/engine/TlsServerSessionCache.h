// The sessions that a server's connection has had, for its renegotiations to resume.
#pragma once

#include <string_view>
#include <vector>

#include "net/tls/TlsSession.h"

class TlsServerSessionCache {
public:
    static constexpr std::size_t kCapacity = 200;

    // The oldest one makes room.
    void Add(TlsSessionPtr session) {
        if (sessions_.size() == kCapacity) {
            sessions_.erase(sessions_.begin());
        }
        sessions_.push_back(std::move(session));
    }

    TlsSessionPtr Find(std::string_view id) const {
        for (const TlsSessionPtr& session : sessions_) {
            if (!id.empty() && session->id == id) {
                return session;
            }
        }
        return nullptr;
    }

private:
    std::vector<TlsSessionPtr> sessions_;
};
