// What passes through one data connection, and how that has ended. The session (FtpTransfers.cpp)
// adds the server's reply to it; a transfer itself knows no command.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "ftp/FtpChoices.h"
#include "ftp/FtpDataConnection.h"
#include "mime/compress/ZlibCodec.h"
#include "net/ProtocolClient.h"

// A result with its text, kept while handlers and further commands change the last error.
struct FtpOutcome {
    int code = 0;
    std::string text{};

    // The first failure counts.
    void Note(int newCode, std::string_view newText) {
        if (code == 0 && newCode != 0) {
            *this = {newCode, std::string(newText)};
        }
    }
};

class FtpTransfer {
public:
    // All borrowed.
    struct Session {
        ProtocolClient& control;
        FtpDataConnection& data;
        const FtpChoices& choices;
    };

    FtpTransfer(const FtpTransfer&) = delete;
    FtpTransfer& operator=(const FtpTransfer&) = delete;
    virtual ~FtpTransfer() { data_.Attach(nullptr); }

    // --- From the data connection. ---
    void OnOpened();
    void OnBytes(std::string_view bytes);
    void OnClosed(int code, std::string_view text);

    // --- For the session. ---
    // Where it starts, or -1 when StartByte is not set.
    std::int64_t RestartOffset() const { return restartOffset_; }
    // The server has answered the command without refusing it.
    void OnAccepted() { isAccepted_ = true; }
    // Whether the 2xx is all that there will be, when no 1xx came before it.
    virtual bool MayDoWithoutData() const { return false; }
    void Waive() {
        hasEnded_ = true;
        connectionFailure_ = {};
    }
    // After all replies and data have come in order: was it all? The reply may tell the size.
    virtual void CheckSize(std::string_view /*announcement*/) {}
    // What cannot be done in a notification. A wait for it ends by WakeAt (ticks).
    virtual bool HasWork() const = 0;
    virtual std::uint64_t WakeAt() const { return kNever; }
    virtual void Work() = 0;
    bool HasEnded() const { return hasEnded_; }
    const FtpOutcome& LocalFailure() const { return localFailure_; }
    const FtpOutcome& ConnectionFailure() const { return connectionFailure_; }
    // Closes the local side, which may fail too, and raises EndTransfer if there was a start.
    void Finish(bool isWhole);

protected:
    enum class Direction : std::uint8_t { Upload, Download };

    FtpTransfer(const Session& session, Direction direction, bool restarts);

    virtual void Receive(std::string_view /*bytes*/) {}
    // The connection has ended in order; was that the end of the content?
    virtual void CheckEnd() = 0;
    virtual void CloseLocal(bool isWhole) = 0;

    // False once there is nothing more to do, which any event may bring about.
    bool GoesOn() const { return !hasEnded_ && localFailure_.code == 0 && control_.IsAlive(); }
    bool IsUnderWay() const { return hasStarted_ && GoesOn(); }
    void FailLocally(int code, std::string_view text) { localFailure_.Note(code, text); }
    void FailConnection(int code, std::string_view text) { connectionFailure_.Note(code, text); }
    // The same, and the Error event.
    void FailAndTell(int code, const char* text);
    // A stream that cannot seek raises Error, and goes on from where it is.
    void MoveToOffset(HostStream& stream);
    void CloseStream(HostStream* stream) const;
    void ReportProgress(std::int64_t count, int percent, std::string_view bytes = {});
    static int PercentOf(std::int64_t count, std::int64_t size);
    std::int64_t Offset() const { return std::max<std::int64_t>(restartOffset_, 0); }

    ProtocolClient& control_;
    FtpDataConnection& data_;
    const FtpChoices& choices_;
    ZlibCodec codec_;  // in use with MODE Z
    bool isAccepted_ = false;

private:
    const Direction direction_;
    const std::int64_t restartOffset_;
    bool hasStarted_ = false;
    bool hasEnded_ = false;
    bool isFinished_ = false;
    FtpOutcome localFailure_;
    FtpOutcome connectionFailure_;
};
