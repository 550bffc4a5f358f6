/*
 * Feeds the scanner one look at the source at a time, appends the content it yields to the buffer,
 * and takes from the source only what the scanner has used up.
 */
#include "mime/smime/MultipartReader.h"

#include "pki/asn1/DerElement.h"

int MultipartReader::NextPart() {
    RETURN_IF_ERROR(Drain());
    MarkEnd(isClosed_);
    return isClosed_ ? kDerMissing : 0;
}

int MultipartReader::Fill() {
    std::string_view input, content;
    RETURN_IF_ERROR(Relay(body_, body_.Peek(1, input)));
    const std::size_t size = input.size();
    const bool last = input.empty();
    DelimiterScanner::Found found;
    while ((found = scanner_.Next(input, last, content)) == DelimiterScanner::Found::Content) {
        RETURN_IF_ERROR(Buffer().Append(content));
    }
    // What the scanner has left in `input` stays in the source for the next call.
    body_.Consume(size - input.size());
    if (found == DelimiterScanner::Found::Nothing) {
        return last ? kDerMissing : 0;
    }
    isClosed_ = found == DelimiterScanner::Found::Closing;
    MarkEnd();
    return 0;
}
