#include "as2/sender/RestartSet.h"

#include "as2/As2Text.h"
#include "runtime/io/FileHelpers.h"

int MakeEtag(std::string_view as2To, std::string_view micDigest, ByteString& etag) {
    etag.Clear();
    RETURN_IF_ERROR(etag.AppendBase64(as2To.data(), std::ssize(as2To)));
    RETURN_IF_ERROR(etag.AppendChar('_'));
    return etag.AppendHexLower(micDigest.data(), std::ssize(micDigest));
}

RestartSet::RestartSet(std::string_view folder, std::string_view etag, ObjectBase& owner)
    : folder_(folder), owner_(owner) {
    const bool isEnded = folder.empty() || folder.ends_with('/') || folder.ends_with('\\');
    base_ = folder_ + (isEnded ? "" : "/") + EscapeFileName(etag);
}

int RestartSet::Store(std::string_view url, std::string_view headers, const VerificationData& info,
                      RequestSpool& body) const {
    const std::string infoText = info.FormatRestartInfo();
    struct {
        std::string path;
        std::string_view text;
        PendingFile file = {};
    } files[] = {{base_ + ".url", url}, {base_ + ".headers", headers}, {base_ + ".info", infoText}};
    for (auto& [path, text, file] : files) {
        if (file.CreatePrivate(folder_) != 0 || file.Write(text) != 0) {
            return ReportCannotOpen(owner_, path);
        }
    }
    // An equal payload has an equal Etag: its old body must never meet the new headers.
    const std::string bodyPath = base_ + ".body";
    if (DeleteFileByName(bodyPath) != 0 && PathExists(bodyPath)) {
        return ReportCannotOpen(owner_, bodyPath);
    }
    for (auto& [path, text, file] : files) {
        if (file.PublishReplacing(path) != 0) {
            return ReportCannotOpen(owner_, path);
        }
    }
    return body.Publish(bodyPath);
}

// Should it fail, the next post begins once more at 0.
void RestartSet::NoteFirstByte() const {
    ByteString text;
    VerificationData info;
    PendingFile file;
    if (ReadWholeFile(base_ + ".info", text) == 0 && info.ParseRestartInfo(text)) {
        info.startsAtZero = false;
        if (file.CreatePrivate(folder_) == 0 && file.Write(info.FormatRestartInfo()) == 0) {
            (void)file.PublishReplacing(base_ + ".info");
        }
    }
}

int RestartSet::ReadInfo(VerificationData& info) const {
    ByteString text;
    RETURN_IF_ERROR(Read(".info", text));
    return info.ParseRestartInfo(text) ? 0 : ReportCannotOpen(owner_, base_ + ".info");
}

int RestartSet::Read(const char* extension, ByteString& text) const {
    const std::string path = base_ + extension;
    return ReadWholeFile(path, text) == 0 ? 0 : ReportCannotOpen(owner_, path);
}
