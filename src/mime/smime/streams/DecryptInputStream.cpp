/*
 * Decrypts an enveloped message while it is read. The first Fill parses the recipients and the
 * algorithm, lets decryptor_ set up cipher_ and opens the content; each later one decrypts a
 * block. If the events return a stream for the content key, the whole ciphertext is first written
 * to it and checked, and decryption then reads it back from there. waiting_ tells which of the two
 * is the source.
 */
#include "mime/smime/streams/DecryptInputStream.h"

#include <algorithm>

#include "mime/cms/CmsErrors.h"
#include "mime/cms/CmsLog.h"
#include "mime/cms/CmsOids.h"

DecryptInputStream::DecryptInputStream(FilterInputStream& source, const DecryptOptions& options,
                                       bool reportOnly)
    : reader_(source),
      decryptor_(envelope_, options),
      events_(options.events),
      reportOnly_(reportOnly) {
    reader_.SetLogSink(options.log);
    SetLogSink(options.log);
}

int DecryptInputStream::BlankPadding() {
    blanksPadding_ = true;
    return AppendBlanks();  // the search for headers may have come to the end already
}

int DecryptInputStream::AppendBlanks() {
    // Three stripped bytes become three spaces, so the output is as long as it was with its
    // padding. Nothing is added unless BlankPadding was called.
    return Buffer().Append(std::string(blanksPadding_ ? cipher_.StrippedLength() : 0, ' '));
}

int DecryptInputStream::Fill() {
    const int code = started_ ? DecryptBlock() : Start();
    // Codes of the parsing, such as 446, go back as they are; a failure of the reader's own source
    // is relayed from it.
    return reader_.HasFailed() ? Relay(reader_, code) : code;
}

int DecryptInputStream::ReadEnvelope() {
    ByteString type;
    RETURN_IF_ERROR(reader_.OpenContentInfo(type));
    if (!type.Equals(Oid::kEnvelopedData)) {
        LogText(GetLogSink(), 2, {kNotEnvelopedData.text, type.View()}, "DECRYPT");
        return ReportFailure(kNotEnvelopedData.code, {kNotEnvelopedData.text, type.View()});
    }
    RETURN_IF_ERROR(reader_.OpenTypedContent(envelope_.version));
    RETURN_IF_ERROR(reader_.ForEachElement(
        DerTag::kSet, [this](std::string_view der) { return envelope_.AddRecipient(der); }));
    RETURN_IF_ERROR(reader_.OpenConstructed());
    RETURN_IF_ERROR(reader_.ReadOid(envelope_.contentType));
    // Leaves the reader just before the encrypted content, which Start opens next.
    return reader_.ReadAlgorithm(envelope_.contentEncryptionAlgorithm);
}

int DecryptInputStream::Start() {
    started_ = true;
    RETURN_IF_ERROR(ReadEnvelope());
    if (reportOnly_) {
        decryptor_.ReportRecipients();
        MarkEnd();
        return 0;
    }
    RETURN_IF_ERROR(Relay(decryptor_, decryptor_.InitDecryptor(cipher_)));
    RETURN_IF_ERROR(reader_.OpenContent(DerTag::Context(0)));
    return events_ == nullptr ? 0 : CheckKey();
}

// The key with the number that was decrypted to it. Zeros in front of that change nothing.
int DecryptInputStream::GetKeyCodes(std::size_t most, std::vector<ByteString>& codes) const {
    const auto& recipients = envelope_.recipientInfos;
    codes.clear();
    for (std::size_t index = 0; index < recipients.size() && codes.size() < most; ++index) {
        // Starts at the recipient that was used and wraps around: with three recipients and number
        // 1 used, the order is 1, 2, 0. The first is taken without asking IsOurs.
        const auto& recipient = recipients[(decryptor_.Recipient() + index) % recipients.size()];
        if (index == 0 || decryptor_.IsOurs(recipient)) {
            RETURN_IF_ERROR(cipher_.GetKeyCode(SignificantBytes(recipient.encryptedKey.View()),
                                               codes.emplace_back()));
        }
    }
    return 0;
}

// Even the time that it takes to refuse a text would tell something of it, once it is decrypted.
int DecryptInputStream::CheckKey() {
    std::vector<ByteString> keys;
    RETURN_IF_ERROR(GetKeyCodes(1, keys));
    HostStream* const known = events_->OnContentKey(keys[0]);
    if (known == nullptr) {
        return 0;
    }
    std::string_view block;
    do {
        RETURN_IF_ERROR(ReadCiphertext(block));
        if (known->Write(block.data(), std::ssize(block)) < 0) {
            return ReportFailure(kContentNotWritten);
        }
    } while (!block.empty());
    // The message must be complete and well formed before its ciphertext is judged. No block has
    // been decrypted yet, so a refusal below gives no content.
    RETURN_IF_ERROR(reader_.ExpectEnd());
    // Set only after the loop, because ReadCiphertext reads from waiting_ as soon as there is one.
    waiting_ = known;
    ByteString code;
    RETURN_IF_ERROR(cipher_.GetCiphertextCode(code));
    return events_->OnCiphertext(code) ? 0 : ReportFailure(kCannotDecrypt);
}

int DecryptInputStream::ReadCiphertext(std::string_view& block) {
    if (waiting_ == nullptr) {
        RETURN_IF_ERROR(reader_.ReadContent(block));
        // Done only for bytes from the message, so ciphertext that is read back does not enter the
        // code twice.
        cipher_.AddToCode(block);
        return 0;
    }
    RETURN_IF_ERROR(waitingBlock_.SetLength(kBlockSize));
    const std::int64_t count = waiting_->Read(waitingBlock_.Data(), kBlockSize);
    // A negative count would turn into an enormous size; it gives an empty block instead, and then
    // the failure.
    block = waitingBlock_.View().substr(0, static_cast<std::size_t>(std::max(count, {})));
    return count < 0 ? ReportFailure(kContentNotWritten) : 0;
}

int DecryptInputStream::DecryptBlock() {
    std::string_view block;
    RETURN_IF_ERROR(ReadCiphertext(block));
    // The buffer may still hold earlier output, and only the new bytes are to be logged.
    const std::size_t start = Buffer().View().size();
    if (!block.empty()) {
        RETURN_IF_ERROR(cipher_.Update(block, Buffer()));
    } else if (cipher_.Finish(Buffer()) != 0) {
        return ReportFailure(kCannotDecrypt);  // not whole blocks, which everybody can see
    }
    LogStageData(GetLogSink(), ".decrypt", Buffer().View().substr(start));
    if (!block.empty()) {
        return 0;
    }
    MarkEnd();
    // Has to follow Finish, which is what strips the padding.
    RETURN_IF_ERROR(AppendBlanks());
    // After CheckKey the elements are closed already, and this call finds none open.
    return reader_.ExpectEnd();
}
