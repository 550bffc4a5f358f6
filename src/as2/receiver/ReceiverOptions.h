// What the host has told a receiver. It outlasts requests, and a handler may change any of it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// Hosts may write other numbers into these three, which count as the first.
enum class FileNameSource { Disposition, RequestHeaders, ContentType, All = -1 };
enum class FileNameAction { None, Warn, Refuse };
enum class ReceiptSigning { AsRequested, Always, Never };

struct ReceiverOptions {
    bool Allows(std::uint32_t statusBit) const { return (errorProcessingFlags & statusBit) != 0; }
    // Where content waits for its verdict, and where it stays. Both are empty for memory.
    const std::string& WorkFolder() const {
        return decodeTempDirectory.empty() ? incomingDirectory : decodeTempDirectory;
    }
    const std::string& FinalFolder() const {
        return incomingDirectory.empty() ? decodeTempDirectory : incomingDirectory;
    }

    // --- What a request must meet. ---
    std::string requireAs2To;
    bool requireEncrypt = false;
    std::optional<bool> requireSign;  // not set: if there is a certificate of the partner
    bool requireOaep = false;
    bool requirePss = false;
    std::string requiredSignatureAlgorithms;
    std::vector<std::string> signerCaCerts;
    bool acceptAnyHashAlgorithm = false;
    bool acceptBareSignatures = false;
    bool normalizeMic = false;
    int errorProcessingFlags = 0;

    // --- Files. ---
    std::string requestFile;
    std::string incomingDirectory;
    std::string decodeTempDirectory;
    std::string restartDirectory;
    FileNameSource fileNameSource = FileNameSource::Disposition;
    FileNameAction invalidFileNameAction = FileNameAction::None;
    std::string cemCertDirectory;
    bool overwriteCemCerts = false;
    bool detectDuplicates = false;
    bool processMimeHeaders = true;

    // --- The receipt. ---
    std::string as2Version = "1.2";
    std::string subject = "Message Disposition Notification";
    std::string reportingUa;
    std::string disposition;
    std::string warning;
    int sendingMode = 0;
    int micAlgorithm = 0;
    int errorReportingFlags = 0;
    ReceiptSigning signing = ReceiptSigning::AsRequested;
    bool signWithSecondary = false;
    bool useCryptoApi = false;
    bool usePss = false;
    std::string smtpServer;
    std::string smtpFrom;

    // --- The slots that the certificate properties lead to. ---
    int certificateType = 0;
    int signerCertType = 0;

    // --- Only stored. ---
    bool acceptAnyServerCert = false;
    bool assumeEncrypted = false;
    bool assumeSigned = false;
    bool asyncMdnClientAuth = false;
    bool useStatusCodeOnly = false;
    bool warnOnMdnFailure = false;
    bool decodeQuotedPrintable = true;
    bool closeStreamAfterProcessing = true;
    bool bufferRequest = true;
    bool wrapDigestInfo = true;
};
