// What sender and receiver share: an HTTP client, the names and the receipt of the present message,
// its log, the certificate exchange, and the settings of both.
#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "as2/As2LogFile.h"
#include "as2/ReceiptRecord.h"
#include "as2/exchange/CemRequestRecord.h"
#include "http/HttpClient.h"
#include "runtime/text/TextHelpers.h"

class MimeMessage;

inline constexpr EventType kAs2LogEvent{
    "Log", {{"LogType", EventParameterKind::Text}, {"LogMessage", EventParameterKind::Bytes}}};
inline constexpr EventType kCemRequestEvent{
    "CEMRequest", {{"RequestId", EventParameterKind::Text}, {"AS2From", EventParameterKind::Text}}};
inline constexpr EventType kCemResponseEvent{
    "CEMResponse",
    {{"RequestId", EventParameterKind::Text}, {"AS2From", EventParameterKind::Text}}};

inline constexpr char kInvalidAttachmentIndex[] = "Invalid AttachmentIndex (out of bounds).";

// The payload of a message.
struct EdiDataRecord {
    void Reset() { *this = {}; }
    // The data and the file stand for each other: what is written last counts. An empty value only
    // removes itself, so the data lie behind a file.
    [[nodiscard]] int SetData(std::string_view bytes);
    // Also takes the file name from it.
    [[nodiscard]] int SetInputFile(std::string_view path);
    [[nodiscard]] int SetFileName(std::string_view name);

    ByteString data;
    ByteString type{"application/edi-x12"};
    ByteString inputFile;
    ByteString fileName{kUsualFileName};
    ByteString writtenFile;  // where a receiver has stored it

private:
    static constexpr char kUsualFileName[] = "rfc1767.edi";

    int DropInputFile();

    bool hasNameOfFile_ = false;
};

// The words of "LogOptions".
enum class LogCategory { Status, Errors, Mdn, Payload, Request, Etag, Count };

class As2Agent : public HttpClient, protected As2LogHost {
public:
    // --- The present message. ---
    ByteString as2From, as2To;
    ByteString messageId;
    ByteString mdnTo;  // empty: no receipt is asked for
    ByteString subject;
    int compressionFormat = 0;  // 1: zlib
    EdiDataRecord edi;
    ReceiptRecord receipt;
    CemRequestRecord cem;
    CemKind cemKind = CemKind::None;  // of the message that came in
    As2LogFile log{*this};

    // Takes the header block of a receipt whose content is there, decodes both, and shows the
    // names and the id that it has.
    [[nodiscard]] int SetMdnText(const char* headers);
    [[nodiscard]] int SetReceiptContent(std::string_view bytes);

    const SettingTable& GetSettingTable() const override;

protected:
    As2Agent();

    // --- One thing at a time. ---
    // 143 from a handler, and while a request goes on in the background.
    [[nodiscard]] int RequireIdle() { return IsBusy() ? ReportFailure(kHttpBusy) : 0; }
    // For whatever starts or replaces a message: one operation with all its requests. It closes the
    // log files afterwards.
    template <class Work>
    [[nodiscard]] int RunExclusively(Work&& work) {
        return RunOperation(kHttpBusy, work);
    }
    void TakeOrder() override;
    void OnOperationEnding(int code) override;

    // --- The log. ---
    bool IsLogOptionOn(LogCategory category) const;
    // Starts the log of a message; 701 when it has a folder and gets no file.
    [[nodiscard]] int CreateLog();
    // One write, if the category is on.
    void WriteLog(LogCategory category, std::string_view extension, TextPieces text);
    void LogStatus(TextPieces text) { WriteLog(LogCategory::Status, ".log", text); }
    // The time to ".log", and the receipt to ".mdn".
    void LogReceipt();
    // The headers, masked and with their empty line, to ".headers" or to the start of ".req".
    void LogRequestHeaders(std::string_view headers);
    void AddDebugInfo(TextPieces text);

    // Knows MessageId and CustomData; a component adds its partner's name, through EscapeFileName.
    bool ResolveLogName(std::string_view name, ByteString& out) override;
    // Appends the id as the name of a file.
    [[nodiscard]] int AppendMessageIdLogName(bool inBraces, ByteString& out);
    void OnLogData(const char* type, std::string_view bytes) override;
    void OnLogFailure(const char* text) override;

    // 611 for a receipt with headers that names no message.
    [[nodiscard]] int ExtractLogIdsFromMdn();
    // AS2From, AS2To and MessageId are about to show what a receipt claims.
    virtual void OnShowingReceipt() {}

    // --- A certificate exchange that has come in. ---
    struct CemFolder {
        std::string path;  // empty: the certificates get no files
        bool overwrites = false;
    };
    // Adds to `cem`, sets `cemKind` and raises its event. 508 for a message without a request or a
    // response, and for a certificate that the request does not name.
    [[nodiscard]] int ProcessIncomingCem(std::string_view headers, std::string_view body,
                                         const CemFolder& folder);

    // --- Settings. ---
    bool acceptAnySignerCert_ = false;
    std::uint32_t sslAcceptServerCertType_ = 0;
    ByteString logOptions_{"all"};
    bool logHeadersToSeparateFile_ = false;
    bool hashLogNames_ = false;
    bool quoteEncodedMessageId_ = true;
    ByteString encodedMessageId_;
    ByteString customData_;
    ByteString debugInfo_;
    ByteString inSituRequestDir_;

private:
    struct OfferedCertificate;

    void WriteReceipt();

    // exchange/IncomingCem.cpp
    int ReadCemDocument(MimeMessage& message, CemKind& kind);
    int FindCemCertificate(MimeMessage& message, int part, OfferedCertificate& offered);
    int StoreCemCertificate(const OfferedCertificate& offered, const CemFolder& folder);

    // As2AgentSettings.cpp
    int ConfigUser(const ConfigSetting& request, ByteString& reply);
    int ConfigPassword(const ConfigSetting& request, ByteString& reply);
    int ConfigAuthScheme(const ConfigSetting& request, ByteString& reply);
    int ConfigLogOptions(const ConfigSetting& request, ByteString& reply);
    int ConfigCemRequestId(const ConfigSetting& request, ByteString& reply);

    // Only stored.
    ByteString dataDir_;
    ByteString inSituArchiveDir_, inSituLogDir_, inSituMyId_, inSituPayloadDir_, inSituStatusDir_;
};
