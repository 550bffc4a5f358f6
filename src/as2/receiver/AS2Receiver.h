// Takes an AS2 request that the host has received, stores its payload and builds its receipt.
//
// The receipt says "processed" only when the whole payload has passed every check and is on the
// disk. Until then the content lies in a pending file, which no failure and no crash leaves behind.
//
// Handlers may change settings and certificates at any time, so these are read where they are used.
// Whatever would start or replace a request answers 143 there.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "as2/As2Agent.h"
#include "as2/receiver/IncomingBody.h"
#include "as2/receiver/IncomingRequest.h"
#include "as2/receiver/ReceiverCertificates.h"
#include "as2/receiver/ReceiverOptions.h"
#include "as2/receiver/RequestHeaderList.h"

class ProfileStore;

inline constexpr EventType kEdiDataInfoEvent{"EDIDataInfo",
                                             {{"FileName", EventParameterKind::Text},
                                              {"ContentType", EventParameterKind::Text},
                                              {"IsDuplicate", EventParameterKind::IntegerInOut}}};

inline constexpr char kInvalidRequestHeaderIndex[] = "Invalid RequestHeaderIndex (out of bounds).";

class AS2Receiver : public As2Agent {
public:
    AS2Receiver();

    // --- Methods. ---
    [[nodiscard]] int ReadRequest();
    [[nodiscard]] int PrepareRequest();
    [[nodiscard]] int ParseRequest();
    [[nodiscard]] int ProcessRequest();
    [[nodiscard]] int CreateMdnReceipt(const char* headers, const char* notification,
                                       const char* humanText);
    [[nodiscard]] int SendAsyncMdn(const char* url, std::string_view content, const char* headers);
    [[nodiscard]] int ApplyPartnerProfile(const char* text);

    // --- The request. Rows check the indexes. ---
    int GetRequestData(std::string_view& bytes) const;
    [[nodiscard]] int SetRequestData(std::string_view bytes);
    int GetRequestHeaderCount() const { return headers_.Count(); }
    [[nodiscard]] int SetRequestHeaderCount(int count);
    const char* GetRequestHeaderField(int index) const { return headers_.At(index).name.c_str(); }
    [[nodiscard]] int SetRequestHeaderField(int index, const char* text) {
        return SetRequestHeader(index, &RequestHeader::name, text);
    }
    const char* GetRequestHeaderValue(int index) const { return headers_.At(index).value.c_str(); }
    [[nodiscard]] int SetRequestHeaderValue(int index, const char* text) {
        return SetRequestHeader(index, &RequestHeader::value, text);
    }
    const char* GetRequestHeadersText() { return headers_.Text().c_str(); }
    [[nodiscard]] int SetRequestHeadersText(const char* text);

    // --- What it has brought. ---
    const char* GetReceiptDeliveryOption() const { return request_.deliveryOption.c_str(); }
    std::uint32_t GetProcessingStatus() const { return request_.status; }
    [[nodiscard]] int GetEdiData(std::string_view& bytes);
    template <auto kField>
    const ByteString& GetEdiText() const {
        return edi.*kField;
    }
    int GetAttachmentCount() const;
    template <auto kField>
    const char* GetAttachmentText(int index) const {
        return (request_.attachments->At(index).*kField).c_str();
    }
    const ByteString& GetAttachmentHeaders(int index) const {
        return request_.attachments->HeadersAt(index);
    }
    [[nodiscard]] int GetAttachmentData(int index, std::string_view& bytes);
    const char* GetReceiptMic();

    // --- What the host sets. ---
    const char* GetIncomingDirectory() const { return options_.incomingDirectory.c_str(); }
    void SetIncomingDirectory(const char* path);
    [[nodiscard]] int SetLogDirectory(const char* path);
    const char* GetRestartDirectory() const { return options_.restartDirectory.c_str(); }
    void SetRestartDirectory(const char* path) { options_.restartDirectory = ViewOf(path); }
    bool GetUsePss() const { return options_.usePss; }
    void SetUsePss(bool on) { options_.usePss = on; }
    CertificateSlot& OwnCertificate() { return certificates_.OwnAt(options_.certificateType); }
    CertificateSlot& SecondCertificate() { return certificates_.secondDecrypting; }
    CertificateSlot& SignerCertificate() { return certificates_.SignerAt(options_.signerCertType); }
    CertificateSlot& PartnerCertificate() {
        return certificates_.PartnersAt(ReceiverCertificates::kKept);
    }

    const SettingTable& GetSettingTable() const override;

private:
    struct Arrival;
    // What a partner's profile changes, until the next one puts it back.
    struct PartnerSettings {
        std::optional<std::string> incomingDirectory;
        std::optional<ByteString> logDirectory;
        std::optional<bool> acceptAnyServerCert;
    };

    // --- AS2Receiver.cpp: where a request begins and ends. ---
    void StartNewRequest();
    int BeginHeaderChange();
    int SetRequestHeader(int index, std::string RequestHeader::*field, const char* text);
    int SetRequestFile(std::string_view path);
    int OpenRequestFile();
    int ReadHeaders();
    int ExtractRequestFields();
    bool ResolveLogName(std::string_view name, ByteString& out) override;
    void StartLog();
    int Report(const Verdict& verdict);

    // --- AS2ReceiverParsing.cpp: the steps of ParseRequest. ---
    int Parse();
    Verdict Receive(std::chrono::steady_clock::time_point& start);
    InputStream& LoggedBody(Arrival& arrival);
    Verdict ResumeTransfer(Arrival& arrival);
    Verdict TakeMessage(Arrival& arrival, InputStream& body);
    Verdict HideCause(Refusal refusal, std::uint32_t status);
    Verdict RefuseReceipt(std::string_view entityHeaders);
    Verdict ProcessPayload(Arrival& arrival, InputStream& body);
    Verdict ProcessPlainPayload(Arrival& arrival, InputStream& body);
    Verdict AnnouncePayload(Arrival& arrival, std::string_view entityHeaders);
    Verdict ApplyFileNameRules(const Arrival& arrival);
    Verdict AcceptSigner(std::string_view der);
    Verdict Accept(Arrival& arrival);
    void LogSummary(const Arrival& arrival);

    // --- AS2ReceiverStoring.cpp ---
    Verdict FindMarker(Arrival& arrival);
    Verdict StartLateLog(Arrival& arrival);
    static Verdict MarkerFailure(const Arrival& arrival);
    Verdict CheckOpenedText(const Arrival& arrival);
    void ConfirmDuplicate(const std::string& firstMic);
    Verdict SplitParts(Arrival& arrival);
    Verdict StoreOnce(Arrival& arrival);
    Verdict Store(Arrival& arrival);
    Verdict TakeCertificateExchange(Arrival& arrival);

    // --- AS2ReceiverReceipts.cpp ---
    int BuildMdnEntity(std::string_view headers, std::string_view notification,
                       std::string_view humanText);
    int SetMdnMessageId(std::string_view text);
    int SignReceipt(std::string& headers, ByteString& body);
    int PostReceipt(const std::string& url, std::string_view content, std::string headers);
    int MailReceipt(const std::string& addresses, std::string_view content,
                    const std::string& headers);

    // --- AS2ReceiverProfiles.cpp ---
    int ApplySelf(ProfileStore& profile);
    int ApplyPartner(ProfileStore& profile);
    void ExchangePartnerSettings();
    void UndoLastPartner();
    void ShowHiddenProfile();
    // What the host writes outlasts every profile.
    void KeepWritten(auto PartnerSettings::*setting) {
        (beforeProfile_.*setting).reset();
        if (hiddenProfile_) {
            ((*hiddenProfile_).*setting).reset();
        }
    }
    int TakePartnerCertificates(ProfileStore& profile);
    int TakePartnerFolders(ProfileStore& profile);

    // --- AS2ReceiverSettings.cpp ---
    int ConfigAcceptAnyServerCert(const ConfigSetting& request, ByteString& reply);
    int ConfigIgnored(const ConfigSetting& request, ByteString& reply);
    int ConfigMdnMessageId(const ConfigSetting& request, ByteString& reply);
    int ConfigProcessingError(const ConfigSetting& request, ByteString& reply);
    int ConfigRequireSign(const ConfigSetting& request, ByteString& reply);
    int ConfigRequestFile(const ConfigSetting& request, ByteString& reply);
    int ConfigSignerCaCert(const ConfigSetting& request, ByteString& reply);
    int ConfigTimeout(const ConfigSetting& request, ByteString& reply);
    int ConfigWarning(const ConfigSetting& request, ByteString& reply);

    ReceiverOptions options_;
    ReceiverCertificates certificates_;
    PartnerSettings beforeProfile_;
    // What the last profile has set, while that of a handler stands before it for one message.
    std::optional<PartnerSettings> hiddenProfile_;

    ByteString requestData_;
    bool hasReadFile_ = false;            // the one that "RequestFile" names
    std::unique_ptr<IncomingBody> body_;  // null between requests
    RequestHeaderList headers_;
    bool headersCameWithBody_ = false;  // and go with it; else they are the host's
    IncomingRequest request_;
    std::string receiptMicText_;
};
