// Actions, the connection, and lines on it.
#include "mail/MailClient.h"

#include <algorithm>

#include "mime/headers/CodePages.h"
#include "mime/headers/HeaderFolding.h"
#include "pki/stores/CertStore.h"
#include "platform/text/text.h"
#include "runtime/SettingTable.h"

namespace {

constexpr int kDefaultTimeoutSeconds = 60;
constexpr int kAsciiCodePage = 20127;
constexpr std::size_t kLongestReplyLine = 1 << 20;
constexpr std::string_view kLoginCommands[] = {"PASS", "APOP", "LOGIN", "AUTH", "AUTHENTICATE"};

}  // namespace

MailClient::MailClient(const MailProtocol& protocol) : protocol_(protocol) {
    ApplyDefaults();
}

void MailClient::Init() {
    InterruptOperation();
    CertStore certificate;
    const int copied = certificate.CopyFrom(Certificates());
    const std::string accepted = Tls().acceptedCertificate;
    TransferClient::Init();
    Tls().acceptedCertificate = accepted;
    if (copied != 0 || Certificates().CopyFrom(certificate) != 0) {
        throw std::bad_alloc();
    }
    DiscardInput();
    ApplyDefaults();
}

void MailClient::ApplyDefaults() {
    SetWholeBlocks(true);
    SetTimeout(kDefaultTimeoutSeconds, true);
    // These two fail only with an open socket.
    (void)SetRemotePort(protocol_.plainPorts[0]);
    (void)SetMaxLineLength(protocol_.maxLineLength);
    authMechanism = AuthMechanism::Login;
}

const SettingTable& MailClient::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FieldSetting<&MailClient::account_, &MailAccount::authorizationIdentity>(
            "AuthorizationIdentity", "",
            "As whom PLAIN and DIGEST-MD5 act; for XOAUTH2, the access token"),
    };
    static const SettingTable kTable{"Mail clients", kRows, &TransferClient::GetSettingTable()};
    return kTable;
}

// --- Actions ---

int MailClient::ReportBusy() {
    return ReportFailure(protocol_.busy);
}

int MailClient::RunAction(const Work& work, const Work& take) {
    if (IsBusy()) {
        return ReportBusy();
    }
    take_ = &take;
    return RunOperation(protocol_.busy, [&] {
        const int code = work();
        return code == kInterrupted.code && !protocol_.namesTimeouts ? ReportFailure(kInterrupted)
                                                                     : code;
    });
}

void MailClient::TakeOrder() {
    const auto copy = [](auto& to, std::string_view from) {
        if (to.Assign(from) != 0) {
            throw std::bad_alloc();
        }
    };
    order_.emplace();
    copy(order_->account.user, account_.user.View());
    copy(order_->account.password, account_.password.View());
    copy(order_->account.authorizationIdentity, account_.authorizationIdentity.View());
    copy(order_->localFile, localFile.View());
    order_->mechanism = authMechanism;
    order_->startMode = GetSSLStartMode();
    if (const int code = (*take_)(); code != 0) {
        Fail(code, LastErrorText());
    }
}

// A user or a password that the host has wiped names no other account.
bool MailClient::SuitsOrder() {
    const auto isOther = [](std::string_view wanted, std::string_view given) {
        return !wanted.empty() && wanted != given;
    };
    return order_->suitsAnySession ||
           (!isOther(order_->account.user.View(), session_.user) &&
            !isOther(order_->account.password.View(), session_.password.View()) &&
            order_->Identity() == session_.identity && order_->startMode == session_.startMode &&
            !HasOtherCertificate());
}

void MailClient::OnOperationEnding(int /*code*/) {
    AbandonLocalFile();
    CloseIfUnfinished();
    order_.reset();
}

void MailClient::Trace(int direction, std::string_view text) {
    if (Sink() != nullptr) {
        NoteHandlerResult(RaiseEvent(mail_events::kPITrail, direction, ByteString(text)));
    }
}

int MailClient::ReportProtocolError(std::string_view first, std::string_view second,
                                    std::string_view third) {
    const Failure& error = protocol_.protocolError;
    return ReportFailure(error.code, {error.text, first, second, third});
}

void MailClient::KeepErrorText(const std::function<void()>& cleanUp) {
    const std::string text = LastErrorText();
    cleanUp();
    SetErrorText(text);
}

// --- The connection ---

int MailClient::SetConnected(bool on) {
    if (on) {
        return ConnectAndLogIn();
    }
    InterruptOperation();
    CloseConnection();
    return 0;
}

int MailClient::OpenConnection() {
    Trace(mail_events::kInformation, protocol_.connectingText);
    const int code = ConnectAndGreet();
    if (code != 0) {
        CloseConnection();
    }
    return code;
}

int MailClient::ConnectAndGreet() {
    const SslStartMode mode = order_->startMode;
    const bool upgrades = mode == SslStartMode::Explicit ||
                          (mode == SslStartMode::Automatic &&
                           std::ranges::count(protocol_.plainPorts, GetRemotePort()) > 0);
    SetSslActive(!upgrades && mode != SslStartMode::None);
    DiscardInput();
    session_.user = Account().user.View();
    session_.identity = order_->Identity();
    session_.startMode = mode;
    RETURN_IF_ERROR(session_.password.Replace(Account().password.View()));
    RETURN_IF_ERROR(CheckOperation());
    RETURN_IF_ERROR(ConnectAndWait());
    RETURN_IF_ERROR(ReadGreeting());
    if (!upgrades) {
        return 0;
    }
    RETURN_IF_ERROR(RequestTls());
    RETURN_IF_ERROR(CheckOperation());
    if (!IsConnected()) {
        return ReportFailure(kInterrupted);
    }
    DiscardInput();  // anybody on the way may have put bytes behind the acceptance
    RETURN_IF_ERROR(StartTlsCommandUpgrade());
    return GreetUnderTls();
}

void MailClient::CloseConnection() {
    FinishExchange();
    DiscardInput();
    if (IsSocketOpen()) {
        SetAcceptData(false);
        KeepErrorText([this] { DoClose(0); });
    }
}

int MailClient::FireConnected(int code, const char* description) {
    if (protocol_.connectionErrorCode != 0 && code == 0) {
        Trace(mail_events::kInformation, "Connected.");
    } else if (protocol_.connectionErrorCode != 0) {
        const std::string text = std::string("Failed to connect: ") + description;
        FireError(protocol_.connectionErrorCode, text.c_str());
    }
    return 0;
}

// A login that the handler writes is for the server that it has been shown.
int MailClient::FireSSLServerAuthentication(const PeerCertificate& certificate, bool& accept) {
    const std::string user(account_.user.View());
    const SecretString password(account_.password.View());
    const int result = TransferClient::FireSSLServerAuthentication(certificate, accept);
    if (order_ && account_.user.View() != user) {
        RETURN_IF_ERROR(order_->account.user.Assign(account_.user.View()));
        session_.user = account_.user.View();
    }
    if (order_ && account_.password.View() != password.View()) {
        RETURN_IF_ERROR(order_->account.password.Replace(account_.password.View()));
        RETURN_IF_ERROR(session_.password.Replace(account_.password.View()));
    }
    return result;
}

int MailClient::FireDisconnected(int code, const char* description) {
    if (protocol_.connectionErrorCode != 0 && code == 0) {
        Trace(mail_events::kInformation, "Disconnected.");
    } else if (protocol_.connectionErrorCode != 0) {
        const std::string text = std::string(protocol_.disconnectedText) + description;
        FireError(protocol_.connectionErrorCode, text.c_str());
    }
    return 0;
}

// --- Sending ---

CommandLine MailClient::RawCommandLine(std::string_view text, std::string_view prefix) {
    SecretString line;
    if (line.AppendAll({prefix, text}) != 0) {
        throw std::bad_alloc();
    }
    const std::size_t start = CommandLine::FindSecret(text, kLoginCommands);
    return CommandLine(line.View(), {}, start == text.npos ? start : prefix.size() + start);
}

int MailClient::CheckLine(const CommandLine& line) {
    return line.HasLineBreak() ? ReportLineBreak() : 0;
}

int MailClient::SendLine(const CommandLine& line) {
    RETURN_IF_ERROR(CheckLine(line));
    return SendUncheckedLine(line);
}

int MailClient::SendUncheckedLine(const CommandLine& line) {
    RETURN_IF_ERROR(CheckOperation());
    Trace(mail_events::kSent, line.Trace());
    return SendData(line.Bytes(), line.MaskedBytes());
}

int MailClient::SendData(std::string_view bytes, MaskedCopy masked) {
    RETURN_IF_ERROR(CheckOperation());
    BeginExchange();
    return SendBytes(bytes, false, false, masked);
}

// --- Receiving ---

int MailClient::FireDataIn(std::string_view bytes, bool /*endOfLine*/) {
    arrived_ += bytes;
    SetAcceptData(false);
    return 0;
}

// The block stays, since the caller of a handler may still look at it.
void MailClient::DiscardInput() {
    arrived_.clear();
    unread_ = {};
}

bool MailClient::TakeArrived() {
    if (unread_.empty() && !arrived_.empty()) {
        block_.swap(arrived_);
        arrived_.clear();
        unread_ = block_;
    }
    return !unread_.empty();
}

int MailClient::Receive() {
    RETURN_IF_ERROR(CheckOperation());
    if (TakeArrived()) {
        return 0;
    }
    SetAcceptData(true);
    NoteTransfer();
    RETURN_IF_ERROR(WaitUntil([this] { return !arrived_.empty() || !IsSocketOpen(); }));
    RETURN_IF_ERROR(CheckOperation());
    return TakeArrived() ? 0 : ReportFailure(kInterrupted);
}

int MailClient::ReadReplyLine() {
    LineCutter cutter(kLongestReplyLine, LineCutter::LineEnd::AlsoLoneLf);
    LineCutter::Piece line;
    do {
        RETURN_IF_ERROR(Receive());
    } while (!cutter.Next(unread_, line));
    if (!line.EndsLine()) {
        return ReportTooLarge();
    }
    RETURN_IF_ERROR(Reply().Assign(line.text));
    Trace(mail_events::kReceived, line.text);
    return 0;
}

// --- Texts for the host ---

const ByteString& MailClient::BuildHeadersString() {
    const auto build = [this] {
        for (const HeaderList::Entry& header : Headers()) {
            if (const int start = headersString_.Length(); !header.name.IsEmpty()) {
                RETURN_IF_ERROR(headersString_.AppendAll({header.name.View(), ": "}));
                BlankLineEnds(headersString_, start);
                RETURN_IF_ERROR(AppendHeaderText(headersString_, header.value.View()));
                RETURN_IF_ERROR(headersString_.Append("\r\n"));
            }
        }
        return 0;
    };
    headersString_.Recycle();
    if (build() != 0) {
        throw std::bad_alloc();  // some of the headers would pass for all
    }
    return headersString_;
}

void MailClient::TraceUnknownCharset(std::string_view charset) {
    if (!charset.empty()) {
        Trace(mail_events::kInformation,
              std::string("Text in an unknown charset is not converted: ").append(charset));
    }
}

int MailClient::ConvertFromCharset(ByteString& text, std::string_view charset) {
    const int source = CodePageOfCharset(charset);
    if (!IsConvertible(source)) {
        TraceUnknownCharset(charset);
        return 0;
    }
    const auto target = static_cast<int>(platform::ResolveCodePage(GetCodePage()));
    // A text that is wrongly called ASCII would lose all its other characters.
    if (source == kAsciiCodePage || source == target || text.IsEmpty()) {
        return 0;
    }
    ByteString converted;
    RETURN_IF_ERROR(ConvertCodePage(text.View(), source, target, converted));
    text = std::move(converted);
    return 0;
}

int MailClient::ConvertDateToLocal(const char* date, const char*& localDate) {
    localDate = kEmptyText;
    dateParser_.SetExtendedRules(UsesExtendedDst());
    if (const int code = dateParser_.Parse(std::string(date)); code != 0) {
        return ReportFailure(code, dateParser_.ErrorText());
    }
    localDate = dateParser_.ResultText().Data();
    return 0;
}
