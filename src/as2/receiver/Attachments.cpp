/*
 * Takes a multipart message apart: its first part becomes the caller's payload, the others stay
 * behind as attachments. Split has to run first; after it, PublishAll writes the attachments
 * through a Delivery, or ReadAll merely decodes them. Both decode from the original entity, which
 * is why entity_ keeps it alive for reader_.
 */
#include "as2/receiver/Attachments.h"

#include <utility>

#include "as2/receiver/PayloadNames.h"

Verdict Attachments::Split(std::string_view headers, std::unique_ptr<PayloadContent>& content,
                           std::string_view folder, std::uint32_t codePage) {
    reader_ = std::make_unique<PayloadContent::Reader>(*content);
    message_.SetCodePage(codePage);
    message_.sourceStream = reader_.get();
    message_.messageHeaders = ByteString(headers);
    if (Verdict verdict = FailureOf(message_, message_.Encode(MimeMode::ParseStream))) {
        return verdict;
    }
    // Nothing to split is no failure: the caller keeps its content whole and no document is
    // listed.
    if (message_.boundary.IsEmpty() || message_.PartCount() == 0) {
        return {};
    }
    for (int index = 0; index < message_.PartCount(); ++index) {
        const MimePart& part = *message_.PartAt(index);
        documents_.push_back({std::string(part.contentType.View()),
                              payload_names::SanitizeFileName(part.filename.View())});
    }
    // The reader refers to the content object, not to the caller's pointer, so it survives this
    // change of owner. The caller's pointer gets a new content, which receives part 0.
    entity_ = std::exchange(content, std::make_unique<PayloadContent>());
    content->MoveToFolder(folder, codePage);
    return Decode(0, *content);
}

// A write failure stays in the content and gives an empty verdict here, so that the caller can
// report it as a failure to store.
Verdict Attachments::Decode(int part, PayloadContent& content) {
    const int code = message_.DecodePartTo(part, content);
    return content.Error() != 0 ? Verdict() : FailureOf(message_, code);
}

// The index leaves out the payload: attachment 0 is part 1.
Verdict Attachments::Read(int index, std::string_view& bytes) {
    if (message_.PartAt(index + 1)->size > ByteString::kMaxLength) {
        return Refusal{kOutOfMemory.code, kOutOfMemory.text};
    }
    return FailureOf(message_, message_.DecodePart(index + 1, bytes));
}

// Decodes each attachment once and drops the bytes, so a broken one refuses the message before it
// counts as stored.
Verdict Attachments::ReadAll() {
    std::string_view bytes;
    for (int index = 0; index < Count(); ++index) {
        if (Verdict verdict = Read(index, bytes)) {
            return verdict;
        }
    }
    return {};
}

Verdict Attachments::PublishAll(Delivery& delivery) {
    for (int part = 1; part <= Count(); ++part) {
        Document& document = documents_[static_cast<std::size_t>(part)];
        PayloadContent content;
        delivery.Prepare(content);
        if (Verdict verdict = Decode(part, content)) {
            return verdict;
        }
        const std::string name = document.fileName.empty() ? "_attachment.dat" : document.fileName;
        if (delivery.Publish(content, name, document.path) != 0) {
            return Refusal{774,
                           "Unable to write the incoming data to the directory specified in "
                           "partner profile:" +
                               content.Cause(),
                           processing_status::kNotWritten};
        }
    }
    return {};
}
