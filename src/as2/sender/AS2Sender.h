// Sends AS2 messages and checks their receipts.
//
// A post has three steps: BuildRequest chains the streams of content and protection, SpoolRequest
// runs them into a spool and learns the MIC, and PostRequest sends the spool and has the receipt
// checked. With a negative Timeout the last step ends inside DoEvents, and a failure is an Error
// event.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "as2/As2Agent.h"
#include "as2/CertificateSlot.h"
#include "as2/sender/OutgoingContent.h"
#include "as2/sender/PartnerPlan.h"
#include "as2/sender/ReceiptCheck.h"
#include "as2/sender/RequestSpool.h"
#include "as2/sender/SenderOptions.h"
#include "mime/smime/MessageProtection.h"
#include "mime/smime/RecipientList.h"

class RestartSet;
struct VerificationData;

class AS2Sender final : public As2Agent {
public:
    AS2Sender();
    ~AS2Sender() override;

    // --- Methods. ---
    [[nodiscard]] int Post();
    [[nodiscard]] int PostRestartable();
    [[nodiscard]] int SendCemRequest(const char* requestId);
    [[nodiscard]] int SendCemResponse(const char* requestId);
    [[nodiscard]] int VerifyReceipt();
    [[nodiscard]] int LoadProfile(const char* text);
    [[nodiscard]] int ResetMessage();
    void SetRequestHeader(const char* name, const char* value);
    // Also ends the building of a message.
    [[nodiscard]] int InterruptPost();

    // A timeout keeps the text of the post that it has ended.
    int FillErrorText(int code) override {
        return IsEmptyStr(LastErrorText()) ? As2Agent::FillErrorText(code) : code;
    }

    // --- Properties that are only stored. ---
    CertificateSlot signingCert{"SigningCert must have a private key."};
    CertificateSlot receiptSignerCert;
    CertificateSlot secondaryCert;  // nothing reads it
    RecipientList recipients;
    ByteString restartDirectory;
    const ByteString& GetEtag() const { return etag_; }
    [[nodiscard]] int SetEtag(const char* text);

    template <auto kField>
    const auto& GetOption() const {
        return options_.*kField;
    }

    // --- Properties that a profile may set too. What the host writes, no profile puts back. ---
    template <PartnerValue kValue>
    [[nodiscard]] int SetByHost(const char* text) {
        beforePartner_.erase(kValue);
        beforeShown_.erase(kValue);
        isPartnerRefused_ &= kValue != PartnerValue::As2To;
        isCipherReset_ &= kValue != PartnerValue::EncryptionAlgorithm;
        return WriteValue(kValue, ViewOf(text));
    }
    void SetCompressionFormat(int format);
    const char* GetEncryptionAlgorithm();
    [[nodiscard]] int SetSignatureAlgorithm(const char* name);
    [[nodiscard]] int SetPlatformCertificate(std::string_view bytes) override;

    // --- Properties of the message: 143 while one is under way. ---
    int GetEdiData(std::string_view& bytes) const;
    [[nodiscard]] int SetEdiData(std::string_view bytes);
    const ByteString& GetEdiInputFile() const { return edi.inputFile; }
    [[nodiscard]] int SetEdiInputFile(const char* path);
    [[nodiscard]] int SetMessageId(const char* text);
    const char* GetOriginalContentMic();
    [[nodiscard]] int SetOriginalContentMic(const char* text);

    int GetAttachmentCount() const { return static_cast<int>(attachments_.size()); }
    [[nodiscard]] int SetAttachmentCount(int count);
    int GetAttachmentData(int index, std::string_view& bytes) const;
    [[nodiscard]] int SetAttachmentData(int index, std::string_view bytes);
    template <auto kField>
    const ByteString& GetAttachmentText(int index) const {
        return attachments_[static_cast<std::size_t>(index)].*kField;
    }
    template <auto kField>
    [[nodiscard]] int SetAttachmentText(int index, const char* text) {
        RETURN_IF_ERROR(RequireIdle());
        return (attachments_[static_cast<std::size_t>(index)].*kField).AssignStr(text);
    }

    // --- The other properties. ---
    const ByteString& GetEdiType() const { return edi.type; }
    [[nodiscard]] int SetEdiType(const char* type) { return edi.type.AssignStr(type); }
    const ByteString& GetEdiFileName() const { return edi.fileName; }
    [[nodiscard]] int SetEdiFileName(const char* name) { return edi.SetFileName(ViewOf(name)); }
    const char* GetFrom() { return Request().from.c_str(); }
    void SetFrom(const char* address) { Request().from = ViewOf(address); }
    void SetUseOaep(int on) { options_.useOaep = on; }
    void SetUsePss(int on) { options_.usePss = on; }

    const SettingTable& GetSettingTable() const override;

private:
    // A message from its building until its receipt is checked, with all that it needs until then:
    // after the first event nothing else is read.
    struct Outgoing {
        explicit Outgoing(ObjectBase& owner) : spool(owner) {}

        std::string headers;  // each line with its CR LF
        ProtectionLayers layers;
        MessageProtection protection;
        std::unique_ptr<InputStream> body;  // until it is in the spool
        RequestSpool spool;
        ReceiptExpectation expected;
        std::string as2To, mdnTo, customData;
        std::string spoolFolder, infoFolder;
        // For a restart set of which the partner has no byte. What it holds belongs to another.
        std::function<void()> noteFirstByte;
    };
    using Sequel = int (AS2Sender::*)(int code);

    // AS2Sender.cpp
    void NewMessageId();
    int RenewMessageId();
    int ResetHttpClient();
    bool ResolveLogName(std::string_view name, ByteString& out) override;
    void OnShowingReceipt() override;
    void OnSslLog(const char* text) override;
    void TakeOrder() override;
    void OnServerCertificate(const PeerCertificate& certificate, bool& accept) override;

    // AS2SenderBuilding.cpp
    int BeginMessage();
    int BuildRequest(CemKind exchange, bool logsRequest);
    int StartRequest();
    bool HasRecipient() const {
        return recipients.Count() > 0 || profileRecipient_.HasCertificate();
    }
    void ChooseLayers();
    std::vector<std::string> DescribeTransmission();
    int AttachLog(std::string_view extension);
    int ProtectContent(OutgoingContent& content);
    int SetUpProtection();
    int LoadNamed(CertificateSlot& slot);
    int AddRecipient(CertificateList& list, int index);
    int Protect(const OutgoingContent& content);
    int SpoolRequest();
    int WriteVerificationFile();
    int NameVerificationFile(std::string_view id);

    // AS2SenderPosting.cpp
    template <class Work>
    int RunMessage(Work work);
    int BuildAndPost(CemKind exchange);
    int SendExchange(CemKind kind, const char* requestId);
    int RunRequest(HttpAction action, std::string_view headers, Sequel sequel);
    void OnOperationEnding(int code) override;
    int PostRequest();
    int FinishPost(int code);
    int LoadReply();
    int LogPostFailure(int code);
    int PostToFile(const std::string& path);
    int WriteRequestFile(const std::string& path, std::string_view head);
    int FetchUrl(const std::string& url);

    // AS2SenderRestart.cpp
    int RunRestartable();
    bool MayResume();
    std::string IdentifyPayload();
    int StoreRestartSet();
    int ResumeRestartSet();
    int RestoreFromSet(const RestartSet& set);
    void NoteStart(const RestartSet& set, const VerificationData& info);
    int PostRest(int code);

    // AS2SenderReceipts.cpp
    ReceiptExpectation CurrentExpectation();
    int ProcessReceipt(const ReceiptExpectation& expected);
    int CollectReceiptSigners(CertificateList& candidates);
    int LoadMdnFile(const std::string& path);
    int CheckStoredReceipt();
    int DecodeStoredReceipt();
    int ReadVerificationFile(ReceiptExpectation& expected);
    void LogVerification(const ReceiptExpectation& expected);

    // AS2SenderProfiles.cpp
    int TakeProfile(const char* text);
    int ApplyProfiles();
    int ApplyCertificates(const PartnerPlan& plan);
    int PutBackPartner();
    int ShowValue(PartnerValue value, std::string_view text);
    void PutBackShown();
    int SetForPartner(PartnerValue value, std::string_view text);
    std::string ReadValue(PartnerValue value);
    int WriteValue(PartnerValue value, std::string_view text);
    ByteString* TextOf(PartnerValue value);
    PartnerValue AcceptedServerCertSlot() const;
    int SetMdnOptions(std::string_view text);
    int SetAsyncMdnInfoDir(std::string_view path);

    // AS2SenderSettings.cpp
    template <auto kWork>
    int ConfigAction(const ConfigSetting& request, ByteString& reply);
    template <auto kField>
    int ConfigSwitch(const ConfigSetting& request, ByteString& reply);
    int ConfigFollowRedirects(const ConfigSetting& request, ByteString& reply);
    int ConfigIgnored(const ConfigSetting& request, ByteString& reply);
    int ConfigRefused(const ConfigSetting& request, ByteString& reply);

    SenderOptions options_;
    std::vector<OutgoingAttachment> attachments_;
    std::string secondAcceptedServerCert_;
    std::string orderedServerCert_;  // the same, as the running operation has found it

    SecretString ownProfile_, partnerProfile_;
    std::map<PartnerValue, std::string> beforePartner_;
    // The login, before the partner's URL came and behind it: that may name an account.
    struct PartnerLogin {
        HttpAccount before, after;
    };
    std::optional<PartnerLogin> partnerLogin_;
    // The last profile has failed, and the host has named no partner since: whatever is left, no
    // message goes anywhere.
    bool isPartnerRefused_ = false;
    // What a receipt or a restart set hides until the next message.
    std::map<PartnerValue, std::string> beforeShown_;
    CertificateSlot secondReceiptSigner_;
    // They serve where the properties hold none.
    CertificateSlot profileSigner_, profileRecipient_;
    // A reset has emptied EncryptionAlgorithm, and the host has not written it since.
    bool isCipherReset_ = false;

    std::unique_ptr<Outgoing> outgoing_;

    ByteString etag_;
    // That of a post holds until that has succeeded, and only for the same payload.
    std::string payloadOfEtag_;  // empty for one that the host has written

    ContentMic mic_;
    // MessageId shows that of a message which was built, or which a receipt names. Partners refuse
    // a second message with it, so only the host may send one.
    bool isIdSpent_ = false;
    // What VerifyReceipt compares with: MessageId itself shows what the receipt claims.
    std::optional<std::string> expectedId_;
    bool isExpectedIdOfPost_ = false;

    ByteString messageHeaders_;
    std::string shownMic_, shownEncryption_;
};
