// RETR and TOP.
#include <algorithm>

#include "mail/pop/PopClient.h"
#include "mime/headers/CodePages.h"
#include "runtime/codec/Iso2022Jp.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr int kEndLineLength = 3;
constexpr std::string_view kJisWordStart = "=?iso-2022-jp?";
// A type shorter than the prefix does not match. "Text/HTML" does, since case is ignored.
bool MayHoldText(std::string_view contentType) {
    constexpr std::string_view kTypes[] = {"text/", "multipart/", "message/"};
    return std::ranges::any_of(kTypes, [contentType](std::string_view type) {
        return EqualsNoCase(contentType.substr(0, type.size()), type);
    });
}

constexpr Failure kMessageTooLarge{kOutOfMemory.code,
                                   "Out of memory while accumulating body text."};

}  // namespace

int PopClient::Retrieve(int topLines, bool asksForSize) {
    // Done before any command, so a failed retrieval does not leave the former message in place.
    ClearMessage();
    Retrieval retrieval;
    if (asksForSize) {
        RETURN_IF_ERROR(FetchSize());
        retrieval.expectedSize = mailbox_.messageSize - kEndLineLength;
    }
    const std::string number = std::to_string(asked_.messageNumber);
    if (topLines > 0) {
        RETURN_IF_ERROR(Exchange(CommandLine("TOP", number + " " + std::to_string(topLines))));
    } else {
        // The file is opened before RETR is sent, so that a failure here does not leave a message
        // on its way. TOP opens no file.
        RETURN_IF_ERROR(HasLocalFile() ? OpenLocalFile(DownloadFile::Mode::Replace) : 0);
        RETURN_IF_ERROR(Exchange(CommandLine("RETR", number)));
    }
    BeginExchange();
    RETURN_IF_ERROR(ReadMessage(retrieval));
    // Finished before the file and the headers are dealt with: the server has sent everything, and
    // a failure in those steps leaves the replies in step.
    FinishExchange();
    RETURN_IF_ERROR(FinishLocalFile());
    RETURN_IF_ERROR(FinishMessage(retrieval.isJis));
    return Notify(mail_events::kEndTransfer, mail_events::kReceived);
}

int PopClient::ReadMessage(Retrieval& retrieval) {
    // The limit is raised to at least 2, the length of CR LF, also when the property is 0 or
    // negative.
    PopMessageReader reader(std::max(GetMaxLineLength(), 2));
    for (PopMessageReader::Item item;;) {
        RETURN_IF_ERROR(CheckOperation());
        if (!reader.Next(Unread(), item)) {
            RETURN_IF_ERROR(Receive());
            continue;
        }
        if (item.kind == PopMessageReader::Kind::End) {
            return 0;
        }
        RETURN_IF_ERROR(ProcessLine(item, retrieval));
        // This cannot be undone. If the end of the headers drops isJis later, body lines merely
        // keep coming whole.
        if (retrieval.isJis) {
            reader.JoinBodyLines();  // a piece could start in the middle of a character
        }
    }
}

int PopClient::ProcessLine(const PopMessageReader::Item& item, Retrieval& retrieval) {
    if (item.kind == PopMessageReader::Kind::BodyPiece) {
        return ProcessBodyPiece(item.line, retrieval);
    }
    // Headers count even when they are not stored, because the size from LIST covers them too.
    retrieval.byteCount += std::ssize(item.line.bytes);
    RETURN_IF_ERROR(asked_.includeHeaders ? Store(item.line.bytes) : 0);
    if (item.kind == PopMessageReader::Kind::HeaderLine) {
        return ProcessHeaderLine(item.line.text, retrieval);
    }
    // Decided only here, since Content-Type may stand before or after the header that set isJis. A
    // type such as "image/png" switches the conversion off.
    retrieval.isJis = retrieval.isJis && !retrieval.hasOtherBytes;
    return Notify(mail_events::kStartTransfer, mail_events::kReceived);
}

int PopClient::ProcessHeaderLine(std::string_view line, Retrieval& retrieval) {
    ByteString parts(line);
    const std::string_view value = parts.SplitHeaderLine();
    const std::string_view name = parts.Data();
    retrieval.hasOtherBytes |= EqualsNoCase(name, "Content-Type") && !MayHoldText(value);
    // One header that starts with such a word is enough, and later ones do not take it back.
    retrieval.isJis |= GetCodePage() == kShiftJisCodePage &&
                       EqualsNoCase(value.substr(0, kJisWordStart.size()), kJisWordStart);
    RETURN_IF_ERROR(AddHeader(name, value));
    return Notify(mail_events::kHeader, name.data(), value.data());
}

int PopClient::ProcessBodyPiece(LineCutter::Piece piece, Retrieval& retrieval) {
    ByteString converted;
    if (retrieval.isJis) {
        // Only the text is converted, so the line end is added again. Pieces are whole lines here,
        // because JoinBodyLines was called while the headers were read.
        RETURN_IF_ERROR(Iso2022JpToShiftJis(converted, piece.text));
        RETURN_IF_ERROR(converted.Append("\r\n"));
        piece = {converted.View().substr(0, converted.Length() - 2), converted.View()};
    }
    retrieval.byteCount += std::ssize(piece.bytes);
    RETURN_IF_ERROR(Store(piece.bytes));
    const std::int64_t percent =
        retrieval.expectedSize > 0 ? retrieval.byteCount * 100 / retrieval.expectedSize : 0;
    return Notify(pop_events::kTransfer, mail_events::kReceived, retrieval.byteCount,
                  static_cast<int>(std::min<std::int64_t>(percent, 100)), piece.text,
                  piece.EndsLine());
}

int PopClient::Store(std::string_view bytes) {
    // The text in memory comes first, so a piece that does not fit there is not written to the
    // file either.
    if (messageText_.Append(bytes) != 0) {
        FireError(kMessageTooLarge.code, kMessageTooLarge.text);
        return ReportFailure(kMessageTooLarge);
    }
    return WriteLocalFile(bytes);
}
