/*
 * Runs one conversion between plain and encoded data, chosen by a table that pairs each format
 * with its codec makers and its rules for cutting part files. Run sets the direction, opens the
 * input, makes the codec and hands both to Convert, which opens the output, pumps the data through
 * and closes it. `encodes_` decides which of the file and data fields is the source and which the
 * target, so it must be set before the helpers are called. The input alone reports progress; the
 * output streams get no callback.
 */
#include "runtime/encoder/Encoder.h"

#include <algorithm>
#include <iterator>

#include "runtime/SettingTable.h"
#include "runtime/codec/Codecs.h"
#include "runtime/encoder/CodecStream.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr int kBase64LineLength = 72;
constexpr int kUuLineBytes = 45;
// 45 bytes become 60 characters; with the length character and CR LF that makes 63.
constexpr int kUuLineLength = 63;                 // with its length character and CR LF
// 10,000,000 lines of 45 bytes are 450,000,000 bytes, well inside a 32-bit int.
constexpr std::int64_t kMaxUuLines = 10'000'000;  // keeps the size of a part an int

// The file that uudecoding writes. It is created when the first line of the text was read, which
// tells the name where only a folder was given.
class UuFileStream : public CodecFileStream {
public:
    // Both strings stay references to fields of the Encoder: the decoder fills `fileName` while it
    // runs, and OpenOnce has to see that value, not the one from construction time.
    UuFileStream(const CodecFileOptions& options, ByteString& path, const ByteString& fileName)
        : CodecFileStream(options), path_(path), fileName_(fileName) {}

    int WriteString(std::string_view bytes) override {
        const int result = OpenOnce();
        return result == 0 ? CodecFileStream::WriteString(bytes) : SetError(result);
    }
    int Flush() override {
        // Opening here as well creates the file when the text decoded to no bytes and WriteString
        // was never called.
        const int result = OpenOnce();
        return result == 0 ? CodecFileStream::Flush() : SetError(result);
    }

private:
    int OpenOnce() {
        if (opened_ || Error() != 0) {
            return Error();
        }
        // Set before the attempt, so a failed open isn't tried again; the callers store the
        // failure and later calls return it.
        opened_ = true;
        if (path_.EndsWith("/") || path_.EndsWith("\\")) {
            // None of these can name a file inside the folder.
            if (fileName_.IsEmpty() || fileName_.Equals(".") || fileName_.Equals("..")) {
                return kCodecCannotCreate;
            }
            // Extends the caller's own `decodedFile`: "out/" with the name "a.bin" becomes
            // "out/a.bin" and stays so after the run.
            RETURN_IF_ERROR(path_.AppendString(fileName_));
        }
        return Open(path_.View(), CodecAccess::Write);
    }

    ByteString& path_;
    const ByteString& fileName_;
    bool opened_ = false;
};

}  // namespace

struct Encoder::FormatRow {
    std::unique_ptr<Codec> (*makeEncoder)(Encoder& self, std::uint64_t inputSize);
    std::unique_ptr<Codec> (*makeDecoder)(Encoder& self);  // null: the format has no decoding
    // Part files are cut between blocks of so many bytes of input, once less than the reserve is
    // left of the largest size, which is room for one more block and for the end. A block size of 0
    // never cuts.
    int splitBlock = 0;
    std::uint32_t splitReserve = 0;
};

// In the order of EncoderFormat.
const Encoder::FormatRow Encoder::kFormats[] = {
    {[](Encoder& self, std::uint64_t size) {
         // A name taken from the input path is kept in `fileName`, so a later run finds it set and
         // doesn't derive it again.
         if (self.fileName.IsEmpty()) {
             self.fileName = ByteString(FileNameOf(self.decodedFile.View()));
         }
         return MakeUuEncoder(self.fileName.View(), self.fileMode.View(), self.CountUuParts(size));
     },
     [](Encoder& self) {
         return MakeUuDecoder(self.strictUuLines, &self.fileName, &self.fileMode);
     },
     kUuLineBytes, 244},
    {[](Encoder& self, std::uint64_t) {
         // A full line of 72 characters holds 54 bytes, the split block of this row, so a cut
         // falls between lines and never inside a group of 3 bytes.
         return MakeBase64Encoder(false, self.base64LineBreak ? kBase64LineLength : 0);
     },
     [](Encoder& self) { return MakeBase64Decoder(false, self.requireBase64Chars); }, 54, 82},
    {[](Encoder&, std::uint64_t) { return MakeQuotedPrintableEncoder(); },
     [](Encoder&) { return MakeQuotedPrintableDecoder(false); }, 20, 76},
    {[](Encoder& self, std::uint64_t) { return MakeUrlEncoder(self.urlUnreservedChars.View()); },
     [](Encoder&) { return MakeUrlDecoder(); }},
    {[](Encoder&, std::uint64_t) { return MakeJisEncoder(); },
     [](Encoder&) { return MakeJisDecoder(); }},
    {[](Encoder& self, std::uint64_t size) {
         return MakeYencEncoder(FileNameOf(self.decodedFile.View()), size);
     },
     [](Encoder& self) { return MakeYencDecoder(&self.fileName); }},
    {[](Encoder& self, std::uint64_t) { return self.MakeDigest(1); }, nullptr},
    {[](Encoder& self, std::uint64_t) { return self.MakeDigest(0); }, nullptr},
    {[](Encoder&, std::uint64_t) { return MakeHexEncoder(); },
     [](Encoder&) { return MakeHexDecoder(); }},
    {[](Encoder&, std::uint64_t) { return MakeEntityEncoder(); },
     [](Encoder&) { return MakeEntityDecoder(); }},
    {[](Encoder& self, std::uint64_t) { return self.MakeHmac(); }, nullptr},
    {[](Encoder&, std::uint64_t) { return MakeUtf8Encoder(0); },
     [](Encoder&) { return MakeUtf8Decoder(0); }},
    {[](Encoder& self, std::uint64_t) {
         return MakeUtf7Encoder(self.useModifiedUtf7, self.GetCodePage());
     },
     [](Encoder& self) { return MakeUtf7Decoder(self.useModifiedUtf7, self.GetCodePage()); }},
    {[](Encoder& self, std::uint64_t) { return MakeBase32Encoder(self.useExtendedHexBase32); },
     [](Encoder& self) { return MakeBase32Decoder(self.useExtendedHexBase32); }, 60, 104},
    {[](Encoder&, std::uint64_t) { return MakeBase64Encoder(true, 0); },
     [](Encoder& self) { return MakeBase64Decoder(true, self.requireBase64Chars); }, 54, 82},
    {[](Encoder& self, std::uint64_t) { return self.MakeDigest(2); }, nullptr},
    {[](Encoder&, std::uint64_t) { return MakePunycodeEncoder(); },
     [](Encoder&) { return MakePunycodeDecoder(); }},
};

void Encoder::Reset() {
    ResetState();
    // Wiped first, because assigning a new string need not overwrite the old key bytes. The cast
    // then limits the assignment to the settings base, which leaves the fields declared in Encoder
    // itself alone.
    hmacKey.Wipe();
    static_cast<EncoderSettings&>(*this) = EncoderSettings();
}

const SettingTable& Encoder::GetSettingTable() const {
    // The default texts repeat the initial values in EncoderSettings, so a changed default has to
    // be changed in both places.
    static constexpr SettingRow kRows[] = {
        FunctionSetting<&Encoder::ConfigMaxFileSize>("MaxFileSize", "0",
                                                     "Size of one part file; 0 for no limit"),
        FieldSetting<&Encoder::hmacKey>("HMACKey", "", "A text, or hex digits after `0x`"),
        FieldSetting<&Encoder::hmacAlgorithm>("HMACAlgorithm", "MD5", "The hash of the HMAC"),
        FlagSetting<&Encoder::useModifiedUtf7>("UseModifiedUTF7", "0", "UTF-7 as IMAP writes it"),
        FlagSetting<&Encoder::base64LineBreak>("Base64LineBreak", "1", "Breaks Base64 into lines"),
        FlagSetting<&Encoder::useExtendedHexBase32>("UseExtendedHexBase32", "0",
                                                    "Base32 with the extended hex alphabet"),
        FlagSetting<&Encoder::requireBase64Chars>("RequireBase64Chars", "1",
                                                  "Refuses characters that are not Base64"),
        FieldSetting<&Encoder::urlUnreservedChars>(
            "URLUnreservedChars", "*", "Further characters that URL encoding leaves as they are"),
        FieldSetting<&Encoder::encodeHash>("EncodeHash", "True", "Writes digests as hex text"),
    };
    static const SettingTable kTable{"Encoders", kRows, &ObjectBase::GetSettingTable()};
    return kTable;
}

// Answers as a signed number.
int Encoder::ConfigMaxFileSize(const ConfigSetting& request, ByteString& reply) {
    // A limit above 2,147,483,647 reads back negative: 4,294,967,295 answers -1.
    return request.isQuery ? reply.AssignInt64(static_cast<std::int32_t>(maxFileSize))
                           : ConfigValue(maxFileSize, request, reply);
}

int Encoder::Run(int operation) {
    if (operation != kDecode && operation != kEncode) {
        return 0;
    }
    // Catches a format without a row, but not rows in the wrong order; a new row must stand at the
    // place of its enumerator.
    static_assert(std::size(kFormats) == static_cast<std::size_t>(EncoderFormat::Count));
    if (format < 0 || format >= static_cast<int>(EncoderFormat::Count)) {
        return kCodecUnknownFormat;
    }
    const FormatRow& row = kFormats[format];
    encodes_ = operation == kEncode;
    if (encodes_ && encodedFile.IsEmpty()) {
        // Part files need a file name. The field itself is cleared, so the limit is also gone for
        // later runs.
        maxFileSize = 0;
    }
    if (!encodes_ && row.makeDecoder == nullptr) {
        return ReportFailure(kCodecNoDecoding, CodecErrorText(kCodecNoDecoding));
    }
    std::unique_ptr<CodecStream> input;
    int result = OpenInput(input);
    if (result == 0) {
        // Made only after the input is open, since the uuencode and yEnc makers need its size.
        const std::unique_ptr<Codec> codec =
            encodes_ ? row.makeEncoder(*this, input->GetTotalSize64()) : row.makeDecoder(*this);
        // The maker has already reported why, so its code is passed on and the old output is still
        // untouched.
        if (codec == nullptr) {
            return LastErrorCode();
        }
        result = Convert(*codec, *input);
    }
    input.reset();  // reports the last percentages
    if (result >= 0) {
        SetErrorText(CodecErrorText(result));
    }
    return result;
}

// For uuencoding with a limit of 1000, 1000 - 244 leaves 756, which is 12 lines of 63, so each
// part takes 540 bytes of input. Base64 with the same limit gives blocks of 54 and a limit of 918.
// A limit no larger than the reserve doesn't split, which also keeps the unsigned subtraction from
// wrapping.
PartSplit Encoder::GetSplit() const {
    const FormatRow& row = kFormats[format];
    if (!encodes_ || row.splitBlock == 0 || maxFileSize <= row.splitReserve) {
        return {};
    }
    const std::int64_t limit = maxFileSize - row.splitReserve;
    if (format != static_cast<int>(EncoderFormat::UuEncode)) {
        return {row.splitBlock, limit};
    }
    // Each part tells the number of all, so it must be known from the start: all but the last hold
    // the same number of lines.
    const std::int64_t lines = std::clamp<std::int64_t>(limit / kUuLineLength, 1, kMaxUuLines);
    return {static_cast<int>(lines) * kUuLineBytes, 0};
}

// Uses the same GetSplit as Convert, so the number written in the parts agrees with the cuts as
// long as the settings don't change during the run. 1000 bytes in parts of 540 make 2, rounded up;
// empty input still makes 1, as does a limit too small to split.
int Encoder::CountUuParts(std::uint64_t inputSize) const {
    const auto blockSize = static_cast<std::uint64_t>(GetSplit().blockSize);
    if (maxFileSize == 0) {
        return 0;
    }
    return blockSize == 0 ? 1
                          : static_cast<int>(std::max<std::uint64_t>(
                                (inputSize + blockSize - 1) / blockSize, 1));
}

int Encoder::OpenInput(std::unique_ptr<CodecStream>& input) {
    const auto progress = [this](int percentage) { FireProgress(percentage); };
    const ByteString& file = encodes_ ? decodedFile : encodedFile;
    if (file.IsEmpty()) {
        const ByteString& data = encodes_ ? decodedData : encodedData;
        // The stream views the string without copying it, so the input string must not change
        // until the run is over.
        input = std::make_unique<CodecMemoryStream>(data.View(), progress, progressStep);
    } else {
        const CodecFileOptions options{
            .numberedParts = !encodes_, .format = format, .codePage = GetCodePage()};
        input = std::make_unique<CodecFileStream>(options, progress, progressStep);
        RETURN_IF_ERROR(input->Open(file.View(), CodecAccess::Read, true));
    }
    // Only set after a successful open; the stream still waits for the codec's running mark before
    // it reports the rest.
    input->SetFinalReport(true);
    return 0;
}

int Encoder::OpenOutput(std::uint64_t inputSize, std::unique_ptr<CodecStream>& output) {
    ByteString& file = encodes_ ? encodedFile : decodedFile;
    if (file.IsEmpty()) {
        ByteString& data = encodes_ ? encodedData : decodedData;
        // The old result goes only now, so a run that fails to open its input or to make its codec
        // leaves it in place.
        data.Clear();
        output = std::make_unique<StringStream>(data);
        return 0;
    }
    const CodecFileOptions options{.overwrite = overwrite,
                                   .numberedParts = encodes_,
                                   .format = format,
                                   .codePage = GetCodePage()};
    if (!encodes_ && format == static_cast<int>(EncoderFormat::UuEncode)) {
        // Returned unopened: the name may still have to come from the first line of the text.
        output = std::make_unique<UuFileStream>(options, file, fileName);
        return 0;
    }
    output = std::make_unique<CodecFileStream>(options);
    const std::uint64_t hint = maxFileSize != 0 ? maxFileSize : inputSize;
    return output->Open(file.View(), CodecAccess::Write, true, static_cast<std::int64_t>(hint));
}

int Encoder::Convert(Codec& codec, CodecStream& input) {
    std::unique_ptr<CodecStream> output;
    RETURN_IF_ERROR(OpenOutput(input.GetTotalSize64(), output));
    RETURN_IF_ERROR(ConvertStream(codec, input, *output, GetSplit()));
    // The last block is written only now, and the disk may be full.
    RETURN_IF_ERROR(output->Flush());
    // A failure to close is the result of the run, since written files count as whole only after
    // it.
    return output->CloseSource();
}
