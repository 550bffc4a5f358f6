// ParseRequest behind its checks: a message is stored whole, and once.
#include "as2/As2Text.h"
#include "as2/receiver/Arrival.h"
#include "as2/receiver/EntityText.h"
#include "as2/receiver/RequestChecks.h"
#include "as2/receiver/payload/Delivery.h"
#include "as2/receiver/payload/OpenedTexts.h"
#include "runtime/io/FileHelpers.h"

Verdict AS2Receiver::Arrival::ContentFailure() const {
    const int code = decoder.content->Error();
    if (code == 0) {
        return {};
    }
    if (code == kOutOfMemory.code) {
        return Refusal{code, decoder.content->Cause()};
    }
    return Refusal{code == kFileCannotCreate ? kIncomingFileFailed : code,
                   "Unable to write incoming file: " + decoder.content->Cause(),
                   processing_status::kNotWritten};
}

// --- Duplicates ---

Verdict AS2Receiver::FindMarker(Arrival& arrival) {
    if (!options_.detectDuplicates || log.directoryTemplate.IsEmpty() ||
        WithoutAngleBrackets(messageId.View()).empty()) {
        return {};
    }
    ByteString name;
    if (!log.IsOpen() || !ResolveLogName("MessageId", name)) {
        const std::string cause = log.LastErrorText();
        return Refusal{
            kAs2LogFailed,
            "Duplicates cannot be detected without a log." + (cause.empty() ? "" : " " + cause),
            processing_status::kNotWritten};
    }
    arrival.marker.emplace(log.Directory().View(), EscapeFileName(name.View()));
    return arrival.marker->Find(arrival.firstMic) == 0 ? Verdict() : MarkerFailure(arrival);
}

// A handler may have named the folder meanwhile, above all with a profile.
Verdict AS2Receiver::StartLateLog(Arrival& arrival) {
    if (!arrival.lacksLog) {
        return {};
    }
    if (!log.directoryTemplate.IsEmpty()) {
        StartLog();
        return FindMarker(arrival);
    }
    if (options_.detectDuplicates) {
        log.ReportWriteFailure("Duplicates cannot be detected without a log directory.");
    }
    return {};
}

void AS2Receiver::ConfirmDuplicate(const std::string& firstMic) {
    request_.mic = firstMic;
    request_.warning = "duplicate-document";
    LogStatus({"Duplicate document detected.\r\n"});
}

// Storing the message without its marker would store the partner's next try as well.
Verdict AS2Receiver::MarkerFailure(const Arrival& arrival) {
    return Refusal{kAs2LogFailed, arrival.marker->DescribeFailure(),
                   processing_status::kNotWritten};
}

// The marker gets its name last: a crash may leave a second copy after the partner's retry, but
// never none. Under the lock no event fires, for a handler might wait for it in another instance.
Verdict AS2Receiver::StoreOnce(Arrival& arrival) {
    if (!arrival.marker) {
        return Store(arrival);
    }
    DuplicateMarker& marker = *arrival.marker;
    std::string notice = marker.Lock() == 0 ? "" : marker.DescribeFailure();
    Verdict verdict;
    if (marker.Find(arrival.firstMic) != 0 ||
        (!arrival.firstMic && marker.Prepare(request_.mic) != 0)) {
        verdict = MarkerFailure(arrival);
    } else if (!arrival.firstMic) {
        verdict = Store(arrival);
    }
    marker.Unlock();
    notice += arrival.markerNotice;
    if (!notice.empty()) {
        log.ReportWriteFailure(notice);
    }
    return verdict;
}

// --- Copies of an encrypted message ---

// Only what the partner has signed is noted, and no receipt, for he signs as many as a stranger
// asks for: so nobody else can push out a note.
Verdict AS2Receiver::CheckOpenedText(const Arrival& arrival) {
    const std::optional<OpenedText>& text = arrival.decoder.Opened();
    if (!text) {
        return {};
    }
    if (!text->ownSigner.IsEmpty()) {
        if (Verdict verdict = CheckUnknownSigner(options_, text->ownSigner.View())) {
            return acceptAnySignerCert_ ? Verdict() : verdict;
        }
    }
    return IsReceipt(arrival.decoder.entityHeaders)
               ? Verdict()
               : OpenedTexts::OfProcess().Enter(*text, arrival.decoder.notesFolder);
}

// --- Files ---

Verdict AS2Receiver::SplitParts(Arrival& arrival) {
    PayloadDecoder& decoder = arrival.decoder;
    if (!options_.processMimeHeaders || !IsRelatedMultipart(decoder.entityHeaders)) {
        return {};
    }
    arrival.attachments = std::make_unique<Attachments>();
    if (Verdict verdict = arrival.attachments->Split(decoder.entityHeaders, decoder.content,
                                                     options_.WorkFolder(), GetCodePage())) {
        return verdict;
    }
    if (const Attachments::Document* first = arrival.attachments->First()) {
        arrival.name.name = first->fileName;
        arrival.name.nameOnDisk = first->fileName.empty() ? "edi.data" : first->fileName;
        edi.type = ByteString(first->contentType);
        edi.fileName = ByteString(first->fileName);
    }
    return {};
}

Verdict AS2Receiver::Store(Arrival& arrival) {
    Attachments* attachments = arrival.attachments.get();
    const bool hasFolder = !options_.FinalFolder().empty();
    Delivery delivery(options_.FinalFolder(), GetCodePage());
    if (attachments != nullptr && !arrival.ContentFailure()) {
        if (Verdict verdict =
                hasFolder ? attachments->PublishAll(delivery) : attachments->ReadAll()) {
            return verdict;
        }
    }
    std::string path;
    if (hasFolder) {
        delivery.Publish(*arrival.decoder.content, arrival.name.nameOnDisk, path);
    }
    if (Verdict verdict = arrival.ContentFailure()) {
        return verdict;
    }
    // Nothing may fail behind the marker: the partner's next try is then a duplicate.
    ByteString writtenFile(path);
    if (arrival.marker && arrival.marker->Publish() != 0) {
        if (!DuplicateMarker::IsNameUseless()) {
            return MarkerFailure(arrival);
        }
        arrival.markerNotice = arrival.marker->DescribeFailure();
    }
    delivery.Complete();
    edi.writtenFile = std::move(writtenFile);
    request_.payload = std::move(arrival.decoder.content);
    request_.attachments = std::move(arrival.attachments);
    return {};
}

Verdict AS2Receiver::TakeCertificateExchange(Arrival& arrival) {
    std::string_view bytes;
    if (const int code = arrival.decoder.content->ReadAll(bytes); code != 0) {
        return Refusal{code, kOutOfMemory.text};
    }
    const CemFolder folder{options_.cemCertDirectory, options_.overwriteCemCerts};
    if (Verdict verdict =
            FailureOf(*this, ProcessIncomingCem(arrival.decoder.entityHeaders, bytes, folder))) {
        cem.Reset();  // an entry may hold a certificate that it does not name
        return verdict;
    }
    request_.payload = std::move(arrival.decoder.content);
    return {};
}
