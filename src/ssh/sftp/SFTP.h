// The engine of the SFTP component: the host's view of the server's files, and the operations on
// them. One operation runs at a time, on a copy of what the host has set, and logs on first if
// there is no connection.
#pragma once

#include <deque>
#include <functional>
#include <string>
#include <vector>

#include "net/RemoteFolder.h"
#include "ssh/channels/SshParamCodec.h"
#include "ssh/sftp/SftpClient.h"
#include "ssh/sftp/SftpTransfer.h"

class SFTP final : public SftpClient {
public:
    SFTP();
    // Turns Overwrite on. An open connection stays; a running operation is interrupted.
    void Reset() override;
    // Downloads, uploads and listings stop in order; every other operation loses its connection.
    void InterruptOperation();
    bool IsIdle() const { return !IsBusy(); }

    // --- Transfers (SFTPTransfers.cpp). With a queue they serve that. ---

    const char* GetLocalFile() const { return localFile_.c_str(); }
    // A name takes the place of both streams.
    void SetLocalFile(const char* name);
    std::int64_t startByte = 0;
    bool overwrite = false;

    [[nodiscard]] int Download();
    [[nodiscard]] int Upload();
    [[nodiscard]] int Append();
    void QueueFile(const char* local, const char* remote);
    void ResetQueue();
    // Each takes the place of the local file.
    void SetDownloadStream(HostStream* stream) { downloadStream_ = stream; }
    void SetUploadStream(HostStream* stream) { uploadStream_ = stream; }

    // --- Files and folders (SFTPFiles.cpp). ---

    const char* GetRemoteFile() const { return remoteFile_.c_str(); }
    void SetRemoteFile(const char* name);
    // While connected, as the server calls it.
    const char* GetRemotePath() const { return Folder().c_str(); }
    [[nodiscard]] int SetRemotePath(const char* path);
    // False also when the server cannot be asked.
    bool FileExists();
    [[nodiscard]] int CreateFile(const char* name);
    [[nodiscard]] int DeleteFile(const char* name);
    [[nodiscard]] int RenameFile(const char* newName);
    // With every level that is missing.
    [[nodiscard]] int MakeDirectory(const char* path);
    [[nodiscard]] int RemoveDirectory(const char* path);

    // --- The listing. ---

    struct DirEntry {
        ByteString longName, fileName, timeText;
        std::int64_t size = 0;
        bool isDirectory = false;
        bool isSymlink = false;
    };

    [[nodiscard]] int ListDirectory();
    int GetEntryCount() const { return static_cast<int>(entries_.size()); }
    template <auto kField>
    const auto& GetEntryField(int index) const {
        static const DirEntry kNone;
        const auto position = static_cast<std::size_t>(index);
        return (position < entries_.size() ? entries_[position] : kNone).*kField;
    }

    // --- The attributes of RemoteFile, which are fetched when they are first used. ---

    template <auto kField>
    auto GetAttribute() {
        static constexpr char kMark = 0;  // its address stands for the field
        (void)AttributesFor(&kMark);      // without them, each reads as empty
        return ForHost(std::invoke(kField, attributes_));
    }
    template <auto kField, std::uint32_t kFlag, class Value>
    [[nodiscard]] int SetAttribute(Value value) {
        RETURN_IF_ERROR(NeedAttributes());
        FromHost(value, attributes_.*kField);
        writtenAttributes_ |= kFlag;
        return 0;
    }
    const char* GetPermissionsOctal();
    [[nodiscard]] int SetPermissionsOctal(const char* digits);
    // Sends those that the host has written.
    [[nodiscard]] int UpdateFileAttributes();

    // --- Packets, for hosts that make their own. A result lasts until the next of these. ---

    [[nodiscard]] int DecodePacket(const char* hex, std::string_view& bytes);
    void EncodePacket(std::string_view bytes, const char*& hex);
    [[nodiscard]] int GetSshParam(std::string_view payload, const char* field, const char*& value);
    [[nodiscard]] int GetSshParamBytes(std::string_view payload, const char* field,
                                       std::string_view& value);
    [[nodiscard]] int SetSshParam(std::string_view payload, const char* type, const char* value,
                                  std::string_view& result);

    const SettingTable& GetSettingTable() const override;

private:
    enum class Operation : std::uint8_t {
        Connect,
        NeedsNoSession,
        StopsInOrder,
        Other,
    };
    enum class Existence : std::uint8_t { Missing, File, Other };
    struct QueuedFile {
        std::string local, remote;
    };
    using Queue = std::deque<QueuedFile>;
    struct Order {
        std::string localFile, remoteFile, folder;
        std::int64_t startByte = 0;
        bool overwrites = false;
        bool closesStream = false;
        HostStream* downloadStream = nullptr;
        HostStream* uploadStream = nullptr;
        SftpSettings settings;
        SftpAttributes attributes;
        std::uint32_t writtenAttributes = 0;
    };
    using MakeTransfer = std::unique_ptr<SftpTransfer> (*)(SftpClient&, SftpTransferOrder);

    static const char* ForHost(const std::string& text) { return text.c_str(); }
    static std::int64_t ForHost(std::uint64_t number) { return static_cast<std::int64_t>(number); }
    template <class Value>
    static Value ForHost(Value value) {
        return value;
    }
    static void FromHost(const char* text, std::string& field) { field = ViewOf(text); }
    template <class Value, class Field>
    static void FromHost(Value value, Field& field) {
        field = static_cast<Field>(value);
    }

    int Connect() override;
    void TakeOrder() override;
    void OnOperationEnding(int code) override;
    int FireError(int code, const char* text) override;
    int Run(Operation operation, const std::function<int()>& work);
    const std::string& Folder() const { return IsConnected() ? folder_ : remotePath_.Text(); }
    // For the running operation.
    std::string JoinPath(std::string_view name) const;
    // For a request that is none.
    int RequireSession();

    int Transfer(Operation operation, MakeTransfer make, bool appends = false);
    int RunTransfers(MakeTransfer make, const SftpTransferOrder& model, Queue& queue);
    void StartQueuedTransfers(MakeTransfer make, const SftpTransferOrder& model, Queue& queue);
    void ForgetOneTimeChoices(MakeTransfer make);
    int AdvanceTransfers();
    int ReapTransfers();
    int AwaitTransfers();
    int AbandonTransfers(int code);

    int ResolvePath(std::string& path);
    int ChangePath(std::string name, bool goesOn);
    int TestExistence(std::string_view path, Existence& existence);
    int WithHandle(const SshWriter& open, const SftpExpectation& expected, bool closeMatters,
                   const std::function<int(const std::string& handle)>& work);
    int WithRemoteFile(const std::string& name, SftpOpenMode mode,
                       const std::function<int(const std::string& handle)>& work);
    int ReadEntries(const std::string& handle, const std::string& folder);
    int TakeEntry(SftpAnswer& answer, const std::vector<std::string_view>& masks);
    void ClearAttributes();
    int AttributesFor(const char* field);
    void DropOldAttributes();
    int NeedAttributes();
    int QueryAttributes();
    int SendAttributes(const SftpAttributes& attributes, std::uint32_t written);
    int CompareHashes(const std::string& handle);
    int HashLocalFile(std::string_view algorithm, ByteString& hash);
    int QuerySpace();
    int AskForSpace(bool isStatVfs);

    // SFTPSettings.cpp
    int ConfigTransferMode(const ConfigSetting& request, ByteString& reply);
    int ConfigMaxFileData(const ConfigSetting& request, ByteString& reply);
    int ConfigMaxOutstanding(const ConfigSetting& request, ByteString& reply);
    int ConfigSymlinkAttributes(const ConfigSetting& request, ByteString& reply);
    int ConfigNegotiatedVersion(const ConfigSetting& request, ByteString& reply);
    int ConfigReadLink(const ConfigSetting& request, ByteString& reply);
    int ConfigRawPacket(const ConfigSetting& request, ByteString& reply);
    int ConfigCheckHash(const ConfigSetting& request, ByteString& reply);
    int ConfigSpaceInfo(const ConfigSetting& request, ByteString& reply);
    int ConfigRemotePath(const ConfigSetting& request, ByteString& reply);
    int ConfigServerEol(const ConfigSetting& request, ByteString& reply);

    Operation operation_ = Operation::Connect;  // the running one
    Order order_;
    bool isAborted_ = false;
    RemoteFolder remotePath_{"."};
    bool isPathUntried_ = false;  // written since a logon was last tried
    std::string folder_;          // where the path has led in the open session
    std::string localFile_, remoteFile_;
    HostStream* downloadStream_ = nullptr;
    HostStream* uploadStream_ = nullptr;
    Queue queue_;
    MakeTransfer queueLeftBy_ = nullptr;  // the direction that could not finish it
    std::vector<std::unique_ptr<SftpTransfer>> transfers_;
    std::vector<DirEntry> entries_;
    SftpAttributes attributes_;
    std::uint32_t writtenAttributes_ = 0;
    std::vector<const char*> shownAttributes_;  // since they were fetched
    std::int64_t freeSpace_ = 0;
    std::int64_t totalSpace_ = 0;
    SshParamCodec paramCodec_;
    std::string packetResult_;
    ByteString octalText_;
};
