#include "mime/MimeParser.h"

#include <iterator>
#include <utility>

#include "mime/DelimiterScanner.h"
#include "mime/headers/EncodedWords.h"
#include "mime/headers/HeaderFields.h"
#include "mime/headers/HeaderParameters.h"
#include "runtime/text/TextHelpers.h"

namespace {

// Ends the last line with CR LF, unless it is empty.
int EndHeaderLine(ByteString& headers, bool& hasText) {
    if (headers.EndsWith("\r")) {
        headers.Chop();
    }
    hasText = !headers.IsEmpty() && !headers.EndsWith("\n");
    return hasText ? headers.Append("\r\n") : 0;
}

int EndHeaders(ByteString& headers) {
    bool hasText = false;
    return EndHeaderLine(headers, hasText);
}

int CheckVersion(std::string_view headers) {
    HeaderField field;
    ByteString version;
    if (FindHeaderField(headers, "MIME-Version", field)) {
        RETURN_IF_ERROR(StripComments(field.mainValue, version));
    }
    return version.Equals("1.0") ? 0 : kUnknownMimeType.code;
}

}  // namespace

int MimeParser::Run() {
    for (ByteString* text :
         {&message_.boundary, &message_.contentType, &message_.contentTypeAttr}) {
        text->Clear();
    }
    RETURN_IF_ERROR(ReadMessageHeaders());
    // What the headers mean is read from them as they came: decoded words could forge parameters.
    ByteString headers;
    RETURN_IF_ERROR(headers.AssignString(message_.messageHeaders));
    RETURN_IF_ERROR(ReportMessageHeaders(headers));
    if (message_.requireVersionHeader) {
        RETURN_IF_ERROR(CheckVersion(headers.View()));
    }
    auto whole = std::make_unique<MimePart>();
    RETURN_IF_ERROR(DescribePart(headers.View(), *whole));
    RETURN_IF_ERROR(message_.contentType.AssignString(whole->contentType));
    RETURN_IF_ERROR(message_.contentTypeAttr.AssignString(whole->contentTypeAttr));
    RETURN_IF_ERROR(FindBoundary(whole->contentTypeAttr.View(), message_.spaceAroundBoundary,
                                 message_.boundary));
    return message_.boundary.IsEmpty() ? TakeSinglePart(std::move(whole)) : ReadParts();
}

// Takes bytes through the empty line, which ends `inHeaders_`.
int MimeParser::CollectHeaderLines(std::string_view& bytes, ByteString& headers) {
    while (inHeaders_ && !bytes.empty()) {
        const std::string_view line = bytes.substr(0, bytes.find('\n'));
        const bool isWhole = line.size() < bytes.size();
        bytes.remove_prefix(line.size() + (isWhole ? 1 : 0));
        headerRoom_ -= std::ssize(line) + (isWhole ? 1 : 0);
        if (headerRoom_ < 0) {
            return kOutOfMemory.code;
        }
        RETURN_IF_ERROR(headers.Append(line));
        if (isWhole) {
            RETURN_IF_ERROR(EndHeaderLine(headers, inHeaders_));
        }
    }
    return 0;
}

int MimeParser::ReadMessageHeaders() {
    if (!message_.messageHeaders.IsEmpty()) {
        headerRoom_ -= message_.messageHeaders.Length();
        return headerRoom_ < 0 ? kOutOfMemory.code : 0;
    }
    // Half of them would be taken for the headers of the next parse.
    ByteString headers;
    for (inHeaders_ = true; inHeaders_ && !source_.Peek().empty();) {
        std::string_view bytes = source_.Peek();
        const std::size_t offered = bytes.size();
        RETURN_IF_ERROR(CollectHeaderLines(bytes, headers));
        source_.Consume(offered - bytes.size());
    }
    RETURN_IF_ERROR(source_.Error());
    RETURN_IF_ERROR(EndHeaders(headers));
    message_.messageHeaders = std::move(headers);
    return 0;
}

int MimeParser::ReportMessageHeaders(const ByteString& headers) {
    const bool decodes = message_.decodeMessageHeaders;
    ByteString rebuilt;
    std::string_view rest = headers.View();
    for (HeaderField field; NextHeaderField(rest, field);) {
        ByteString value;
        RETURN_IF_ERROR(field.AppendFullValue(value));
        if (decodes) {
            const ByteString encoded = std::exchange(value, {});
            RETURN_IF_ERROR(DecodeWordsAppend(value, encoded.View(),
                                              static_cast<int>(message_.GetCodePage()),
                                              DecodedLineEnds::Blank));
            RETURN_IF_ERROR(rebuilt.AppendAll(
                {rebuilt.IsEmpty() ? "" : "\r\n", field.name, ": ", value.View()}));
        }
        message_.FireHeader(field.name, value);
    }
    if (decodes) {
        message_.messageHeaders = std::move(rebuilt);
    }
    return 0;
}

int MimeParser::DescribePart(std::string_view headers, MimePart& part) const {
    const auto codePage = static_cast<int>(message_.GetCodePage());
    HeaderField field;
    if (FindHeaderField(headers, "Content-Type", field)) {
        RETURN_IF_ERROR(part.contentType.Assign(Trimmed(field.mainValue)));
        RETURN_IF_ERROR(part.contentTypeAttr.Assign(field.parameters));
        RETURN_IF_ERROR(FindDecodedParameter(field.parameters, "name", codePage, part.name));
    }
    if (FindHeaderField(headers, "Content-Transfer-Encoding", field)) {
        part.encoding = TransferEncodingCode(field.mainValue);
    }
    if (FindHeaderField(headers, "Content-Id", field)) {
        RETURN_IF_ERROR(part.contentId.Assign(Trimmed(field.mainValue)));
    }
    if (FindHeaderField(headers, "Content-Disposition", field)) {
        RETURN_IF_ERROR(part.contentDisposition.Assign(Trimmed(field.mainValue)));
        RETURN_IF_ERROR(part.contentDispositionAttr.Assign(field.parameters));
        RETURN_IF_ERROR(FindDecodedParameter(field.parameters, "name", codePage, part.name));
        RETURN_IF_ERROR(
            FindDecodedParameter(field.parameters, "filename", codePage, part.filename));
    }
    if (message_.sanitizeFilename) {
        SanitizeFileName(part.filename);
    }
    return 0;
}

int MimeParser::TakeSinglePart(std::unique_ptr<MimePart> part) {
    part->dataOffset = Position();
    auto end = static_cast<std::int64_t>(source_.GetTotalSize64());
    // A host stream may not know its length.
    if (end <= part->dataOffset) {
        while (!source_.Peek().empty()) {
            source_.Consume(source_.Peek().size());
        }
        RETURN_IF_ERROR(source_.Error());
        end = Position();
    }
    part->rawLength = end - part->dataOffset;
    part->size = EstimateDecodedSize(part->encoding, part->rawLength);
    return message_.parts_.Add(std::move(part));
}

int MimeParser::ReadParts() {
    using Found = DelimiterScanner::Found;
    DelimiterScanner scanner(message_.boundary.View());
    for (;;) {
        std::string_view input = source_.Peek();
        RETURN_IF_ERROR(source_.Error());
        const std::size_t offered = input.size();
        std::string_view content;
        const Found found = scanner.Next(input, offered == 0, content);
        if (found == Found::Content) {
            RETURN_IF_ERROR(AddToPart(content));
        }
        source_.Consume(offered - input.size());
        if (found == Found::Closing) {
            return ClosePart();
        }
        if (found == Found::Delimiter) {
            RETURN_IF_ERROR(ClosePart());
            RETURN_IF_ERROR(OpenPart());
        } else if (found == Found::Nothing && offered == 0) {
            return kNoFinalBoundary.code;
        }
    }
}

int MimeParser::OpenPart() {
    if (message_.PartCount() >= MimeMessage::kMostParts) {
        return kOutOfMemory.code;
    }
    part_ = std::make_unique<MimePart>();
    part_->dataOffset = Position();
    inHeaders_ = true;
    return 0;
}

int MimeParser::AddToPart(std::string_view bytes) {
    if (part_ == nullptr) {
        return 0;
    }
    if (inHeaders_) {
        const std::int64_t offered = std::ssize(bytes);
        RETURN_IF_ERROR(CollectHeaderLines(bytes, part_->headers));
        part_->dataOffset += offered - std::ssize(bytes);
        if (!inHeaders_) {
            RETURN_IF_ERROR(EndPartHeaders());
        }
    }
    part_->rawLength += std::ssize(bytes);
    return 0;
}

int MimeParser::EndPartHeaders() {
    RETURN_IF_ERROR(EndHeaders(part_->headers));
    std::string_view rest = part_->headers.View();
    for (HeaderField field; message_.Sink() != nullptr && NextHeaderField(rest, field);) {
        ByteString value;
        RETURN_IF_ERROR(field.AppendFullValue(value));
        message_.FireHeader(field.name, value);
    }
    return DescribePart(part_->headers.View(), *part_);
}

int MimeParser::ClosePart() {
    if (part_ == nullptr) {
        return 0;
    }
    if (inHeaders_) {
        RETURN_IF_ERROR(EndPartHeaders());
    }
    part_->size = EstimateDecodedSize(part_->encoding, part_->rawLength);
    return message_.parts_.Add(std::move(part_));
}
