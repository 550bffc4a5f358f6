/*
 * Keeps an object's last error, decides which error text the host reads, and serves the settings
 * of the base table. A failure stores its text and code; HandOverErrorText then moves the text to
 * the host's copy, which frees the field for the next call. While a handler runs, HandlerScope
 * holds the interrupted call's text aside and links back to any outer scope, so scopes must end in
 * reverse order. ConfigText parses a request, has Config run it, and words the refusal if no text
 * was left.
 */
#include "runtime/ObjectBase.h"

#include <cstdio>

#include "platform/error_words.h"
#include "platform/system.h"
#include "runtime/SettingTable.h"
#include "runtime/StandardErrors.h"

namespace {

constexpr char kLastErrorSetting[] = "LastError";
constexpr Failure kUnknownSetting{-1, "Unknown config setting."};

}  // namespace

void ObjectBase::ResetState() {
    lastErrorCode_ = 0;
    lastErrorText_.Clear();
    textForHost_.Clear();
    runningText_ = nullptr;
    waitFlag_ = true;
    // Shift-JIS is never the default code page of this system.
    charsetMode_ = 0;
}

// The text of the present call comes first, then that of the call a handler interrupts, then the
// last one handed over. An interrupted call without a text yields an empty one here, not an older
// failure.
const char* ObjectBase::ErrorTextForHost() const {
    if (!lastErrorText_.IsEmpty()) {
        return lastErrorText_.Data();
    }
    return runningText_ != nullptr ? runningText_->Data() : textForHost_.Data();
}

void ObjectBase::HandOverErrorText() {
    textForHost_ = std::move(lastErrorText_);
    // In a handler, this puts the nested call's failure ahead of the interrupted call's text.
    runningText_ = nullptr;
}

ObjectBase::HandlerScope::HandlerScope(ObjectBase& object)
    : object_(object),
      text_(object.TakeErrorText()),
      outer_(std::exchange(object.runningText_, &text_)) {}

ObjectBase::HandlerScope::~HandlerScope() {
    // Any other value means that a nested call handed over its text or the state was reset; the
    // outer pointer must not hide that.
    if (object_.runningText_ == &text_) {
        object_.runningText_ = outer_;
    }
    // A text that the handler's work left is newer and stays.
    if (object_.lastErrorText_.IsEmpty()) {
        object_.PutErrorText(std::move(text_));
    }
}

int ObjectBase::ReportFailure(int code, std::string_view text) {
    SetErrorText(text);
    lastErrorCode_ = code;
    return code;
}

int ObjectBase::ReportFailure(int code, std::initializer_list<std::string_view> parts) {
    // Joined apart: a part may be the present error text.
    ByteString text;
    for (const std::string_view part : parts) {
        (void)text.Append(part);
    }
    lastErrorText_ = std::move(text);
    lastErrorCode_ = code;
    return code;
}

void ObjectBase::SetErrorTextWithLastError(std::string_view text) {
    // Read first, before another system call can replace the number.
    const std::uint32_t number = platform::LastError();
    // At most 21 bytes are needed: 10 characters, 8 hex digits, 2 more and the terminator.
    char ending[32];
    std::snprintf(ending, sizeof ending, " (error 0x%x).", number);
    ReportFailure(lastErrorCode_, {text, ending, platform::SentenceAbout(number)});
}

int ObjectBase::FillErrorText(int code) {
    if (code == 0) {
        return 0;  // as after nearly every step of a parser
    }
    // An existing text is kept, and the stored code is not touched.
    if (const char* text = StandardErrorText(code); text != nullptr && lastErrorText_.IsEmpty()) {
        SetErrorText(text);
    }
    return code;
}

int ObjectBase::SetEventError(int code, std::string_view text) {
    (void)eventErrorText_.Assign(text);
    eventErrorCode_ = code;
    return code;
}

int ObjectBase::ConfigText(const char* request, const char*& reply) {
    configReply_.Wipe();  // it may have been a key
    reply = configReply_.Data();
    ConfigSetting setting;
    RETURN_IF_ERROR(setting.Parse(request));
    // Clearing the text here would erase what a LastError request asks for.
    if (!setting.NameIs(kLastErrorSetting)) {
        SetErrorText({});
    }
    // Built apart: a handler behind the setting may run another request.
    ByteString answer;
    const int code = Config(setting, answer);
    // The unknown setting is recognised by its text, not its code. For a setting named Foo the
    // text becomes "Unknown config setting. (Foo)".
    if (code != 0 && lastErrorText_.View() == kUnknownSetting.text && !setting.name.IsEmpty()) {
        ReportFailure(code, {kUnknownSetting.text, " (", setting.name.View(), ")"});
    } else if (code != 0 && code != kOutOfMemory.code && lastErrorText_.IsEmpty()) {
        ReportFailure(code, {"The setting \"", setting.name.View(), "\" refuses this request."});
    }
    setting.value.Wipe();  // it may be a password
    configReply_ = std::move(answer);
    reply = configReply_.Data();
    return code;
}

int ObjectBase::ReportUnknownSetting(ByteString& reply) {
    reply.Clear();
    return ReportFailure(kUnknownSetting);
}

const SettingTable& ObjectBase::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FunctionSetting<&ObjectBase::ConfigCodePage>(
            "CodePage", "0",
            "Code page of the host's texts; 0 is UTF-8. Clients send logins and names of files in "
            "it"),
        FunctionSetting<&ObjectBase::ConfigCharsetMode>("CharsetMode", "0",
                                                        "1 marks texts as Shift-JIS"),
        FieldSetting<&ObjectBase::logDebugFile_>("LogDebugFile", "",
                                                 "Path of the debug log; empty for none"),
        FieldSetting<&ObjectBase::logDebugOption_>(
            "LogDebugOption", "0",
            "Bit 0 adds hex dumps of what is sent and received to the debug log"),
        FunctionSetting<&ObjectBase::ConfigLastError>(kLastErrorSetting, kReadOnly,
                                                      "The text of the last error"),
        FunctionSetting<&ObjectBase::ConfigZeroMemory>(
            "ZeroMemory", "False",
            "Wipes the memory of texts when it is released; holds for the whole process"),
    };
    static const SettingTable kTable{"All components", kRows, nullptr};
    return kTable;
}

int ObjectBase::ConfigCodePage(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        // GetCodePage is virtual, so a query may show a derived class's page, while setting writes
        // this field.
        return reply.AssignInt64(static_cast<std::int32_t>(GetCodePage()));
    }
    codePage_ = request.GetUInt();
    return 0;
}

int ObjectBase::ConfigCharsetMode(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignInt64(static_cast<std::int8_t>(charsetMode_));
    }
    // Only the low byte is kept: 257 is stored as 1. Queries read it as signed, so 255 answers -1.
    charsetMode_ = static_cast<std::uint8_t>(request.GetUInt());
    return 0;
}

int ObjectBase::ConfigLastError(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignStr(ErrorTextForHost()) : 0;
}

int ObjectBase::ConfigZeroMemory(const ConfigSetting& request, ByteString& reply) {
    // Works on a copy. The process-wide flag is written only when a set request succeeded, so a
    // query cannot overwrite another thread's change.
    bool wipe = wipeReleasedMemory.load();
    RETURN_IF_ERROR(ConfigValue(wipe, request, reply));
    if (!request.isQuery) {
        wipeReleasedMemory.store(wipe);
    }
    return 0;
}

// The owner receives only the text; the code travels in the return value. Without an owner the
// text is dropped.
int RootObject::ReportToOwner(int code, std::string_view text) const {
    if (owner_ != nullptr) {
        owner_->SetErrorText(text);
    }
    return code;
}
