// What the archive classes share: their settings, where the archive is, which files they take, how
// they open output files, and their events.
#pragma once

#include <cstdint>
#include <string_view>

#include "mime/compress/ArchiveChannel.h"
#include "runtime/ObjectBase.h"

inline constexpr int kArchiveBadHeader = 102;
inline constexpr int kArchiveReadFailed = 111;
inline constexpr int kArchiveWriteFailed = 112;
inline constexpr int kArchiveNoDirectory = 113;
inline constexpr int kArchiveNothingToDo = 119;
inline constexpr Failure kArchiveBusy{125, "Component is busy."};
inline constexpr Failure kArchiveNotImplemented{306, "This functionality is not yet implemented"};

// For an output file that cannot be written. With Ignore set the file is skipped.
inline constexpr EventType kArchiveErrorEvent{"Error",
                                              {{"Description", EventParameterKind::Text},
                                               {"ErrorCode", EventParameterKind::Integer},
                                               {"Filename", EventParameterKind::Text},
                                               {"Ignore", EventParameterKind::BooleanInOut}}};
// Data is the output, when "WriteToProgressEvent" is on; the counts are those of the input.
inline constexpr EventType kArchiveProgressEvent{
    "Progress",
    {{"Data", EventParameterKind::Bytes},
     {"BytesProcessed", EventParameterKind::Int64},
     {"BytesTotal", EventParameterKind::Int64},
     {"PercentProcessed", EventParameterKind::Integer}}};

// What Reset sets back.
struct ArchiveSettings {
    int compressionLevel = 4;
    ByteString extractToPath;
    // Patterns with "|" between them; one that ends with a separator matches a folder.
    ByteString includedFiles{"*"};
    ByteString excludedFiles;
    ByteString excludedAttributes;
    ByteString fileHashAlgorithm;
    bool overwriteReadOnlyFiles = false;
    bool writeToProgressEvent = false;
    bool deleteOnAbort = true;
    bool preserveModifiedTime = true;
    bool writeToFile = true;
    bool writeToProperties = false;
    bool checkForFileLocks = false;
    bool closeStreamAfterCompress = true;
    bool closeStreamAfterExtract = true;
};

class ArchiveBase : public ObjectBase, public ArchiveSettings {
public:
    const SettingTable& GetSettingTable() const override;

    // These answer 125 inside an event. The archive is in one place: each setter drops the others.
    [[nodiscard]] int Reset();
    [[nodiscard]] int SetArchiveFile(std::string_view path);
    [[nodiscard]] int SetArchiveData(std::string_view bytes);
    [[nodiscard]] int SetArchiveStream(HostStream* stream);  // borrowed
    [[nodiscard]] int SetFileHashAlgorithm(std::string_view name);
    std::string_view ArchiveData() const { return archiveData_.View(); }

    // No format here can change the entries of an archive.
    [[nodiscard]] int Update() { return ReportFailure(kArchiveNotImplemented); }
    [[nodiscard]] int Delete() { return ReportFailure(kArchiveNotImplemented); }
    // Ends a running extraction, whose result is then 0.
    void Abort() { aborted_ = true; }

    // Whether the file belongs into the archive.
    bool IsSelected(std::string_view path) const;
    // The name under which an archive keeps a path: with "/", and without a drive.
    static ByteString StoredPath(std::string_view path);

    void FireProgress(std::string_view output);

protected:
    class BusyScope {
    public:
        explicit BusyScope(ArchiveBase& archive) : archive_(archive) { archive_.busy_ = true; }
        ~BusyScope() { archive_.busy_ = false; }

    private:
        ArchiveBase& archive_;
    };

    // Forgets what is known of the present archive.
    virtual void ResetChannel() {}
    // Sets the derived class back to its defaults.
    virtual void ResetFields() {}

    [[nodiscard]] int CheckIdle();
    // Before the archive is written: 119 when its bytes would go nowhere.
    [[nodiscard]] int PrepareExtract(bool createDirectories);
    // Of a path, up to its last separator.
    [[nodiscard]] int CreateDirectories(std::string_view path);
    // `isOpen` is false, with the result 0, when the listener chose to skip the file.
    [[nodiscard]] int OpenOutputFile(const ByteString& path, FileChannel& file, bool& isOpen);
    // Adds the name and the last error of the system to the text.
    int ReportFileFailure(int code, std::string_view text, std::string_view name = {});

    ByteString archiveFile_;
    ByteString archiveData_;
    HostStream* archiveStream_ = nullptr;
    std::int64_t bytesDone_ = 0;
    std::int64_t bytesTotal_ = 0;
    bool aborted_ = false;

private:
    int ForgetArchive();
    int RaiseOutputFailure(std::initializer_list<std::string_view> text, const ByteString& path);
    template <bool ArchiveSettings::*kField>
    int ConfigWhileIdle(const ConfigSetting& request, ByteString& reply);

    bool busy_ = false;
};
