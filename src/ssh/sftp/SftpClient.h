// The file transfer protocol on one channel of an SSH client: its start, and requests with their
// answers. What they are for is left to SFTP and its transfers.
#pragma once

#include "ssh/SshClient.h"
#include "ssh/sftp/SftpAttributes.h"
#include "ssh/sftp/SftpProtocol.h"
#include "ssh/sftp/SftpRequestTable.h"
#include "ssh/sftp/SftpSettings.h"

// An answer that has passed its check. The fields lie in the request.
struct SftpAnswer {
    SftpRequest request;
    ByteReader fields{{}};  // behind the id
    bool isStatus = false;  // in place of what was asked for, the status that was accepted
    SftpStatus status = SftpStatus::Ok;  // also of a refusal
};

// What a request is to get, and how its failure names it.
struct SftpExpectation {
    const char* operation;
    sftp_message::Type type = sftp_message::kStatus;
    SftpStatus accepted = SftpStatus::Ok;
};

namespace sftp_expect {
inline constexpr SftpExpectation kAttributes{"Get file properties", sftp_message::kAttrs};
inline constexpr SftpExpectation kAttributesSet{"Set file properties"};
inline constexpr SftpExpectation kOpened{"Open remote file", sftp_message::kHandle};
inline constexpr SftpExpectation kClosed{"Close file handle"};
}  // namespace sftp_expect

class SftpClient : public SshClient {
public:
    void Reset() override;
    SftpSettings& Sftp() { return sftp_; }
    std::uint32_t Version() const { return version_; }
    bool HasSftpSession() const { return hasVersion_ && channel_->IsOpen(); }

    // Queues a request, which is its type and fields and then `data`; it leaves at the next wait.
    // Without a connection it is simply never answered.
    SftpRequest SendRequest(std::string_view typeAndFields, std::string_view data = {});
    // Lets the requests leave if they are many bytes: the server can then start on them.
    void FlushIfWorthwhile();
    // Await, which also fails for an answer that nobody has asked for.
    template <class Condition>
    [[nodiscard]] int AwaitAnswers(Condition&& condition, const char* lostText,
                                   std::uint64_t wakeAt = kNever) {
        RETURN_IF_ERROR(
            Await([&] { return requests_.HasStrayId() || condition(); }, lostText, wakeAt));
        return requests_.HasStrayId() ? ReportStrayAnswer() : 0;
    }
    // Takes an answered request over into `answer`; 1103 for a refusal, 1105 for another type.
    [[nodiscard]] int CheckAnswer(SftpRequest request, const SftpExpectation& expected,
                                  SftpAnswer& answer);
    [[nodiscard]] int Transact(const SshWriter& request, const SftpExpectation& expected,
                               SftpAnswer& answer);
    [[nodiscard]] int Transact(const SshWriter& request, const SftpExpectation& expected);
    // 1105 when fields were missing from the answer.
    [[nodiscard]] int CheckFields(const SftpAnswer& answer);

protected:
    // Also opens the channel and agrees on the version.
    [[nodiscard]] int Connect() override;
    const std::string& ServerEol() const {
        return announcedEol_.empty() ? sftp_.serverEol : announcedEol_;
    }
    [[nodiscard]] int WaitResponse(const SftpRequest& request);
    void LogSftpPacket(std::string_view packet, bool outgoing);
    int OnChannelData(SshChannel& channel, std::string_view bytes) override;
    void OnChannelClosed(SshChannel& channel) override;

    std::string announcedEol_;  // by the server of this session

private:
    int StartSubsystem();
    int NegotiateVersion();
    int ReportStrayAnswer();
    int ReportStatus(const char* operation, std::uint32_t status, ByteReader& fields);

    SftpSettings sftp_;
    SftpRequestTable requests_;
    SshChannelPtr channel_;
    std::uint32_t version_ = 0;
    std::uint32_t newestId_ = 0;
    bool hasVersion_ = false;
};
