// Any bytes through the readers of fields, parameters, encoded words and addresses, and into the
// writers, where they must never add a line.

#include "fuzz/Require.h"
#include "mime/MailMessage.h"
#include "mime/MimePart.h"
#include "mime/ReceivedAddresses.h"
#include "mime/headers/EncodedWords.h"
#include "mime/headers/HeaderEncoding.h"
#include "mime/headers/HeaderFields.h"
#include "mime/headers/HeaderParameters.h"

namespace {

// Sends the input through the readers of mail headers and then uses it as names, addresses and
// subjects for the writers. Read only requires that no reader reports an error, while
// ReadAddresses also compares two readings of the same field. Write builds headers and has
// CountLines confirm that their number does not depend on the input. CountLines also refuses a
// zero byte and a carriage return or line feed that stands without the other.
int CountLines(std::string_view headers) {
    Require(headers.find('\0') == headers.npos);
    for (std::size_t at = 0; at < headers.size(); ++at) {
        Require((headers[at] == '\r') == (at + 1 < headers.size() && headers[at + 1] == '\n'));
    }
    int count = 0;
    for (HeaderField field; NextHeaderLine(headers, field);) {
        ++count;
    }
    return count;
}

void Read(std::string_view input) {
    HeaderList list;
    ByteString out;
    bool isRfc2231 = false;
    (void)HasMimeHeaders(input);
    // The codes are joined with a single bar, which does not short-circuit, so every reader runs
    // whatever the others return.
    Require((list.ParseBlock(input) | GetHeaderParameter(input, "Content-Type", out) |
             FindDecodedParameter(input, "filename", 1252, out) | FindBoundary(input, false, out) |
             DecodeContinuedParameters(input, out, 0, isRfc2231) |
             UnfoldAndDecodeHeader(out, input, 0) | DecodeIso2022JpWords(out, input) |
             DecodeJisHeaderValue(input, out) | StripComments(input, out)) == 0);
}

// Whoever reads the decoded field finds the addresses that were in it.
void ReadAddresses(std::string_view input, bool japanese) {
    // The first reading decodes encoded words. Its output is plain text already, so the second one
    // uses keep; decoding twice could alter text that merely looks encoded.
    const auto decode = [](ByteString& out, std::string_view words) {
        return DecodeWordsAppend(out, words, 0);
    };
    const auto keep = [](ByteString& out, std::string_view words) { return out.Append(words); };
    AddressList first, second;
    ByteString text, again;
    first.japanese = second.japanese = japanese;
    Require((ReadAddressField(input, kRecipientTo, decode, first, text) |
             ReadAddressField(text.View(), kRecipientTo, keep, second, again)) == 0);
    // Only the number and the addresses must agree. A decoded name that contained a comma, say,
    // must not turn into a further address.
    Require(first.Count() == second.Count());
    for (int index = 0; index < first.Count(); ++index) {
        Require(first.At(index)->address.View() == second.At(index)->address.View());
    }
}

void Write(std::string_view input, bool japanese, const char* charset) {
    MimePart part;
    part.contentType = ByteString("a/b");
    part.name = ByteString(input);
    // The part has two header lines whatever the name holds; a line break that got through from
    // the name would make a third.
    Require(part.BuildHeaders(japanese, charset) == 0 && CountLines(part.headers.View()) == 2);

    MailMessage mail;
    mail.charset = ByteString(charset);
    mail.recipients.japanese = japanese;
    // Widths run from 0 to 79, so very narrow lines are tried too.
    mail.recipients.width = static_cast<int>(input.size() % 80);
    mail.replyTo = ByteString(input);
    Require((mail.recipients.Set(input, kRecipientTo) | mail.EncodeHeaderText(input) |
             EncodeSubjectTextJp(mail.subject, input, mail.recipients.width, japanese, charset) |
             mail.BuildHeaders(true)) == 0);
    // The expected number comes from the list of headers, so a line break that slipped in from the
    // reply address or the subject would show as a surplus line.
    Require(CountLines(mail.headerText.View()) == mail.headers.Count() + 1);
    // Set only after the count, because extra headers may add lines of their own. Here only the
    // result code matters.
    mail.extraHeaders = ByteString(input);
    Require(mail.AddExtraHeaders() == 0);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    constexpr const char* kCharsets[] = {"", "utf-8", "iso-2022-jp", "gb18030", "utf-16"};
    Read(input);
    ReadAddresses(input, size % 2 == 0);
    // The length makes both choices: 12 bytes give iso-2022-jp with the Japanese rules on. As 2
    // and 5 have no common factor, all ten combinations occur.
    Write(input, size % 2 == 0, kCharsets[size % 5]);
    return 0;
}
