#include "mail/html/HTMLMailer.h"

#include "mime/headers/CodePages.h"
#include "runtime/SettingTable.h"
#include "runtime/codec/Escapes.h"
#include "runtime/codec/Iso2022Jp.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kCannotOpenHtml{302, "Can't open HTMLFile."};
constexpr std::size_t kReadSize = 65536;

// Only %XX: a "+" belongs to the name, and a NUL would cut it short.
std::string DecodeEscapes(std::string_view text) {
    std::string decoded;
    while (!text.empty()) {
        const int byte = text.size() > 2 && text[0] == '%' ? HexPairToByte(text[1], text[2]) : -1;
        decoded += byte > 0 ? static_cast<char>(byte) : text[0];
        text.remove_prefix(byte > 0 ? 3 : 1);
    }
    return decoded;
}

int SetContentId(MimeMessage& related, int index, std::string_view id) {
    return related.SetPartContentId(index, "<" + std::string(id) + ">");
}

}  // namespace

void HTMLMailer::Reset() {
    MultipartMailer::Reset();
    parseHtml = true;
}

const SettingTable& HTMLMailer::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FieldSetting<&HTMLMailer::convertsDataUris_>(
            "ConvertImgData2CID", "False",
            "Pictures in data: URIs become parts of the mail; set it before the HTML"),
    };
    static const SettingTable kTable{"HTML mail", kRows, &MultipartMailer::GetSettingTable()};
    return kTable;
}

// --- Loading ---

// Text and file stand for the same thing, so what was written last wins. An empty one only removes
// itself. The folder of a file goes on serving the pictures of later texts.
int HTMLMailer::SetHtmlText(const char* text) {
    RETURN_IF_ERROR(htmlText_.AssignStr(text));
    if (!htmlText_.IsEmpty()) {
        htmlFile_.Clear();
    }
    return LoadHtml();
}

int HTMLMailer::SetHtmlFile(const char* path) {
    RETURN_IF_ERROR(htmlFile_.AssignStr(path));
    if (htmlFile_.IsEmpty()) {
        return 0;
    }
    htmlText_.Clear();
    imageDirectory_ = htmlFile_.View();
    imageDirectory_.resize(imageDirectory_.size() - FileNameOf(htmlFile_.View()).size());
    return LoadHtml();
}

std::uint32_t HTMLMailer::CodePageOfTexts() const {
    const int labelled =
        message_.IsJapanese() ? kShiftJisCodePage : CodePageOfCharset(message_.charset.View());
    return labelled > 0 ? labelled : GetCodePage();
}

int HTMLMailer::LoadHtml() {
    content_ = {};
    if (!parseHtml) {
        return htmlFile_.IsEmpty() ? content_.html.AssignString(htmlText_)
                                   : ReadHtmlFile([this](std::string_view bytes) {
                                         return content_.html.Append(bytes);
                                     });
    }
    if (htmlText_.IsEmpty() && htmlFile_.IsEmpty()) {
        return 0;
    }
    HtmlRewriter rewriter({convertsDataUris_, CodePageOfTexts()}, content_);
    const int code = Rewrite(rewriter);
    // Only now, since a handler may load other HTML.
    KeepErrorText([&] {
        for (const HtmlRewriter::Warning& warning : rewriter.Warnings()) {
            FireError(warning.code, warning.text.c_str());
        }
    });
    return code;
}

int HTMLMailer::Rewrite(HtmlRewriter& rewriter) {
    SetErrorText("");
    int code = rewriter.Feed(htmlText_.View());
    code = code == 0 && !htmlFile_.IsEmpty() ? FeedHtmlFile(rewriter) : code;
    code = code == 0 ? rewriter.Finish() : code;
    if (code != 0) {
        return IsEmptyStr(LastErrorText()) ? ReportFailure(code, rewriter.ErrorText()) : code;
    }
    if (message_.IsJapanese()) {
        const ByteString shiftJis = std::move(content_.plainText);
        content_.plainText = {};
        return ShiftJisToIso2022Jp(content_.plainText, shiftJis.View());
    }
    return 0;
}

int HTMLMailer::FeedHtmlFile(HtmlRewriter& rewriter) {
    bool isFirst = true;
    return ReadHtmlFile([&](std::string_view bytes) {
        if (std::exchange(isFirst, false)) {
            rewriter.DetectEncoding(bytes);
        }
        return rewriter.Feed(bytes);
    });
}

int HTMLMailer::ReadHtmlFile(const std::function<int(std::string_view)>& take) {
    ByteString path;
    File file;
    if (PathToUtf8(htmlFile_.View(), GetCodePage(), path) != 0 || file.OpenRead(path.View()) != 0) {
        return ReportFailure(kCannotOpenHtml.code,
                             DescribeFileFailure(kCannotOpenHtml.text, htmlFile_.View()));
    }
    std::string block(kReadSize, '\0');
    for (std::int64_t count = 0;;) {
        if (const int code = file.Read(block.data(), std::ssize(block), count); code != 0) {
            return ReportFailure(code,
                                 DescribeFileFailure("Can't read HTMLFile.", htmlFile_.View()));
        }
        if (count == 0) {
            return 0;
        }
        RETURN_IF_ERROR(take({block.data(), static_cast<std::size_t>(count)}));
    }
}

// --- Pictures ---

int HTMLMailer::SetImageCount(int count) {
    if (count < 0) {
        return ReportFailure(kBadArgument, "Invalid image index.");
    }
    if (count > ResourceTable::kMaxCount) {
        return ReportFailure(kOutOfMemory);
    }
    content_.images.resize(count);
    return 0;
}

int HTMLMailer::GetImageData(int index, std::string_view& bytes) const {
    bytes = content_.images[index].data.View();
    return 0;
}

int HTMLMailer::SetImageData(int index, std::string_view bytes) {
    ByteString data;
    RETURN_IF_ERROR(IsHexText(bytes) ? data.AppendHexDecoded(std::string(bytes).c_str())
                                     : data.Assign(bytes));
    content_.images[index].data = std::move(data);
    return 0;
}

// --- Building ---

int HTMLMailer::BuildBody(bool queues) {
    const bool hasParts =
        !content_.html.IsEmpty() || GetAttachmentCount() > 0 || (queues && GetImageCount() > 0);
    return hasParts ? BuildHtmlMessage() : UsePlainText(content_.plainText.View());
}

int HTMLMailer::BuildHtmlMessage() {
    MimeMessage alternative;
    MimeMessage related;
    RETURN_IF_ERROR(TakeResult(alternative, BuildAlternative(alternative)));
    RETURN_IF_ERROR(TakeResult(related, BuildRelated(related, alternative)));
    return BuildMessage(related);
}

int HTMLMailer::BuildAlternative(MimeMessage& alternative) {
    const bool hasHtml = !content_.html.IsEmpty();
    RETURN_IF_ERROR(Prepare(alternative, "multipart/alternative", hasHtml ? 2 : 1));
    RETURN_IF_ERROR(SetTextPart(alternative, 0, "text/plain", content_.plainText.View()));
    RETURN_IF_ERROR(hasHtml ? SetTextPart(alternative, 1, "text/html", content_.html.View()) : 0);
    return alternative.Encode(MimeMode::BuildMemory);
}

int HTMLMailer::BuildRelated(MimeMessage& related, const MimeMessage& alternative) {
    const ResourceTable& linked = content_.linkedFiles;
    RETURN_IF_ERROR(Prepare(related, "multipart/related", 1 + GetImageCount() + linked.Count()));
    related.SetMultipart(false);
    const std::string header =
        "Content-Type: multipart/alternative; " + std::string(alternative.contentTypeAttr.View());
    RETURN_IF_ERROR(SetEntityPart(related, header, alternative.GetMessage()));
    int index = 0;
    for (const HtmlImage& image : content_.images) {
        RETURN_IF_ERROR(SetImagePart(related, ++index, image));
    }
    for (int file = 0; file < linked.Count(); ++file) {
        RETURN_IF_ERROR(SetFilePart(related, ++index, linked.NameAt(file)));
        RETURN_IF_ERROR(SetContentId(related, index, linked.ValueAt(file)));
    }
    return related.Encode(MimeMode::BuildMemory);
}

int HTMLMailer::SetImagePart(MimeMessage& related, int index, const HtmlImage& image) const {
    RETURN_IF_ERROR(image.data.IsEmpty() ? SetFilePart(related, index, image.file.View())
                                         : related.SetPartData(index, image.data.View()));
    RETURN_IF_ERROR(SetContentId(related, index, image.contentId.View()));
    RETURN_IF_ERROR(related.SetPartEncoding(index, TransferEncoding::Base64));
    if (!image.contentType.IsEmpty()) {
        RETURN_IF_ERROR(related.SetPartContentType(index, image.contentType.View()));
    }
    return related.SetPartContentDisposition(index, "inline");
}

int HTMLMailer::SetFilePart(MimeMessage& related, int index, std::string_view key) const {
    ByteString path;
    RETURN_IF_ERROR(ResolveImagePath(key, path));
    return related.SetPartFile(index, path.View());
}

int HTMLMailer::ResolveImagePath(std::string_view key, ByteString& path) const {
    ByteString name(DecodeEscapes(key));
    name.Trim();
    const std::string joined = (name.StartsWith("/") ? "" : imageDirectory_) + name.Data();
    return GetFullPath(joined.empty() ? "." : joined, path, GetCodePage());
}
