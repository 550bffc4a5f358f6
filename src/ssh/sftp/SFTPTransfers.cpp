// Runs one transfer, or those of the queue side by side.
#include <algorithm>

#include "ssh/sftp/SFTP.h"
#include "ssh/sftp/SftpEvents.h"

namespace {

constexpr Failure kQueueLeft{kSftpNoFileName,
                             "The queue still holds files for the other direction. Call ResetQueue "
                             "before attempting this transfer."};
constexpr Failure kMixedFiles{kSftpBadAnswer,
                              "The server has given one handle to several files, and mixes them. "
                              "Set SimultaneousTransferLimit to 1."};

}  // namespace

int SFTP::Download() {
    // The maker passed along does more than create the transfer: Transfer compares it to tell the
    // direction, for the stream, the queue and the one-time choices.
    return Transfer(Operation::StopsInOrder, MakeSftpDownload);
}

int SFTP::Upload() {
    return Transfer(Operation::StopsInOrder, MakeSftpUpload);
}

int SFTP::Append() {
    // Append shares its maker with Upload, so either of them may go on with a queue that the other
    // has left.
    return Transfer(Operation::Other, MakeSftpUpload, true);
}

void SFTP::SetLocalFile(const char* name) {
    localFile_ = ViewOf(name);
    // A name and a stream exclude each other, and the one set last wins. An empty name leaves the
    // streams in place.
    if (!localFile_.empty()) {
        downloadStream_ = uploadStream_ = nullptr;
    }
}

void SFTP::QueueFile(const char* local, const char* remote) {
    queue_.push_back({std::string(ViewOf(local)), std::string(ViewOf(remote))});
}

void SFTP::ResetQueue() {
    queue_.clear();
    // Without this mark the next files may go in either direction.
    queueLeftBy_ = nullptr;
}

// The queue is a part of the order. What is left of it goes first the next time, in the same
// direction.
int SFTP::Transfer(Operation operation, MakeTransfer make, bool appends) {
    // Keeps a handler that is called during a transfer from starting a second one, which would
    // share transfers_ and the queue. Both refusals come before the queue is taken, so it stays
    // whole.
    if (IsBusy() || !CanWait()) {
        return ReportFailure(kSshBusy);
    }
    // queueLeftBy_ is null unless an earlier run has left files behind, so a fresh queue is free
    // to go either way.
    if (!queue_.empty() && queueLeftBy_ != nullptr && queueLeftBy_ != make) {
        return ReportFailure(kQueueLeft);
    }
    // The run works on its own queue. Files that handlers add meanwhile land in the emptied queue_
    // and wait for the next call.
    Queue queue = std::exchange(queue_, {});
    const int code = Run(operation, [&] {
        SftpTransferOrder order{.settings = order_.settings,
                                .overwrites = order_.overwrites,
                                .appends = appends,
                                .isQueued = !queue.empty()};
        // Replaces the configured line end by the one in force, which the server may have
        // announced.
        order.settings.serverEol = ServerEol();
        if (!order.isQueued) {
            order.localFile = order_.localFile;
            order.remoteFile = order_.remoteFile;
            order.remotePath = JoinPath(order_.remoteFile);
            // A negative start counts as 0; cast as it is, -1 would become 18446744073709551615.
            order.startByte =
                static_cast<std::uint64_t>(std::max<std::int64_t>(order_.startByte, 0));
            order.closesStream = order_.closesStream;
            order.stream = make == MakeSftpDownload ? order_.downloadStream : order_.uploadStream;
            // A single transfer is created here, before the loop. For a queue the order stays
            // without names and serves as the model that StartQueuedTransfers copies for each
            // file.
            transfers_.push_back(make(*this, order));
        }
        const int result = RunTransfers(make, order, queue);
        ForgetOneTimeChoices(make);
        return result;
    });
    // Has to look at the queue before the swap, after which it holds the files of the handlers.
    // With b and c left and d added by a handler, the swap gives queue_ b, c and the insert makes
    // it b, c, d.
    queueLeftBy_ = queue.empty() ? nullptr : make;
    queue_.swap(queue);  // what is left, and behind it what handlers have added
    queue_.insert(queue_.end(), std::make_move_iterator(queue.begin()),
                  std::make_move_iterator(queue.end()));
    return code;
}

// Unless a handler has set them for the next transfer.
void SFTP::ForgetOneTimeChoices(MakeTransfer make) {
    // A value that differs from the one in the order was set during the run and is kept. If 500
    // was ordered and startByte is now 800, the 800 stays for the next transfer; if it is still
    // 500 it goes back to 0.
    if (startByte == order_.startByte) {
        startByte = 0;
    }
    if (make != MakeSftpDownload) {
        DropOldAttributes();
    } else if (Sftp().transferredDataLimit == order_.settings.transferredDataLimit) {
        Sftp().transferredDataLimit = 0;
    }
}

// Each round starts queued files where there is room, waits until a transfer can go on, and
// advances them. Finished ones leave transfers_, which makes room for the next round.
int SFTP::RunTransfers(MakeTransfer make, const SftpTransferOrder& model, Queue& queue) {
    for (;;) {
        if (model.isQueued) {
            StartQueuedTransfers(make, model, queue);
        }
        // Without an abort this also means that the queue is used up, since at least one file may
        // run and the rule about equal remote paths needs a running transfer. After an abort no
        // more files start, and the rest stays in the queue.
        if (transfers_.empty()) {
            return isAborted_ ? ReportFailure(kInterrupted) : 0;
        }
        if (const int code = AwaitTransfers(); code != 0) {
            return AbandonTransfers(code);
        }
        RETURN_IF_ERROR(AdvanceTransfers());
    }
}

int SFTP::AdvanceTransfers() {
    for (const auto& transfer : transfers_) {
        const auto isMixed = [&](const auto& other) { return transfer->IsMixedWith(*other); };
        // All new handles are checked before any transfer advances, so no further step is taken on
        // a mixed one. The search also meets the transfer itself, so IsMixedWith must answer false
        // for that.
        if (transfer->HasNewHandle() && std::ranges::any_of(transfers_, isMixed)) {
            // In this session the server goes on confusing them.
            return AbortAfterFailure(AbandonTransfers(ReportFailure(kMixedFiles)));
        }
    }
    // Advance must not add to or remove from transfers_ while this loop walks over it; finished
    // transfers are taken out afterwards.
    for (const auto& transfer : transfers_) {
        transfer->Advance();
    }
    return ReapTransfers();
}

void SFTP::StartQueuedTransfers(MakeTransfer make, const SftpTransferOrder& model, Queue& queue) {
    // A limit of 0 or below counts as 1, or a queue would not move at all.
    const auto most = static_cast<std::size_t>(std::max(model.settings.simultaneousTransfers, 1));
    // The front is popped only after its transfer has been created. The return below leaves it
    // there, so that file is tried again in the next round and the ones behind it keep their
    // order.
    for (; !queue.empty() && transfers_.size() < most && !isAborted_; queue.pop_front()) {
        SftpTransferOrder order = model;
        order.localFile = queue.front().local;
        order.remoteFile = queue.front().remote;
        order.remotePath = JoinPath(order.remoteFile);
        const auto writesSameFile = [&](const auto& transfer) {
            return make != MakeSftpDownload && transfer->Order().remotePath == order.remotePath;
        };
        if (std::ranges::any_of(transfers_, writesSameFile)) {
            return;  // side by side they would mix; local files are locked
        }
        transfers_.push_back(make(*this, std::move(order)));
    }
}

int SFTP::AwaitTransfers() {
    if (!IsAlive()) {
        return ReportFailure(kInterrupted);
    }
    std::uint64_t wakeAt = kNever;
    for (const auto& transfer : transfers_) {
        // The earliest time wins: with 500, kNever and 300 the wait ends at 300 at the latest,
        // even if no answer comes.
        wakeAt = std::min(wakeAt, transfer->WakeAt());
    }
    const auto isAnyReady = [this] {
        // Without a connection, only an answer that has come before can still be of use.
        return std::ranges::any_of(transfers_, [this](const auto& transfer) {
            return HasSession() ? transfer->IsReady() : transfer->HasLastAnswer();
        });
    };
    return AwaitAnswers(isAnyReady, "Connection closed unexpectedly.", wakeAt);
}

// A transfer that had failed before, and was only closing, still tells its own failure.
int SFTP::AbandonTransfers(int code) {
    // Saved first, because closing and reaping the transfers can replace the last error text.
    const std::string text = LastErrorText();
    for (const auto& transfer : transfers_) {
        transfer->Abandon();
    }
    Flush();
    RETURN_IF_ERROR(ReapTransfers());
    return ReportFailure(code, text);
}

// The failure of a single transfer is the result; one from the queue only fires Error.
int SFTP::ReapTransfers() {
    // The index moves on only past unfinished transfers; after an erase the next one has slipped
    // into the same place.
    for (std::size_t i = 0; i < transfers_.size();) {
        if (!transfers_[i]->IsFinished()) {
            ++i;
            continue;
        }
        // Taken out of the list before the event is raised, so a handler does not find a finished
        // transfer there. This local owner also keeps failure and order valid, as both refer into
        // the transfer.
        const std::unique_ptr<SftpTransfer> transfer = std::move(transfers_[i]);
        transfers_.erase(transfers_.begin() + static_cast<std::ptrdiff_t>(i));
        const SshFailure& failure = transfer->FirstFailure();
        const SftpTransferOrder& order = transfer->Order();
        if (failure.code != 0 && !order.isQueued) {
            return ReportFailure(failure.code, failure.text);
        }
        if (failure.code != 0) {
            Raise(sftp_events::kError, failure.code, failure.text.c_str(), order.localFile.c_str(),
                  order.remoteFile.c_str());
        }
    }
    return 0;
}
