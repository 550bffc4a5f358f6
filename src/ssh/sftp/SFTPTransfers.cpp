// Runs one transfer, or those of the queue side by side.
#include <algorithm>

#include "ssh/sftp/SFTP.h"
#include "ssh/sftp/SftpEvents.h"

int SFTP::Download() {
    return Transfer(Operation::StopsInOrder, MakeSftpDownload, downloadStream_, false);
}

int SFTP::Upload() {
    return Transfer(Operation::StopsInOrder, MakeSftpUpload, uploadStream_, false);
}

int SFTP::Append() {
    return Transfer(Operation::Other, MakeSftpUpload, uploadStream_, true);
}

void SFTP::QueueFile(const char* local, const char* remote) {
    queue_.push_back({std::string(ViewOf(local)), std::string(ViewOf(remote))});
}

int SFTP::Transfer(Operation operation, MakeTransfer make, HostStream* const& stream,
                   bool appends) {
    return RunOperation(operation, [&] {
        SftpTransferOrder order{.settings = Sftp(), .overwrites = overwrite, .appends = appends};
        order.isQueued = !queue_.empty();
        if (!order.isQueued) {
            order.localFile = localFile.View();
            order.remoteFile = remoteFile_;
            order.remotePath = JoinPath(remoteFile_);
            order.startByte = static_cast<std::uint64_t>(std::max<std::int64_t>(startByte, 0));
            order.closesStream = ClosesStreamAfterTransfer();
            order.stream = stream;
            transfers_.push_back(make(*this, order));
        }
        const int code = RunTransfers(make, order);
        startByte = 0;
        if (make == MakeSftpDownload) {
            Sftp().transferredDataLimit = 0;
        } else {
            DropOldAttributes();
        }
        return code;
    });
}

int SFTP::RunTransfers(MakeTransfer make, const SftpTransferOrder& model) {
    for (;;) {
        if (model.isQueued) {
            StartQueuedTransfers(make, model);
        }
        if (transfers_.empty()) {
            return isAborted_ ? ReportFailure(kInterrupted) : 0;
        }
        if (const int code = AwaitTransfers(); code != 0) {
            return AbandonTransfers(code);
        }
        for (const auto& transfer : transfers_) {
            transfer->Advance();
        }
        RETURN_IF_ERROR(ReapTransfers());
    }
}

void SFTP::StartQueuedTransfers(MakeTransfer make, const SftpTransferOrder& model) {
    const auto most = static_cast<std::size_t>(std::max(model.settings.simultaneousTransfers, 1));
    for (; !queue_.empty() && transfers_.size() < most && !isAborted_; queue_.pop_front()) {
        SftpTransferOrder order = model;
        order.localFile = std::move(queue_.front().local);
        order.remoteFile = std::move(queue_.front().remote);
        order.remotePath = JoinPath(order.remoteFile);
        transfers_.push_back(make(*this, std::move(order)));
    }
}

int SFTP::AwaitTransfers() {
    if (!IsAlive()) {
        return ReportFailure(kInterrupted);
    }
    std::uint64_t wakeAt = kNever;
    for (const auto& transfer : transfers_) {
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
    for (std::size_t i = 0; i < transfers_.size();) {
        if (!transfers_[i]->IsFinished()) {
            ++i;
            continue;
        }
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
