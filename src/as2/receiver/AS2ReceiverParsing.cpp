// ParseRequest, from the headers to the last check.
#include <algorithm>
#include <chrono>
#include <new>
#include <thread>

#include "as2/As2Text.h"
#include "as2/receiver/Arrival.h"
#include "as2/receiver/EntityText.h"
#include "as2/receiver/ReceiptTexts.h"
#include "as2/receiver/RequestChecks.h"
#include "as2/receiver/RestartFile.h"
#include "mime/cms/CmsErrors.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

using namespace processing_status;
using Clock = std::chrono::steady_clock;

namespace {

// How far decrypted bytes were understood still shows in some hundred microseconds, and a patient
// stranger could measure them. The step is far above the time that such a body takes, also when it
// is inflated, that the key takes, which grows with the cube of its length, and that a handler
// takes, whom only sound bytes ask for their signer: whoever could make a message last just as long
// as the step would turn those microseconds into another one. It ends where thousands of posts are
// too many for a stranger, and short enough that he cannot hold up a host that serves everybody on
// one thread.
void EvenOutSince(Clock::time_point start, std::int64_t bodySize, int keyBits) {
    constexpr std::int64_t kMost = 100'000, kMostOfAll = 1'000'000;
    constexpr std::chrono::microseconds kLongestWakeUp(300);
    const std::int64_t keyLength = std::max(keyBits, 2048) / 1024;
    const std::int64_t micros = std::min(
        250 * keyLength * keyLength * keyLength + bodySize + PayloadDecoder::LongestLookUp(),
        kMost);
    const std::chrono::microseconds step(std::min(micros + bodySize / 25, kMostOfAll));
    const Clock::time_point end = start + ((Clock::now() - start) / step + 1) * step;
    std::this_thread::sleep_until(end - kLongestWakeUp);
    while (Clock::now() < end) {  // how late a sleeper wakes up depends on what it did before
    }
}

}  // namespace

int AS2Receiver::ParseRequest() {
    return RunExclusively([&] { return Parse(); });
}

int AS2Receiver::ProcessRequest() {
    return RunExclusively([&] {
        const int code = Parse();
        const std::string text = LastErrorText();
        const int built = BuildMdnEntity("", "", "");
        return code != 0 ? ReportFailure(code, text) : built;
    });
}

int AS2Receiver::Parse() {
    if (request_.wasParsed) {
        StartNewRequest();
    }
    request_.wasRead = request_.wasParsed = true;
    request_.mdnMessageId.clear();
    options_.signWithSecondary = false;
    int code = body_ == nullptr && !options_.requestFile.empty() ? OpenRequestFile() : 0;
    if (code = code != 0 ? code : ReadHeaders(); code != 0) {
        request_.status |= kUnexpectedError;
        body_.reset();
        return code;
    }

    request_.status = 0;
    Clock::time_point start = Clock::now();
    Verdict verdict;
    try {
        verdict = Receive(start);
    } catch (const std::bad_alloc&) {  // it must not leave the status 0 behind
        verdict = Refusal{kOutOfMemory.code, kOutOfMemory.text};
    }
    const auto bodySize = static_cast<std::int64_t>(body_->BytesRead());
    body_.reset();
    if (verdict) {
        request_.status |= verdict->bits;
        const std::string cause =
            verdict->hiddenCause.empty() ? "" : "Cause: " + verdict->hiddenCause + "\r\n";
        WriteLog(LogCategory::Errors, ".err", {"\r\nERROR: ", verdict->text, "\r\n", cause});
        LogStatus({"\r\nERROR: ", verdict->text, "\r\n", cause});
        // Whatever the cause: a flaw of the envelope may show behind a signature that was good.
        if (PayloadDecoder::IsEncrypted(headers_.Text())) {
            EvenOutSince(start, bodySize, certificates_.DecryptionKeyBits());
        }
    }
    return Report(verdict);
}

// Moves the start behind the handlers of RecipientInfo, whose time depends on no decrypted byte.
Verdict AS2Receiver::Receive(Clock::time_point& start) {
    StartLog();
    for (const Verdict& failure : {certificates_.LoadOwn(), certificates_.LoadSigners()}) {
        if (failure) {
            return failure;
        }
    }
    Arrival arrival{{*this, options_, certificates_}};
    arrival.lacksLog = log.directoryTemplate.IsEmpty();
    const bool resumes =
        !body_->IsFile() && !options_.restartDirectory.empty() && !headers_.Get("Etag").empty();
    if (Verdict verdict = resumes ? ResumeTransfer(arrival) : Verdict()) {
        return verdict;
    }
    if (Verdict verdict = FindMarker(arrival)) {
        return verdict;
    }
    if (Verdict verdict = CheckReceiptOptions(options_, request_)) {
        return verdict;
    }
    InputStream& body = resumes ? *body_ : LoggedBody(arrival);
    if (MediaTypeOf(headers_.Text()) == "multipart/encrypted") {
        return Refusal{711, "The AS2 message was encrypted with an unknown protocol.",
                       kNotDecrypted};
    }

    const std::string_view micName = MdnMicAlgorithmName(options_, request_);
    arrival.decoder.unsignedMicAlgorithm = MicAlgorithmFromName(micName.empty() ? "sha1" : micName);
    arrival.decoder.dropsContent = arrival.firstMic.has_value();
    arrival.isProtected = options_.requireEncrypt ||
                          PayloadDecoder::NeedsSignature(options_, certificates_) ||
                          PayloadDecoder::IsProtected(headers_.Text());
    const std::uint32_t status = request_.status;
    Verdict verdict = TakeMessage(arrival, body);
    start = std::max(start, arrival.decoder.recipientKnownAt);
    return verdict && arrival.decoder.isExposed ? HideCause(std::move(*verdict), status) : verdict;
}

Verdict AS2Receiver::TakeMessage(Arrival& arrival, InputStream& body) {
    if (Verdict verdict = arrival.isProtected ? ProcessPayload(arrival, body)
                                              : ProcessPlainPayload(arrival, body)) {
        return verdict;
    }
    request_.mic = arrival.decoder.mic;
    requestData_.Clear();
    return Accept(arrival);
}

// The decoder gives one failure for all that is wrong with decrypted bytes, and nothing behind it
// may say more: the answers would decrypt a captured message. The host alone hears the cause.
Verdict AS2Receiver::HideCause(Refusal refusal, std::uint32_t status) {
    if ((refusal.bits & kNotWritten) != 0 || refusal.code == kInterrupted.code) {
        return refusal;  // not for anything in the message
    }
    RaiseEvent(kErrorEvent, refusal.code, refusal.text.c_str());
    request_.status = status;
    request_.mic.clear();
    request_.warning.clear();
    request_.isReceipt = false;
    Refusal hidden = MapDecodingFailure(options_, {kCannotDecrypt.code, kCannotDecrypt.text});
    hidden.hiddenCause = std::move(refusal.text);
    return hidden;
}

Verdict AS2Receiver::RefuseReceipt(std::string_view entityHeaders) {
    request_.isReceipt = IsReceipt(entityHeaders);
    return request_.isReceipt ? Refusal{kReceiptPosted.code, kReceiptPosted.text} : Verdict();
}

InputStream& AS2Receiver::LoggedBody(Arrival& arrival) {
    if (!IsLogOptionOn(LogCategory::Request)) {
        return *body_;
    }
    LogRequestHeaders(headers_.Text());
    if (!arrival.requestLog.Attach(body_.get(), &log, ".req", "", false)) {
        log.ReportWriteFailure("Can not init log.");
        return *body_;
    }
    return arrival.requestLog;
}

Verdict AS2Receiver::ResumeTransfer(Arrival& arrival) {
    const RestartFile file(options_.restartDirectory, headers_.Get("Etag"), GetCodePage());
    if (Verdict verdict =
            file.AddPiece(LoggedBody(arrival), ContentRange(headers_.Get("Content-Range")))) {
        return verdict;
    }
    request_.restartFile = file.Path();
    body_ = std::make_unique<IncomingBody>();
    ByteString path;
    if (PathToUtf8(file.Path(), GetCodePage(), path) != 0 || !body_->OpenFile(path.View())) {
        return Refusal{RestartFile::kNotOpened,
                       DescribeFileFailure("Unable to open log file", file.Path()), kNotWritten};
    }
    return {};
}

Verdict AS2Receiver::ProcessPayload(Arrival& arrival, InputStream& body) {
    PayloadDecoder& decoder = arrival.decoder;
    decoder.log = IsLogOptionOn(LogCategory::Payload) ? &log : nullptr;
    // Also without a log: a stranger may choose what its name is made of.
    if (options_.detectDuplicates && !log.directoryTemplate.IsEmpty()) {
        decoder.notesFolder = log.Directory().View();
    }
    Verdict decoded = decoder.DecodeProtected(headers_.Text(), body);
    // A handler may have applied a profile, whose folder exists. Any other may still be a template.
    const std::string_view lateFolder = log.directoryTemplate.View();
    if (options_.detectDuplicates && arrival.lacksLog && IsDirectory(lateFolder)) {
        decoder.notesFolder = lateFolder;
    }
    if (Verdict refusal = CheckOpenedText(arrival)) {
        decoder.isExposed = true;
        decoded = std::move(refusal);
    }
    decoded = decoded ? decoded : RefuseReceipt(decoder.entityHeaders);
    arrival.isExchange = IsCertificateExchange(decoder.entityHeaders);
    if (Verdict announced = AnnouncePayload(arrival, decoder.entityHeaders); decoded || announced) {
        if (!decoded) {
            return announced;
        }
        Refusal refusal = MapDecodingFailure(options_, std::move(*decoded));
        refusal.hiddenCause = std::move(decoder.hiddenCause);
        return refusal;
    }
    if (Verdict verdict = arrival.ContentFailure()) {
        return verdict;
    }
    request_.protection = decoder.protection;
    compressionFormat = decoder.wasCompressed ? 1 : 0;
    if (Verdict verdict = ApplyFileNameRules(arrival)) {
        return verdict;
    }
    return decoder.unknownSigner.empty() ? Verdict() : AcceptSigner(decoder.unknownSigner);
}

Verdict AS2Receiver::ProcessPlainPayload(Arrival& arrival, InputStream& body) {
    if (Verdict verdict = RefuseReceipt(headers_.Text())) {
        return verdict;
    }
    arrival.isExchange = IsCertificateExchange(headers_.Text());
    if (!arrival.isExchange) {
        Verdict verdict = AnnouncePayload(arrival, headers_.Text());
        if (verdict || (verdict = ApplyFileNameRules(arrival))) {
            return verdict;
        }
    }
    const Verdict decoded = arrival.decoder.DecodePlain(headers_.Text(), body);
    // Nothing else tells that such a body is whole.
    const ContentRange range(headers_.Get("Content-Range"));
    if (body_->HasEnded() &&
        body_->BytesRead() < range.WholeLength(headers_.Get("Content-Length"))) {
        return MissingData();
    }
    return decoded ? decoded : arrival.ContentFailure();
}

Verdict AS2Receiver::AnnouncePayload(Arrival& arrival, std::string_view entityHeaders) {
    if (arrival.firstMic) {
        return {};
    }
    payload_names::PayloadName& name = arrival.name;
    int code = payload_names::ChoosePayloadFileName(entityHeaders, headers_.Text(),
                                                    options_.fileNameSource, GetCodePage(), name);
    if (arrival.isExchange) {
        name.name.clear();
    }
    code = code != 0 ? code : edi.type.Assign(name.contentType);
    code = code != 0 ? code : edi.fileName.Assign(name.name);
    if (code != 0) {
        return Refusal{code, "The name of the payload cannot be decoded."};
    }
    const std::string& folder = options_.FinalFolder();
    int isTaken =
        !arrival.isExchange && !folder.empty() &&
        payload_names::IsTaken(payload_names::InFolder(folder, name.nameOnDisk), GetCodePage());
    RaiseEvent(kEdiDataInfoEvent, name.name.c_str(), name.contentType.c_str(), &isTaken);
    arrival.isNameTaken = isTaken != 0;
    return {};
}

Verdict AS2Receiver::ApplyFileNameRules(const Arrival& arrival) {
    if (arrival.firstMic) {
        return {};
    }
    std::string_view logLine;
    Verdict verdict = CheckFileName(options_, arrival.name, arrival.isNameTaken, request_, logLine);
    LogStatus({logLine});
    return verdict;
}

Verdict AS2Receiver::AcceptSigner(std::string_view der) {
    if (Verdict verdict = acceptAnySignerCert_ ? Verdict() : CheckUnknownSigner(options_, der)) {
        return verdict;
    }
    CertificateSlot& slot = certificates_.ofPartner[0];
    return FailureOf(slot, slot.ShowSigner(der));
}

Verdict AS2Receiver::Accept(Arrival& arrival) {
    if (!arrival.firstMic) {
        if (Verdict verdict = arrival.isExchange ? Verdict() : SplitParts(arrival)) {
            return verdict;
        }
        AddDebugInfo({"[AS2Receiver] Finished with ParseRequest. "});
        LogSummary(arrival);
    }
    if (Verdict verdict =
            CheckPartnerAndSecurity(options_, request_.protection, as2From.View(), as2To.View())) {
        return verdict;
    }
    if (Verdict verdict = StartLateLog(arrival)) {
        return verdict;
    }
    if (!IsAlive()) {  // nobody is left to send a receipt, so the partner will try again
        return Refusal{kInterrupted.code, kInterrupted.text};
    }
    if (!arrival.firstMic) {
        if (Verdict verdict =
                arrival.isExchange ? TakeCertificateExchange(arrival) : StoreOnce(arrival)) {
            return verdict;
        }
    }
    if (arrival.firstMic) {  // storing looks once more
        ConfirmDuplicate(*arrival.firstMic);
    }
    return {};
}

void AS2Receiver::LogSummary(const Arrival& arrival) {
    const auto line = [&](std::string_view label, std::string_view value) {
        if (!value.empty()) {
            LogStatus({"\r\n", label, value, "\r\n"});
        }
    };
    line("Signature: ", request_.protection.signatureType);
    line("Encryption: ", request_.protection.encryptionType);
    line("", compressionFormat != 0 ? "Compression: Zlib" : "");
    line("Filename: ", arrival.name.name);
    if (arrival.attachments != nullptr && arrival.attachments->Count() > 0) {
        line("\tWith ", std::to_string(arrival.attachments->Count()) + " attachments.");
    }
}
