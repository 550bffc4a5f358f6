// The log of one message: files that share a base path and differ by their extension. The host
// hears of every write, also while there are no files.
#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>

#include "runtime/LogSink.h"
#include "runtime/ObjectBase.h"
#include "runtime/io/File.h"

inline constexpr int kAs2LogFailed = 701;

class As2LogHost {
public:
    // Appends what %name% stands for in a template; false for an unknown name.
    virtual bool ResolveLogName(std::string_view name, ByteString& out) = 0;
    // `type` is the extension in capitals, without its dot.
    virtual void OnLogData(const char* type, std::string_view bytes) = 0;
    virtual void OnLogFailure(const char* text) = 0;

protected:
    ~As2LogHost() = default;
};

class As2LogFile final : public LogSink, public ObjectBase {
public:
    static constexpr char kDefaultName[] = "%Timestamp%";

    explicit As2LogFile(As2LogHost& host) : host_(host) {}

    ByteString directoryTemplate;  // empty: no files
    ByteString fileNameTemplate{kDefaultName};
    bool debug = false;  // the stages of signing, compression and encryption leave files too

    // Starts the log of a message under a name that no other log has. Without a directory
    // template it only forgets the last one.
    [[nodiscard]] int Create();
    void Forget();
    // The next write opens them again.
    void CloseFiles();

    bool IsOpen() const { return !basePath_.IsEmpty(); }
    const ByteString& BasePath() const { return basePath_; }
    // That of the open log as a full path; else the template.
    const ByteString& Directory() const { return IsOpen() ? directory_ : directoryTemplate; }

    // A failure goes to the host, and stops nothing.
    void Write(std::string_view extension, std::string_view bytes);
    // Only the first one of a message reaches the host.
    void ReportWriteFailure(std::string_view text);

    // Replaces `out`.
    [[nodiscard]] int ExpandTemplate(std::string_view text, ByteString& out);

    bool IsDataLogOn() override { return debug; }
    int GetLogLevel() override { return 0; }
    int LogLine(int /*level*/, const char* /*text*/, const char* /*category*/) override {
        return 0;
    }
    int LogData(const char* suffix, const void* bytes, int count) override;
    int WriteData(const char* suffix, const void* bytes, int count) override;

private:
    bool AppendName(std::string_view name, ByteString& out);
    int ClaimName(std::string_view candidate);
    void AppendToFile(std::string_view extension, std::string_view bytes);
    void NotifyHost(std::string_view extension, std::string_view bytes);
    void ReportFileFailure();

    As2LogHost& host_;
    ByteString basePath_;
    ByteString directory_;
    std::map<std::string, File, std::less<>> files_;
    std::set<std::string, std::less<>> reportedFailures_;  // each is told once
};

// With the folders above it. A failure leaves its text with the owner.
[[nodiscard]] int CreateLogDirectory(std::string_view path, ObjectBase& owner);
// "---TIMESTAMP", the local time and the ticks, as a line.
std::string FormatLogEntryHeader();
