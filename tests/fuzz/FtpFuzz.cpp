// Any bytes as replies, as a listing in the clear or deflated, and as a URL. Pieces give what the
// whole gives.
#include <cstdlib>

#include "ftp/FtpAddresses.h"
#include "ftp/FtpDownload.h"
#include "ftp/FtpReplyReader.h"
#include "ftp/FtpUrl.h"

namespace {

// Feeds the same bytes to the reply reader and the listing transfer, each once in short pieces and
// once whole, and aborts if the resulting strings differ. Describe turns a line into text under
// both listing forms, so that ReadReplies compares the parsed entries along with the replies. The
// URL parser and the port chooser get the bytes once and are held to fixed limits.
std::string Describe(std::string_view line) {
    std::string text;
    for (const ListingForm form : {ListingForm::Long, ListingForm::Facts}) {
        const ListingEntry entry = ParseListingLine(line, form);
        text += entry.name + "|" + entry.time + "|" + std::to_string(entry.size) + "\n";
    }
    return text;
}

std::string ReadReplies(std::string_view bytes, std::size_t pieceLength) {
    FtpReplyReader reader;
    std::string text, line, path;
    for (std::size_t at = 0; at < bytes.size(); at += pieceLength) {
        reader.Add(bytes.substr(at, pieceLength));
        // Takes out everything the reader can give before more bytes are added, since one piece
        // may complete several replies.
        for (FtpReplyReader::Found found;
             (found = reader.Next(line)) != FtpReplyReader::Found::Nothing;) {
            PassiveAddress address;
            // The EPSV form is tried only if the PASV form does not match. An accepted address
            // must have a port from 1 to 65535.
            const bool isAddress = ReadPasvReply(line, address) || ReadEpsvReply(line, address);
            if (isAddress && (address.port < 1 || address.port > 65535)) {
                std::abort();
            }
            ReadQuotedPath(line, path);
            text += static_cast<char>(found) + path + Describe(line);
        }
    }
    return text + reader.InnerText();
}

// What comes before a failure may depend on the cutting.
std::string ReadListing(std::string_view bytes, std::size_t pieceLength, bool isDeflated) {
    ProtocolClient control;
    FtpDataConnection data(control);
    FtpChoices choices;
    choices.useModeZ = isDeflated;
    std::size_t hash = 0;
    FtpListingTransfer listing({control, data, choices}, [&](std::string_view line) {
        // Multiplying before adding makes the hash depend on the order of the lines as well as on
        // their content.
        hash = hash * 31 + std::hash<std::string_view>()(line);
    });
    listing.OnOpened();
    for (std::size_t at = 0; at < bytes.size(); at += pieceLength) {
        listing.OnBytes(bytes.substr(at, pieceLength));
    }
    listing.OnClosed(0, "");
    // Both failures are asked for after OnClosed, when the transfer has seen all its input, and
    // the answer is what Finish is told.
    const bool isWhole = listing.LocalFailure().code == 0 && listing.ConnectionFailure().code == 0;
    listing.Finish(isWhole);
    return isWhole ? std::to_string(hash) : "failed";
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size < 2) {
        return 0;
    }
    const std::string_view bytes(reinterpret_cast<const char*>(data) + 1, size - 1);
    // One byte holds two choices: 7 gives pieces of 7 / 2 + 1 = 4 bytes, and its low bit asks for
    // deflated data. Lengths run from 1 to 128.
    const std::size_t pieceLength = data[0] / 2 + 1;
    const bool isDeflated = data[0] % 2 == 1;
    FtpUrl url;
    // size is one more than the length of bytes, so the second call of each pair takes everything
    // as one piece.
    if (ReadReplies(bytes, pieceLength) != ReadReplies(bytes, size) ||
        ReadListing(bytes, pieceLength, isDeflated) != ReadListing(bytes, size, isDeflated) ||
        url.Parse("ftp://" + std::string(bytes)) != 0 || NextPortOfRange(bytes, data[0]) > 65535) {
        std::abort();
    }
    return 0;
}
