// The records of one connection: frames and protects what goes out, opens what comes in, and ends
// the connection when something has failed. The owner is borrowed.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "net/TlsChannel.h"
#include "net/tls/engine/TlsCipherState.h"

// Without its protection. The content lies in the bytes that were received.
struct TlsRecord {
    ContentType type;
    std::string_view content;
    bool wasProtected;
};

class TlsRecordLayer {
public:
    TlsRecordLayer(TlsCallbackAdapter& owner, bool logsPackets, CipherStateFactory makeCipherState)
        : owner_(owner), logsPackets_(logsPackets), makeCipherState_(makeCipherState) {}

    void SetVersion(TlsVersion version) { version_ = version; }
    bool IsTls13() const { return version_ == kTls13; }
    // For the version that was set; the records are counted from 0 again.
    void InstallKeys(RecordDirection direction, const TlsCipherSuite& suite,
                     const RecordKeys& keys);
    // How often keys for reading were installed.
    std::uint64_t ReadEpoch() const { return readEpoch_; }

    // In place, a whole record with its header.
    [[nodiscard]] int DecryptRecord(std::span<char> bytes, TlsRecord& record);

    // As many records as the content needs. Nothing follows a fatal alert or close_notify.
    [[nodiscard]] int WriteRecord(ContentType type, std::string_view content);
    [[nodiscard]] int WriteSsl2Record(std::string_view message);
    [[nodiscard]] int SendAlert(AlertLevel level, Alert description);
    bool HasStoppedWriting() const { return hasStoppedWriting_; }

    void Log(std::string_view line) { owner_.Log(std::string(line).c_str()); }
    void ReportError(Failure failure) { owner_.ReportError(failure.code, failure.text); }

    // Every failure is final: its alert if it has one, then its report. All return the code.
    int Fail(Failure failure);
    int Fail(Alert alert, Failure failure);
    // 276 with the text, which is logged too, or with the name of the alert.
    int FailWithAlert(Alert alert, std::string_view text = {});
    int FailUnexpectedMessage(std::string_view name);
    void SendFatalAlert(Alert alert);
    int FailureCode() const { return failureCode_; }

private:
    TlsVersion HeaderVersion() const { return std::min(version_, kTls12); }
    int WriteRecords(ContentType type, std::string_view content);
    int RefuseRecord(const OpenedRecord& opened);
    int LogPacket(ContentType type, TlsVersion version, std::string_view content,
                  std::string_view protectedRecord, bool isOutgoing);

    TlsCallbackAdapter& owner_;
    const bool logsPackets_;
    const CipherStateFactory makeCipherState_;
    TlsVersion version_ = kTls10;
    std::unique_ptr<TlsCipherState> read_, write_;  // null while records are plain
    std::uint64_t readEpoch_ = 0;
    bool hasStoppedWriting_ = false;
    int failureCode_ = 0;
};
