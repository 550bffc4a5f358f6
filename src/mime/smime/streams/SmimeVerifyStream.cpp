/*
 * Passes signed content on while hashing it, then checks the signature. Each Fill does one step of
 * a state machine. A multipart goes from Start through FirstPart, and its signature part is then
 * parsed by the same code as a bare SignedData, through Content, if there is any, to Signers and
 * Check. The digests must be chosen before the first content byte passes, since nothing is read
 * twice.
 */
#include "mime/smime/streams/SmimeVerifyStream.h"

#include "mime/cms/CmsErrors.h"
#include "mime/cms/CmsLog.h"
#include "mime/cms/CmsOids.h"

namespace {

constexpr Failure kBadPemSignature{kCmsBadPem, "Unable to verify signature: Invalid PEM data."};

}  // namespace

// An empty boundary means that the source is itself a SignedData. Otherwise the initializer of
// reader_ creates parts_ and reads from it, so parts_ must stay declared ahead of reader_.
SmimeVerifyStream::SmimeVerifyStream(FilterInputStream& source, const EntityType& type,
                                     const Options& options)
    : options_(options),
      announcedDigest_(options.acceptAnyHashAlgorithm ? MicAlgorithm::None
                                                      : MicAlgorithmFromName(type.micalg.View())),
      reader_(type.boundary.IsEmpty() ? source : parts_.emplace(source, type.boundary.View())) {
    SetLogSink(options.log);
    LogOutputAs(".verify");
    if (parts_) {
        LogText(options.log, 1, {"Input message boundary:  --", type.boundary.View()}, "VERIFY");
    } else {
        reader_.SetLogSink(options.log);
    }
}

int SmimeVerifyStream::Fill() {
    if (state_ == State::Check) {
        return Check();
    }
    if (parts_ && state_ == State::Start) {
        return StartMultipart();
    }
    // Content and Signers lead to the parser in both forms; Start does so only without parts.
    return state_ == State::FirstPart ? PassFirstPart()
                                      : ReportReaderFailure(ParseSignedDataStream());
}

int SmimeVerifyStream::StartMultipart() {
    const DigestRow* digest = FindDigest(announcedDigest_);
    // The signature names its algorithm only behind the content. So if the announced name gives no
    // digest, or any algorithm is accepted, all of them are computed.
    RETURN_IF_ERROR(digest == nullptr ? digests_.AddAll() : digests_.Add(*digest));
    state_ = State::FirstPart;
    RETURN_IF_ERROR(Relay(*parts_, parts_->NextPart()));
    HeaderBlock block;
    // Only peeked at: the headers of the first part are signed with it, so PassFirstPart must
    // still take and hash them.
    RETURN_IF_ERROR(Relay(*parts_, PeekPartHeaders(*parts_, block)));
    if (options_.normalizeLineEndings || MayChangeLineEnds(block.lines)) {
        // Has to come before the first HashContent, or the text form would lack the start of the
        // content.
        digests_.AddTextForm();
    }
    return 0;
}

int SmimeVerifyStream::PassFirstPart() {
    std::string_view block;
    RETURN_IF_ERROR(Relay(*parts_, parts_->Take(block)));
    // An empty block is the end of the first part. The headers of the signature part are consumed,
    // unlike those of the first, so that the reader starts at its body.
    if (block.empty()) {
        HeaderBlock headers;
        RETURN_IF_ERROR(Relay(*parts_, parts_->NextPart()));
        RETURN_IF_ERROR(Relay(*parts_, PeekPartHeaders(*parts_, headers)));
        parts_->Consume(headers.length);
        return ReportReaderFailure(ReadLeadingFields());
    }
    RETURN_IF_ERROR(digests_.HashContent(block));
    return Buffer().Append(block);
}

int SmimeVerifyStream::ParseSignedDataStream() {
    if (state_ == State::Start) {
        return ReadLeadingFields();
    }
    return state_ == State::Content ? PassContent() : ReadTrailingFields();
}

int SmimeVerifyStream::ReadLeadingFields() {
    ByteString type;
    RETURN_IF_ERROR(reader_.OpenContentInfo(type));
    if (!type.Equals(Oid::kSignedData)) {
        return ReportFailure(kUnexpectedMessageType);
    }
    std::vector<AlgorithmIdentifier>& algorithms = signedData_.digestAlgorithms;
    RETURN_IF_ERROR(reader_.OpenTypedContent(signedData_.version));
    RETURN_IF_ERROR(reader_.ForEachElement(DerTag::kSet, [&](std::string_view der) {
        return algorithms.emplace_back().ParseDer(der);
    }));
    // Here the algorithms stand ahead of the content, so one digest will do. Only the first one
    // listed is used; if it is unknown, no digest is added and the parsing goes on.
    if (!parts_ && !algorithms.empty()) {
        const DigestRow* digest = FindSignedDataDigest(algorithms.front().oid.View());
        RETURN_IF_ERROR(digest == nullptr ? 0 : digests_.Add(*digest));
    }
    RETURN_IF_ERROR(reader_.OpenConstructed());
    RETURN_IF_ERROR(reader_.ReadOid(signedData_.contentType));
    int tag = BerInputStream::kNoElement;
    RETURN_IF_ERROR(reader_.PeekTag(tag));
    // No content inside is the usual form in a multipart. Nothing was opened, so PassContent and
    // its CloseElement are skipped.
    if (tag == BerInputStream::kNoElement) {
        state_ = State::Signers;
        return 0;
    }
    state_ = State::Content;
    RETURN_IF_ERROR(reader_.OpenConstructed(DerTag::ContextConstructed(0)));
    return reader_.OpenContent();
}

int SmimeVerifyStream::PassContent() {
    std::string_view block;
    RETURN_IF_ERROR(reader_.ReadContent(block));
    if (block.empty()) {
        state_ = State::Signers;
        // Closes the explicit tag around the content; ReadTrailingFields closes the content info
        // around that. A signature without content needs only the second.
        return reader_.CloseElement();
    }
    if (parts_) {
        return 0;  // only the first part is content, whatever the signature carries
    }
    RETURN_IF_ERROR(digests_.HashContent(block));
    return Buffer().Append(block);
}

int SmimeVerifyStream::ReadTrailingFields() {
    int tag = BerInputStream::kNoElement;
    RETURN_IF_ERROR(reader_.CloseElement());
    RETURN_IF_ERROR(reader_.PeekTag(tag));
    if (tag == CmsSignedData::kCertificatesTag) {
        RETURN_IF_ERROR(
            reader_.ForEachElement(CmsSignedData::kCertificatesTag, [this](std::string_view der) {
                return signedData_.certificates.emplace_back().Parse(der);
            }));
        RETURN_IF_ERROR(reader_.PeekTag(tag));
    }
    // Revocation lists are stepped over and not kept.
    RETURN_IF_ERROR(tag == CmsSignedData::kCrlsTag ? reader_.SkipElement() : 0);
    std::vector<CmsSignerInfo>& signers = signedData_.signerInfos;
    RETURN_IF_ERROR(reader_.ForEachElement(DerTag::kSet, [&](std::string_view der) {
        // Tested before the vector grows: 256 signers are parsed, and the next one is refused.
        return signers.size() == kMostSigners ? reader_.RefuseSize()
                                              : signers.emplace_back().Parse(der);
    }));
    state_ = State::Check;
    return reader_.ExpectEnd();
}

int SmimeVerifyStream::ReportReaderFailure(int code) {
    // A failure of the stream itself keeps its own text, apart from bad PEM. What remains are
    // failures of parsing: malformed or missing elements are reported as not being a signature,
    // unless a limit was the cause, and other codes pass unchanged.
    if (reader_.HasFailed()) {
        return code == kCmsBadPem ? ReportFailure(kBadPemSignature) : Relay(reader_, code);
    }
    const bool isMalformed = code == kDerMalformed || code == kDerMissing;
    return isMalformed && !reader_.IsBeyondLimits() ? ReportFailure(kNotPkcs7Signature) : code;
}

int SmimeVerifyStream::Check() {
    // Marking the end first is harmless to a failed check: the base stores the code that Fill
    // returns, and Peek reports it instead of the end.
    MarkEnd();
    CmsVerifier verifier(signedData_, options_);
    if (options_.signerInfoOnly) {
        // Nothing is checked in this mode, so success leaves Verified empty.
        verifier.ReportSignerCertificates();
        return 0;
    }
    RETURN_IF_ERROR(digests_.FinishDigests());
    return Relay(verifier, verifier.CmsVerifySignedData(digests_, verified_));
}
