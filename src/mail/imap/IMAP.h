// An IMAP4 client. Every action but Disconnect connects and logs in when it has to.
//
// A command names the untagged responses that it takes (Takes); the server may send any others at
// any time, and of those only the counts of the mailbox are noted.
#pragma once

#include "mail/MailClient.h"
#include "mail/imap/ImapBodyDecoder.h"
#include "mail/imap/ImapMessage.h"
#include "mail/imap/ImapResponseReader.h"

inline constexpr int kImapRefused = 311;
inline constexpr int kImapBusy = 312;
inline constexpr Failure kMessageGone{kImapRefused, "The message or part does not exist."};

// Those without an argument.
enum class ImapAction {
    Noop,
    Connect,
    Disconnect,
    Select,
    Examine,
    Create,
    Delete,
    Append,
    Copy,
    Check,
    Expunge,
    Close,
    List,
    ListSubscribed,
    Subscribe,
    Unsubscribe,
    FetchInfo,
    FetchHeaders,
    ReplaceFlags,
    RemoveFlags,
    Move,
    MarkDeleted,
    GetAcl,
};

namespace imap_events {
using mail_events::Kind;
inline constexpr EventType kIdleInfo{"IdleInfo",
                                     {{"Message", Kind::Text}, {"Cancel", Kind::BooleanInOut}}};
inline constexpr EventType kMailboxAcl{
    "MailboxACL", {{"Mailbox", Kind::Text}, {"User", Kind::Text}, {"Rights", Kind::Text}}};
inline constexpr EventType kMailboxList{
    "MailboxList", {{"Mailbox", Kind::Text}, {"Separator", Kind::Text}, {"Flags", Kind::Text}}};
inline constexpr EventType kMessageInfo{"MessageInfo",
                                        {{"MessageId", Kind::Text},
                                         {"Subject", Kind::Text},
                                         {"MessageDate", Kind::Text},
                                         {"From", Kind::Text},
                                         {"Flags", Kind::Text},
                                         {"Size", Kind::Int64}}};
inline constexpr EventType kMessagePart{"MessagePart",
                                        {{"PartId", Kind::Text},
                                         {"Size", Kind::Int64},
                                         {"ContentType", Kind::Text},
                                         {"Filename", Kind::Text},
                                         {"ContentEncoding", Kind::Text},
                                         {"Parameters", Kind::Text},
                                         {"MultipartMode", Kind::Text},
                                         {"ContentId", Kind::Text},
                                         {"ContentDisposition", Kind::Text}}};
inline constexpr EventType kTransfer{"Transfer",
                                     {{"Direction", Kind::Integer},
                                      {"BytesTransferred", Kind::Int64},
                                      {"PercentDone", Kind::Integer},
                                      {"Text", Kind::Bytes}}};
}  // namespace imap_events

struct ImapMailboxEntry {
    ByteString flags;
    ByteString name;
    ByteString separator;
};

struct ImapInfoEntry {
    ByteString id;
    ByteString subject;
    ByteString date;
    ByteString from;
    ByteString flags;
    std::int64_t size = 0;
    ByteString gmMessageId;
    ByteString gmThreadId;
    ByteString gmLabels;
};

// What Reset restores.
struct ImapOptions {
    bool uidMode = false;
    bool peekMode = false;
    bool overwrite = false;
    bool decodesParts = false;
    bool decodesText = false;
    bool decodesWords = true;
    bool enablesIdle = false;
    bool fetchesAfterSearch = true;
    bool sortsInOneStep = true;
    bool alwaysReturnsUids = false;
    bool utf7Names = true;
    bool usesNameParameter = true;
    bool includesHeaders = false;
    std::int64_t startByte = 0;  // counted from 1; 0 for no range
    std::int64_t endByte = 0;
    std::string fetchOption = "(FLAGS INTERNALDATE RFC822.SIZE ENVELOPE BODYSTRUCTURE)";
};

class IMAP : public MailClient {
public:
    IMAP();
    // 1, and nothing changes, while a connection is open.
    [[nodiscard]] int Reset();

    // --- Actions. ---
    [[nodiscard]] int RunCommand(ImapAction action);
    template <ImapAction kAction>
    [[nodiscard]] int Run() {
        return RunCommand(kAction);
    }
    [[nodiscard]] int ConnectAndLogIn() override { return RunCommand(ImapAction::Connect); }
    [[nodiscard]] int SetConnected(bool on) override;
    [[nodiscard]] int InterruptCommand();
    [[nodiscard]] int SetCommand(const char* text);
    [[nodiscard]] int AddMessageFlags(const char* flags);
    [[nodiscard]] int RenameMailbox(const char* newName);
    [[nodiscard]] int SetMailboxAcl(const char* user, const char* rights);
    [[nodiscard]] int DeleteMailboxAcl(const char* user);
    [[nodiscard]] int SearchMailbox(const char* criteria);
    [[nodiscard]] int FetchMessageText();
    [[nodiscard]] int FetchMessagePart(const char* partId);
    [[nodiscard]] int FetchMessagePartHeaders(const char* partId);
    [[nodiscard]] int StartIdle();
    [[nodiscard]] int StopIdle();

    // --- Options. ---
    template <auto kField>
    auto GetOption() const {
        return choices_.*kField;
    }
    template <auto kField>
    void SetOption(std::remove_cvref_t<decltype(ImapOptions().*kField)> value) {
        choices_.*kField = value;
    }
    void SetAutoDecodeParts(bool on) { choices_.decodesParts = choices_.decodesText = on; }
    void SetEndByte(std::int64_t position);
    [[nodiscard]] int SetUidMode(bool on);
    const char* GetMessageSet() const { return messageSet_.c_str(); }
    void SetMessageSet(const char* set);
    const SettingTable& GetSettingTable() const override;

    // --- Results. The indexes must be valid. ---
    AddressList& Recipients() override { return message_.recipients; }
    HeaderList& Headers() override { return headers_; }
    [[nodiscard]] int SetHeaderCount(int count) { return headers_.SetCount(count); }
    template <auto kField>
    [[nodiscard]] int SetHeader(int index, const char* text) {
        return (headers_.At(index)->*kField).AssignStr(text);
    }
    [[nodiscard]] int SetHeadersString(const char* text);
    template <auto kField>
    const auto& GetMessageField() const {
        return message_.*kField;
    }
    [[nodiscard]] int SetMessageFlags(const char* flags) { return message_.flags.AssignStr(flags); }
    [[nodiscard]] int GetMessageBytes(std::string_view& bytes) const;
    [[nodiscard]] int SetMessageBytes(std::string_view bytes) { return messageText.Assign(bytes); }
    int GetMailboxListCount() const { return static_cast<int>(mailboxList_.size()); }
    template <auto kField>
    const auto& GetMailboxListField(int index) const {
        return mailboxList_[index].*kField;
    }
    int GetInfoCount() const { return static_cast<int>(infoList_.size()); }
    template <auto kField>
    const auto& GetInfoField(int index) const {
        return infoList_[index].*kField;
    }
    int GetPartCount() const { return static_cast<int>(message_.parts.size()); }
    template <auto kField>
    const auto& GetPartField(int index) const {
        return message_.parts[index].*kField;
    }

    void HandleMessage(const platform::Message& message) override;

    ByteString mailbox{"Inbox"};
    ByteString sortCriteria;
    ByteString messageText;  // of APPEND, and of the last fetch

    // Of the selected mailbox.
    ByteString mailboxFlags;
    ByteString uidValidity;
    int messageCount = 0;
    int recentCount = 0;

private:
    enum class Takes {
        NotEvenCounts,  // of the mailbox
        Nothing,
        Capability,
        MailboxState,
        List,
        Acl,
        Search,
        Info,
        InfoOfFound,
        Content
    };
    enum class Idling { No, BlockingSoon, Blocking, BlockingEnds, InBackground };
    // "* 12 FETCH (...)" or "* LIST ...", with the cursor behind the keyword.
    struct Untagged {
        explicit Untagged(std::string_view response);
        std::string_view text;
        ImapCursor rest;
        ImapValue number;
        ImapValue keyword;
    };
    // One fetch of headers or of a body.
    struct ContentFetch {
        enum class Kind { Headers, Text, Part };
        Kind kind = Kind::Text;
        std::string item{};  // as the response names it
        std::string encoding{};
        std::string charset{};
        bool isRange = false;  // from `StartByte` to `EndByte`
        bool toFile = false;
        bool isArriving = false;
        bool hasArrived = false;
        bool isMissing = false;  // one of the messages
        std::optional<ImapBodyDecoder> decoder{};
        std::size_t headerLineStart = 0;
        ByteString text{};  // becomes MessageText
        bool IsOfHeaders() const { return kind == Kind::Headers; }
    };

    // What an action works on, besides the options, the account and the file.
    struct Order {
        std::string mailbox{};
        std::string messageSet{};  // then, maybe, what a search has found, or the sorted set
        std::string sortCriteria{};
        std::string flags{};
        std::string appendDateTime{};
        ByteString message{};  // to append
    };

    // --- IMAP.cpp: commands and responses. ---
    void TakeOrder() override;
    void OnOperationEnding(int code) override;
    bool WaitsInBackground() const override { return idling_ == Idling::InBackground; }
    int RunConnected(
        const Work& work, const Work& take = [] { return 0; });
    int RunCommand(
        const Work& work, const Work& take = [] { return 0; });
    std::string NextTag();
    int SendTaggedCommand(std::string_view command, Takes takes = Takes::Nothing);
    int SendTagged(const CommandLine& line, Takes takes);
    int AwaitCompletion(Takes takes);
    int ReadUntilAnswer(Takes takes, bool endsAtContinuation);
    int ReadResponse(Takes takes);
    int TakeStep(ImapResponseReader::Step step, Takes takes);
    bool IsCompletedWithOk() const;
    bool IsContinuation() const { return reader_.Response().starts_with('+'); }
    int NotifyTransfer(std::int64_t count, std::int64_t total, std::string_view bytes);

    // --- ImapActions.cpp ---
    int Perform(ImapAction action);
    int QuoteMailboxName(std::string_view name, std::string& quoted);
    int SendMailboxCommand(std::string_view command, std::string_view argument = {},
                           Takes takes = Takes::Nothing);
    int Select(std::string_view command);
    int CheckSelected();
    int SendWhenSelected(std::string_view command);
    int PrepareMessageSet();
    int CheckMessageSet();
    int PinLastMessage();
    int CheckFlags(std::string_view list);
    int SortMessageSet(bool holdsUids);
    int SendSearch(const std::string& command);
    int SendWithLiterals(std::string_view command, Takes takes);
    // The literal, and what follows it, is then the next line.
    int SendUpToLiteral(std::string_view start, std::size_t length, Takes takes);
    std::string OnMessages(std::string_view command, std::string_view set) const;
    int Store(std::string_view sign, std::string_view flags);
    int Copy();
    int Move();
    int ComposeAppend();
    int Append();
    int Search(std::string_view criteria);
    int ListFound(std::string_view set);
    int FetchMessageInfo();
    int RequestMessageInfo();
    std::string BuildFetchItems() const;
    bool ReturnsUids() const { return options_.uidMode || options_.alwaysReturnsUids; }

    // --- ImapSession.cpp: login and IDLE. ---
    int ReadGreeting() override;
    int RequestTls() override { return SendTaggedCommand("STARTTLS", Takes::NotEvenCounts); }
    int GreetUnderTls() override;
    int ReadSaslReply(SaslTurn& turn, std::string& challenge) override;
    int ReportRefusedLogin(const SaslClient& sasl) override;
    int FireDataIn(std::string_view bytes, bool endOfLine) override;
    int FireDisconnected(int code, const char* description) override;
    int EnsureSession() { return IsConnected() && loggedIn_ ? 0 : OpenAndLogIn(); }
    int OpenAndLogIn();
    int LogIn();
    int LogInByPassword(std::string_view user, std::string_view password);
    int LogOut();
    int IdleBlocking();
    int EndBlockingIdle();
    int SendIdle();
    void DeliverIdleInfo();
    void NotifyIdleInfo();
    void LeaveBackgroundIdle();

    // --- ImapResponses.cpp ---
    int HandleUntagged(Takes takes);
    void HandleMailboxUpdate(const Untagged& response);
    int ParseSelectResponse(Untagged& response);
    bool KeepsFlag(std::string_view flag) const;
    int ParseListResponse(Untagged& response);
    int ParseAclResponse(Untagged& response);
    void ParseSearchResponse(Untagged& response);
    bool AnswersInfoRequest(Untagged response) const;
    int ParseFetchInfo(Untagged& response, bool raisesEvents);
    int NotifyParts();
    int AddInfoEntry(bool raisesEvents);
    void ClearMessageInfo();
    std::string EncodeMailboxName(std::string_view name) const;
    std::string DecodeMailboxName(std::string_view name) const;

    // --- ImapContent.cpp ---
    int FetchHeaders(bool toFile);
    int FetchPartHeaders(const std::string& partId, bool toFile);
    int FetchPart(const std::string& partId);
    int FetchContent(ContentFetch fetch, const std::string& request);
    std::string BodyItem(const std::string& section) const;
    std::string WithUid(const std::string& item) const;
    int FormatByteRange(std::string& range);
    int CheckLocalFileOverwrite();
    bool IsContentItem(std::string_view name) const;
    int StartLiteral();
    int TakeQuotedContent(Untagged& response);
    int BeginContent();
    int TakeContent(const LineCutter::Piece& piece, std::int64_t count, std::int64_t total);
    int ReceiveHeaderLine(std::int64_t count, std::int64_t total);
    int EndHeadersInFile();
    int StoreBodyChunk(std::string_view bytes, std::int64_t count, std::int64_t total);
    int EndContent();
    bool DecodesTransfer() const;
    bool ConvertsJis() const;

    // --- ImapSettings.cpp ---
    void ForgetEncoding();
    int ConfigInfoResponse(const ConfigSetting& request, ByteString& reply);
    int ConfigPartHeaders(const ConfigSetting& request, ByteString& reply);

    ImapOptions choices_;
    ImapOptions options_;  // those of the running action
    Order asked_;
    std::string messageSet_;
    bool forgetsEncoding_ = false;  // once the running action has ended
    std::string appendDateTime_;

    // Of the connection.
    ImapResponseReader reader_;
    int tagCounter_ = 0;
    std::string tag_;  // of the running command, with its blank
    bool loggedIn_ = false;
    bool takesPassword_ = true;  // as its greeting says; under TLS it always does
    bool selected_ = false;
    std::string keptFlags_;  // the list of PERMANENTFLAGS; empty if the server names none
    bool sawNewMessages_ = false;
    bool sawExpunge_ = false;
    bool lastMayDiffer_ = false;  // "*" may mean another message than the one described last
    std::string capabilities_;
    std::string found_;  // by the running SEARCH or SORT, with commas

    Idling idling_ = Idling::No;
    bool disconnectsAfterIdle_ = false;

    std::string openIdleTag_;  // until its completion has come, a "+" may be that of IDLE

    ImapMessage message_;
    HeaderList headers_;
    std::vector<ImapMailboxEntry> mailboxList_;
    std::vector<ImapInfoEntry> infoList_;
    struct {
        std::string set;
        bool holdsUids = false;
    } infoRequest_;
    std::string lastFetchResponse_;
    std::int64_t longMessageSize_ = 0;
    bool expectsJis_ = false;
    ContentFetch fetch_;
    ByteString headerText_;  // of the last fetch of headers, as it came
};
