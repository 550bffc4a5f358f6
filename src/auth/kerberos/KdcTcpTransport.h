// Messages to and from a KDC over TCP, each behind its length (RFC 4120, section 7.2.2). The
// connection is made by the first request, and kept for as long as the KDC keeps it.
#pragma once

#include <functional>

#include "net/FramedMessageClient.h"

class KerberosClient;

class KdcTcpTransport final : public FramedMessageClient {
public:
    static constexpr std::uint32_t kMaxReplyLength = 1 << 20;

    // The client does the waiting, since it is the one who is interrupted.
    explicit KdcTcpTransport(KerberosClient& client) : client_(client) {}

    void Init() override;
    // Marks the time of an exchange: 104 when one is under way. It neither connects nor closes.
    [[nodiscard]] int SetActive(bool on);

    // Sends the request and waits for its reply, for as long as Timeout says. After a failure the
    // connection is closed.
    [[nodiscard]] int Exchange(const platform::Address& kdc, std::string_view request,
                               ByteString& reply);

private:
    void OnConnected(int code) override { connectionCode_ = code; }
    void OnDisconnected(int code) override { connectionCode_ = code; }
    void OnMessageData(std::string_view bytes, bool endOfLine) override;

    int ConnectToKdc(const platform::Address& kdc);
    int SendAndWait(std::string_view request);
    int Wait(const std::function<bool()>& condition, std::uint64_t deadline);
    int ReportLostConnection();
    std::uint32_t AnnouncedLength() const;
    bool HasWholeReply() const;

    KerberosClient& client_;
    bool active_ = false;
    bool awaitsReply_ = false;
    int connectionCode_ = 0;
    std::string received_;
};
