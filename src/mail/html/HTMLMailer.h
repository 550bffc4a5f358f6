// Mails an HTML document with its plain text, its pictures and attachments:
// multipart/alternative in multipart/related in multipart/mixed, each level only where it is
// needed.
//
// The HTML is read when it is set, and the files that it names when the mail is built.
#pragma once

#include "mail/html/HtmlRewriter.h"
#include "mail/html/MultipartMailer.h"

class HTMLMailer : public MultipartMailer {
public:
    void Reset() override;

    // Setting either replaces the plain text and the pictures.
    const ByteString& GetHtml() const { return content_.html; }
    [[nodiscard]] int SetHtmlText(const char* text);
    const ByteString& GetHtmlFile() const { return htmlFile_; }
    [[nodiscard]] int SetHtmlFile(const char* path);
    const ByteString& GetPlainText() const { return content_.plainText; }
    [[nodiscard]] int SetPlainText(const char* text) { return content_.plainText.AssignStr(text); }

    // --- Pictures. The indexes must be valid. ---
    int GetImageCount() const { return static_cast<int>(content_.images.size()); }
    [[nodiscard]] int SetImageCount(int count);
    template <auto kField>
    const ByteString& GetImageField(int index) const {
        return content_.images[index].*kField;
    }
    template <auto kField>
    [[nodiscard]] int SetImageField(int index, const char* text) {
        return (content_.images[index].*kField).AssignStr(text);
    }
    [[nodiscard]] int GetImageData(int index, std::string_view& bytes) const;
    // Bytes that are all hexadecimal digits are decoded.
    [[nodiscard]] int SetImageData(int index, std::string_view bytes);

    const SettingTable& GetSettingTable() const override;

    bool parseHtml = true;

private:
    int LoadHtml();
    int Rewrite(HtmlRewriter& rewriter);
    int FeedHtmlFile(HtmlRewriter& rewriter);
    int ReadHtmlFile(const std::function<int(std::string_view)>& take);
    std::uint32_t CodePageOfTexts() const;

    int BuildBody(bool queues) override;
    int BuildHtmlMessage();
    int BuildAlternative(MimeMessage& alternative);
    int BuildRelated(MimeMessage& related, const MimeMessage& alternative);
    int SetImagePart(MimeMessage& related, int index, const HtmlImage& image) const;
    int SetFilePart(MimeMessage& related, int index, std::string_view key) const;
    int ResolveImagePath(std::string_view key, ByteString& path) const;

    HtmlContent content_;
    ByteString htmlText_;
    ByteString htmlFile_;
    std::string imageDirectory_;
    bool convertsDataUris_ = false;
};
