/*
 * Gives hosts access by name to the receiver's options and to what it has learned of the current
 * request. Most rows of the table lead straight to a member of options_ or request_; the others
 * name a Config method, which serves reading and writing alike and tells them apart by isQuery.
 * Those methods exist where a plain field would not do: where a value is derived, where two places
 * may hold it, or where a write must also inform the handling of partner profiles. What belongs to
 * a request can change with the next Parse, while options mostly stay until the host or a profile
 * changes them.
 */
#include "as2/receiver/AS2Receiver.h"
#include "as2/receiver/payload/PayloadDecoder.h"
#include "runtime/SettingTable.h"

// The rows hold pointers to members and no values, so one table serves all receivers, and a row is
// applied to the object whose setting is read or written.
const SettingTable& AS2Receiver::GetSettingTable() const {
    using Self = AS2Receiver;
    using Options = ReceiverOptions;
    using Record = IncomingRequest;
    // The first step of a path to a member; a row adds the next one. With &Options::usePss, for
    // instance, the path ends at options_.usePss.
    constexpr auto kOptions = &Self::options_;
    constexpr auto kRequest = &Self::request_;
    // A step in between, for rows that go three levels deep: kRequest, kSeen and
    // &Protection::encryptionType lead to request_.protection.encryptionType. ProcessPayload fills
    // that record from the decoder once the payload has passed its checks.
    constexpr auto kSeen = &Record::protection;
    constexpr const char* kStored = "Only stored";
    // Two names may lead to one field, as AS2Version and AS2VersionOutgoing do, or ResponseSubject
    // and SMTPSubject. A write under either name then shows under both, so their defaults should
    // stay equal. The last text in a row is its description; a change in what a setting does must
    // be carried over there by hand.
    static constexpr SettingRow kRows[] = {
        FlagSetting<kOptions, &Options::acceptAnyHashAlgorithm>(
            "AcceptAnyHashAlgorithm", "0",
            "The micalg of a signed message need not name the digest of its signature"),
        FunctionSetting<&Self::ConfigAcceptAnyServerCert>(
            "AcceptAnyServerCert", "0",
            "Only stored; accept a certificate in SSLServerAuthentication"),
        FunctionSetting<&Self::ConfigAcceptAnyServerCert>("AcceptAnySSLServerCert", "0",
                                                          "The same as AcceptAnyServerCert"),
        FlagSetting<kOptions, &Options::acceptBareSignatures>(
            "AcceptBareSignatures", "0",
            "Also takes signatures without signed attributes: whatever else the partner's key "
            "signs, as in TLS, can then pass for his message"),
        FieldSetting<kOptions, &Options::as2Version>("AS2Version", "1.2",
                                                     "AS2-Version of receipts"),
        FieldSetting<kRequest, &Record::as2Version>("AS2VersionIncoming", kReadOnly,
                                                    "AS2-Version of the request"),
        FieldSetting<kOptions, &Options::as2Version>("AS2VersionOutgoing", "1.2",
                                                     "The same as AS2Version"),
        FlagSetting<kOptions, &Options::assumeEncrypted>("AssumeEncrypted", "0", kStored),
        FlagSetting<kOptions, &Options::assumeSigned>("AssumeSigned", "0", kStored),
        FlagSetting<kOptions, &Options::asyncMdnClientAuth>("AsyncMDNClientAuth", "0", kStored),
        FunctionSetting<&Self::ConfigTimeout>("AsyncMDNTimeout", "60",
                                              "Seconds of silence that end the post of a receipt"),
        FlagSetting<kOptions, &Options::bufferRequest>("BufferRequest", "1", kStored),
        FieldSetting<kOptions, &Options::cemCertDirectory>(
            "CEMCertDir", "", "Folder for the certificates that an exchange offers"),
        FieldSetting<kOptions, &Options::certificateType>(
            "CertificateType", "0",
            "Which certificate the Cert properties and our own profile set: 0 decrypts, and signs "
            "receipts unless there is 1; 2 is for SignWithSecondary"),
        FlagSetting<kOptions, &Options::closeStreamAfterProcessing>("CloseStreamAfterProcessing",
                                                                    "1", kStored),
        FlagSetting<kOptions, &Options::decodeQuotedPrintable>("DecodeQuotedPrintable", "1",
                                                               kStored),
        FieldSetting<kOptions, &Options::decodeTempDirectory>(
            "DecodeTempDirectory", "",
            "Where content waits for its checks, and stays without an IncomingDirectory"),
        FlagSetting<kOptions, &Options::detectDuplicates>(
            "DetectDuplicates", "0",
            "A message whose id the log directory knows is checked and confirmed with a warning, "
            "but not stored again"),
        FieldSetting<kRequest, kSeen, &Protection::encryptionAlgorithm>(
            "EncryptionAlgorithm", kReadOnly, "Cipher of the request"),
        FieldSetting<kRequest, kSeen, &Protection::paddingScheme>(
            "EncryptionPaddingScheme", kReadOnly, "How its key was encrypted: RSAES-OAEP for OAEP"),
        FieldSetting<kRequest, kSeen, &Protection::encryptionType>(
            "EncryptionType", kReadOnly, "application/pkcs7-mime if it was encrypted"),
        FieldSetting<kOptions, &Options::errorProcessingFlags>(
            "ErrorProcessingFlags", "0",
            "Bits of ProcessingStatus that do not end the work: 16, 32, 256, 512, 1024"),
        FieldSetting<kOptions, &Options::errorReportingFlags>(
            "ErrorReportingFlags", "0",
            "Bits of ProcessingStatus that the receipt keeps silent about, also when nothing was "
            "stored"),
        FunctionSetting<&Self::ConfigIgnored>("ETag", kReadOnly, "Always empty"),
        FieldSetting<&Self::edi, &EdiDataRecord::writtenFile>("FileName", kReadOnly,
                                                              "The same as EDIFile"),
        FieldSetting<kOptions, &Options::fileNameSource>(
            "FilenameSource", "0",
            "Where a name is looked for that the payload's Content-Disposition lacks: 0 nowhere, 1 "
            "in the request's, 2 in the Content-Type, -1 in both"),
        FieldSetting<&Self::Request, &HttpRequest::from>("From", "",
                                                         "From header of a posted receipt"),
        FieldSetting<kOptions, &Options::invalidFileNameAction>(
            "InvalidFilenameMDNAction", "0",
            "For a taken, illegal or missing file name: 0 nothing, 1 a warning, 2 a refusal"),
        FunctionSetting<&Self::ConfigIgnored>("MaxParts", "", "Ignored"),
        FieldSetting<kOptions, &Options::disposition>(
            "MDNDisposition", "",
            "Replaces the whole Disposition of receipts, whatever has happened"),
        FunctionSetting<&Self::ConfigMdnMessageId>(
            "MDNMessageId", "<>", "Id of the receipt; @domain makes one. ParseRequest empties it"),
        FieldSetting<kOptions, &Options::micAlgorithm>(
            "MDNMICAlgorithm", "0",
            "Digest of receipts: 0 as requested, 1 that or SHA-1, 2 SHA-1, 3 MD5, 4 no MIC, 5 "
            "SHA-256, 6 SHA-384, 7 SHA-512, 8 SHA-224, 9 as requested or SHA-256"),
        FieldSetting<kOptions, &Options::reportingUa>("MDNReportingUA", "",
                                                      "Reporting-UA of receipts"),
        FieldSetting<kOptions, &Options::sendingMode>(
            "MDNSendingMode", "0",
            "0 automatic, 1 a manual action sent automatically, 2 all manual"),
        FunctionSetting<&Self::ConfigWarning>("MDNWarning", "",
                                              "Warning in receipts of success. A request's own "
                                              "goes first and ends with it; the host's stays"),
        FlagSetting<kOptions, &Options::normalizeMic>("NormalizeMIC", "0",
                                                      "Bare LFs of a signed part count as CR LF"),
        FlagSetting<kOptions, &Options::overwriteCemCerts>(
            "OverwriteCEMCerts", "0", "An exchange may replace files in CEMCertDir"),
        FunctionSetting<&Self::ConfigProcessingError>(
            "ProcessingError", "1",
            "Whether ProcessingStatus has a bit; true adds 128, false clears all"),
        FlagSetting<kOptions, &Options::processMimeHeaders>(
            "ProcessMIMEHeaders", "1",
            "Takes multipart/related apart into payload and attachments"),
        FieldSetting<kOptions, &Options::signing>(
            "ReceiptSigningProtocol", "0",
            "Receipts are signed: 0 when requested, 1 always, 2 never"),
        FieldSetting<kRequest, &Record::requestedMicAlgorithms>(
            "RequestedMICAlgorithms", kReadOnly, "The request's signed-receipt-micalg"),
        FieldSetting<kRequest, &Record::requestedProtocol>("RequestedSignatureProtocol", kReadOnly,
                                                           "The request's signed-receipt-protocol"),
        FunctionSetting<&Self::ConfigRequestFile>("RequestFile", "",
                                                  "File with the request, in place of Request; "
                                                  "after a restart it reads as the restart file"),
        FieldSetting<&Self::cemKind>("RequestType", kReadOnly,
                                     "1 after a certificate exchange request, 2 after a response"),
        FieldSetting<kOptions, &Options::requireAs2To>("RequireAS2To", "",
                                                       "Refuses requests for any other name"),
        FieldSetting<kOptions, &Options::requiredSignatureAlgorithms>(
            "RequiredSignatureAlgorithms", "",
            "The digests that a detached signature may have, between commas; others are refused"),
        FlagSetting<kOptions, &Options::requireEncrypt>("RequireEncrypt", "0",
                                                        "Refuses what is not encrypted"),
        FlagSetting<kOptions, &Options::requireOaep>("RequireOAEP", "0",
                                                     "Refuses what is not encrypted with OAEP"),
        FlagSetting<kOptions, &Options::requirePss>("RequirePSS", "0",
                                                    "Refuses what is not signed with PSS"),
        FunctionSetting<&Self::ConfigRequireSign>(
            "RequireSign", "0",
            "1 refuses what is not multipart/signed. Until it is written, a SignerCert refuses "
            "what that partner has not signed in any form"),
        FieldSetting<kOptions, &Options::subject>(
            "ResponseSubject", "Message Disposition Notification", "The same as SMTPSubject"),
        FieldSetting<kRequest, kSeen, &Protection::signatureAlgorithm>(
            "SenderSignatureAlgorithm", "", "Digest of the request's signature"),
        FieldSetting<kRequest, kSeen, &Protection::signatureScheme>(
            "SenderSignatureScheme", kReadOnly, "Scheme of that signature: RSASSA-PSS for PSS"),
        FieldSetting<kRequest, kSeen, &Protection::signatureType>(
            "SignatureType", kReadOnly, "Protocol of a multipart/signed request"),
        FunctionSetting<&Self::ConfigSignerCaCert>(
            "SignerCACert", kWriteOnly,
            "Without a SignerCert, every certificate that this one (PEM) has issued may sign for "
            "any AS2-From. A + in front adds one"),
        FieldSetting<kOptions, &Options::signerCertType>(
            "SignerCertType", "0",
            "Which of the two accepted signers, 0 or 1, the SignerCert properties and profiles "
            "set"),
        FlagSetting<kOptions, &Options::signWithSecondary>(
            "SignWithSecondary", "0",
            "Signs the receipt with certificate 2; ParseRequest turns it off"),
        FieldSetting<kOptions, &Options::smtpFrom>("SMTPFrom", "", "Sender of mailed receipts"),
        FieldSetting<kOptions, &Options::smtpServer>(
            "SMTPServer", "", "Server for mailed receipts, as host or host:port"),
        FieldSetting<kOptions, &Options::subject>("SMTPSubject", "Message Disposition Notification",
                                                  "Subject of receipts"),
        FlagSetting<kOptions, &Options::useCryptoApi>(
            "UseCryptoAPI", "0", "Signed receipts have the headers of the platform's signer"),
        FlagSetting<kOptions, &Options::usePss>("UsePSS", "0", "Signs receipts with PSS"),
        InheritedSetting("UserAgent", "Quorvel EDI AS2Receiver Component"),
        FlagSetting<kOptions, &Options::useStatusCodeOnly>("UseStatusCodeOnly", "0", kStored),
        FlagSetting<kOptions, &Options::warnOnMdnFailure>("WarnOnMDNFailure", "0", kStored),
        FlagSetting<kOptions, &Options::wrapDigestInfo>("WrapDigestInfo", "1", kStored),
    };
    // Built on the first call and then kept, with the table of As2Agent behind it. The class name
    // in front of the call matters: without it this method would enter itself while kTable is
    // still being initialised.
    static const SettingTable kTable{"AS2Receiver", kRows, &As2Agent::GetSettingTable()};
    return kTable;
}

// Serves both AcceptAnyServerCert and AcceptAnySSLServerCert. ApplyPartner may set this flag for a
// partner and keep the former value in beforeProfile_, from where ExchangePartnerSettings swaps it
// back later.
int AS2Receiver::ConfigAcceptAnyServerCert(const ConfigSetting& request, ByteString& reply) {
    // A write by the host has to be announced for this member, as SetIncomingDirectory and
    // SetLogDirectory do for theirs, because beforeProfile_ may still hold an older value. A query
    // changes nothing and must not count as a write.
    if (!request.isQuery) {
        KeepWritten(&PartnerSettings::acceptAnyServerCert);
    }
    return ConfigFlag(options_.acceptAnyServerCert, request, reply);
}

// Succeeds without touching the reply or the receiver. A host that sets MaxParts therefore gets no
// error, and the value is not kept.
int AS2Receiver::ConfigIgnored(const ConfigSetting& /*request*/, ByteString& /*reply*/) {
    return 0;
}

// Adds the angle brackets that SetMdnMessageId strips, so "<1@host>" reads back as it was written.
// Without an id the reply is "<>", the default in the table. After "@host" was written, the reply
// is the id made from it and not the text of the host.
int AS2Receiver::ConfigMdnMessageId(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.Assign("<" + request_.mdnMessageId + ">")
                           : SetMdnMessageId(request.value.View());
}

// A yes or no view of ProcessingStatus, whose single bits cannot be told apart here.
int AS2Receiver::ConfigProcessingError(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        // Any bit counts: a status of 16 reads as 1, just as 144 does.
        return reply.AssignInt64(request_.status != 0 ? 1 : 0);
    }
    // The conditional binds more loosely than the |, so true keeps the bits that are set and false
    // drops them all. A status of 16 becomes 144 with true, as the bit added is 128, and 0 with
    // false. Parse starts again from 0 once it has the headers, so a value written before that
    // does not last.
    request_.status = request.GetBool() ? request_.status | processing_status::kUnexpectedError : 0;
    return 0;
}

// Reading and writing may concern different files. A write goes to SetRequestFile, while a read
// prefers the file that ResumeTransfer has put together from the pieces of a transfer.
int AS2Receiver::ConfigRequestFile(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        return SetRequestFile(request.value.View());
    }
    // The host can thus learn a path that it has never written. Parse itself opens a file only if
    // options_.requestFile is set and there is no body yet; it does not look at restartFile for
    // that.
    return reply.Assign(request_.restartFile.empty() ? options_.requestFile : request_.restartFile);
}

// Reads as what holds.
int AS2Receiver::ConfigRequireSign(const ConfigSetting& request, ByteString& reply) {
    (void)certificates_.LoadSigners();  // the next message meets the same failure, and tells it
    // The answer depends on the options and on the certificates together, which is why the signers
    // are loaded first. It can be true although nobody has written RequireSign.
    bool isNeeded = PayloadDecoder::NeedsSignature(options_, certificates_);
    // Works on the local copy: a query turns it into the reply, a write replaces it with the
    // host's value.
    RETURN_IF_ERROR(ConfigFlag(isNeeded, request, reply));
    // Stored after a write alone. If a query stored it too, merely reading the setting would turn
    // an answer derived from the certificates into a choice of the host, which would still hold
    // after the certificates had changed.
    if (!request.isQuery) {
        options_.requireSign = isNeeded;
    }
    return 0;
}

// Fills a list through a setting that takes one text at a time. Writing A and then +B leaves A and
// B; writing C after that leaves C alone. A query succeeds with an untouched reply, as the row is
// write-only.
int AS2Receiver::ConfigSignerCaCert(const ConfigSetting& request, ByteString& /*reply*/) {
    if (!request.isQuery) {
        const bool adds = request.value.StartsWith("+");
        // The old list goes before the new entry comes, so a text without the plus sign replaces
        // everything.
        if (!adds) {
            options_.signerCaCerts.clear();
        }
        // Skips the plus sign, which is a mark for this method and no part of the certificate.
        options_.signerCaCerts.emplace_back(request.value.View().substr(adds ? 1 : 0));
    }
    return 0;
}

// This is the timeout of the receiver itself and not a separate value for receipts: PostReceipt
// reads it with GetTimeout. A negative number reads back unchanged after a post, because
// PostReceipt restores it.
int AS2Receiver::ConfigTimeout(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignInt64(GetTimeout());
    }
    // Gives no result to check, so a write returns 0 whatever the number is.
    SetTimeoutProperty(request.GetInt());
    return 0;
}

// Two warnings stand behind one name: that of the current request in request_ and that of the host
// in options_. A query shows the request's as long as it is not empty, and the host's otherwise.
int AS2Receiver::ConfigWarning(const ConfigSetting& request, ByteString& reply) {
    // Must come before the choice below. With the request's warning emptied, the write lands in
    // options_.warning; otherwise it would go into the record of the request and end with it. If
    // the request has A and the host B, a query gives A; after C is written, the request's is
    // empty, the host's is C, and a query gives C.
    if (!request.isQuery) {
        request_.warning.clear();
    }
    return ConfigValue(request_.warning.empty() ? options_.warning : request_.warning, request,
                       reply);
}
