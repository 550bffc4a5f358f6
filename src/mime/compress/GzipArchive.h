// An archive of one file, as gzip (RFC 1952) or as the ".Z" of Unix compress. It lies in a file, in
// memory, or in a host stream that can seek and knows its length.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "mime/compress/ArchiveBase.h"
#include "mime/compress/ByteSink.h"

enum class GzipMethod { Gzip, UnixCompress };

class GzipArchive : public ArchiveBase {
public:
    const SettingTable& GetSettingTable() const override;

    // Reads the header, once for an archive, and fills the fields below.
    [[nodiscard]] int Scan();
    // Into `extractedName` below `extractToPath`, and as the settings say into `extractedData` and
    // the progress event. All members of a gzip file make one output. A failure leaves no file.
    [[nodiscard]] int Extract();
    // Appending adds a member to a gzip archive. Without a file or a stream for the archive, the
    // settings send it to ArchiveData or to the progress event.
    [[nodiscard]] int Compress(std::string_view path, bool append = false);

    GzipMethod method = GzipMethod::Gzip;
    // Written by Compress; after a scan, what the header says. Another archive empties those.
    ByteString storedName;
    ByteString comment;
    std::int64_t modifiedMillis = 0;  // local time; 0 for unknown
    // Scan chooses one, which has no folder when it comes from the header; the caller may change
    // it.
    ByteString extractedName;
    ByteString extractedData;

protected:
    void ResetChannel() override;
    void ResetFields() override;

private:
    std::unique_ptr<ArchiveChannel> MakeChannel(bool closesStream);
    int Open(bool closesStream, std::unique_ptr<ArchiveChannel>& archive);
    int ReadBlocks(ArchiveChannel& source, const Failure& failure, const ByteSink& sink);
    int ConfigDecompressedSize(const ConfigSetting& request, ByteString& reply);
    ByteString OutputPath() const;
    ByteString NameFromArchive() const;

    int ScanGzip(ArchiveChannel& archive);
    int ChooseExtractedName();
    int ExtractFrom(ArchiveChannel& archive);
    int ExtractGzip(ArchiveChannel& archive, const ByteSink& sink);
    int ExtractLzw(ArchiveChannel& archive, const ByteSink& sink);
    int CompressGzip(ArchiveChannel& input, std::string_view path, ArchiveChannel& archive);
    int CompressLzw(ArchiveChannel& input, ArchiveChannel& archive);

    bool scanned_ = false;
    bool holdsScannedTexts_ = false;
    bool suggestCompressedName_ = false;
    std::int64_t decompressedSize_ = -1;  // of the last member, modulo 2^32
};
