/*
 * Stacks one pull stream for each layer of protection on top of the message; the headers found
 * inside a layer decide whether another goes on top. ReadContent then pulls the content through
 * the whole stack to the sink or the output. After that the stages are drained, so that late
 * checks still happen, and only then are the results copied and judged. All state of one message
 * lives in one Layers object, and Process moves its result and output into the members only on
 * success. When decryption was involved and no signature has verified, failures other than a
 * refusal by the sink go through HideCause.
 */
#include "mime/smime/SmimeDecodeChain.h"

#include "mime/cms/AlgorithmNames.h"
#include "mime/cms/CmsErrors.h"
#include "mime/cms/CmsLog.h"
#include "mime/smime/streams/DecryptInputStream.h"
#include "mime/smime/streams/MicHashStream.h"
#include "mime/smime/streams/SmimeReadStream.h"
#include "mime/smime/streams/SmimeVerifyStream.h"
#include "runtime/text/TextHelpers.h"

// The stages of one message, and the entity that the top one gives.
struct SmimeDecodeChain::Layers {
    // The stages are declared from the bottom up, so that those on top, which read from the ones
    // below, are destroyed first. `stages` points into this object, so it has to stay where it was
    // created.
    PassThroughStream message;
    std::optional<DecryptInputStream> decryption;
    std::optional<SmimeReadStream> outerDecompression;
    std::optional<SmimeVerifyStream> verification;
    std::optional<SmimeReadStream> innerDecompression;
    std::vector<FilterInputStream*> stages{&message};  // from the bottom up

    ByteString headers;
    std::size_t headerLength = 0;  // of the block that the top stage has yet to give
    EntityType type;
    ByteString micalg;
    // Handlers see an empty result until the message has passed.
    SmimeDecodeResult result;
    ByteString output;
    // Set just before the sink is told the headers, so that HandOutRest does not tell it a second
    // time.
    bool isHandedOut = false;

    FilterInputStream& Top() { return *stages.back(); }
    bool IsVerified() const { return verification && verification->Verified(); }
    // For the next layer to read.
    FilterInputStream& Body() {
        // The headers were only peeked at and still stand in the stream. The exchange leaves 0, so
        // that a second call does not skip content.
        Top().Consume(std::exchange(headerLength, 0));
        return Top();
    }
    // Before a layer is put on top.
    int HidePadding() {
        // Only the decryption has padding to blank, and only while it is the top stage. In other
        // cases this does nothing and gives 0.
        return decryption && &Top() == &*decryption ? decryption->BlankPadding() : 0;
    }
};

namespace {

int AssignBase64(const ByteString& bytes, ByteString& text) {
    text.Clear();
    return text.AppendBase64(bytes.Data(), bytes.Length());
}

// Reads the bytes instead of consuming them, so that they pass through the stream, which in
// ReadContent is the one that hashes. One Read may give fewer than asked for, so it repeats; an
// end before `length` bytes gives kDerMissing.
int SkipBytes(InputStream& stream, std::size_t length) {
    std::string dropped(length, '\0');
    for (auto left = static_cast<std::int64_t>(length); left > 0;) {
        std::int64_t count = left;
        RETURN_IF_ERROR(stream.Read(dropped.data(), count));
        RETURN_IF_ERROR(count > 0 ? 0 : kDerMissing);
        left -= count;
    }
    return 0;
}

int TakeSignature(const VerifiedSignature& signature, std::string_view micalg,
                  SmimeDecodeResult& result) {
    result.verified = true;
    result.micAlgorithm = signature.digest->id;
    result.signerCertWasSupplied = signature.certificateWasSupplied;
    result.signerCertChain = signature.signerCertChain;
    RETURN_IF_ERROR(result.mic.AssignString(signature.contentDigest));
    RETURN_IF_ERROR(result.signerCert.AssignString(signature.certificate->encoded));
    RETURN_IF_ERROR(result.signatureScheme.Assign(SignatureSchemeName(signature.isPss)));
    RETURN_IF_ERROR(result.signingTime.AssignString(signature.signingTime));
    RETURN_IF_ERROR(result.smimeCapabilities.AssignString(signature.smimeCapabilities));
    // Nobody signs the micalg, so it counts only as a spelling of what was signed.
    const bool isTrue = micalg.empty() || MicAlgorithmFromName(micalg) == signature.digest->id;
    // A micalg that says SHA-1 over a SHA-256 signature is replaced by the name of the signer's
    // digest.
    return result.signatureAlgorithms.Assign(isTrue ? OidToAlgorithmName(micalg)
                                                    : signature.digest->name);
}

}  // namespace

void SmimeDecodeChain::SetProtectionChecks(bool detect, bool needsEncryption, bool needsSignature) {
    autoDetect = detect;
    requireEncryption = needsEncryption;
    requireSignature = needsSignature;
}

int SmimeDecodeChain::MicBase64(ByteString& text) const {
    return AssignBase64(result_.mic, text);
}

int SmimeDecodeChain::SignerCertBase64(ByteString& text) const {
    return AssignBase64(result_.signerCert, text);
}

int SmimeDecodeChain::Process(std::string_view headers, InputStream& body) {
    const auto layers = std::make_unique<Layers>();
    RETURN_IF_ERROR(layers->headers.Assign(headers));
    layers->message.SetSource(&body, false);
    result_ = {};
    output_.Clear();
    // Empties the error text as well, because further down an empty text means that the failing
    // step has reported none.
    ReportFailure(0, "");

    int code = Decode(*layers);
    opened_.reset();  // a handler may have had another message read
    // Runs after a failure too, if the signature had verified before it, so that Opened is filled
    // in that case. A failure of the call takes the place of `code`.
    if (layers->decryption && layers->IsVerified()) {
        code = TakeOpenedText(*layers, code);
    }
    if (code == 0) {
        result_ = std::move(layers->result);
        output_ = std::move(layers->output);
        return 0;
    }
    // A refusal by the sink keeps its own code, since it comes from the host and not from the
    // message.
    if (layers->decryption && !layers->IsVerified() && code != kContentNotWritten.code) {
        code = HideCause(*layers, code);
    }
    // Cleared once more, because a handler may have had another message read with this object
    // since the start.
    result_ = {};
    output_.Clear();
    // Some steps return a bare code without a text. Running out of memory then gets its own text
    // and other codes that of a malformed message; the code itself is kept.
    if (IsEmptyStr(LastErrorText())) {
        SetErrorText(code == kOutOfMemory.code ? kOutOfMemory.text : kMessageMalformed.text);
    }
    SetLastErrorCode(code);
    return code;
}

// Gives the code again, unless the envelope has a flaw: everybody can see that, so it comes first.
int SmimeDecodeChain::TakeOpenedText(Layers& layers, int code) {
    DecryptInputStream& decryption = *layers.decryption;
    // Reads the encryption to its end first, as the signed content can stop before it. An error
    // here or below returns at once and so replaces `code`.
    RETURN_IF_ERROR(ReportResultOf(*this, decryption, decryption.Drain()));
    const VerifiedSignature& signature = *layers.verification->Verified();
    const std::string_view mic = signature.contentDigest.View();
    // Built on the side and moved at the end, so that a failure on the way leaves opened_ unset.
    OpenedText opened;
    RETURN_IF_ERROR(decryption.GetKeyCodes(OpenedText::kMostKeys, opened.keys));
    RETURN_IF_ERROR(decryption.GetCipher().GetCiphertextCode(opened.ciphertext));
    RETURN_IF_ERROR(opened.mic.Assign(mic));
    RETURN_IF_ERROR(signature.certificateWasSupplied
                        ? 0
                        : opened.ownSigner.AssignString(signature.certificate->encoded));
    opened_ = std::move(opened);
    return code;
}

// Whoever learns why decrypted bytes were refused can have a captured message decrypted, block by
// block. So all such failures are one, and only the owner hears the cause.
int SmimeDecodeChain::HideCause(Layers& layers, int code) {
    // A copy, because reading the rest can replace the text of the last error.
    const std::string cause = LastErrorText();
    // How far the layers above have read depends on the decrypted bytes. Neither the time may tell
    // it, nor which flaws of the envelope were come upon, which everybody can see.
    RETURN_IF_ERROR(HandOutRest(layers));
    // The owner hears nothing if the cause was the general failure itself, as that would add no
    // news.
    if (events != nullptr && cause != kCannotDecrypt.text) {
        events->OnDecodeError(code, cause.c_str());
    }
    return ReportFailure(kCannotDecrypt);
}

int SmimeDecodeChain::HandOutRest(Layers& layers) {
    // The failure may have come before ReadContent, so the sink gets its call of OnHeaders here,
    // with no headers. Its answer is ignored, for the rest is to be read in any case.
    if (contentSink != nullptr && !layers.isHandedOut) {
        (void)contentSink->OnHeaders("");
    }
    // Reads what the decryption has yet to give. The digest is not looked at afterwards; without a
    // sink the bytes gather in `dropped` and go away with it.
    MicHashStream rest;
    ByteString dropped;
    RETURN_IF_ERROR(rest.Init(&*layers.decryption, "", MicAlgorithm::Sha256, false));
    return HandOut(rest, dropped);
}

int SmimeDecodeChain::Decode(Layers& layers) {
    RETURN_IF_ERROR(layers.type.Parse(layers.headers.View()));
    const bool decrypts = decrypt || (autoDetect && layers.type.kind == EntityKind::Enveloped);
    // Settled by the headers and the settings alone, so this fails before the body is read.
    if (requireEncryption && (!decrypts || recipientReportOnly)) {
        return ReportFailure(kEncryptionExpected);
    }
    RETURN_IF_ERROR(decrypts ? OpenDecryption(layers) : 0);
    // Called here and again above the signature. Each call goes by the type that the layer before
    // it has left in `layers.type`, and does nothing unless that is a compressed one.
    RETURN_IF_ERROR(OpenDecompression(layers));

    // Worked out only now, because the layers opened so far have replaced the type by that of the
    // entity inside. With autoDetect, an enveloped message that holds a multipart/signed one is
    // seen as signed here, though its outer headers say nothing of it.
    const bool isSigned = layers.type.kind == EntityKind::SignedData ||
                          layers.type.kind == EntityKind::MultipartSigned;
    if (verify || (autoDetect && isSigned)) {
        RETURN_IF_ERROR(OpenVerification(layers));
        RETURN_IF_ERROR(OpenDecompression(layers));
    }
    // Here only the lack of a signature layer can be told, or that it was merely to report.
    // Whether the signature is good is known after the content, and left to Judge.
    if (requireSignature && (!layers.verification || signerInfoOnly)) {
        return ReportFailure(kSignatureExpected);
    }
    // Bad base64 is told last: under a broken signature it would say something of decrypted bytes.
    constexpr Failure kNotBase64 = StrictBase64InputStream::kNotBase64;
    const int read = ReadContent(layers);
    // This one code is set aside until the end of Decode, where it is reported if nothing else has
    // failed. ReadContent has stopped early then, and the drains below read what it left.
    RETURN_IF_ERROR(read == kNotBase64.code ? 0 : read);
    // A stage stops at its own last element, and the check of a signature below it comes later.
    for (auto stage = layers.stages.rbegin(); stage != layers.stages.rend(); ++stage) {
        // Goes from the top down, because draining a stage still reads from those under it.
        RETURN_IF_ERROR(ReportResultOf(*this, **stage, (*stage)->Drain()));
    }
    // Sets `result.verified`, on which Judge decides, so the two cannot change places.
    RETURN_IF_ERROR(TakeResults(layers));
    RETURN_IF_ERROR(Judge(layers));
    return read == 0 ? 0 : ReportFailure(kNotBase64);
}

int SmimeDecodeChain::OpenDecryption(Layers& layers) {
    LogText(log, 1, {"Beginning decryption"});
    const DecryptOptions options{&decryptionCerts, requireOaep, useRandomFilling, events, log};
    // Body runs before push_back, so the new stage reads from the one that was on top until now.
    // The same holds for the other two layers.
    layers.stages.push_back(
        &layers.decryption.emplace(layers.Body(), options, recipientReportOnly));
    // Saved before EnterEntity, which fills `layers.headers` with those found inside.
    layers.result.encryptedHeaders = std::move(layers.headers);
    RETURN_IF_ERROR(EnterEntity(layers));
    LogText(log, 1, {"Finished decrypting"});
    return 0;
}

int SmimeDecodeChain::OpenDecompression(Layers& layers) {
    if (layers.type.kind != EntityKind::Compressed) {
        return 0;
    }
    LogText(log, 1, {"Beginning decompression"});
    RETURN_IF_ERROR(layers.HidePadding());
    // Below a signature the outer slot is used, above it the inner one. So the second
    // decompression cannot replace a stage from which the verification still reads.
    auto& stage = layers.verification ? layers.innerDecompression : layers.outerDecompression;
    layers.stages.push_back(&stage.emplace(layers.Body()));
    // The exchange tells whether another decompression came before. In a message that is
    // compressed, signed and compressed inside, the first call finds false and sets the flag; the
    // second finds true and is limited by the message.
    if (std::exchange(layers.result.decompressed, true)) {
        stage->LimitBy(layers.message);
    }
    layers.result.compressedHeaders = std::move(layers.headers);
    RETURN_IF_ERROR(EnterEntity(layers));
    LogText(log, 1, {"Finished decompressing"});
    return 0;
}

int SmimeDecodeChain::OpenVerification(Layers& layers) {
    LogText(log, 1, {"Beginning verification"});
    // Without headers from the host, those at the start of the body take their place, and with
    // them the type that the verification is given below.
    if (layers.headers.IsEmpty()) {
        RETURN_IF_ERROR(EnterEntity(layers));  // they may lead the body
    }
    RETURN_IF_ERROR(layers.HidePadding());
    const SmimeVerifyStream::Options options{
        {&signerCerts, requirePss, requireSignedAttributes, events, log},
        acceptAnyHashAlgorithm,
        normalizeMic,
        signerInfoOnly};
    layers.stages.push_back(&layers.verification.emplace(layers.Body(), layers.type, options));
    // Kept aside, since EnterEntity overwrites the type with that of the signed entity, while
    // TakeSignature needs the micalg at the very end.
    layers.micalg = std::move(layers.type.micalg);
    layers.result.signedHeaders = std::move(layers.headers);
    const bool isPart = layers.type.kind == EntityKind::MultipartSigned;
    RETURN_IF_ERROR(EnterEntity(layers, isPart ? PeekPartHeaders : PeekHeaders));
    LogText(log, 1, {"Finished verifying"});
    return 0;
}

// The headers around a layer are not protected by it, so none of them speak for what is inside.
int SmimeDecodeChain::EnterEntity(Layers& layers, HeaderPeek peek) {
    HeaderBlock block;
    RETURN_IF_ERROR(ReportResultOf(*this, layers.Top(), peek(layers.Top(), block)));
    // The headers are only peeked at. The length is kept so that Body, or ReadContent after the
    // last layer, can step over them.
    layers.headerLength = block.length;
    RETURN_IF_ERROR(layers.headers.Assign(block.lines));
    return layers.type.Parse(layers.headers.View());
}

int SmimeDecodeChain::ReadContent(Layers& layers) {
    SmimeDecodeResult& result = layers.result;
    layers.isHandedOut = true;
    if (contentSink != nullptr && contentSink->OnHeaders(layers.headers.View()) != 0) {
        return ReportFailure(kContentNotWritten);
    }
    const bool isOpened = (layers.decryption && !recipientReportOnly) || result.decompressed;
    // Only what came out of a decryption or decompression gets the unsigned digest. A verified
    // signature brings its own in TakeSignature, and an entity without any layer has none.
    result.micAlgorithm =
        isOpened && !layers.verification ? unsignedMicAlgorithm : MicAlgorithm::None;
    MicHashStream entity;
    const int code = entity.Init(&layers.Top(), "", result.micAlgorithm, false);
    RETURN_IF_ERROR(ReportResultOf(*this, entity, code));
    // The headers go through the hashing stream, so that the digest covers them, but they are not
    // handed out as content.
    RETURN_IF_ERROR(ReportResultOf(*this, entity, SkipBytes(entity, layers.headerLength)));

    // Binary gets no decoder below, so with keepTransferEncoding the content is handed out as it
    // came.
    const TransferEncoding encoding =
        keepTransferEncoding ? TransferEncoding::Binary : TransferEncodingOf(layers.headers.View());
    std::unique_ptr<CodecInputStream> decoder;
    if (encoding == TransferEncoding::Base64) {
        LogText(log, 2, {"The encapsulated message is Base64 encoded"});
        if (strictBase64) {
            decoder = std::make_unique<StrictBase64InputStream>();
        } else {
            decoder = std::make_unique<SmimeInputStream>();
        }
    } else if (encoding == TransferEncoding::QuotedPrintable) {
        LogText(log, 2, {"The encapsulated message is quoted-printable encoded"});
        decoder = std::make_unique<QpDecodeInputStream>();
    }
    if (decoder != nullptr) {
        // The decoder sits above the hashing stream, so the digest is that of the bytes before
        // transfer decoding.
        decoder->SetSource(&entity, false);
    }
    RETURN_IF_ERROR(decoder != nullptr ? HandOut(*decoder, layers.output)
                                       : HandOut(entity, layers.output));
    result.outputHeaders = std::move(layers.headers);
    // The digest is complete only now, as HandOut gives 0 only once the content has ended. A
    // verified signature puts its own digest here later.
    return result.mic.Assign(entity.GetDigest());
}

int SmimeDecodeChain::HandOut(InputStream& content, ByteString& output) {
    const bool logs = logOutputData && log != nullptr && log->GetLogLevel() > 0;
    ByteString block;
    RETURN_IF_ERROR(block.SetLength(FilterInputStream::kBlockSize));
    while (true) {
        // Goes in as the room in the block and comes back as the number of bytes read; 0 is the
        // end.
        std::int64_t count = block.Length();
        RETURN_IF_ERROR(ReportResultOf(*this, content, content.Read(block.Data(), count)));
        if (count <= 0) {
            return 0;
        }
        if (logs) {
            log->LogData(".dat", block.Data(), static_cast<int>(count));
        }
        // Only the first `count` bytes belong to this read; behind them the block may hold bytes
        // of an earlier one.
        RETURN_IF_ERROR(
            AppendOutput(block.View().substr(0, static_cast<std::size_t>(count)), output));
    }
}

int SmimeDecodeChain::AppendOutput(std::string_view block, ByteString& output) {
    if (contentSink == nullptr) {
        return output.Append(block);
    }
    return contentSink->OnContent(block) == 0 ? 0 : ReportFailure(kContentNotWritten);
}

int SmimeDecodeChain::TakeResults(Layers& layers) {
    SmimeDecodeResult& result = layers.result;
    if (layers.decryption) {
        const CmsDecryptor& decryptor = layers.decryption->Decryptor();
        result.decrypted = !recipientReportOnly;
        result.encryptionKeyBits = decryptor.KeyBits();
        RETURN_IF_ERROR(result.encryptionAlgorithm.AssignString(
            layers.decryption->Envelope().contentEncryptionAlgorithm.oid));
        // With recipientReportOnly the scheme is left empty, while the algorithm and the key size
        // above are still given.
        RETURN_IF_ERROR(result.encryptionPaddingScheme.Assign(
            result.decrypted ? EncryptionPaddingSchemeName(decryptor.IsOaep()) : ""));
    }
    // A verification without a verified signature leaves `result.verified` false, and Judge
    // decides what that means.
    if (layers.verification && layers.verification->Verified()) {
        return TakeSignature(*layers.verification->Verified(), layers.micalg.View(), result);
    }
    return 0;
}

int SmimeDecodeChain::Judge(Layers& layers) {
    if (layers.result.verified) {
        return CheckRequiredSignatureAlgorithms(layers.result.signatureAlgorithms.View());
    }
    if (requireSignature) {
        return ReportFailure(kSignatureExpected);
    }
    // Last of all, and never under a good signature: an answer that depends on the padding of a
    // captured message lets a stranger decrypt it.
    return layers.decryption && layers.decryption->IsSuspect() ? ReportFailure(kCannotDecrypt) : 0;
}

int SmimeDecodeChain::CheckRequiredSignatureAlgorithms(std::string_view used) {
    if (requiredSignatureAlgorithms.IsEmpty()) {
        return 0;
    }
    PackedStringList names;
    RETURN_IF_ERROR(SplitTrimmed(requiredSignatureAlgorithms.Data(), ",", names));
    for (const std::string_view name : names) {
        // One match is enough, and names are compared by their identifiers, so that two spellings
        // of one algorithm agree. With "SHA1,SHA256" required and SHA256 used, the second name
        // matches. An empty `used` matches nothing and ends in the failure below.
        if (!used.empty() && AlgorithmNameToOid(name) == AlgorithmNameToOid(used)) {
            return 0;
        }
    }
    return ReportFailure(kCmsUnknownAlgorithm, {"The required signature algorithms are: ",
                                                requiredSignatureAlgorithms.View(),
                                                " , but the signature algorithms is: ", used});
}
