// The operations of the processor, on MessageProtection and SmimeDecodeChain.
#include "mime/cms/AlgorithmNames.h"
#include "mime/cms/CmsErrors.h"
#include "mime/cms/ContentCipher.h"
#include "mime/smime/EntityHeaders.h"
#include "mime/smime/SmimeProcessor.h"

// Carries out the operations by copying the settings into a MessageProtection or a
// SmimeDecodeChain, running it, and taking back its results or its error. Protecting goes from the
// set-up methods through ProtectBytes, which pulls the whole result into memory. Decoding goes
// through SetUpChain, the chain's Process and TakeResults, which is reached only if Process
// succeeds. While a chain runs, its events come back to the processor, and chain_ lets a handler's
// choice of signer reach that chain.
int SmimeProcessor::Protect(SmimeOperation operation) {
    // Sign gives the signature alone, Encrypt the encryption alone, and SignAndEncrypt both.
    const ProtectionLayers layers{.encrypt = operation != SmimeOperation::Sign,
                                  .sign = operation != SmimeOperation::Encrypt,
                                  .base64 = applyB64Encoding};
    MessageProtection protection;
    RETURN_IF_ERROR(layers.sign ? SetUpSigning(protection) : 0);
    RETURN_IF_ERROR(layers.encrypt ? SetUpEncryption(protection) : 0);
    ByteString headers, body;
    RETURN_IF_ERROR(PrepareEntityHeaders(operation, headers));
    protection.transferEncodeInput = layers.sign && transferEncodeInput_;
    RETURN_IF_ERROR(ProtectBytes(protection, layers, includeInternalHeaders ? headers.View() : "",
                                 GetInputBuffer(), body));

    // A view into `protection`, taken after ProtectBytes has run.
    const std::string_view entityHeaders = protection.EntityHeaders().View();
    // An encryption alone with includeHeaders puts the headers only into the output and leaves
    // outputHeaders as it was.
    if (layers.sign || !includeHeaders) {
        RETURN_IF_ERROR(outputHeaders.Assign(entityHeaders));
    }
    RETURN_IF_ERROR(GetOutputBuffer().Assign(includeHeaders ? entityHeaders : ""));
    return GetOutputBuffer().AppendString(body);
}

int SmimeProcessor::SetUpSigning(MessageProtection& protection) {
    // A missing selection and a certificate that fails to load give the same error.
    if (!certificate.HasSelection() || protection.LoadSignerCertificate(certificate) != 0) {
        return ReportFailure(kNoSigningCertificate);
    }
    protection.binarySignature = !applyB64Encoding;
    protection.detachedSignature = detachedSignature;
    protection.includeSigningTime = generateSignatureTimestamp;
    protection.includeCertificates = includeCertificate;
    // Without the internal API these stay at the defaults of MessageProtection, whatever the
    // processor has set.
    if (useInternalSecurityApi) {
        protection.includeChain = includeChain;
        protection.usePss = usePss;
        protection.signerInfoType = signerInfoType;
    }
    return protection.SetSigningAlgorithm(signingHash.View());
}

int SmimeProcessor::SetUpEncryption(MessageProtection& protection) {
    if (recipients.Count() == 0) {
        return ReportFailure(kNoRecipients);
    }
    RETURN_IF_ERROR(protection.SetEncryptionAlgorithm(encryptionAlgorithm.View()));
    // Only RC2 takes its key length from a setting: rc2KeyBits of 40 gives 40, and 0 gives 128.
    if (encryptionAlgorithm.Equals(Oid::kRc2Cbc)) {
        protection.encryptionKeyBits = rc2KeyBits != 0 ? rc2KeyBits : ContentKeyBits(Oid::kRc2Cbc);
    }
    for (int i = 0; i < recipients.Count(); ++i) {
        // The first recipient that can't be added ends the operation, so no message goes out that
        // lacks one of them.
        const int code = recipients.AddTo(protection.recipientCerts, i);
        RETURN_IF_ERROR(ReportResultOf(*this, protection.recipientCerts, code));
    }
    if (!useInternalSecurityApi) {
        return 0;
    }
    protection.useOaep = useOaep;
    protection.recipientInfoType = recipientInfoType;
    RETURN_IF_ERROR(protection.oaepHash.AssignString(oaepRsaHashAlgorithm));
    RETURN_IF_ERROR(protection.oaepMaskHash.AssignString(oaepMgf1HashAlgorithm));
    return protection.oaepParams.AssignString(oaepParams);
}

// Appends to `body`, so callers pass an empty string, and not the one that holds `content`, whose
// address the input stream gets.
int SmimeProcessor::ProtectBytes(MessageProtection& protection, const ProtectionLayers& layers,
                                 std::string_view headers, const ByteString& content,
                                 ByteString& body) {
    auto input = std::make_unique<MemoryInputStream>();
    (void)input->SetSource(&content);
    std::unique_ptr<InputStream> output;
    const int code = protection.ProtectMessage(std::move(input), layers, headers, output);
    // Has to come before `output` is used, which is null until ProtectMessage sets it.
    RETURN_IF_ERROR(ReportResultOf(*this, protection, code));
    // Errors can still turn up while the result is read. They are reported from the stream, not
    // from `protection`.
    return ReportResultOf(*this, *output, AppendStreamToString(*output, body));
}

int SmimeProcessor::Decode(SmimeOperation operation) {
    SmimeDecodeChain chain;
    RETURN_IF_ERROR(SetUpChain(operation, chain));

    // The first line of a multipart body passes for a field if its boundary has a colon.
    EntityType given;
    RETURN_IF_ERROR(given.Parse(inputHeaders.View()));
    const std::string_view input = GetInputBuffer().View();
    const HeaderBlock block =
        includeHeaders || given.boundary.IsEmpty() ? SplitHeaders(input) : HeaderBlock{};
    // A copy, since handlers may change the input.
    BufferInputStream body;
    if (!body.SetData(input.data() + block.length, std::ssize(input.substr(block.length)))) {
        return ReportFailure(kOutOfMemory);
    }
    // A handler may run this processor again, so the outer chain is remembered. It is put back
    // before the result is checked, so that a failure can't leave chain_ pointing to a chain that
    // is gone.
    SmimeDecodeChain* const outer = std::exchange(chain_, &chain);
    // Headers found in the input take the place of inputHeaders, which count only if the input has
    // none or wasn't searched.
    const int code = chain.Process(block.length > 0 ? block.lines : inputHeaders.View(), body);
    chain_ = outer;
    RETURN_IF_ERROR(ReportResultOf(*this, chain, code));
    return TakeResults(chain);
}

int SmimeProcessor::SetUpChain(SmimeOperation operation, SmimeDecodeChain& chain) {
    chain.recipientReportOnly = operation == SmimeOperation::GetRecipientInfo;
    chain.signerInfoOnly = operation == SmimeOperation::GetSignerInfo;
    // DecryptAndVerify sets both flags. GetRecipientInfo only decrypts and GetSignerInfo only
    // verifies, so the two report flags must be set first.
    chain.decrypt = operation != SmimeOperation::VerifySignature && !chain.signerInfoOnly;
    chain.verify = operation != SmimeOperation::Decrypt && !chain.recipientReportOnly;
    chain.useRandomFilling = useRandomFilling;
    chain.requireOaep = requireOaep;
    chain.requirePss = requirePss;
    chain.keepTransferEncoding = !useInternalSecurityApi;
    chain.events = this;
    // A missing certificate is no error here; the chain then starts without one.
    if (chain.decrypt && certificate.HasSelection()) {
        RETURN_IF_ERROR(
            ReportResultOf(*this, chain.decryptionCerts, chain.decryptionCerts.Add(certificate)));
    }
    // Without a certificate in signerCertificate, signerCerts stays empty and no signer is
    // prescribed.
    if (chain.verify && signerCertificate.HasCertificate() &&
        chain.signerCerts.Add(signerCertificate.Store()) != 0) {
        return ReportFailure(kNoSigningCertificate);
    }
    return 0;
}

int SmimeProcessor::TakeResults(SmimeDecodeChain& chain) {
    const SmimeDecodeResult& result = chain.Result();
    if (chain.decrypt) {
        // Overwrites the setting, so a later encryption uses the algorithm of the message just
        // read.
        RETURN_IF_ERROR(SetEncryptionAlgorithm(
            ContentAlgorithmName(result.encryptionAlgorithm.View(), result.encryptionKeyBits)));
        RETURN_IF_ERROR(encryptionPaddingScheme.AssignString(result.encryptionPaddingScheme));
    }
    if (result.verified) {
        RETURN_IF_ERROR(signatureScheme.AssignString(result.signatureScheme));
        signerCertChain = result.signerCertChain;
        // The signer found is also the one that SetUpChain hands to the next verification, unless
        // the caller clears or replaces it.
        const int code = signerCertificate.LoadCertificate(result.signerCert.View());
        RETURN_IF_ERROR(ReportResultOf(*this, signerCertificate, code));
    }
    // The two reporting operations leave the output and its headers untouched.
    if (chain.recipientReportOnly || chain.signerInfoOnly) {
        return 0;
    }
    GetOutputBuffer() = std::move(chain.Output());
    return outputHeaders.AssignString(result.outputHeaders);
}

void SmimeProcessor::OnDecodeError(int code, const char* text) {
    RaiseEvent(kErrorEvent, code, text);
}

void SmimeProcessor::OnRecipientInfo(const char* issuer, const char* serialNumber,
                                     const char* subjectKeyId, const char* algorithm) {
    RaiseEvent(kRecipientInfoEvent, issuer, serialNumber, subjectKeyId, algorithm);
}

// Runs only inside Process, while chain_ is set. The event comes first because its handler may
// load signerCertificate. If that holds no certificate afterwards, the signers given to the chain
// before stay in force.
void SmimeProcessor::OnSignerCertInfo(const char* issuer, const char* serialNumber,
                                      const char* subjectKeyId, const ByteString& found) {
    RaiseEvent(kSignerCertInfoEvent, issuer, serialNumber, subjectKeyId, found);
    if (signerCertificate.HasCertificate()) {
        // The one that the handler chose replaces the one before. If it fails to load, its entry
        // stays empty, and nothing verifies.
        chain_->signerCerts.Clear();
        (void)chain_->signerCerts.Add(signerCertificate.Store());
    }
}
