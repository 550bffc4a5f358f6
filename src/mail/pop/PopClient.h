// The POP3 session (RFC 1939, with STLS and SASL). It keeps the text of a retrieved message, and
// hands its headers to the derived class.
#pragma once

#include "mail/MailClient.h"
#include "mail/pop/PopMessageReader.h"

enum class PopAction {
    Interrupt,
    Connect,
    Disconnect,
    Retrieve,
    Delete,
    ResetMailbox,
    ListSizes,
    ListUids,
    RetrieveHeaders,
};

namespace pop_events {
using mail_events::Kind;
inline constexpr EventType kMessageList{
    "MessageList",
    {{"MessageNumber", Kind::Integer}, {"MessageUID", Kind::Text}, {"MessageSize", Kind::Integer}}};
inline constexpr EventType kTransfer{"Transfer",
                                     {{"Direction", Kind::Integer},
                                      {"BytesTransferred", Kind::Int64},
                                      {"PercentDone", Kind::Integer},
                                      {"Text", Kind::Bytes},
                                      {"EOL", Kind::Boolean}}};
}  // namespace pop_events

class PopClient : public MailClient {
public:
    [[nodiscard]] int RunSession(PopAction action);
    template <PopAction kAction>
    [[nodiscard]] int Run() {
        return RunSession(kAction);
    }
    [[nodiscard]] int ConnectAndLogIn() override { return RunSession(PopAction::Connect); }
    // Reads one line of reply.
    [[nodiscard]] int SetCommand(const char* text);

    // These ask a connected server for what is not known yet. After a failure they give 0 or the
    // empty text, and leave the last error.
    int GetMessageCount() { return EnsureStat() ? mailbox_.messageCount : 0; }
    std::int64_t GetTotalSize() { return EnsureStat() ? mailbox_.totalSize : 0; }
    int GetMessageSize();
    const char* GetMessageUid();

    int GetMessageNumber() const { return messageNumber_; }
    void SetMessageNumber(int number);
    const ByteString& GetMessageText() const { return messageText_; }
    [[nodiscard]] int GetMessage(std::string_view& bytes) const;

    bool includeHeaders = false;
    int maxLines = 0;  // above 0: TOP in place of RETR

protected:
    PopClient();
    void Init() override;

    virtual void ClearMessage() { messageText_.Clear(); }
    // An empty name continues the last header.
    [[nodiscard]] virtual int AddHeader(std::string_view /*name*/, std::string_view /*value*/) {
        return 0;
    }
    // The message is whole. `wasJis`: its text is Shift-JIS already.
    [[nodiscard]] virtual int FinishMessage(bool /*wasJis*/) { return 0; }

    ByteString messageText_;
    bool getsMessageSize_ = false;

    // What an action works on, besides the account and the file.
    struct Order {
        int messageNumber = 1;
        bool includeHeaders = false;
        int maxLines = 0;
        bool getsMessageSize = false;
    };
    void TakeOrder() override;

private:
    // What is known of the mailbox on this connection.
    struct Mailbox {
        bool hasDeletions = false;  // which QUIT would carry out
        bool isOutOfStep = false;   // replies come late, since Command has read on in one
        bool statDone = false;
        int messageCount = 0;
        std::int64_t totalSize = 0;
        int sizedMessage = 0;
        std::int64_t messageSize = 0;
    };
    struct Retrieval {
        std::int64_t expectedSize = 0;
        std::int64_t byteCount = 0;
        bool isJis = false;
        bool hasOtherBytes = false;  // than a text
    };

    // --- PopClient.cpp ---
    int Perform(PopAction action);
    int ReadGreeting() override;
    int RequestTls() override { return Exchange(CommandLine("STLS")); }
    int ReadSaslReply(SaslTurn& turn, std::string& challenge) override;
    int ReportRefusedLogin(const SaslClient& /*sasl*/) override { return ReportRefusal(); }
    int ConnectSecure();
    int LogIn();
    int LogInByApop();
    int Quit();
    int Exchange(const CommandLine& line);
    int CheckReply();
    int ReportRefusal();
    int AskAboutMessage(std::string_view command, std::string_view& answer);
    bool Query(const std::function<int()>& work);
    bool EnsureStat();
    int FetchSize();
    int List(bool uids);

    // --- PopRetrieval.cpp ---
    int Retrieve(int topLines, bool asksForSize);
    int ReadMessage(Retrieval& retrieval);
    int ProcessLine(const PopMessageReader::Item& item, Retrieval& retrieval);
    int ProcessHeaderLine(std::string_view line, Retrieval& retrieval);
    int ProcessBodyPiece(LineCutter::Piece piece, Retrieval& retrieval);
    int Store(std::string_view bytes);

    Order asked_;
    Mailbox mailbox_;
    int messageNumber_ = 1;
    std::string apopTimestamp_;
    std::string messageUid_;
};
