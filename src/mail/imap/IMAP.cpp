// Actions, tagged commands, and the loop over the server's responses.
#include "mail/imap/IMAP.h"

#include "auth/AuthText.h"

namespace {

constexpr MailProtocol kImap{.protocolError = Failure{kImapRefused, "IMAP protocol error. "},
                             .busy = Failure{kImapBusy, kMailBusyText},
                             .plainPorts = {143, 143},
                             .connectingText = "Connecting to IMAP server.",
                             .connectionErrorCode = 0,
                             .disconnectedText = "",
                             .namesTimeouts = false,
                             .endsWhenHandlerFails = true,
                             .maxLineLength = 8192};
constexpr int kTagLimit = 9990;

using Step = ImapResponseReader::Step;

}  // namespace

IMAP::IMAP() : MailClient(kImap) {}

// --- Actions ---

void IMAP::TakeOrder() {
    if (std::exchange(lastMayDiffer_, false) && messageSet_.find('*') != messageSet_.npos) {
        ForgetEncoding();
    }
    options_ = choices_;
    asked_ = {std::string(mailbox.View()),        messageSet_,     std::string(sortCriteria.View()),
              std::string(message_.flags.View()), appendDateTime_, ByteString()};
    MailClient::TakeOrder();
}

void IMAP::OnOperationEnding(int code) {
    if (std::exchange(fetch_.isArriving, false) && !fetch_.IsOfHeaders()) {
        messageText = std::move(fetch_.text);  // what has come of it
    }
    MailClient::OnOperationEnding(code);
    asked_ = {};
    if (std::exchange(forgetsEncoding_, false)) {
        ForgetEncoding();
    }
}

int IMAP::RunCommand(ImapAction action) {
    const auto work = [=, this] { return Perform(action); };
    if (action == ImapAction::Connect) {
        return RunCommand(work);
    }
    if (action == ImapAction::Disconnect) {
        return RunCommand(work, [this] {
            KeepSession();
            return 0;
        });
    }
    return RunConnected(work,
                        [=, this] { return action == ImapAction::Append ? ComposeAppend() : 0; });
}

int IMAP::RunConnected(const Work& work, const Work& take) {
    return RunCommand(
        [&] {
            RETURN_IF_ERROR(EnsureSession());
            return work();
        },
        take);
}

int IMAP::RunCommand(const Work& work, const Work& take) {
    if (idling_ != Idling::No && idling_ != Idling::InBackground) {
        return EndBlockingIdle();
    }
    return RunAction(
        [&] {
            mailboxList_.clear();
            infoList_.clear();
            return work();
        },
        take);
}

int IMAP::InterruptCommand() {
    if (idling_ == Idling::No) {
        InterruptOperation();
        return 0;
    }
    return idling_ == Idling::InBackground ? StopIdle() : EndBlockingIdle();
}

int IMAP::SetCommand(const char* text) {
    const SecretString command{std::string_view(text)};
    return RunConnected([&] {
        if (options_.enablesIdle && command.Equals("IDLE")) {
            return IdleBlocking();
        }
        if (command.IsEmpty()) {
            return 0;
        }
        RETURN_IF_ERROR(SendUncheckedLine(RawCommandLine(command.View(), NextTag())));
        return AwaitCompletion(Takes::Nothing);
    });
}

// --- Commands ---

std::string IMAP::NextTag() {
    tagCounter_ = tagCounter_ >= kTagLimit ? 1 : tagCounter_;
    tag_ = FormatText("x%04d ", tagCounter_++);
    return tag_;
}

int IMAP::SendTaggedCommand(std::string_view command, Takes takes) {
    return SendTagged(CommandLine(NextTag().append(command)), takes);
}

int IMAP::SendTagged(const CommandLine& line, Takes takes) {
    RETURN_IF_ERROR(SendLine(line));
    return AwaitCompletion(takes);
}

int IMAP::AwaitCompletion(Takes takes) {
    RETURN_IF_ERROR(ReadUntilAnswer(takes, false));
    return IsCompletedWithOk() ? 0 : ReportFailure(kImapRefused, reader_.Response());
}

bool IMAP::IsCompletedWithOk() const {
    return ImapCursor(reader_.Response().substr(tag_.size())).Next().Is("OK");
}

// --- Responses ---

// Up to the completion of the running command.
int IMAP::ReadUntilAnswer(Takes takes, bool endsAtContinuation) {
    for (;;) {
        RETURN_IF_ERROR(ReadResponse(takes));
        const std::string_view response = reader_.Response();
        if (response.starts_with(tag_)) {
            FinishExchange();
            openIdleTag_.clear();
            return 0;
        }
        if (response.starts_with('*')) {
            RETURN_IF_ERROR(HandleUntagged(takes));
        } else if (!openIdleTag_.empty()) {
            openIdleTag_.resize(response.starts_with(openIdleTag_) ? 0 : openIdleTag_.size());
        } else if (endsAtContinuation && IsContinuation()) {
            return 0;
        }
    }
}

int IMAP::ReadResponse(Takes takes) {
    for (Step step = Step::NeedsInput; step != Step::Response;) {
        RETURN_IF_ERROR(CheckOperation());
        step = reader_.Next(Unread());
        RETURN_IF_ERROR(TakeStep(step, takes));
    }
    return 0;
}

int IMAP::TakeStep(Step step, Takes takes) {
    const bool isContent = takes == Takes::Content && fetch_.isArriving;
    const LineCutter::Piece& piece = reader_.Piece();
    switch (step) {
        case Step::NeedsInput:
            return Receive();
        case Step::LiteralStart:
        case Step::Response:
            RETURN_IF_ERROR(Reply().Assign(reader_.Line()));
            Trace(mail_events::kReceived, reader_.Line());
            return step == Step::LiteralStart && takes == Takes::Content ? StartLiteral() : 0;
        case Step::LiteralPiece:
            if (isContent) {
                return TakeContent(piece, reader_.LiteralBytesGiven(), reader_.LiteralLength());
            }
            Trace(mail_events::kReceived, piece.text);
            return takes == Takes::Info || takes == Takes::Content
                       ? 0
                       : NotifyTransfer(reader_.LiteralBytesGiven(), reader_.LiteralLength(),
                                        piece.text);
        case Step::LiteralEnd:
            return isContent ? EndContent() : 0;
        case Step::TooLarge:
            break;
    }
    return ReportTooLarge();
}

int IMAP::NotifyTransfer(std::int64_t count, std::int64_t total, std::string_view bytes) {
    const double share = static_cast<double>(count) / static_cast<double>(total == 0 ? 1 : total);
    return Notify(imap_events::kTransfer, mail_events::kReceived, count,
                  static_cast<int>(share * 100 + 0.5), bytes);
}
