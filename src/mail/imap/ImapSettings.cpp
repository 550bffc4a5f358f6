// Properties and settings.
#include "mail/imap/IMAP.h"
#include "runtime/SettingTable.h"

namespace {

// The misspelling stays: hosts may compare the text.
constexpr Failure kUidModeInUse{kImapBusy,
                                "UIDMode canot be changed while an action is being performed."};
constexpr Failure kResetWhileConnected{1, "Reset is not possible while a connection is open."};

}  // namespace

int IMAP::Reset() {
    if (IsSocketOpen() || IsBusy()) {
        return ReportFailure(kResetWhileConnected);
    }
    Init();
    choices_ = {};
    selected_ = expectsJis_ = false;
    messageCount = recentCount = 0;
    longMessageSize_ = 0;
    message_ = {};
    headers_.Reset();
    mailboxList_.clear();
    infoList_.clear();
    for (ByteString* text : {&mailboxFlags, &uidValidity, &messageText, &headerText_}) {
        text->Clear();
    }
    lastFetchResponse_.clear();
    appendDateTime_.clear();
    return 0;
}

void IMAP::SetEndByte(std::int64_t position) {
    choices_.endByte = position;
    if (position != 0 && choices_.startByte == 0) {
        choices_.startByte = 1;
    }
}

int IMAP::SetUidMode(bool on) {
    if (on != choices_.uidMode && IsBusy()) {
        return ReportFailure(kUidModeInUse);
    }
    if (on != choices_.uidMode) {
        choices_.uidMode = on;
        ForgetEncoding();
    }
    return 0;
}

void IMAP::SetMessageSet(const char* set) {
    if (messageSet_ == set) {
        return;
    }
    messageSet_ = set;
    if (IsBusy()) {
        forgetsEncoding_ = true;  // the running action may still need it
    } else {
        ForgetEncoding();
    }
}

// Whenever MessageSet may have come to name another message, whose text would be garbled.
void IMAP::ForgetEncoding() {
    message_.hasStructure = false;
    message_.contentEncoding.Clear();
    message_.charset.Clear();
}

int IMAP::SetHeadersString(const char* text) {
    HeaderList headers;
    RETURN_IF_ERROR(headers.ParseBlock(text));
    headers_ = std::move(headers);
    return 0;
}

int IMAP::GetMessageBytes(std::string_view& bytes) const {
    bytes = messageText.View();
    return 0;
}

const SettingTable& IMAP::GetSettingTable() const {
    constexpr auto kOptions = &IMAP::choices_;
    using Options = ImapOptions;
    static constexpr SettingRow kRows[] = {
        FieldSetting<kOptions, &Options::alwaysReturnsUids>(
            "AlwaysReturnUIDs", "False", "Searches and fetches report UIDs, also without UIDMode"),
        FieldSetting<&IMAP::appendDateTime_>(
            "AppendToMailboxDateTime", "",
            "Internal date of appended messages, as in 17-Jul-2026 02:44:25 +0200"),
        FieldSetting<&IMAP::authMechanism>("AuthMechanism", "0",
                                           "The same as the property of that name"),
        FieldSetting<kOptions, &Options::decodesWords>(
            "AutoDecodeSubject", "True",
            "Decodes the encoded words of subjects, names and file names"),
        FieldSetting<kOptions, &Options::decodesText>(
            "AutoDecodeText", "False", "With AutoDecodeParts, FetchMessageText decodes too"),
        FieldSetting<kOptions, &Options::enablesIdle>(
            "EnableIMAPIDLE", "False", "The Command IDLE waits until a handler calls any method"),
        FieldSetting<kOptions, &Options::fetchesAfterSearch>(
            "FetchAfterSearch", "True", "SearchMailbox fetches the information of what it finds"),
        FunctionSetting<&IMAP::ConfigInfoResponse>(
            "FetchMessageInfoResp", "",
            "The last FETCH response with information; writing one parses it, without events"),
        FunctionSetting<&IMAP::ConfigPartHeaders>(
            "FetchMessageMIMEPartHeaders", kAction,
            "Written with a part id: answers that part's headers"),
        FieldSetting<kOptions, &Options::fetchOption>(
            "FetchOption", "(FLAGS INTERNALDATE RFC822.SIZE ENVELOPE BODYSTRUCTURE)",
            "What FetchMessageInfo and SearchMailbox ask for"),
        FieldSetting<kOptions, &Options::includesHeaders>(
            "IncludeHeaders", "False", "A fetch into LocalFile writes the headers first"),
        InheritedSetting("MaxLineLength", "8192", "Is stored, and changes nothing"),
        FieldSetting<&IMAP::longMessageSize_>("MessageSizeLong", "0",
                                              "Size of the body of the last message without parts"),
        FieldSetting<kOptions, &Options::sortsInOneStep>(
            "OneStepSortSearch", "True",
            "With SortCriteria, a search is one SORT and not SEARCH, then SORT"),
        FieldSetting<kOptions, &Options::usesNameParameter>(
            "UseAttachmentNameParam", "True",
            "The NAME of a part goes before the FILENAME of its disposition"),
        FieldSetting<kOptions, &Options::utf7Names>("UTF7MailboxNames", "True",
                                                    "Mailbox names travel in modified UTF-7"),
    };
    static const SettingTable kTable{"IMAP", kRows, &MailClient::GetSettingTable()};
    return kTable;
}

int IMAP::ConfigInfoResponse(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.Assign(lastFetchResponse_);
    }
    if (IsBusy() && idling_ != Idling::InBackground) {
        return ReportBusy();
    }
    options_ = choices_;
    if (ImapResponseReader::IsNestedTooDeeply(request.value.View())) {
        return ReportTooLarge();
    }
    Untagged response(request.value.View());
    return ParseFetchInfo(response, false);
}

int IMAP::ConfigPartHeaders(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return 0;
    }
    RETURN_IF_ERROR(FetchMessagePartHeaders(request.value.Data()));
    return reply.AssignString(headerText_);
}
