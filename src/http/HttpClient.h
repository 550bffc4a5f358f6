// The HTTP client: settings, events, and the engine that runs one action at a time with its logins
// and redirects. One request with its response is an HttpExchange. An action works on a copy of
// what the host has chosen: what a handler changes is for the next one.
//
//     client.Request().otherHeaders = "AS2-To: partner";
//     client.Request().postStream = &spool;
//     RETURN_IF_ERROR(client.Post(url));   // the whole body went out, the whole reply came in
//     Use(client.Response().headerText, client.Response().data);
//
// The client is busy until the action has ended: a handler can interrupt it, and gets 143 for any
// other. With a negative Timeout DoAction returns early, the action goes on inside DoEvents, a
// failure comes as an Error event, and OnActionEnded tells the end.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "auth/AuthText.h"
#include "auth/kerberos/KerberosClient.h"
#include "http/CookieTable.h"
#include "http/HttpErrors.h"
#include "http/HttpEvents.h"
#include "http/HttpObserver.h"
#include "http/HttpOrder.h"
#include "http/HttpText.h"
#include "http/RequestBody.h"
#include "http/reply/HttpResponse.h"
#include "http/reply/TranscriptMask.h"
#include "net/TransferClient.h"
#include "runtime/text/TextHelpers.h"

class Http2Connection;
class HttpExchange;
class PlatformHttpWorker;
class ReplyOutput;

enum class HttpAction : std::uint8_t { Interrupt, Get, Post, Head, Reset, Put, Delete, Count };

class HttpClient : public TransferClient {
public:
    HttpClient();
    ~HttpClient() override;

    // Puts back the socket's settings, HttpOptions, both schemes, the version, the agent and a
    // Timeout of 60. The URL, Request(), cookies, the proxy's name and account and the firewall
    // stay. It interrupts a running action. Always true.
    bool ResetDefaults();
    void Init() override { ResetDefaults(); }

    // --- Actions. Reset empties URL, accounts, cookies and most of Request(). ---
    [[nodiscard]] virtual int DoAction(HttpAction action);
    [[nodiscard]] int Get(std::string_view url) { return RunAt(url, HttpAction::Get); }
    [[nodiscard]] int Post(std::string_view url) { return RunAt(url, HttpAction::Post); }

    // --- The request. ---
    // One that is refused leaves none.
    [[nodiscard]] int SetUrl(std::string_view text);
    // As it was set; after a redirect its target, though the next action starts from what was set.
    const char* GetUrl() const { return (movedTo_.IsEmpty() ? choices_.urlText : movedTo_).Data(); }
    const HttpUrl& Url() const { return choices_.url; }
    // What the running operation works on. What it changes there is forgotten with it.
    HttpOrder& Order() { return order_; }
    HttpRequest& Request() { return choices_.request; }
    HttpOptions& Http() { return choices_.options; }
    [[nodiscard]] int SetPostData(std::string_view bytes);
    void TakePostData(ByteString&& bytes);
    // A name makes the client forget the output stream.
    [[nodiscard]] int SetLocalFile(const char* name);
    [[nodiscard]] int SetHttpVersion(std::string_view text);
    const char* GetHttpVersion() const { return choices_.version.c_str(); }
    void SetUserAgent(std::string_view text) { choices_.userAgent = text; }
    const char* GetUserAgent() const { return choices_.userAgent.c_str(); }
    void SetMaxRedirectAttempts(int count) { choices_.maxRedirects = count; }
    CookieTable& Cookies() { return choices_.cookies; }

    // Appends the request line and the headers. `endOfHead` adds the empty line, which a head with
    // a body has anyway.
    [[nodiscard]] int BuildRequestHead(std::string_view method, bool withBody, bool endOfHead,
                                       ByteString& out);
    // The headers alone. They begin with the CR LF that ends the request line.
    [[nodiscard]] virtual int BuildRequestHeaders(bool withBody, ByteString& out);

    // --- The last reply. ---
    const HttpResponse& Response() const { return response_; }

    // --- The login at the server. Another scheme empties the account. ---
    void SetAuthScheme(int number);
    int GetAuthScheme() const { return static_cast<int>(choices_.serverAccount.scheme); }
    [[nodiscard]] int SetUser(std::string_view text);
    const char* GetUser() const { return choices_.serverAccount.user.c_str(); }
    [[nodiscard]] int SetPassword(std::string_view text);
    const char* GetPassword() const { return choices_.serverAccount.password.Data(); }
    // Makes the scheme Proprietary, unless it is OAuth.
    [[nodiscard]] int SetAuthorization(std::string_view text);
    const char* GetAuthorization() const { return choices_.serverAccount.authorization.Data(); }
    // Sets the scheme, and user and password where they differ.
    [[nodiscard]] int ReapplyAuthorization(int scheme, std::string_view user,
                                           std::string_view password);
    KerberosClient& Kerberos() { return kerberos_; }

    // --- The HTTP proxy. ---
    void SetProxyServer(std::string_view text);
    const char* GetProxyServer() const { return choices_.proxyServer.c_str(); }
    void SetProxyPort(int port) { choices_.proxyPort = port; }
    int GetProxyPort() const { return choices_.proxyPort; }
    void SetProxySSLMode(int mode) { choices_.proxySslMode = static_cast<ProxySslMode>(mode); }
    int GetProxySSLMode() const { return static_cast<int>(choices_.proxySslMode); }
    void UseSystemProxy(bool on);
    bool GetUseSystemProxy() const { return choices_.usesSystemProxy; }
    void SetProxyAuthScheme(int number);
    int GetProxyAuthScheme() const { return static_cast<int>(choices_.proxyAccount.scheme); }
    [[nodiscard]] int SetProxyUser(std::string_view text);
    const char* GetProxyUser() const { return choices_.proxyAccount.user.c_str(); }
    [[nodiscard]] int SetProxyPassword(std::string_view text);
    const char* GetProxyPassword() const { return choices_.proxyAccount.password.Data(); }
    [[nodiscard]] int SetProxyAuthorization(std::string_view text);
    const char* GetProxyAuthorization() const { return choices_.proxyAccount.authorization.Data(); }

    // --- The log. ---
    void SetLogLevel(int level);
    int GetLogLevel() const { return logLevel_; }
    void OnLog(int level, const char* message, const char* type) override;

    void HandleMessage(const platform::Message& message) override;
    const SettingTable& GetSettingTable() const override;

protected:
    // Appends whole lines; they stand before OtherHeaders.
    [[nodiscard]] virtual int AddCustomHeaders(ByteString& /*out*/) { return 0; }
    // The end of every request action that has begun; the client is idle again.
    virtual void OnActionEnded(int /*code*/) {}
    // When the host's wait for the present step ends.
    virtual std::uint64_t CallersDeadline() { return Clock().deadline; }

    // One action of an operation. `then` gets its result and has the last word; both belong to the
    // operation, also while they go on in the background.
    using Then = std::function<int(int code)>;
    [[nodiscard]] int RunAction(HttpAction action, Then then = {});
    // For this operation alone, in place of the host's. That of a stranger names no DOMAIN\user.
    [[nodiscard]] int OrderUrl(std::string_view text, bool isByHost = false);
    HttpOrder& Choices() { return choices_; }

    void SetObserver(HttpObserver* observer) { observer_ = observer; }
    // Whether the last action has had a whole reply, and failed only by its status.
    bool HasFailedByStatus() const { return hasFailedByStatus_; }
    // In order, and without reading what has arrived.
    void CloseConnection();

    // The Fire hooks raise the events of HttpEvents.h and NetEvents.h. Their results don't count.
    virtual int NotifyStartTransfer(int direction) { return FireStartTransfer(direction); }
    virtual int NotifyEndTransfer(int direction) { return FireEndTransfer(direction); }
    virtual int NotifyHeader(const char* field, const char* value) {
        return FireHeader(field, value);
    }
    // Works out the percentage of an upload that comes with -1.
    virtual int FireTransferProgress(int direction, std::int64_t count, int percent,
                                     std::string_view text);
    virtual int FireHeader(const char* field, const char* value);
    virtual int FireSetCookie(const Cookie& cookie);
    virtual int FireRedirect(const char* location, bool& accept);
    virtual int FireStatus(const char* version, int code, const char* description);
    virtual int FireStartTransfer(int direction);
    virtual int FireTransfer(int direction, std::int64_t count, int percent, std::string_view text);
    virtual int FireEndTransfer(int direction);
    virtual int FireLog(int level, const char* message, const char* type);

    void TakeOrder() override;
    bool SuitsOrder() override { return !leavesOrigin_ && !changesAccount_; }
    bool WaitsInBackground() const override {
        return action_ && action_->pending != Pending::Nothing;
    }
    void OnOperationEnding(int code) override;
    void OnConnected(int code) override;
    void OnDisconnected(int code) override;
    void OnSend() override;
    int FireSSLServerAuthentication(const PeerCertificate& certificate, bool& accept) override;
    int FireDataIn(std::string_view bytes, bool endOfLine) override;
    int OnTransferProgress(std::int64_t bytesSent, int code) override;
    int SendRaw(std::string_view bytes, std::string_view masked) override;
    void RecordData(Direction direction, std::string_view bytes) override;
    void OnFirewallResponse(std::string_view bytes) override;
    void CloseSocket(platform::CloseMode mode) override;

private:
    friend class HttpExchange;
    friend class PlatformHttpWorker;

    using HeaderLines = std::array<HeaderLine, 10>;

    enum class Route : std::uint8_t { Direct, PlainProxy, Tunnel };
    // What an asynchronous action is waiting for.
    enum class Pending : std::uint8_t { Nothing, Connection, Response };
    // What follows a response.
    enum class Sequel : std::uint8_t { None, Body, ServerLogin, ProxyLogin, Redirect };

    // One action, from its start to its end.
    struct Action {
        HttpAction kind;
        Pending pending = Pending::Nothing;
        // By the present request. It is a HEAD without the message's headers, since a receiver
        // could take an empty message for the real one, and that for its repetition.
        bool asksForChallenge = false;
        bool hasNoChallenge = false;  // the server has answered that with something else
        bool hasSentBody = false;     // with the last request
        HostStream* stream = nullptr;
        Then then{};
    };

    // HttpClient.cpp
    void ApplyDefaults();
    void ResetRequest();
    bool Logs(int level) const { return logLevel_ >= level; }
    void Log(int level, TextPieces parts, const char* type = "Info");
    void LogJoinedInfo(std::string_view first, std::string_view second = {}) {
        Log(1, {first, second});
    }
    void LogJoinedVerbose(std::string_view first, std::string_view second = {}) {
        Log(2, {first, second});
    }
    void LogBytes(std::string_view bytes, const char* type) { Log(3, {bytes}, type); }
    void Observe(HttpStep step);
    // Stores a header of the reply and raises its events.
    int ProcessResponseHeader(std::string_view name, std::string_view value);
    void ParseSetCookie(std::string_view value);

    // HttpClientActions.cpp
    int RunAt(std::string_view url, HttpAction action);
    void InterruptAction();
    int FailWithLastError(int code) { return code == 0 ? 0 : Fail(code, LastErrorText()); }
    const char* Method() const;
    // Of the whole action; a request that asks for a challenge has none.
    bool HasBody() const;
    bool IsReplyTooLarge(std::int64_t bytes) const {
        const HttpOptions& options = order_.options;
        return options.refusesLongReplies && bytes > options.maxTransferredData;
    }
    int BeginAction();
    bool UsesWorker() const {
        return order_.options.useWinInet || order_.options.usePlatformClient;
    }
    int OpenBody(RequestBody& body);
    void ReleaseBody();
    void ForgetStream(HostStream* stream);
    void OpenOutputStream(ReplyOutput& output);
    int RunRequests();
    int StartAsynchronously();
    void ResumeAction();
    void FinishInBackground(int code);
    int FinishAction(int code);
    void EndAction(int code);
    void ResumeWhenAnswered();
    int SendRequest();
    int RunOnWorker();
    int FinishRequest(bool& repeats);
    bool BecomesGet() const;
    Sequel ChooseSequel() const;
    int ReportStatus();

    // HttpClientConnection.cpp
    int CheckHttpVersion(const HttpOrder& order);
    Route ChooseRoute();
    int PrepareRequest();
    int ApplyRoute(Route route);
    int ChooseProxy(Route route);
    void LogRequest(Route route);
    int ConnectForRequest();
    // Servers close a connection that is not used, Apache after five seconds. A message that comes
    // just then may be confirmed without being read.
    bool IsSilent() const;
    void UseIPv6ForUrl(bool on);

    // HttpClientUrl.cpp
    int PutUrl(std::string_view text, bool isByHost, HttpOrder& order);
    int ResolveUrl(std::string_view text, bool isRedirect, const HttpOrder& order,
                   ParsedUrl& parsed);
    int MoveTo(const ParsedUrl& target, bool replacesAccount);
    int FollowRedirect();
    void ForgetServer();

    // HttpClientLogins.cpp
    int UpdateAuthorization(bool log);
    int UpdateProxyAuthorization(bool log);
    std::string NtlmTarget(const std::string& host) const;
    int BuildToken(HttpLogin& login, std::string_view target, bool log);
    int BuildNegotiateToken(bool log);
    // Negotiate then goes on with NTLM, and the refusal of that names no reason.
    bool LacksTicket() const {
        return server_.scheme == AuthScheme::Negotiate && !server_.user.empty() &&
               !sendsKerberosToken_;
    }
    int RefreshLogins();
    int SignWithDigest(HttpLogin& login);
    int HashBody(Md5Context& hash);
    int TakeServerChallenges(std::string_view value);
    int TakeProxyChallenges(std::string_view value);
    bool IsHandshakeUnfinished();

    // HttpClientHead.cpp
    HeaderLines ListStandardHeaders();
    int CheckRequest();
    std::string RequestTarget() const;
    int AppendStandardHeaders(std::string_view others, ByteString& out);
    int AppendBodyHeaders(ByteString& out);

    // http2/HttpClientHttp2.cpp
    int CreateExchange();
    int NegotiateHttp2();
    int SendHttp2Output(MaskedCopy masked = {});
    bool TakeIdleBytes(std::string_view bytes);
    bool CanReuseConnection();
    bool IsLoggingIn() const { return server_.hasRetried || proxy_.hasRetried; }

    // HttpClientSettings.cpp
    template <auto kGetter, auto kSetter>
    int ConfigAccessors(const ConfigSetting& request, ByteString& reply);
    template <auto... kPath>
    int ConfigResult(const ConfigSetting& request, ByteString& reply);
    int ConfigDataLimit(const ConfigSetting& request, ByteString& reply);
    int ConfigKerberosToken(const ConfigSetting& request, ByteString& reply);
    int ConfigKeytab(const ConfigSetting& request, ByteString& reply);
    int ConfigLocalFile(const ConfigSetting& request, ByteString& reply);
    int ConfigResetData(const ConfigSetting& request, ByteString& reply);
    int ConfigSingleLineMode(const ConfigSetting& request, ByteString& reply);
    int ConfigTranscript(const ConfigSetting& request, ByteString& reply);
    int GetMaxRedirectAttempts() const { return choices_.maxRedirects; }

    HttpOrder choices_;  // what the host reads and writes
    HttpOrder order_;    // of the running operation, or the last one
    int logLevel_ = 1;

    SecretString movedTo_;      // the target of the last redirect
    std::string lastLocation_;  // as that has spelt it
    int redirectsLeft_ = 0;
    bool isUrlNew_ = false;                   // the host has set it since the last operation
    bool leavesOrigin_ = false;               // the running operation, where the last one has ended
    bool changesAccount_ = false;             // some servers bind a login to its connection
    std::optional<IPv6Mode> ipv6ModeOfHost_;  // while a URL has overruled it

    HttpLogin server_;
    HttpLogin proxy_;
    bool sendsKerberosToken_ = false;
    bool hasNewLogin_ = false;  // a handler has chosen it for the server that it was shown
    As2KerberosClient kerberos_;

    std::string connectedRoute_;  // tells whether the open connection suits the next request
    TranscriptMask transcriptMask_;
    std::uint64_t maskedConnection_ = 0;
    std::uint64_t keptConnection_ = 0;  // the serial of the last one that has carried a reply
    std::uint64_t heardAt_ = 0;         // when the last reply came
    bool isKeptByWord_ = false;         // the last reply has offered to keep the connection
    bool connectionHasLogin_ = false;   // it has carried the answer to a challenge of NTLM
    bool closedByPeer_ = false, isOutputConfirmed_ = false;  // when the last one was closed
    std::optional<Action> action_;
    RequestBody body_;
    std::shared_ptr<Http2Connection> http2_;
    std::unique_ptr<HttpExchange> exchange_;
    HttpObserver* observer_ = nullptr;
    bool hasFailedByStatus_ = false;

    std::unique_ptr<PlatformHttpWorker> worker_;
    CookieTable platformCookies_;
    HttpUrl platformCookiesUrl_;  // whose they are

    HttpResponse response_;
    std::string negotiatedVersion_;
    SecretString sentHeaders_;
    ByteString sentBody_;
};
