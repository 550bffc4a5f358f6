#include "as2/sender/VerificationData.h"

#include "as2/As2Text.h"
#include "as2/As2Xml.h"
#include "pki/stores/StoreErrors.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/io/PendingFile.h"

namespace {

constexpr char kAsyncRoot[] = "AsyncMDNVerificationData";
constexpr char kRestartRoot[] = "RestartMDNVerificationData";
constexpr char kTextMic[] = "OriginalTextMIC";
constexpr char kStartsAtZero[] = "StartsAtZero";
// The misspelling stays: hosts may compare the text.
constexpr Failure kNoVerificationFile{
    615,
    "The AysncMDNInfoDir was set, but the file corresponding to the incoming message could not be "
    "found. Please set the OriginalContentMIC and OriginalMDNOptions and try again."};

std::string Line(std::string_view name, const ByteString& text) {
    return XmlElement(name, text.View()) + "\n";
}

std::string Format(const VerificationData& data, const std::string& root,
                   const std::string& firstLines) {
    return "<" + root + ">\n" + firstLines + Line("OriginalContentMIC", data.mic) +
           (data.textMic.IsEmpty() ? "" : Line(kTextMic, data.textMic)) +
           Line("OriginalMDNOptions", data.mdnOptions) +
           (data.customData.IsEmpty() ? "" : Line("CustomData", data.customData)) + "</" + root +
           ">\n";
}

int Parse(VerificationData& data, const std::string& root, const ByteString& text,
          As2XmlReader& reader) {
    const std::string below = "/" + root + "/";
    RETURN_IF_ERROR(reader.ParseDocument(text));
    if (reader.HasXPath(below + "CustomData")) {
        RETURN_IF_ERROR(reader.ReadText(below + "CustomData", data.customData));
    }
    if (reader.HasXPath(below + kTextMic)) {
        RETURN_IF_ERROR(reader.ReadText(below + kTextMic, data.textMic));
    }
    RETURN_IF_ERROR(reader.ReadText(below + "OriginalContentMIC", data.mic));
    return reader.ReadText(below + "OriginalMDNOptions", data.mdnOptions);
}

}  // namespace

int VerificationData::WriteFile(std::string_view folder, std::string_view name,
                                ObjectBase& owner) const {
    const std::string path = std::string(folder) + EscapeFileName(name);
    PendingFile file;
    if (file.Create(folder) == 0 && file.Write(Format(*this, kAsyncRoot, "")) == 0 &&
        file.PublishReplacing(path) == 0) {
        return 0;
    }
    return owner.ReportFailure(
        kVerificationFileFailed,
        {"Can not write file ", path, ": ", DescribeSystemError(platform::LastError())});
}

int VerificationData::ReadFile(std::string_view folder, std::string_view name, ObjectBase& owner) {
    const std::string path = std::string(folder) + EscapeFileName(name);
    ByteString text;
    if (name.empty() || ReadWholeFile(path, text) != 0) {
        return owner.ReportFailure(kNoVerificationFile);
    }
    As2XmlReader reader;
    return ReportResultOf(owner, reader, Parse(*this, kAsyncRoot, text, reader));
}

std::string VerificationData::FormatRestartInfo() const {
    return Format(*this, kRestartRoot,
                  Line("MessageId", messageId) + Line("MDNTo", mdnTo) +
                      (startsAtZero ? XmlElement(kStartsAtZero, "1") + "\n" : ""));
}

bool VerificationData::ParseRestartInfo(const ByteString& text) {
    const std::string below = std::string("/") + kRestartRoot + "/";
    As2XmlReader reader;
    const bool isWhole = Parse(*this, kRestartRoot, text, reader) == 0 &&
                         reader.ReadText(below + "MDNTo", mdnTo) == 0 &&
                         reader.ReadText(below + "MessageId", messageId) == 0;
    startsAtZero = isWhole && reader.HasXPath(below + kStartsAtZero);
    return isWhole && !messageId.IsEmpty();
}
