/*
 * Writes bytes as base64 between dashed lines and reads such text back. WriteBlock builds the
 * whole text in a buffer of its own before it replaces the output. For reading, PemScanner hands
 * out lines: ParsePemBlocks looks for BEGIN lines and lets ReadBlock move the same scanner past
 * the END line, while DecodePemText lets FindSection pick one section by its marker. Both paths
 * decode through DecodeBody, and DecryptPemBody works in place on a decoded body, so it has to
 * come after. Tags are views into the text that was read, which must outlive the blocks.
 */
#include "pki/keyfiles/Pem.h"

#include <algorithm>

#include "crypto/symmetric/cipher/CipherErrors.h"
#include "pki/keyfiles/PasswordCipher.h"
#include "runtime/codec/Base64.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr int kDashCount = 5;
constexpr int kLineLength = 64;
constexpr std::string_view kLineEnd = "\r\n";
// Some editors put it in front of a text.
constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
constexpr std::size_t kNowhere = std::string_view::npos;

// Each side is always five characters wide, with spaces in place of missing dashes. A count of 4
// and the tag "SSH2 PUBLIC KEY" give "---- BEGIN SSH2 PUBLIC KEY ----". The word brings its own
// space, and counts outside 0 to 5 are clamped.
int AppendArmourLine(std::string_view word, std::string_view tag, int dashCount, ByteString& out) {
    const int dashes = std::clamp(dashCount, 0, kDashCount);
    RETURN_IF_ERROR(out.AppendRepeat(dashes, '-'));
    RETURN_IF_ERROR(out.AppendRepeat(kDashCount - dashes, ' '));
    RETURN_IF_ERROR(out.Append(word));
    RETURN_IF_ERROR(out.Append(tag));
    RETURN_IF_ERROR(out.AppendRepeat(kDashCount - dashes, ' '));
    RETURN_IF_ERROR(out.AppendRepeat(dashes, '-'));
    return out.Append(kLineEnd);
}

int WriteBlock(std::string_view bytes, std::string_view tag, int dashCount, int lineLength,
               std::optional<std::string_view> headers, ByteString& out) {
    // The shortest lines take twice the room of their bytes.
    SecretString text;
    // The tag stands in both armour lines, hence the doubling. The 80 covers what is fixed: 18 and
    // 16 bytes of armour without the tags, up to 6 for the other line ends, and the rest for
    // base64 padding.
    RETURN_IF_ERROR(text.Reserve(2 * (std::ssize(bytes) + std::ssize(tag)) +
                                 std::ssize(headers.value_or("")) + 80));
    RETURN_IF_ERROR(AppendArmourLine("BEGIN ", tag, dashCount, text));
    if (headers) {
        RETURN_IF_ERROR(text.Append(*headers));
        // Exactly one empty line has to follow the headers, whatever line ends they bring. With
        // empty headers the loop takes the line end of the BEGIN line instead, and the append
        // below puts it back together with the empty line.
        while (text.EndsWith("\r") || text.EndsWith("\n")) {
            text.Chop();
        }
        RETURN_IF_ERROR(text.Append("\r\n\r\n"));
    }
    RETURN_IF_ERROR(text.AppendBase64(bytes.data(), std::ssize(bytes), true, lineLength));
    RETURN_IF_ERROR(text.Append(kLineEnd));
    RETURN_IF_ERROR(AppendArmourLine("END ", tag, dashCount, text));
    // Not before this point: until the text is complete, the bytes and headers may still be views
    // into `out`, and a failure above leaves the old content as it was.
    out.Wipe();
    return out.AssignString(text);
}

// The empty line is one too.
bool IsBase64Line(std::string_view line) {
    // Base64 ends with two padding signs at most; a third one is left for the alphabet test to
    // judge.
    for (int i = 0; i < 2 && line.ends_with('='); i++) {
        line.remove_suffix(1);
    }
    // The parameter is unsigned because a byte from 0x80 on would be a negative index into the
    // table wherever char is signed.
    return std::all_of(line.begin(), line.end(),
                       [](unsigned char c) { return kBase64Alphabet.values[c] < 64; });
}

// What stands behind the word in an armour line with these dashes at both ends.
std::optional<std::string_view> ArmourTag(std::string_view line, std::string_view dashes,
                                          std::string_view word) {
    // The length comes first, because the same dashes could otherwise match at both ends. Seven
    // dashes start and end with five, but 7 - 10 would wrap around in the substr below.
    if (line.size() < 2 * dashes.size() || !line.starts_with(dashes) || !line.ends_with(dashes)) {
        return std::nullopt;
    }
    line = Trimmed(line.substr(dashes.size(), line.size() - 2 * dashes.size()));
    // The word ends with a space and the line is already trimmed, so "-----BEGIN -----" has become
    // "BEGIN" and is refused: an armour line needs a tag.
    if (!line.starts_with(word)) {
        return std::nullopt;
    }
    return Trimmed(line.substr(word.size()));
}

// Takes a text line by line, each without the blanks at its ends.
class PemScanner {
public:
    explicit PemScanner(std::string_view text) : rest_(text) {}

    bool AtEnd() const { return rest_.empty(); }
    std::string_view Rest() const { return rest_; }

    // CR LF counts as one line end, and so does a lone CR or LF: "a\r\n\nb" gives "a", an empty
    // line and "b". The last line needs no line end, since then nothing more is removed.
    std::string_view TakeLine() {
        const auto end =
            std::find_if(rest_.begin(), rest_.end(), [](char c) { return c == '\r' || c == '\n'; });
        const std::string_view line(rest_.begin(), end);
        rest_.remove_prefix(line.size());
        rest_.remove_prefix(rest_.starts_with(kLineEnd) ? 2
                                                        : std::min<std::size_t>(rest_.size(), 1));
        return Trimmed(line);
    }
    std::string_view PeekLine() const { return PemScanner(rest_).TakeLine(); }
    // A colon is not in the base64 alphabet, so no line of a body can be mistaken for a header.
    bool AtHeaders() const { return PeekLine().find(':') != kNowhere; }

    // Stops at an empty line or at the first line of the body.
    int TakeHeaders(ByteString& headers) {
        while (!AtEnd()) {
            const std::string_view line = PeekLine();
            // A header that ends with a backslash goes on in the next line, which may well look
            // like base64 and still belongs to the header. An empty line ends the headers even
            // then. It is not consumed here; TakeBase64Lines takes it as part of the body.
            if (line.empty() || (!headers.EndsWith("\\") && IsBase64Line(line))) {
                break;
            }
            RETURN_IF_ERROR(headers.Append(headers.IsEmpty() ? "" : kLineEnd));
            RETURN_IF_ERROR(headers.Append(TakeLine()));
        }
        return 0;
    }

    // A copy runs one line ahead, and its position is adopted only once that line has proved to be
    // base64. The first other line, normally the END line, is therefore still there for the
    // caller. The result is the untouched slice of the text, line ends included.
    std::string_view TakeBase64Lines() {
        const std::string_view start = rest_;
        for (PemScanner ahead = *this; !AtEnd() && IsBase64Line(ahead.TakeLine());) {
            *this = ahead;
        }
        return start.substr(0, start.size() - rest_.size());
    }

private:
    std::string_view rest_;
};

// Copies first and decodes within that copy, so that the plain bytes of a key exist only in a
// SecretString.
int DecodeBody(std::string_view text, SecretString& body) {
    RETURN_IF_ERROR(body.Assign(text));
    return body.Base64DecodeInPlace(false);
}

// Always -1. The lines of a private key stay out of the message.
int Refuse(std::string_view message, std::string_view tag, std::string_view text,
           ByteString& errorText) {
    // Armour lines may be quoted even for a private key, since base64 has no dashes. Under the tag
    // "RSA PRIVATE KEY" a wrong END line appears in the message, but a broken line of the body
    // doesn't.
    const bool isSecret = tag.ends_with("PRIVATE KEY") && !text.starts_with("---");
    (void)errorText.Assign(message);
    (void)errorText.Append(isSecret ? "" : text);
    return -1;
}

// Reads on behind the BEGIN line. A block that is still open at the end fails without a text.
int ReadBlock(PemScanner& scanner, std::string_view beginLine, PemBlock& block,
              ByteString& errorText) {
    // The dashes of the BEGIN line are also demanded of the END line. After "---- BEGIN X ----",
    // the line "-----END X-----" leaves "-END X-" once four are cut off, and is refused. A line of
    // nothing but dashes has no tag and fails here too.
    const std::string_view dashes = beginLine.substr(0, beginLine.find_first_not_of('-'));
    const auto tag = ArmourTag(beginLine, dashes, "BEGIN ");
    if (dashes.size() > kDashCount || !tag) {
        return Refuse("Invalid begin: ", {}, beginLine, errorText);
    }
    block.tag = *tag;
    if (scanner.AtHeaders()) {
        RETURN_IF_ERROR(scanner.TakeHeaders(block.headers));
    } else if (!IsBase64Line(scanner.PeekLine())) {
        return Refuse("Invalid PEM line: ", *tag, scanner.PeekLine(), errorText);
    }
    const std::string_view body = scanner.TakeBase64Lines();
    if (scanner.AtEnd()) {
        return -1;
    }
    // Lack of memory keeps its own code, because ParsePemBlocks gives up on it at once. Any other
    // failure becomes -1 with a text.
    if (const int code = DecodeBody(body, block.body); code != 0) {
        return code == kOutOfMemory.code
                   ? code
                   : Refuse("Failed to Base64 decode body: ", *tag, body, errorText);
    }
    // The body stopped at the first line that isn't base64, so a damaged line in the middle also
    // arrives here and is reported as an invalid end.
    const std::string_view endLine = scanner.TakeLine();
    return ArmourTag(endLine, dashes, "END ") == tag
               ? 0
               : Refuse("Invalid end: ", *tag, endLine, errorText);
}

// The text between the armour lines. These are recognised more leniently than by ReadBlock.
int FindSection(std::string_view text, std::string_view marker, bool armourRequired,
                std::string_view& section) {
    // The marker may stand anywhere in a line with three dashes. The section then runs to the next
    // three dashes, and the marker must turn up once more from there on.
    for (PemScanner scanner(text); !scanner.AtEnd();) {
        const std::string_view line = scanner.TakeLine();
        if (line.find("---") != kNowhere && line.find(marker) != kNowhere) {
            const std::size_t end = scanner.Rest().find("---");
            section = scanner.Rest().substr(0, end);
            return end != kNowhere && scanner.Rest().find(marker, end) != kNowhere
                       ? 0
                       : kKeyFileOtherForm;
        }
    }
    // No armour line has the marker. The whole text can still be bare base64, but not if it has a
    // BEGIN line of some other kind.
    section = text;
    return armourRequired || text.find("-----BEGIN") != kNowhere ? kKeyFileOtherForm : 0;
}

}  // namespace

bool HoldsCertificate(const PemBlock& block) {
    return block.tag == "CERTIFICATE" || block.tag == "X509 CERTIFICATE" ||
           block.tag == "TRUSTED CERTIFICATE";
}

// Without headers there is no empty line after BEGIN. Unlike WritePemWithHeaders, this writes both
// armour lines even when there are no bytes.
int WritePem(std::string_view bytes, std::string_view tag, ByteString& out) {
    return WriteBlock(bytes, tag, kDashCount, kLineLength, std::nullopt, out);
}

int WritePemWithHeaders(std::string_view bytes, std::string_view tag, int dashCount, int lineLength,
                        std::optional<std::string_view> headers, ByteString& out) {
    if (bytes.empty()) {
        out.Wipe();
        return 0;
    }
    return WriteBlock(bytes, tag, dashCount, lineLength, headers, out);
}

int ParsePemBlocks(std::string_view text, std::deque<PemBlock>& blocks, ByteString& errorText) {
    blocks.clear();
    errorText.Clear();
    for (PemScanner scanner(text); !scanner.AtEnd();) {
        std::string_view line = scanner.TakeLine();
        // Without this, a BEGIN line at the very start of such a text would fail the test for
        // dashes and its block would be passed over.
        line.remove_prefix(line.starts_with(kByteOrderMark) ? kByteOrderMark.size() : 0);
        // Four dashes let both styles through, as five start with four. The exact number is left
        // to ReadBlock.
        if (!line.starts_with("----") || !line.ends_with("----")) {
            continue;
        }
        if (const int code = ReadBlock(scanner, line, blocks.emplace_back(), errorText);
            code != 0) {
            // The block was filled in its place in the deque, so a half-read one must go again.
            // Those before it stay and still count: two good blocks and a broken third give 0, two
            // blocks and an error text.
            blocks.pop_back();
            if (code == kOutOfMemory.code) {
                return code;
            }
            break;
        }
    }
    return blocks.empty() ? -1 : 0;
}

int ParsePemHeaders(std::string_view headers, PackedStringList& pairs) {
    ByteString unfolded;
    RETURN_IF_ERROR(unfolded.Assign(headers));
    // Joins continued lines before they are split. TakeHeaders has put CR LF between them whatever
    // the text had, so this one pattern is enough.
    RETURN_IF_ERROR(unfolded.ReplaceAll("\\\r\n", ""));
    for (PemScanner scanner(unfolded.View()); !scanner.AtEnd();) {
        const std::string_view line = scanner.TakeLine();
        // Only the first colon divides: "Subject: a:b" gives "Subject" and "a:b". Lines without a
        // colon add nothing, and the others add two strings, so the list keeps the even length
        // that DecryptPemBody counts on.
        if (const std::size_t colon = line.find(':'); colon != kNowhere) {
            RETURN_IF_ERROR(pairs.Add(Trimmed(line.substr(0, colon))));
            RETURN_IF_ERROR(pairs.Add(Trimmed(line.substr(colon + 1))));
        }
    }
    return 0;
}

int DecryptPemBody(PemBlock& block, KeyFilePassword& password) {
    PackedStringList pairs;
    RETURN_IF_ERROR(ParsePemHeaders(block.headers.View(), pairs));
    // Goes over the pairs by two, one step in the loop head and one for the value. The first
    // "DEK-Info" decides, and later ones aren't looked at.
    for (auto entry = pairs.begin(); entry != pairs.end(); ++entry) {
        const std::string_view name = *entry;
        const char* value = (*++entry).data();
        if (name == "DEK-Info") {
            PackedStringList pieces;
            ByteString iv;
            // The value is the cipher's name, a comma and the IV in hex. In
            // "DES-EDE3-CBC,0123456789ABCDEF" the 16 digits become an IV of 8 bytes.
            RETURN_IF_ERROR(SplitTrimmed(value, ",", pieces));
            RETURN_IF_ERROR(iv.AppendHexDecoded(pieces.GetAt(1)));
            return DecryptWithPassword(pieces.ViewAt(0), iv.View(), ChainOrder::BlockFirst,
                                       password, block.body);
        }
    }
    return 0;
}

int DecodePemText(ByteString& out, std::string_view marker, std::string_view input,
                  std::string_view password, bool armourRequired) {
    if (std::any_of(input.begin(), input.end(), [](unsigned char c) { return c >= 0x80; })) {
        return out.Assign(input);
    }
    std::string_view section;
    RETURN_IF_ERROR(FindSection(input, marker, armourRequired, section));
    PemScanner scanner(Trimmed(section));
    PemBlock block;
    if (scanner.AtHeaders()) {
        RETURN_IF_ERROR(scanner.TakeHeaders(block.headers));
    }
    RETURN_IF_ERROR(DecodeBody(scanner.Rest(), block.body));
    KeyFilePassword keyPassword(password);
    // Under an unknown cipher the bytes stay as they are, for the caller's parser to refuse.
    if (const int code = DecryptPemBody(block, keyPassword); code != 0 && code != kUnknownCipher) {
        return code;
    }
    // `section` is a view into the input, which may lie in `out`, so the wipe has to wait until
    // the body is a decoded copy of its own.
    out.Wipe();
    return out.AssignString(block.body);
}
