// One file on its way. It never waits: Advance takes the answers that have come and sends what may
// be sent, and the owner sleeps until IsReady. So several run side by side.
//
// Here is what both directions share: asking for the attributes, opening, closing, and the events.
#pragma once

#include <memory>
#include <string>

#include "runtime/io/StreamAdapter.h"
#include "ssh/sftp/LineEndConverter.h"
#include "ssh/sftp/SftpClient.h"
#include "ssh/sftp/SftpRequests.h"

// All that a transfer is told. It is a copy, which no handler can change.
struct SftpTransferOrder {
    std::string localFile{};       // as the events show it
    std::string remoteFile{};      // likewise
    std::string remotePath{};      // joined
    HostStream* stream = nullptr;  // in place of the local file
    std::uint64_t startByte = 0;
    SftpSettings settings{};
    bool overwrites = false;
    bool appends = false;
    bool closesStream = false;
    bool isQueued = false;
};

class SftpTransfer {
public:
    virtual ~SftpTransfer() = default;

    void Advance();
    bool IsReady() const;
    bool HasLastAnswer() const { return state_ > State::Moving && control_.IsAnswered(); }
    // When it wants to advance without an answer, in ticks.
    virtual std::uint64_t WakeAt() const { return kNever; }
    // Moves no more data, and closes in order. A handler may call it.
    void Interrupt() { isInterrupted_ = true; }
    // Ends at once, when no answer is to be expected any more.
    void Abandon();

    // True once: when the server has given it a handle.
    bool HasNewHandle();
    // Whether the server has given one handle to both, although they are two files.
    bool IsMixedWith(const SftpTransfer& other) const;
    bool IsFinished() const { return state_ == State::Finished; }
    const SshFailure& FirstFailure() const { return failure_; }
    const SftpTransferOrder& Order() const { return order_; }

protected:
    enum class State : std::uint8_t {
        Start,
        Querying,
        Opening,
        Moving,
        SettingTimes,
        Closing,
        Measuring,  // what a failed upload has left
        Removing,
        Finished
    };

    SftpTransfer(SftpClient& client, SftpTransferOrder order, int direction);

    // --- The steps of a direction. They report their failures to the client. ---

    // Before any request.
    virtual int Prepare() = 0;
    virtual bool WantsAttributes() const = 0;
    virtual bool NeedsAttributes() const = 0;
    virtual SftpOpenMode OpenMode() const = 0;
    virtual int OnOpened(const SftpAttributes& remote) = 0;
    // Sets `isComplete` when no more data are to move and all that were sent are acknowledged.
    virtual int Move(bool& isComplete) = 0;
    virtual bool CanMove() const = 0;
    // Drops the open requests. After a failure it is called at once, else with `succeeded`.
    virtual int CloseLocalSide(bool succeeded) = 0;
    // The times to give the remote file, as attributes; false without any.
    virtual bool AppendRemoteTimes(SshWriter& /*request*/) { return false; }
    virtual void AfterEnd() {}

    // Whether data may still move, and whether answers are still of interest: after Cancel only
    // they are.
    bool IsGoingOn() const { return !isCancelled_ && IsAttended(); }
    bool IsAttended() const { return !isInterrupted_ && client_.IsAlive() && client_.HasSession(); }
    bool IsCancelled() const { return isCancelled_; }
    // Fires Transfer.
    void ReportBlock(std::uint64_t position, std::uint64_t done, std::uint64_t total,
                     std::string_view block);
    bool UsesTextFlag() const;
    std::size_t Depth() const;
    // Cuts a depth to what the path can carry, but not below `leastBytes` or eight requests.
    std::size_t LimitDepth(std::size_t depth, std::size_t leastBytes,
                           std::uint64_t roundTripMillis) const;
    void CloseStream();

    SftpClient& client_;
    const SftpTransferOrder order_;
    std::string handle_;
    SshWriter request_;  // used over and over

private:
    std::string_view GivenHandle() const;
    int Step();
    int Begin();
    int TakeAnswer(const SftpExpectation& expected, SftpAnswer& answer);
    int OnAttributes();
    int OnHandle();
    int MoveData();
    void SendOpen();
    bool SendTimes();
    void SendClose();
    int OnClosed();
    void End();
    void OnMeasured();
    void Fail(int code);
    void Finish();

    const int direction_;
    State state_ = State::Start;
    SftpRequest control_;  // the one request of every state but Moving
    SftpAttributes remote_;
    SshFailure failure_;
    bool hasHandle_ = false;
    bool isHandleKnown_ = false;  // HasNewHandle has told of it
    bool hasStarted_ = false;
    bool isStreamClosed_ = false;
    bool isCancelled_ = false;
    bool isInterrupted_ = false;
};

std::unique_ptr<SftpTransfer> MakeSftpDownload(SftpClient& client, SftpTransferOrder order);
std::unique_ptr<SftpTransfer> MakeSftpUpload(SftpClient& client, SftpTransferOrder order);

inline constexpr Failure kNoRemoteFile{
    kSftpNoFileName, "You must set RemoteFile before attempting a download or upload."};
// Some servers do not mind when they are asked to create a new file, and replace this one.
inline constexpr Failure kRemoteFileExists{kSftpRefused,
                                           "Overwrite is off, and the remote file exists."};

// 1107 without a name, else the code of File.
[[nodiscard]] int OpenLocalForUpload(ObjectBase& owner, const std::string& name,
                                     std::uint64_t startByte, File& file);
