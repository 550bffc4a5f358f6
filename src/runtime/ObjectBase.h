// The base of every engine, stream and protocol object: its last error, its code page, its
// settings and the listener to its events.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>
#include <string_view>
#include <utility>

#include "runtime/ByteString.h"
#include "runtime/ConfigSetting.h"
#include "runtime/Errors.h"
#include "runtime/EventSink.h"

struct SettingTable;
namespace platform {
class Mailbox;
}

class ObjectBase {
public:
    ObjectBase() = default;
    ObjectBase(const ObjectBase&) = delete;
    ObjectBase& operator=(const ObjectBase&) = delete;
    virtual ~ObjectBase() { configReply_.Wipe(); }  // it may have been a key

    // Forgets the last error and sets the wait flag again; derived classes extend it.
    void ResetState();

    // --- Errors. A call of the host begins without a text, so that the one it ends with is its
    // own. What the host reads stays until the next failure replaces it. ---
    int LastErrorCode() const { return lastErrorCode_; }
    const char* LastErrorText() const { return lastErrorText_.Data(); }
    const char* ErrorTextForHost() const;
    // Ends a failed call: its text is the host's from now on.
    void HandOverErrorText();
    // For what must leave the text as it was.
    ByteString TakeErrorText() { return std::move(lastErrorText_); }
    void PutErrorText(ByteString text) { lastErrorText_ = std::move(text); }
    // While a handler runs, which may read why the running call fails, and whose own calls do not
    // replace that. It needs no memory.
    class HandlerScope {
    public:
        explicit HandlerScope(ObjectBase& object);
        HandlerScope(const HandlerScope&) = delete;
        HandlerScope& operator=(const HandlerScope&) = delete;
        ~HandlerScope();

    private:
        ObjectBase& object_;
        ByteString text_;
        const ByteString* outer_;
    };
    void SetLastErrorCode(int code) { lastErrorCode_ = code; }
    // Stores code and text of a failure and returns the code.
    int ReportFailure(const Failure& failure) { return ReportFailure(failure.code, failure.text); }
    int ReportFailure(int code, std::string_view text);
    // The same with a text joined from pieces.
    int ReportFailure(int code, std::initializer_list<std::string_view> parts);
    // Stores the text alone: the code follows when the exported call ends.
    void SetErrorText(std::string_view text) { (void)lastErrorText_.Assign(text); }
    // The same, with the number of the system's last failure on this thread: "text (error 0x5).".
    void SetErrorTextWithLastError(std::string_view text);
    // Gives a failure that brought no text the standard text of its code, and returns the code.
    virtual int FillErrorText(int code);

    int EventErrorCode() const { return eventErrorCode_; }
    const char* EventErrorText() const { return eventErrorText_.Data(); }
    int SetEventError(int code, std::string_view text);

    // --- Settings. ---
    // Parses and runs one request; the reply is valid until the next one.
    [[nodiscard]] int ConfigText(const char* request, const char*& reply);
    // The table of the class, which is linked to that of its base: see SettingTable.h.
    virtual const SettingTable& GetSettingTable() const;
    // Serves a request from the tables. Override it only for what no row can say.
    [[nodiscard]] virtual int Config(const ConfigSetting& request, ByteString& reply);

    // 0 is the default page; resolve it before comparing (platform::ResolveCodePage).
    virtual std::uint32_t GetCodePage() const { return codePage_; }
    void SetCodePage(std::uint32_t codePage) { codePage_ = codePage; }
    // 1 marks Shift-JIS text.
    std::uint8_t CharsetMode() const { return charsetMode_; }

    const ByteString& LogDebugFile() const { return logDebugFile_; }
    void SetLogDebugFile(std::string_view path) { (void)logDebugFile_.Assign(path); }
    std::uint32_t LogDebugOption() const { return logDebugOption_; }
    void SetLogDebugOption(std::uint32_t option) { logDebugOption_ = option; }
    // Lines of the debug log, which several objects and processes may share: each call writes at
    // once and leaves no file open. They do nothing while no file is named, and callers ignore a
    // failure, for logging must not disturb the work.
    int WriteDebugLog(std::string_view text);
    // A hex dump of what was sent or received, for who has set bit 0 of the LogDebugOption.
    int WriteDebugDump(std::string_view label, const void* bytes, std::int64_t count);
    // Passes bytes to the transcript of the connection, readable and with its special characters
    // escaped.
    int AppendEscapedLogData(std::string_view bytes);

    // --- Events. ---
    EventSink* Sink() const { return sink_; }
    void SetSink(EventSink* sink) { sink_ = sink; }
    // Raises an event with one argument for each of its parameters; 0 when nobody listens.
    template <class... Arguments>
    int RaiseEvent(const EventType& type, Arguments&&... arguments) {
        if (sink_ == nullptr) {
            return 0;
        }
        if constexpr (sizeof...(arguments) == 0) {
            return sink_->OnEvent(type, {});
        } else {
            EventArgument list[] = {EventArgument(arguments)...};
            return sink_->OnEvent(type, list);
        }
    }

    // Cleared to end a running wait: by Interrupt, and when the host destroys the instance from
    // inside one of its handlers.
    bool KeepsWaiting() const { return waitFlag_; }
    void SetWaitFlag(bool keepWaiting) { waitFlag_ = keepWaiting; }
    // The mailbox of an object with sockets, which the frame holds during every call.
    virtual std::shared_ptr<platform::Mailbox> SharedMailbox() { return nullptr; }

protected:
    // Serves a request from this table on: for a row that passes it to the one that it shadows.
    [[nodiscard]] int ConfigFrom(const SettingTable& table, const ConfigSetting& request,
                                 ByteString& reply);
    int ReportUnknownSetting(ByteString& reply);

    // Objects with a transcript write it here.
    virtual int WriteTranscript(std::string_view text);

private:
    int WriteToDebugFile(std::string_view text);
    int ConfigCodePage(const ConfigSetting& request, ByteString& reply);
    int ConfigLastError(const ConfigSetting& request, ByteString& reply);
    int ConfigZeroMemory(const ConfigSetting& request, ByteString& reply);
    int ConfigCharsetMode(const ConfigSetting& request, ByteString& reply);

    int lastErrorCode_ = 0;
    int eventErrorCode_ = 0;
    std::uint32_t codePage_ = 0;
    std::uint32_t logDebugOption_ = 0;
    std::uint8_t charsetMode_ = 0;
    bool waitFlag_ = true;
    EventSink* sink_ = nullptr;
    ByteString lastErrorText_;
    ByteString textForHost_;                   // of the last call that failed
    const ByteString* runningText_ = nullptr;  // in a handler, unless there is a newer one
    ByteString eventErrorText_;
    ByteString configReply_;
    ByteString logDebugFile_;
};

// "[identity][yyyy/MM/dd HH:mm:ss] ", the start of every line of the debug log.
[[nodiscard]] int FormatLogLinePrefix(const ObjectBase& object, ByteString& prefix, bool local);

// The base of small records that report failures to the object that owns them.
class RootObject {
public:
    virtual ~RootObject() = default;

    ObjectBase* Owner() const { return owner_; }
    void SetOwner(ObjectBase* owner) { owner_ = owner; }
    // Gives the text to the owner, if there is one, and returns the code.
    int ReportToOwner(int code, std::string_view text) const;
    int ReportToOwner(const Failure& failure) const {
        return ReportToOwner(failure.code, failure.text);
    }

private:
    ObjectBase* owner_ = nullptr;
};
