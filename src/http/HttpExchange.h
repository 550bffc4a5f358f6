// One request and its response on the open connection of a client: the upload with its events, and
// the way of the reply into the client's fields, file or stream. A subclass speaks the version.
//
// Failures go to the client, whose first one ends the action. The client replaces an exchange only
// between two requests, so it outlives every event that it raises.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "http/HttpClient.h"
#include "http/reply/ContentDecoder.h"
#include "http/reply/ReplyOutput.h"
#include "http/reply/ResponseSink.h"
#include "runtime/text/TextHelpers.h"

class HttpExchange : protected ResponseSink {
public:
    explicit HttpExchange(HttpClient& client);
    virtual ~HttpExchange() = default;

    // Returns when the request is out, or when an early reply or the peer's close has ended it.
    [[nodiscard]] int Send();
    // 0 when the reply is whole, and the body went out unless the reply has refused it.
    [[nodiscard]] int WaitForResponse();
    // Releases the output, and says whether the connection can serve another request.
    bool Finish();

    void Receive(std::string_view bytes);
    // `byPeer`: behind its last byte. `isConfirmed`: its system has all that was sent.
    void OnClosed(int code, bool byPeer, bool isConfirmed);

    // Whether the request went out whole.
    bool IsSent() const { return isSent_; }
    // Whether the reply says that the connection stays.
    bool OffersKeepAlive() const { return offersKeepAlive_; }
    // The server has closed the kept connection just as the request set out on it, or does not
    // tell how to log in.
    bool IsUnheard() const { return isUnheard_; }
    bool IsOver() const { return isComplete_ || isUnheard_ || HasFailed(); }
    bool IsReceiving() const { return isReceiving_; }

protected:
    // Builds the head, which may wait for the first block.
    virtual int Begin(std::string_view method, bool withBody) = 0;
    // A body that is empty may still need framing.
    virtual bool FramesEmptyBody() const { return false; }
    // Sends the block and reports its progress.
    virtual int SendBlock(std::string_view block, bool isLast) = 0;
    // Hands the socket what the version has queued.
    virtual int Flush() { return 0; }
    // Failures of the sink are known to the client already.
    virtual int Parse(std::string_view bytes) = 0;
    virtual bool EndsAtClose() const { return false; }
    // Whether the version lets the connection live on.
    virtual bool Release() = 0;

    bool HasFailed() const;
    bool IsConnectionLost() const { return serial_ != client_.ConnectionSerial(); }
    bool MustStopUpload() const { return HasFailed() || isRefused_ || IsConnectionLost(); }
    bool SendsBody() const { return sendsBody_; }
    // The size of the pieces of the block that is being sent.
    std::size_t PieceSize() const { return pieceSize_; }
    const char* SourceName() const { return sourceName_; }
    // 0 when the condition holds. Else the upload is over, for a reason that is recorded.
    template <class Condition>
    int WaitToSend(Condition&& condition) {
        const int code = client_.WaitUntil([&] { return MustStopUpload() || condition(); });
        RETURN_IF_ERROR(client_.FailWithLastError(code));
        return MustStopUpload() ? kUploadStopped : 0;
    }
    // Behind the last byte of the request, which is on its way.
    int WaitUntilSent();
    // Keeps a failure of the upload for the case that no reply explains it.
    int StopUpload(int code, std::string_view text);
    int StopUploadAfterSend(int code);
    // So many more bytes of the body are out: one event for each piece of them.
    int ReportProgress(std::size_t count, std::size_t pieceSize);
    // A fault in what the peer has sent. Behind a whole reply it only costs the connection.
    int FailReply(int code, std::string_view text);

    // The client's own, for the subclasses.
    int Fail(int code, std::string_view text) { return client_.Fail(code, text); }
    bool Logs(int level) const { return client_.Logs(level); }
    void Log(int level, TextPieces parts, const char* type = "Info") {
        client_.Log(level, parts, type);
    }
    SecretString& SentHeaders() { return client_.sentHeaders_; }
    std::string RequestTarget() const { return client_.RequestTarget(); }
    std::string_view UnindexedHeaders() const { return client_.order_.http2Unindexed; }
    int SendHttp2Output(MaskedCopy masked = {}) { return client_.SendHttp2Output(masked); }
    void Trace(std::string_view bytes);

    int OnInterimReply() override;
    int OnStatusLine(std::string_view line, std::string_view version, int code,
                     std::string_view reason) override;
    int OnHeader(const HeaderLine& header, std::string_view line) override;
    int OnHeadersEnd(const BodyFraming& framing) override;
    int OnResponseBody(std::string_view bytes) override;
    int EndResponse() override;
    int SetStatus(std::string_view line, std::string_view version, int code,
                  std::string_view reason);

    HttpClient& client_;

private:
    // Ends an upload or a reading without being a failure of the action.
    static constexpr int kUploadStopped = -1;
    static constexpr int kReadingStopped = -2;

    std::uint64_t EndOfPatience() const;
    int SendWithoutBody();
    int SendBody();
    int SendNextBlock();
    int TakeEarlyReply();

    void EndByClose(int code, bool byPeer, bool mayBeTaken);
    int InterpretHeader(std::string_view name, std::string_view value);
    bool MustFinishUpload() const;
    int Deliver(std::string_view bytes);
    int Store(std::string_view bytes);
    int OpenOutput();
    int FailWithEvent(int code, const char* text);
    int CheckOutput(int code, const char* text);

    HttpResponse& response_;
    const std::uint64_t serial_;
    bool mayBeUnheard_;  // until the first byte of the reply
    bool isUnheard_ = false;

    bool sendsBody_ = false;
    bool isOnItsWay_ = false;  // the whole request, though some of it may still be queued
    bool isSent_ = false;
    bool isRefused_ = false;  // the reply wants no more of the body
    std::size_t pieceSize_ = 0;
    const char* sourceName_ = "";
    std::int64_t bytesSent_ = 0;
    int uploadFailure_ = 0;
    std::string uploadFailureText_;

    bool isReceiving_ = false;
    bool isComplete_ = false;
    bool isChunked_ = false;
    bool isLast_ = false;       // no retry or redirect will follow
    bool isForOutput_ = false;  // the file or stream takes the body
    bool mustClose_ = false;
    bool offersKeepAlive_ = false;
    std::int64_t storedBytes_ = 0;
    std::optional<ContentDecoder> decoder_;
    ReplyOutput output_;
};
