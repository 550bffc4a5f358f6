// The second HTTP client of the platform path, which the worker's thread makes, runs and destroys.
// It knows the first one only through a copy of its settings and through its WorkerHost.
#pragma once

#include <memory>
#include <string>

#include "http/HttpClient.h"
#include "http/platform/WorkerLink.h"
#include "pki/stores/CertStore.h"

// Made before the thread starts, and read again after it has been joined.
struct WorkerJob {
    HttpAction action = HttpAction::Get;
    HttpOrder order;  // without body and output; afterwards its URL is where redirects have led
    std::int64_t bodyLength = 0;

    FirewallSettings firewall;
    std::string proxyExceptions;
    std::string localHost;  // empty: any
    std::uint32_t codePage = 0;
    ByteString kerberosSpn;
    bool usesSystemSspi = true;
    bool extendedProtection = true;
    SocketSettings::IPv6Mode ipv6Mode = SocketSettings::IPv6Mode::Off;

    TlsSettings tls;
    std::unique_ptr<CertStore> certificate;
    bool usesCookies = false;

    // 0 also for a reply whose status is an error.
    int result = 0;
    std::string errorText;  // empty for the numbers of PlatformHttpErrors.h
};

// What the caller's thread does for the worker: each of these runs as a task of the link.
class WorkerHost {
public:
    virtual int OnStatus(const char* text) = 0;
    virtual int OnHead(const HttpResponse& response) = 0;
    virtual int OnBody(std::string_view bytes) = 0;
    virtual int ReadBody(std::span<char> buffer, std::size_t& count) = 0;
    virtual int RewindBody() = 0;
    virtual std::uint64_t Deadline() const = 0;

protected:
    ~WorkerHost() = default;
};

class WorkerClient final : public HttpClient, private HttpObserver, private HostStream {
public:
    WorkerClient(WorkerJob& job, WorkerLink& link, WorkerHost& host);
    ~WorkerClient() override;

    // Leaves its result in the job.
    void RunRequest();

private:
    int TakeSettings();
    int TranslateFailure(int code) const;
    int Ask(const WorkerLink::Task& task);
    std::uint64_t CallersDeadline() override;

    void HandleMessage(const platform::Message& message) override;
    void OnSocketConnected(int code) override;
    int FireSSLServerAuthentication(const PeerCertificate& certificate, bool& accept) override;

    void OnStep(HttpStep step) override;
    int OnLastHead() override;
    int OnLastBody(std::string_view bytes) override;

    // The first client's body, as this one's stream.
    std::int64_t Read(void* buffer, std::int64_t count) override;
    std::int64_t Write(const void* /*buffer*/, std::int64_t /*count*/) override { return -1; }
    void Close() override {}
    std::int64_t GetLength() override { return job_.bodyLength; }
    std::int64_t Seek(std::int64_t offset, int origin) override;

    WorkerJob& job_;
    WorkerLink& link_;
    WorkerHost& host_;
    HttpStep step_ = HttpStep::Resolving;  // the last one but for a close
    bool isInHandshake_ = false;
    bool hasRedirected_ = false;
    bool hasReportedHead_ = false;
    int certificateError_ = 0;
};
