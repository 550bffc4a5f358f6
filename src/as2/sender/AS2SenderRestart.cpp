// Posts that can go on where they were cut.
#include <algorithm>

#include "as2/BlockReading.h"
#include "as2/sender/AS2Sender.h"
#include "as2/sender/RequestHeaders.h"
#include "as2/sender/RestartSet.h"
#include "crypto/symmetric/hash/BlockHash.h"
#include "mime/headers/HeaderFields.h"
#include "runtime/io/FileHelpers.h"

// A caller's Etag comes without a payload digest, and the digest is emptied here because MayResume
// takes an empty one as leave to resume without comparing. StoreRestartSet fills it for an Etag of
// its own making, which then counts only while the payload stays the same.
int AS2Sender::SetEtag(const char* text) {
    payloadOfEtag_.clear();
    return etag_.AssignStr(text);
}

// Either branch leaves a header block and a filled spool in outgoing_. HEAD then asks how much the
// partner holds, and PostRest, called with the outcome, posts what is left.
int AS2Sender::RunRestartable() {
    RETURN_IF_ERROR(MayResume() ? ResumeRestartSet() : StoreRestartSet());
    return RunRequest(HttpAction::Head, outgoing_->headers, &AS2Sender::PostRest);
}

bool AS2Sender::MayResume() {
    return !etag_.IsEmpty() && (payloadOfEtag_.empty() || payloadOfEtag_ == IdentifyPayload());
}

// The digest of what goes to whom. What cannot be read gives another one, and building it tells
// why.
std::string AS2Sender::IdentifyPayload() {
    Sha256 hash;
    // The length goes before each piece so that bytes cannot move between neighbours unnoticed:
    // "ab" and "c" are hashed as 2:ab1:c, but "a" and "bc" as 1:a2:bc.
    const auto add = [&](std::string_view bytes) {
        const std::string size = std::to_string(bytes.size()) + ":";
        hash.Update(size.data(), std::ssize(size));
        hash.Update(bytes.data(), std::ssize(bytes));
        return 0;
    };
    const auto addFile = [&](std::string_view name) {
        FileInputStream file;
        const bool isRead = name.empty() || (file.Open(name) && ForEachBlock(file, add) == 0);
        add(isRead ? "" : "unreadable");
    };
    for (const ByteString* text : {&as2From, &as2To, &edi.type, &edi.fileName}) {
        add(text->View());
    }
    // Only what would be sent counts: an input file goes before the data in memory, while for an
    // attachment further down the data goes before the file.
    add(edi.inputFile.IsEmpty() ? edi.data.View() : "");
    addFile(edi.inputFile.View());
    for (const OutgoingAttachment& one : attachments_) {
        for (const ByteString* text : {&one.contentType, &one.name, &one.file, &one.data}) {
            add(text->View());
        }
        addFile(one.data.IsEmpty() ? one.file.View() : "");
    }
    const std::uint8_t* digest = hash.Final();
    return {digest, digest + Sha256::kDigestLength};
}

int AS2Sender::StoreRestartSet() {
    const std::string folder(restartDirectory.View());
    // An empty folder setting is reported as a path that was not found, without trying to create
    // anything; zero means that the folder is there.
    if (const auto number = folder.empty()
                                ? platform::kPathNotFound
                                : static_cast<std::uint32_t>(CreateDirectoryTree(folder))) {
        return ReportFailure(
            static_cast<int>(number),
            {"Cannot create restart directory \"", folder, "\": ", DescribeSystemError(number)});
    }
    payloadOfEtag_ = IdentifyPayload();
    RETURN_IF_ERROR(BuildRequest(CemKind::None, false));
    Outgoing& message = *outgoing_;
    message.spoolFolder = folder;
    RETURN_IF_ERROR(SpoolRequest());

    VerificationData info;
    RETURN_IF_ERROR(info.messageId.Assign(*message.expected.messageId));
    RETURN_IF_ERROR(info.mdnTo.Assign(message.mdnTo));
    RETURN_IF_ERROR(info.mic.Assign(mic_.Format()));
    RETURN_IF_ERROR(info.textMic.Assign(mic_.textDigest));
    RETURN_IF_ERROR(info.mdnOptions.Assign(message.expected.mdnOptions));
    RETURN_IF_ERROR(info.customData.Assign(message.customData));
    // An equal payload has an equal Etag, but another signing time or another content key.
    info.startsAtZero = message.layers.sign || message.layers.encrypt;
    RETURN_IF_ERROR(MakeEtag(message.as2To, mic_.digest, etag_));
    const std::string name(etag_.View());
    const RestartSet set(folder, name, *this);
    RETURN_IF_ERROR(set.Store(Order().urlText.View(), message.headers, info, message.spool));
    WriteLog(LogCategory::Etag, ".etag", {name});

    // Added only after the set was stored. ResumeRestartSet puts the same line before the stored
    // headers, so a stored one would then appear twice.
    message.headers.insert(0, "Etag: \"" + name + "\"\r\n");
    NoteStart(set, info);
    return 0;
}

int AS2Sender::ResumeRestartSet() {
    const std::string name(etag_.View());
    // The Etag may come straight from SetEtag, and it is about to be written into a header line.
    RETURN_IF_ERROR(CheckHeader("Etag", name, *this));
    const RestartSet set(restartDirectory.View(), name, *this);
    RETURN_IF_ERROR(RestoreFromSet(set));
    RETURN_IF_ERROR(CreateLog());
    // A URL that the order already has wins over the one in the set.
    if (Order().urlText.IsEmpty()) {
        SecretString url;
        RETURN_IF_ERROR(set.ReadUrl(url));
        RETURN_IF_ERROR(SetForPartner(PartnerValue::Url, url.View()));
        RETURN_IF_ERROR(OrderUrl(url.View(), true));
    }
    outgoing_->headers.insert(0, "Etag: \"" + name + "\"\r\n");
    return 0;
}

void AS2Sender::NoteStart(const RestartSet& set, const VerificationData& info) {
    if (info.startsAtZero) {
        // The set is captured by value because both callers hold theirs as a local, which is gone
        // when the spool is read. That the function is present at all also tells PostRest to start
        // at byte zero.
        outgoing_->noteFirstByte = [set] { set.NoteFirstByte(); };
    }
}

// The receipt is checked against what the stored request asks for, and the properties show that.
int AS2Sender::RestoreFromSet(const RestartSet& set) {
    Outgoing& message = *outgoing_;
    VerificationData info;
    ByteString headers, delivery;
    RETURN_IF_ERROR(set.ReadInfo(info));
    RETURN_IF_ERROR(set.ReadHeaders(headers));
    RETURN_IF_ERROR(set.OpenBody(message.spool));
    RETURN_IF_ERROR(GetHeaderParameter(headers.View(), "Receipt-Delivery-Option", delivery));
    message.headers = headers.View();
    NoteStart(set, info);

    RETURN_IF_ERROR(info.customData.IsEmpty() ? 0 : customData_.AssignString(info.customData));
    // Format writes a digest without a known algorithm as the digest alone, and Parse refuses such
    // a line. The local object takes that report, so it does not become a failure of the sender.
    if (ObjectBase unheard; mic_.Parse(info.mic.View(), unheard) != 0) {
        mic_.digest = info.mic.View();  // no receipt was to repeat it, so it has no algorithm
    }
    // Must follow Parse, which clears this digest.
    mic_.textDigest = info.textMic.View();
    RETURN_IF_ERROR(ShowValue(PartnerValue::MdnOptions, info.mdnOptions.View()));
    RETURN_IF_ERROR(ShowValue(PartnerValue::MdnTo, info.mdnTo.View()));
    RETURN_IF_ERROR(ShowValue(PartnerValue::MdnDeliveryOption, delivery.View()));
    RETURN_IF_ERROR(messageId.AssignString(info.messageId));
    isIdSpent_ = isExpectedIdOfPost_ = true;
    expectedId_ = messageId.View();
    message.expected = CurrentExpectation();
    return 0;
}

// The partner has answered HEAD with the number of bytes that it holds.
int AS2Sender::PostRest(int code) {
    if (code != 0) {
        return LogPostFailure(code);
    }
    Outgoing& message = *outgoing_;
    const std::int64_t total = message.spool.GetLength();
    const std::int64_t last = std::max<std::int64_t>(total - 1, 0);
    const std::string held(Trimmed(Response().FindValue("Content-Length")));
    // With 1000 bytes in the spool and 400 held, the range is 400-999/1000. If all 1000 are held,
    // the start is cut to 999 and one byte goes again; a negative number becomes 0.
    const std::int64_t start =
        message.noteFirstByte ? 0 : std::clamp<std::int64_t>(StrToInt64(held.c_str()), 0, last);
    message.spool.Seek(start, SEEK_SET);
    message.headers.insert(0, "Content-Range: bytes " + std::to_string(start) + "-" +
                                  std::to_string(last) + "/" + std::to_string(total) + "\r\n");
    if (IsLogOptionOn(LogCategory::Request)) {
        LogRequestHeaders(message.headers);
        RETURN_IF_ERROR(message.spool.ForEachBlock([&](std::string_view block) {
            log.Write(".req", block);
            return CheckOperation();
        }));
    }
    // Set only now, so that reading the spool for the log above does not count as the first byte
    // sent.
    message.spool.onRead = std::move(message.noteFirstByte);
    return PostRequest();
}
