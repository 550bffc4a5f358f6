// The file that POP and IMAP download into.
#include "mail/MailClient.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr Failure kCannotOpen{302, "Can't open local file for writing."};
constexpr Failure kFileExists{318, "LocalFile already exists and Overwrite is False."};
constexpr char kWriteFailed[] = "Error writing to LocalFile";
constexpr std::size_t kWriteSize = 256 * 1024;

}  // namespace

int MailClient::ReportFileFailure(int code, const char* text) {
    const std::string message = DescribeFileFailure(text, order_->localFile.View());
    AbandonLocalFile();
    FireError(code, message.c_str());
    return ReportFailure(code, message);
}

int MailClient::OpenLocalFile(DownloadFile::Mode mode) {
    if (PathToUtf8(order_->localFile.View(), GetCodePage(), filePath_) == 0 &&
        file_.Open(filePath_.View(), mode) == 0) {
        return 0;
    }
    if (mode == DownloadFile::Mode::CreateNew && PathExists(filePath_.View())) {
        return ReportFailure(kFileExists);
    }
    return ReportFileFailure(kCannotOpen.code, kCannotOpen.text);
}

int MailClient::ReopenLocalFile() {
    return file_.Open(filePath_.View(), DownloadFile::Mode::Replace) == 0
               ? 0
               : ReportFileFailure(kCannotOpen.code, kCannotOpen.text);
}

int MailClient::FlushLocalFile() {
    const int code = file_.Write(fileBuffer_);
    fileBuffer_.clear();
    return code;
}

int MailClient::WriteLocalFile(std::string_view bytes) {
    if (!file_.IsOpen()) {
        return 0;
    }
    fileBuffer_ += bytes;
    const int code = fileBuffer_.size() >= kWriteSize ? FlushLocalFile() : 0;
    return code == 0 ? 0 : ReportFileFailure(code, kWriteFailed);
}

int MailClient::FinishLocalFile() {
    if (!file_.IsOpen()) {
        return 0;
    }
    int code = FlushLocalFile();
    code = code != 0 ? code : file_.Finish();
    return code == 0 ? 0 : ReportFileFailure(code, kWriteFailed);
}

void MailClient::AbandonLocalFile() {
    if (!file_.IsOpen()) {
        return;
    }
    (void)FlushLocalFile();  // the download has failed already
    if (file_.WasCreated() && !file_.WasWritten()) {
        file_.Remove();
    }
    file_.Close();
}
