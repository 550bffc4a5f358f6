/*
 * Turns content into records on the owner's output queue and opens received records in place. Each
 * direction goes by its own cipher state, which is null until InstallKeys makes one for the
 * version set before. Outgoing content passes through WriteRecord, which decides how it is split,
 * to WriteRecords, which frames, seals and logs it. A failure that has an alert sends it first and
 * then reaches Fail, which closes writing and tells the owner.
 */
#include "net/tls/engine/TlsRecordLayer.h"

#include <algorithm>

#include "net/tls/TlsNames.h"
#include "net/tls/engine/TlsErrors.h"
#include "net/tls/engine/TlsPrimitives.h"
#include "net/tls/engine/TlsWriter.h"

void TlsRecordLayer::InstallKeys(RecordDirection direction, const TlsCipherSuite& suite,
                                 const RecordKeys& keys) {
    // Replacing the state drops the old keys of this direction and leaves the other direction as
    // it was.
    const bool isReading = direction == RecordDirection::Read;
    (isReading ? read_ : write_) = makeCipherState_(suite, version_, keys, direction);
    readEpoch_ += isReading ? 1 : 0;
}

int TlsRecordLayer::DecryptRecord(std::span<char> bytes, TlsRecord& record) {
    // The caller passes at least a whole header, since neither the indexes nor the subtraction
    // below are checked here.
    const auto type = static_cast<ContentType>(bytes[0]);
    const auto version = LoadBig<TlsVersion>(&bytes[1]);
    const std::span fragment(reinterpret_cast<std::uint8_t*>(bytes.data()) + kRecordHeaderLength,
                             bytes.size() - kRecordHeaderLength);
    // With keys installed, TLS 1.3 still takes a record of another outer type as plain, whereas
    // older versions open whatever comes.
    record = {type, TextOf(fragment),
              read_ != nullptr && (!IsTls13() || type == ContentType::ApplicationData)};
    if (!record.wasProtected) {
        return LogPacket(type, version, record.content, {}, false);
    }
    // Open works in place, so the log needs its copy of the protected bytes before that.
    const std::string protectedCopy = logsPackets_ ? std::string(bytes.begin(), bytes.end()) : "";
    const OpenedRecord opened = read_->Open(type, version, fragment);
    if (opened.isAuthentic == 0) {
        return RefuseRecord(opened);
    }
    record.content = TextOf(fragment.subspan(opened.offset, opened.length));
    if (IsTls13()) {
        // In TLS 1.3 the true type is the last byte that is not zero, and zeros after it are
        // padding. For the bytes 68 69 17 00 00 the place is 2, so the type is 0x17 and the
        // content is 68 69. Nothing but zeros means that there is no type, which is an error.
        const std::size_t typePlace = record.content.find_last_not_of('\0');
        if (typePlace == std::string_view::npos) {
            return FailWithAlert(Alert::UnexpectedMessage);
        }
        record.type = static_cast<ContentType>(record.content[typePlace]);
        record.content = record.content.substr(0, typePlace);
    }
    return LogPacket(record.type, version, record.content, protectedCopy, false);
}

int TlsRecordLayer::RefuseRecord(const OpenedRecord& opened) {
    if (opened.isTooShortForTag) {
        return Fail(Alert::DecodeError, kShortAeadRecord);
    }
    SendFatalAlert(Alert::BadRecordMac);
    // Chosen without a branch: the alert has not left yet, and its delay must tell nothing.
    static constexpr Failure kFailures[] = {kBadRecordPadding, kBadRecordMac};
    return Fail(kFailures[opened.hasGoodPadding & 1]);
}

int TlsRecordLayer::WriteRecord(ContentType type, std::string_view content) {
    // A record of one byte first: its MAC makes the start of the next one unforeseeable, which
    // could else be used to guess at secrets in the content.
    if (type == ContentType::ApplicationData && content.size() > 1 && write_ != nullptr &&
        write_->ChainsRecords()) {
        RETURN_IF_ERROR(WriteRecords(type, content.substr(0, 1)));
        content.remove_prefix(1);
    }
    // A handler of the log may send too, so the log follows each record at once.
    const std::size_t step = logsPackets_ ? kMaxRecordContent : content.size();
    // Empty content sends no record. Without a log the step is the whole content, so this runs
    // once and WriteRecords does the splitting.
    for (std::size_t done = 0; done < content.size() && !hasStoppedWriting_; done += step) {
        RETURN_IF_ERROR(WriteRecords(type, content.substr(done, step)));
    }
    return 0;
}

// Straight into the queue, which grows once.
int TlsRecordLayer::WriteRecords(ContentType type, std::string_view content) {
    // The length after the header: the piece itself while records are plain, else what the cipher
    // state says it grows to. The total, the headers and the steps of `out` all use it, so Seal
    // has to fill exactly this much.
    const auto fragmentLength = [&](std::size_t done) {
        const std::size_t length = std::min(kMaxRecordContent, content.size() - done);
        return write_ == nullptr ? length : write_->FragmentLength(length);
    };
    std::size_t total = 0;
    for (std::size_t done = 0; done < content.size(); done += kMaxRecordContent) {
        total += kRecordHeaderLength + fragmentLength(done);
    }
    auto* const start = reinterpret_cast<std::uint8_t*>(owner_.Output().Extend(total));
    if (start == nullptr) {
        return kOutOfMemory.code;
    }
    // A protected TLS 1.3 record calls itself application data outside. Seal gets the true type,
    // to be hidden within.
    const bool hidesType = write_ != nullptr && IsTls13();
    std::uint8_t* out = start;
    for (std::size_t done = 0; done < content.size(); done += kMaxRecordContent) {
        const std::string_view piece = content.substr(done, kMaxRecordContent);
        WriteRecordHeader(hidesType ? ContentType::ApplicationData : type, HeaderVersion(),
                          fragmentLength(done), out);
        out += kRecordHeaderLength;
        if (write_ == nullptr) {
            std::copy(piece.begin(), piece.end(), out);
        } else {
            RETURN_IF_ERROR(write_->Seal(type, piece, out));
        }
        out += fragmentLength(done);
    }
    return LogPacket(type, HeaderVersion(), content,
                     write_ == nullptr ? std::string_view() : TextOf({start, total}), true);
}

// The header is two bytes with the top bit set and the length in the other fifteen: 46 bytes of
// message give 0x802E. This goes past the cipher state and the packet log. The temporary writer
// lives until the call has returned, so its view stays valid.
int TlsRecordLayer::WriteSsl2Record(std::string_view message) {
    return owner_.SendRecordData(
        TlsWriter().Number(0x8000 | message.size(), 2).Bytes(message).View());
}

int TlsRecordLayer::SendAlert(AlertLevel level, Alert description) {
    if (hasStoppedWriting_) {
        return 0;
    }
    // Set before the alert is written, so that a log handler which sends in turn finds writing
    // closed. The alert therefore goes directly to WriteRecords, because the loop in WriteRecord
    // would stop at this flag.
    hasStoppedWriting_ = level == AlertLevel::Fatal || description == Alert::CloseNotify;
    const char alert[] = {static_cast<char>(level), static_cast<char>(description)};
    return WriteRecords(ContentType::Alert, {alert, sizeof alert});
}

int TlsRecordLayer::LogPacket(ContentType type, TlsVersion version, std::string_view content,
                              std::string_view protectedRecord, bool isOutgoing) {
    if (!logsPackets_) {
        return 0;
    }
    // The log gets a plain record rebuilt from the opened type and content, whatever form was on
    // the wire.
    TlsWriter record;
    record.U8(static_cast<std::uint8_t>(type)).U16(version).Field(2, content);
    ByteString text;
    RETURN_IF_ERROR(DescribePacket(record.View(), protectedRecord, isOutgoing, text));
    owner_.Log(text.Data());
    return 0;
}

void TlsRecordLayer::SendFatalAlert(Alert alert) {
    // Without memory the peer only sees the close; the failure at hand is the one to report.
    (void)SendAlert(AlertLevel::Fatal, alert);
}

int TlsRecordLayer::Fail(Failure failure) {
    hasStoppedWriting_ = true;
    // The first failure wins. If code 5 is followed by code 7, the owner hears of 5 alone and both
    // calls return 5.
    if (failureCode_ == 0) {
        failureCode_ = failure.code;
        owner_.Fail(failure.code, failure.text);
    }
    return failureCode_;
}

int TlsRecordLayer::Fail(Alert alert, Failure failure) {
    // The alert has to go first, because Fail closes writing and SendAlert would then do nothing.
    SendFatalAlert(alert);
    return Fail(failure);
}

int TlsRecordLayer::FailWithAlert(Alert alert, std::string_view text) {
    SendFatalAlert(alert);
    if (!text.empty()) {
        Log(text);
    }
    // Owns the text while the owner is told, as a view need not end in the zero that c_str
    // promises.
    const std::string reason(text.empty() ? AlertName(alert, IsTls13()) : text);
    return Fail(Failure{kTlsHandshakeFailed, reason.c_str()});
}

int TlsRecordLayer::FailUnexpectedMessage(std::string_view name) {
    const std::string text(name);
    SendFatalAlert(Alert::UnexpectedMessage);
    Log("Unexpected " + text + " message received from peer. Aborting.");
    return Fail(Failure{kTlsHandshakeFailed, text.c_str()});
}
