/*
 * Packs one file into a gzip or ".Z" archive and unpacks it again. MakeChannel hides whether the
 * archive lies in a file, in memory or in a host stream. ReadBlocks drives the work: it pulls
 * blocks from a channel, keeps bytesDone_ and bytesTotal_ current and hands each block to the
 * header reader, a decoder or an encoder. Extract runs Scan first, since that settles the output
 * name and time, then opens the archive anew and decodes from its start. Results travel as int
 * codes: 0 goes on, while anything else ends the loop and comes back unchanged to its caller.
 */
#include "mime/compress/GzipArchive.h"

#include <algorithm>
#include <utility>

#include "mime/compress/Decompressor.h"
#include "mime/compress/Lzw.h"
#include "runtime/SettingTable.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"
#include "runtime/time/DateTime.h"

namespace {

constexpr std::int64_t kBlockSize = 65536;
// CRC-32 and length of the content, four bytes each, behind the deflate data of a member.
constexpr std::int64_t kGzipTrailerLength = 8;
// Not failures: they end a loop early.
constexpr int kAborted = -1001;
constexpr int kHeaderRead = -1002;

constexpr Failure kBadGzipHeader{kArchiveBadHeader, "The GZIP header is invalid."};
constexpr Failure kCannotReadGzip{kArchiveReadFailed, "Error while reading gzip file content."};
constexpr Failure kCannotDecompress{kArchiveReadFailed, "Error while decompressing content."};
constexpr Failure kCannotReadInput{kArchiveReadFailed, "Could not read file for compression."};
constexpr const char* kCannotWriteChunk = "Could not write compressed file chunk.";

// The flag byte of a ".Z" file.
constexpr int kWidthBits = 0x1F;
constexpr int kExtensionBit = 0x20;
constexpr int kUnusedBit = 0x40;
// Set when code 256 empties the table, so that the first free code is 257 instead of 256.
constexpr int kBlockModeBit = 0x80;

// Null for a good header.
const char* ReadLzwHeader(ArchiveChannel& archive, int& flags) {
    // The bytes 1F 9D, read as a little-endian number; a negative result means the read failed. On
    // success the channel stands at byte 3, where ExtractLzw goes on with the codes.
    const int magic = archive.ReadUInt16LE();
    if (magic != 0x9D1F) {
        return magic < 0 ? "Unable to read magic number." : "Invalid input magic number.";
    }
    flags = archive.ReadByte();
    if (flags < 0) {
        return "Unable to read header.";
    }
    // Five bits can say up to 31. The usual flag byte 0x90 is block mode (0x80) with codes of up
    // to 16 bits (0x10).
    if ((flags & kWidthBits) > kLzwMostWidth) {
        return "Data compressed with maxBits > 16.";
    }
    if ((flags & kExtensionBit) != 0) {
        return "Header extension bit set.";
    }
    return (flags & kUnusedBit) != 0 ? "Header bit 6 set." : nullptr;
}

// Removes the ending from a name that is more than that.
bool RemoveEnding(std::string_view& name, std::string_view ending) {
    // A name that is nothing but the ending stays as it is, so the result is never empty: "a.gz"
    // gives "a", but ".gz" stays ".gz".
    if (name.size() <= ending.size() ||
        !EqualsNoCase(name.substr(name.size() - ending.size()), ending)) {
        return false;
    }
    name.remove_suffix(ending.size());
    return true;
}

}  // namespace

const SettingTable& GzipArchive::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FieldSetting<&GzipArchive::comment>("FileComment", "", "The comment in the gzip header"),
        FunctionSetting<&GzipArchive::ConfigDecompressedSize>(
            "FileDecompressedSize", kReadOnly, "The size of the file in the archive, or -1"),
        FieldSetting<&GzipArchive::suggestCompressedName_>(
            "SuggestCompressedName", "False",
            "Derives a missing stored name from that of the archive"),
    };
    static const SettingTable kTable{"Gzip archives", kRows, &ArchiveBase::GetSettingTable()};
    return kTable;
}

// Setting it does nothing and succeeds. A query gives the size from the gzip trailer if a scan
// found one, else the size of the extracted file if that exists, else -1.
int GzipArchive::ConfigDecompressedSize(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        return 0;
    }
    const ByteString path = OutputPath();
    const bool asksFile =
        decompressedSize_ < 0 && !extractedName.IsEmpty() && PathExists(path.View(), GetCodePage());
    std::int64_t size = decompressedSize_;
    if (asksFile && GetFileSizeByName(path.View(), size, GetCodePage()) != 0) {
        return ReportFileFailure(kArchiveReadFailed, "Could not open file", path.View());
    }
    return reply.AssignInt64(size);
}

// Drops what belongs to one archive. Texts go only if a scan has filled them in, so that a name or
// comment set by the caller before any scan survives the choice of an archive.
void GzipArchive::ResetChannel() {
    if (holdsScannedTexts_) {
        for (ByteString* text : {&storedName, &comment, &extractedName, &extractedData}) {
            text->Clear();
        }
    }
    scanned_ = holdsScannedTexts_ = false;
    modifiedMillis = 0;
    decompressedSize_ = -1;
}

// Unlike ResetChannel, this clears the texts whoever set them.
void GzipArchive::ResetFields() {
    method = GzipMethod::Gzip;
    suggestCompressedName_ = false;
    for (ByteString* text : {&storedName, &comment, &extractedName, &extractedData}) {
        text->Clear();
    }
}

// A host stream wins over a file name, and a file name over memory. Reading and writing share this
// order, so both reach the same archive.
std::unique_ptr<ArchiveChannel> GzipArchive::MakeChannel(bool closesStream) {
    if (archiveStream_ != nullptr) {
        return std::make_unique<StreamChannel>(
            StreamAdapter{archiveStream_, nullptr, closesStream});
    }
    if (!archiveFile_.IsEmpty()) {
        return std::make_unique<FileChannel>(archiveFile_.View(), GetCodePage());
    }
    return std::make_unique<MemoryChannel>(archiveData_);
}

int GzipArchive::Open(bool closesStream, std::unique_ptr<ArchiveChannel>& archive) {
    // A new channel each time. The seek matters for a host stream, which may stand anywhere when
    // it is handed over.
    archive = MakeChannel(closesStream);
    if (archive->OpenRead() != 0 || archive->SeekSet(0) < 0) {
        return ReportFileFailure(kArchiveReadFailed, "Could not open archive file",
                                 archiveFile_.View());
    }
    return 0;
}

// From where the source stands to its end.
int GzipArchive::ReadBlocks(ArchiveChannel& source, const Failure& failure, const ByteSink& sink) {
    // Starting at the current position lets ExtractLzw read its header first. With 150000 bytes
    // left, the blocks are 65536, 65536 and 18928 bytes long.
    bytesDone_ = source.Tell();
    bytesTotal_ = source.GetSize();
    if (bytesDone_ < 0 || bytesTotal_ < 0) {
        return ReportFailure(failure);
    }
    // One buffer serves all rounds, so a sink must be done with its view when it returns.
    ByteString block;
    while (bytesDone_ < bytesTotal_) {
        RETURN_IF_ERROR(block.SetLength(std::min(bytesTotal_ - bytesDone_, kBlockSize)));
        if (source.Read(block.Data(), block.Length()) != 0) {
            return ReportFailure(failure);
        }
        // Counted before the sink runs, so progress reported from there includes the current
        // block. ScanGzip relies on this order when it subtracts the part that isn't header.
        bytesDone_ += block.Length();
        RETURN_IF_ERROR(sink(block.View()));
    }
    return 0;
}

ByteString GzipArchive::OutputPath() const {
    // Without a target folder the extracted name is used whole, with any folder in it. With one,
    // only its last part counts: "out" and "a/b.txt" give "out/b.txt".
    if (extractToPath.IsEmpty()) {
        return ByteString(extractedName.View());
    }
    return ByteString(std::string(extractToPath.View()) + '/' +
                      std::string(FileNameOf(extractedName.View())));
}

// "data.txt.gz" gives "data.txt" and "data.bin" gives "data.bin.zipped". Without an archive file
// the name stays empty, and the gzip header then has no name field.
ByteString GzipArchive::NameFromArchive() const {
    std::string_view name = FileNameOf(archiveFile_.View());
    const bool isWhole = name.empty() || RemoveEnding(name, ".gz");
    return ByteString(std::string(name) + (isWhole ? "" : ".zipped"));
}

// --- Extracting ---

int GzipArchive::Scan() {
    RETURN_IF_ERROR(CheckIdle());
    if (archiveFile_.IsEmpty() && archiveData_.IsEmpty() && archiveStream_ == nullptr) {
        return ReportFailure(kArchiveNothingToDo,
                             "A valid archive stream or filename must be specified.");
    }
    // A second scan would overwrite what the caller has changed since the first. ResetChannel
    // clears the flag for the next archive.
    if (scanned_) {
        return 0;
    }
    // A ".Z" header holds no name, time or size, so nothing is read for it here; Extract is the
    // one to find a bad header.
    if (method == GzipMethod::Gzip) {
        std::unique_ptr<ArchiveChannel> archive;
        RETURN_IF_ERROR(Open(false, archive));
        RETURN_IF_ERROR(ScanGzip(*archive));
    }
    // Set only after the header was read, so a failed scan can be tried again.
    scanned_ = holdsScannedTexts_ = true;
    // A name the caller set beforehand is kept. This comes before the suggestion below, which
    // therefore doesn't influence it: "data.bin" without a stored name extracts to
    // "data.bin.0.unzipped", though the suggested stored name is "data.bin.zipped".
    RETURN_IF_ERROR(extractedName.IsEmpty() ? ChooseExtractedName() : 0);
    if (storedName.IsEmpty() && suggestCompressedName_) {
        storedName = NameFromArchive();
    }
    return 0;
}

int GzipArchive::ScanGzip(ArchiveChannel& archive) {
    GzipHeaderReader reader;
    // Feed shortens the block to what lies behind the header, and that rest is taken off the count
    // again. With a header of 20 bytes in a first block of 65536, the rest is 65516 and bytesDone_
    // ends at 20, the start of the deflate data.
    const int result = ReadBlocks(archive, kCannotReadGzip, [&](std::string_view block) {
        RETURN_IF_ERROR(reader.Feed(block));
        bytesDone_ -= static_cast<std::int64_t>(block.size());
        return reader.IsComplete() ? kHeaderRead : 0;
    });
    // Other results, such as a bad header or the end of the archive, fall through to the checks
    // below, which tell them apart by the state of the reader.
    if (result == kCannotReadGzip.code || result == kOutOfMemory.code) {
        return result;
    }
    // Must come before the test for completeness: an archive that ends inside the name is
    // incomplete too, but gets the more exact message.
    if (reader.HasCutText()) {
        return ReportFailure(kArchiveBadHeader, "File name unreadable.");
    }
    if (!reader.IsComplete()) {
        return ReportFailure(kBadGzipHeader);
    }
    const GzipHeader& header = reader.Header();
    RETURN_IF_ERROR(storedName.Assign(header.name));
    RETURN_IF_ERROR(comment.Assign(header.comment));
    // Zero means unknown and has to stay zero; converted, it would become a date in 1970.
    modifiedMillis = header.modifiedSeconds == 0
                         ? 0
                         : UnixMillisToLocal(std::int64_t{header.modifiedSeconds} * 1000);
    // The last four bytes are the length modulo 2^32, so 5 GiB of content reads as 1 GiB. Without
    // room for a trailer behind the header, those bytes would be something else, and the size
    // stays -1.
    if (bytesTotal_ - bytesDone_ >= kGzipTrailerLength && archive.SeekEnd(-4) >= 0) {
        decompressedSize_ = archive.ReadUInt32LE();
    }
    return 0;
}

// Appends to extractedName, so that must be empty, which Scan checks before the call.
int GzipArchive::ChooseExtractedName() {
    if (method == GzipMethod::UnixCompress) {
        // The folder of the archive is kept here: "dir/a.tar.Z" extracts to "dir/a.tar". An
        // archive without a file name becomes "temp.uncompressed".
        std::string_view path = archiveFile_.IsEmpty() ? "temp" : archiveFile_.View();
        const bool isWhole = RemoveEnding(path, ".Z");
        return extractedName.AppendAll({path, isWhole ? "" : ".uncompressed"});
    }
    // The name in the header is a stranger's.
    std::string_view name = FileNameOf(storedName.View());
    // Only the last part of the stored name is used, and "." and ".." are folders, not names for a
    // file.
    if (!name.empty() && name != "." && name != "..") {
        return extractedName.Assign(name);
    }
    name = FileNameOf(archiveFile_.View());
    const bool isWhole = RemoveEnding(name, ".gz");
    return extractedName.AppendAll({name, isWhole ? "" : ".0.unzipped"});
}

int GzipArchive::Extract() {
    RETURN_IF_ERROR(CheckIdle());
    // For this format a host stream alone doesn't count as an archive.
    if (method == GzipMethod::UnixCompress && archiveFile_.IsEmpty() && archiveData_.IsEmpty()) {
        return ReportFailure(kArchiveNothingToDo, "A valid archive filename must be specified.");
    }
    // Scan makes its own CheckIdle call, so the busy mark is set after it.
    RETURN_IF_ERROR(Scan());
    const BusyScope busy(*this);
    aborted_ = false;
    extractedData.Clear();
    std::unique_ptr<ArchiveChannel> archive;
    // Scan's channel is gone by now. This one starts at byte 0, and the decoder reads the header
    // once more.
    RETURN_IF_ERROR(Open(closeStreamAfterExtract, archive));
    const int result = ExtractFrom(*archive);
    (void)archive->Close();  // it was only read
    // Partial content is dropped after an abort as well, though an abort is then reported as
    // success.
    if (result != 0) {
        extractedData.Clear();
    }
    return result == kAborted ? 0 : result;
}

int GzipArchive::ExtractFrom(ArchiveChannel& archive) {
    const ByteString path = OutputPath();
    FileChannel file(path.View(), GetCodePage());
    bool hasFile = false;
    if (writeToFile) {
        // Opening the output for writing would destroy the archive that is still to be read.
        if (MayBeSameFile(path.View(), archiveFile_.View(), GetCodePage())) {
            return ReportFileFailure(kArchiveWriteFailed, "Unable to open file for writing",
                                     path.View());
        }
        RETURN_IF_ERROR(CreateDirectories(path.View()));
        RETURN_IF_ERROR(OpenOutputFile(path, file, hasFile));
        // No file and no failure means there is nothing to extract to: the call succeeds without
        // decoding, so extractedData and the progress event get nothing either.
        if (!hasFile) {
            return 0;
        }
    }
    const bool isGzip = method == GzipMethod::Gzip;
    // For gzip the code of the failed write is passed on; for ".Z" it is replaced by
    // kArchiveWriteFailed.
    const auto checkWrite = [&](int code) {
        return code == 0 ? 0
               : isGzip
                   ? ReportFailure(code, "Error while writing decompressed file.")
                   : ReportFailure(kArchiveWriteFailed, "Could not write to decompressed file");
    };
    // The abort flag is looked at last, so a block whose progress event asks for the abort is
    // still written. The file keeps it unless deleteOnAbort is set.
    const ByteSink sink = [&](std::string_view block) {
        FireProgress(block);
        RETURN_IF_ERROR(writeToProperties ? extractedData.Append(block) : 0);
        RETURN_IF_ERROR(checkWrite(hasFile ? file.Write(block) : 0));
        return aborted_ ? kAborted : 0;
    };
    int result = isGzip ? ExtractGzip(archive, sink) : ExtractLzw(archive, sink);
    // A failure on closing counts like a failed write, so the file is deleted then too. The time
    // is set after the close, since a later write would change it.
    result = result != 0 ? result : checkWrite(file.Close());
    // Neither can change the result: a failure is there already, or the content is whole.
    if (hasFile && result != 0 && (result != kAborted || deleteOnAbort)) {
        (void)DeleteFileByName(path.View(), GetCodePage());
    } else if (hasFile && result == 0 && preserveModifiedTime && modifiedMillis != 0) {
        (void)SetFileTimesFromLocal(path.View(), modifiedMillis, GetCodePage());
    }
    return result;
}

int GzipArchive::ExtractGzip(ArchiveChannel& archive, const ByteSink& sink) {
    Decompressor inflater(DeflateFormat::Gzip);
    // The blocks include the gzip header, as the Decompressor handles the frame itself.
    const int result = ReadBlocks(archive, kCannotReadGzip, [&](std::string_view block) {
        return inflater.Feed(block, sink);
    });
    if (result == kCannotStartZlib) {
        return ReportFailure(kArchiveReadFailed, "Could not read gzip file");
    }
    // Running out of input without a failure isn't enough: if the stream hasn't finished, the
    // archive was cut short. Codes from the sink, such as kAborted, pass through.
    const bool isDamaged = result == kDamagedStream.code || result == kInvalidStreamHeader.code ||
                           (result == 0 && !inflater.IsFinished());
    return isDamaged ? ReportFailure(kCannotDecompress) : result;
}

int GzipArchive::ExtractLzw(ArchiveChannel& archive, const ByteSink& sink) {
    int flags = 0;
    if (const char* fault = ReadLzwHeader(archive, flags); fault != nullptr) {
        return ReportFailure(kArchiveBadHeader, fault);
    }
    // Must come before the decoder is built. Its constructor fills 256 entries in a table of
    // 2^width, and a width of 5 would give only 32.
    if ((flags & kWidthBits) < kLzwLeastWidth) {
        return ReportFailure(kCannotDecompress);
    }
    LzwDecoder decoder(flags & kWidthBits, (flags & kBlockModeBit) != 0);
    // The format has neither an end mark nor a checksum, so the end of the archive is the end of
    // the content.
    const int result =
        ReadBlocks(archive, {kArchiveReadFailed, "Can't read from archive file"},
                   [&](std::string_view block) { return decoder.Feed(block, sink); });
    return result == kDamagedStream.code ? ReportFailure(kCannotDecompress) : result;
}

// --- Compressing ---

int GzipArchive::Compress(std::string_view path, bool append) {
    RETURN_IF_ERROR(CheckIdle());
    // The name and the comment stay for this archive, but not for the next one.
    const bool holdsScannedTexts = std::exchange(holdsScannedTexts_, false);
    // With the flag off, a ResetChannel during this call leaves the texts alone. The flag comes
    // back before the error check, so that the next archive doesn't inherit them even after a
    // failure.
    const int prepared = PrepareExtract(true);
    holdsScannedTexts_ = holdsScannedTexts;
    RETURN_IF_ERROR(prepared);
    const BusyScope busy(*this);
    if (append && method == GzipMethod::UnixCompress) {
        return ReportFailure(kArchiveNotImplemented);
    }
    // Opening the archive for writing would destroy the input.
    if (MayBeSameFile(path, archiveFile_.View(), GetCodePage())) {
        return ReportFailure(kArchiveWriteFailed, "File cannot be compressed to itself.");
    }
    // The input first: without it an old archive stays.
    FileChannel input(path, GetCodePage());
    if (input.OpenRead() != 0) {
        return ReportFileFailure(kArchiveWriteFailed, "Cannot open file to be compressed", path);
    }
    // With no place to keep the archive, a plain ArchiveChannel takes the writes instead of a
    // MemoryChannel, which would fill archiveData_ against the settings.
    const bool isKept = !archiveFile_.IsEmpty() || archiveStream_ != nullptr || writeToProperties;
    const auto target =
        isKept ? MakeChannel(closeStreamAfterCompress) : std::make_unique<ArchiveChannel>();
    ProgressChannel archive(*target, *this);
    // The gzip header goes out before ReadBlocks sets these counts, which would until then be
    // those of an earlier run.
    bytesDone_ = 0;
    bytesTotal_ = input.GetSize();
    // Opening does nothing to a host stream, which may stand inside the earlier members.
    if (archive.OpenWrite(append) != 0 ||
        (append && archiveStream_ != nullptr && archive.SeekEnd(0) < 0)) {
        return ReportFileFailure(kArchiveWriteFailed, "Cannot open archive file for writing",
                                 archiveFile_.View());
    }
    const int result = method == GzipMethod::Gzip ? CompressGzip(input, path, archive)
                                                  : CompressLzw(input, archive);
    // Closed after a failure too, but the first failure is the one reported.
    const int closed = archive.Close();
    return result != 0 || closed == 0 ? result : ReportFailure(closed, kCannotWriteChunk);
}

int GzipArchive::CompressGzip(ArchiveChannel& input, std::string_view path,
                              ArchiveChannel& archive) {
    DeflateChannel deflater(archive, compressionLevel);
    // Done before the header is written, so that a failure here doesn't leave a header without
    // data.
    if (deflater.Reset() != 0) {
        return ReportFailure(kArchiveWriteFailed, "Could not initialize compression.");
    }
    // An unknown time is replaced by the current one. Both are in milliseconds, while the header
    // holds seconds.
    const std::int64_t modified = GetFileModifiedLocal(path, GetCodePage());
    // The name comes from storedName or the archive, not from the input: "report.txt" packed into
    // "a.gz" is stored as "a".
    const GzipHeader header{
        static_cast<std::uint32_t>(
            (modified == 0 ? GetUnixTimeMillis() : LocalMillisToUnix(modified)) / 1000),
        std::string(storedName.IsEmpty() ? NameFromArchive().View()
                                         : FileNameOf(storedName.View())),
        std::string(comment.View())};
    ByteString headerBytes;
    RETURN_IF_ERROR(header.AppendTo(headerBytes));
    if (archive.Write(headerBytes.View()) != 0) {
        return ReportFailure(kArchiveWriteFailed, "Error writing gzip header.");
    }
    RETURN_IF_ERROR(ReadBlocks(input, kCannotReadInput, [&](std::string_view block) {
        const int code = deflater.Write(block);
        return code == 0 ? 0 : ReportFailure(code, kCannotWriteChunk);
    }));
    // Flush has to bring out the last deflate data before the trailer follows. The check covers
    // the uncompressed input.
    if (deflater.Flush() != 0 || archive.Write(deflater.Check().Trailer()) != 0) {
        return ReportFailure(kArchiveWriteFailed, "Error writing gzip footer.");
    }
    return 0;
}

int GzipArchive::CompressLzw(ArchiveChannel& input, ArchiveChannel& archive) {
    const ByteSink sink = [&](std::string_view block) {
        const int code = archive.Write(block);
        return code == 0 ? 0 : ReportFailure(code, kCannotWriteChunk);
    };
    LzwEncoder encoder;
    // The magic number and the flag byte 0x90: block mode and 16 bits. LzwEncoder has to match
    // both, as it does by giving out codes from 257.
    RETURN_IF_ERROR(sink("\x1F\x9D\x90"));
    RETURN_IF_ERROR(ReadBlocks(input, kCannotReadInput,
                               [&](std::string_view block) { return encoder.Feed(block, sink); }));
    // The encoder still holds the last string and some bits, which would otherwise be missing from
    // the archive.
    return encoder.Finish(sink);
}
