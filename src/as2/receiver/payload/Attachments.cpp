/*
 * Splits a multipart payload into its document and attachments, and decodes them from the stored
 * entity on demand. Split parses through a reader over that entity, refuses a part whose content
 * slid into its headers, and hands back the first part alone. Read, ReadAll and PublishAll then
 * work on what Split left in message_ and documents_, so it has to come first. PublishAll stores
 * attachments through a Delivery, while ReadAll only finds out whether they decode.
 */
#include "as2/receiver/payload/Attachments.h"

#include <algorithm>
#include <utility>

#include "as2/receiver/payload/PayloadNames.h"
#include "mime/headers/HeaderFields.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kNoEmptyLine{281, "A MIME part has no empty line before its content."};

bool IsPartField(const HeaderField& field) {
    constexpr std::string_view kPrefixes[] = {"Content-", "MIME-", "X-"};
    return field.hasColon && std::ranges::any_of(kPrefixes, [&](std::string_view prefix) {
               return EqualsNoCase(field.name.substr(0, prefix.size()), prefix);
           });
}

// Without its empty line, a document is read as the headers of its part, and would be lost. Colons
// tell nothing: EDIFACT is full of them.
bool HasContentAmongHeaders(const MimePart& part) {
    bool hasField = false, hasOtherLine = false;
    std::string_view lines = part.headers.View();
    for (HeaderField line; NextHeaderLine(lines, line);) {
        (IsPartField(line) ? hasField : hasOtherLine) = true;
    }
    // A part of bare EDIFACT has other lines but no part field, so it is refused even if a later
    // empty line gave it some content. With a Content-Type line and content, a stray header is let
    // through.
    return hasOtherLine && (part.rawLength == 0 || !hasField);
}

}  // namespace

Verdict Attachments::Split(std::string_view headers, std::unique_ptr<PayloadContent>& content,
                           std::string_view folder, std::uint32_t codePage) {
    reader_ = std::make_unique<PayloadContent::Reader>(*content);
    message_.SetCodePage(codePage);
    message_.spaceAroundBoundary = true;  // else all parts would be stored as one payload
    message_.sourceStream = reader_.get();
    message_.messageHeaders = ByteString(headers);
    if (Verdict verdict = FailureOf(message_, message_.Encode(MimeMode::ParseStream))) {
        return verdict;
    }
    // The entity stays with the caller, and First() gives null.
    if (message_.boundary.IsEmpty() || message_.PartCount() == 0) {
        return {};
    }
    for (int index = 0; index < message_.PartCount(); ++index) {
        const MimePart& part = *message_.PartAt(index);
        if (HasContentAmongHeaders(part)) {
            return Refusal{kNoEmptyLine.code, kNoEmptyLine.text};
        }
        documents_.push_back({std::string(part.contentType.View()),
                              payload_names::SanitizeFileName(part.filename.View())});
    }
    // Only the pointer changes hands. The entity keeps its address, so reader_ and message_ can
    // still decode from it later.
    entity_ = std::exchange(content, std::make_unique<PayloadContent>());
    content->MoveToFolder(folder, codePage);
    return Decode(0, *content);
}

Verdict Attachments::Decode(int part, PayloadContent& content) {
    const int code = message_.DecodePartTo(part, content);
    // An error of the content wins over the code, and is not in the verdict: the caller finds it
    // in Error(), or gets it from Publish.
    return content.Error() != 0 ? Verdict() : FailureOf(message_, code);
}

Verdict Attachments::Read(int index, std::string_view& bytes) {
    // Part 0 is the document, so attachment 0 is part 1.
    if (message_.PartAt(index + 1)->size > ByteString::kMaxLength) {
        return Refusal{kOutOfMemory.code, kOutOfMemory.text};
    }
    return FailureOf(message_, message_.DecodePart(index + 1, bytes));
}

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
        // A failure halfway leaves the earlier files to the delivery, which removes them unless it
        // is completed.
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
