// An SMTP engine that builds its body for each send: with attachments, a multipart/mixed message in
// a temporary file, so that they may have any size.
#pragma once

#include "mail/smtp/SMTP.h"
#include "mime/MimeMessage.h"

struct MailAttachment {
    ByteString file;
    ByteString name;
    ByteString data;         // goes before the file
    ByteString contentType;  // both empty: by the extension
    ByteString encoding;     // a TransferEncoding in decimal
};

inline constexpr Failure kNoSuchMailAttachment{169, "Invalid attachment index (out of range)."};

class MultipartMailer : public SMTP {
public:
    void Reset() override;
    [[nodiscard]] int SendMail();
    [[nodiscard]] int Queue(const char* folder, const char*& path);
    // Also closes the connection at once.
    void InterruptAndClose() { (void)SetConnected(false); }

    // --- Attachments. Changes are refused during a send; the indexes must be valid. ---
    int GetAttachmentCount() const { return static_cast<int>(attachments_.size()); }
    [[nodiscard]] int SetAttachmentCount(int count);
    [[nodiscard]] int AddAttachment(const char* file);
    template <auto kField>
    const ByteString& GetAttachmentField(int index) const {
        return attachments_[index].*kField;
    }
    template <auto kField>
    [[nodiscard]] int SetAttachmentField(int index, const char* text) {
        return built_ ? ReportBusy() : (attachments_[index].*kField).AssignStr(text);
    }

    const ByteString& GetOtherHeaders() const override { return userHeaders_; }
    [[nodiscard]] int SetOtherHeaders(const char* text) override;
    const SettingTable& GetSettingTable() const override;

protected:
    // Ends in one of the two functions below.
    [[nodiscard]] virtual int BuildBody(bool queues) = 0;
    [[nodiscard]] int UsePlainText(std::string_view text);
    // The built entity is the message, or with attachments its first part.
    [[nodiscard]] int BuildMessage(const MimeMessage& entity);

    [[nodiscard]] int Prepare(MimeMessage& mime, std::string_view contentType, int partCount);
    [[nodiscard]] int SetTextPart(MimeMessage& mime, int index, std::string_view type,
                                  std::string_view text);
    // The headers are whole lines, of which the last may lack its end.
    [[nodiscard]] static int SetEntityPart(MimeMessage& mime, std::string_view headers,
                                           std::string_view body);
    // Makes a failure of the MIME message ours.
    [[nodiscard]] int TakeResult(const MimeMessage& mime, int code);
    void ResetHeaders() override;

private:
    int RunWithBody(bool queues, const Work& send);
    void OnOperationEnding(int code) override;
    void CleanUp();
    int BuildMixed(MimeMessage& mixed, const MimeMessage& entity);
    int SetAttachmentPart(MimeMessage& mixed, int index, const MailAttachment& attachment) const;
    int UseHeadersOf(const MimeMessage& mime);
    int CheckUnencoded(MimeMessage& mixed, const MailAttachment& attachment) const;

    int CheckAttachmentSetting(const ConfigSetting& request);
    template <auto kField>
    int ConfigAttachmentField(const ConfigSetting& request, ByteString& reply);
    int ConfigAttachmentText(const ConfigSetting& request, ByteString& reply);
    int ConfigTextEncoding(const ConfigSetting& request, ByteString& reply);
    int ConfigOverrideFilename(const ConfigSetting& request, ByteString& reply);

    std::vector<MailAttachment> attachments_;
    ByteString userHeaders_;
    ByteString tempFilePath_;
    bool built_ = false;
    bool overrideFilename_ = false;
    int messageTextEncoding_ = static_cast<int>(TransferEncoding::QuotedPrintable);
    bool choosesTextEncoding_ = false;  // the host
};
