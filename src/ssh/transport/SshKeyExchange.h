// The key exchanges of one session, as its client: negotiation, agreement, the check of the host
// key, and the change of keys in both directions.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "ssh/SshSettings.h"
#include "ssh/keys/SshHostKey.h"
#include "ssh/transport/SshCipherContext.h"
#include "ssh/transport/SshKeyAgreement.h"

class SshSession;

enum class KeyExchangeState : std::uint8_t {
    Offered,    // our KEXINIT is sent, or the first one is still to come
    Requested,  // the first message of the method is sent
    GroupKnown,
    Verified,
    Done,
};

class SshKeyExchange {
public:
    // Both must outlive it. Failures go to the session.
    SshKeyExchange(SshSession& session, const SshSettings& settings)
        : session_(session), settings_(settings) {}

    void SetVersions(std::string_view client, std::string_view server);
    [[nodiscard]] int SendKexInit();
    static bool Handles(std::uint8_t type);
    [[nodiscard]] int Dispatch(std::string_view payload);

    bool IsDone() const { return state_ == KeyExchangeState::Done; }
    // Until then the server's packets come in the clear.
    bool IsFirst() const { return isFirst_; }
    // Both sides number their packets from 0 with all new keys, and the first exchange has nothing
    // but its own messages. Known from the server's first KEXINIT on.
    bool IsStrict() const { return isStrict_; }
    std::string_view SessionId() const { return sessionId_; }

private:
    struct Offer;

    int OnKexInit(std::string_view payload);
    int Negotiate(const Offer& remote);
    template <class Row>
    int ChooseAlgorithm(std::string_view label, std::string_view local, std::string_view remote,
                        const Row* (*find)(std::string_view), const Row*& chosen);
    int StartMethod();
    int OnMethodMessage(std::string_view payload);
    int OnGroup(ByteReader& reader);
    int VerifyKexReply(ByteReader& reader);
    int CheckHostKey(std::string_view blob);
    int DeriveKeys(std::string_view exchangeHash);
    int SendNewKeys();
    int OnNewKeysReceived();
    int RefuseMessage(std::string_view name);
    void LogOffer(std::string_view side, const Offer& offer);

    SshSession& session_;
    const SshSettings& settings_;
    KeyExchangeState state_ = KeyExchangeState::Offered;
    bool isFirst_ = true;
    bool isStrict_ = false;
    bool newKeysSent_ = false;
    SshWriter versions_;
    std::string sessionId_;
    SshHostKey hostKey_;

    // Of the running exchange.
    SshAlgorithmLists offered_;
    SshWriter kexInits_;
    SshWriter groupFields_;
    const SshKexAlgorithm* method_ = nullptr;
    const SshKeyAlgorithm* hostKeyAlgorithm_ = nullptr;
    std::optional<SshKeyAgreement> agreement_;
    SshDirectionKeys outgoing_, incoming_;
};
