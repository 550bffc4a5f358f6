#include "mime/FileTypes.h"

#include "mime/headers/CodePages.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr TransferEncoding kText = TransferEncoding::QuotedPrintable;
constexpr TransferEncoding kBinary = TransferEncoding::Base64;

constexpr FileType kFileTypes[] = {
    {"txt", kText, "text/plain"},
    {"htm", kText, "text/html"},
    {"html", kText, "text/html"},
    {"gif", kBinary, "image/gif"},
    {"jpg", kBinary, "image/jpeg"},
    {"jpeg", kBinary, "image/jpeg"},
    {"png", kBinary, "image/png"},
    {"bmp", kBinary, "image/bmp"},
    {"pdf", kBinary, "application/pdf"},
    {"exe", kBinary, "application/octet-stream"},
    {"css", kText, "text/css"},
    {"tiff", kBinary, "image/tiff"},
    {"tif", kBinary, "image/tiff"},
    {"doc", kBinary, "application/msword"},
    {"avi", kBinary, "video/avi"},
    {"com", kBinary, "application/octet-stream"},
    {"mid", kBinary, "audio/midi"},
    {"midi", kBinary, "audio/midi"},
    {"mjpg", kBinary, "video/x-motion-jpeg"},
    {"mov", kBinary, "video/quicktime"},
    {"mp2", kBinary, "audio/mpeg"},
    {"mp3", kBinary, "audio/mpeg"},
    {"mpeg", kBinary, "video/mpeg"},
    {"mpg", kBinary, "video/mpeg"},
    {"ppt", kBinary, "application/mspowerpoint"},
    {"sgm", kText, "text/sgml"},
    {"sgml", kText, "text/sgml"},
    {"swf", kBinary, "application/x-shockwave-flash"},
    {"tar", kBinary, "application/x-tar"},
    {"wav", kBinary, "audio/wav"},
    {"zip", kBinary, "application/x-compressed"},
    {"wma", kBinary, "audio/x-ms-wma"},
    {"wmv", kBinary, "video/x-ms-wmv"},
    {"xml", kText, "text/xml"},
};

}  // namespace

const FileType* FindFileType(std::string_view fileName) {
    const std::size_t dot = fileName.rfind('.');
    if (dot == std::string_view::npos) {
        return nullptr;
    }
    for (const FileType& type : kFileTypes) {
        if (EqualsNoCase(type.extension, fileName.substr(dot + 1))) {
            return &type;
        }
    }
    return nullptr;
}

int ContentTypeForFileName(std::string_view fileName, ByteString& contentType,
                           ByteString& encoding) {
    const FileType* type = FindFileType(fileName);
    if (type == nullptr) {
        return 0;
    }
    RETURN_IF_ERROR(contentType.Assign(type->contentType));
    return encoding.AssignStr(TransferEncodingName(type->encoding));
}

std::string_view PathFileNameDbcs(std::string_view path) {
    std::string_view name = path;
    while (!path.empty()) {
        const std::string_view character = TakeCharacter(path, kShiftJisCodePage);
        if (character == "/" || character == "\\") {
            name = path;
        }
    }
    return name;
}
