#include "mime/smime/streams/DecryptInputStream.h"

#include "mime/cms/CmsErrors.h"
#include "mime/cms/CmsLog.h"
#include "mime/cms/CmsOids.h"

DecryptInputStream::DecryptInputStream(FilterInputStream& source, const DecryptOptions& options,
                                       bool reportOnly)
    : reader_(source), decryptor_(envelope_, options), reportOnly_(reportOnly) {
    reader_.SetLogSink(options.log);
    SetLogSink(options.log);
}

int DecryptInputStream::BlankPadding() {
    blanksPadding_ = true;
    return AppendBlanks();  // the search for headers may have come to the end already
}

int DecryptInputStream::AppendBlanks() {
    return Buffer().Append(std::string(blanksPadding_ ? cipher_.StrippedLength() : 0, ' '));
}

int DecryptInputStream::Fill() {
    const int code = started_ ? DecryptBlock() : Start();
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
    return reader_.OpenContent(DerTag::Context(0));
}

int DecryptInputStream::DecryptBlock() {
    std::string_view block;
    RETURN_IF_ERROR(reader_.ReadContent(block));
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
    RETURN_IF_ERROR(AppendBlanks());
    return reader_.ExpectEnd();
}
