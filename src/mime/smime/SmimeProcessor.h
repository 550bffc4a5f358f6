// S/MIME for a message in memory: set the input and the certificates, call Run, take the output.
// The receiver of AS2 signs its receipts with one.
//
// "UseCryptoAPI" chooses other headers and error texts around the same CMS code.
#pragma once

#include <vector>

#include "mime/smime/MessageProtection.h"
#include "mime/smime/RecipientList.h"
#include "mime/smime/SmimeDecodeChain.h"

inline constexpr EventType kRecipientInfoEvent{"RecipientInfo",
                                               {{"Issuer", EventParameterKind::Text},
                                                {"SerialNumber", EventParameterKind::Text},
                                                {"SubjectKeyIdentifier", EventParameterKind::Text},
                                                {"EncryptionAlgorithm", EventParameterKind::Text}}};
inline constexpr EventType kSignerCertInfoEvent{"SignerCertInfo",
                                                {{"Issuer", EventParameterKind::Text},
                                                 {"SerialNumber", EventParameterKind::Text},
                                                 {"SubjectKeyIdentifier", EventParameterKind::Text},
                                                 {"CertEncoded", EventParameterKind::Bytes}}};

enum class SmimeOperation {
    None,
    Reset,
    Encrypt,
    Sign,
    SignAndEncrypt,
    Decrypt,
    VerifySignature,
    DecryptAndVerify,
    GetRecipientInfo,  // these two only raise their events
    GetSignerInfo,
};

// What ResetSettings sets back.
struct SmimeProcessorSettings {
    ByteString inputMessage, inputHeaders;
    ByteString outputMessage, outputHeaders;
    ByteString inputFile, outputFile;  // where one is named, it stands for the message
    bool overwrite = true;

    bool useInternalSecurityApi = true;
    bool detachedSignature = true;
    bool includeCertificate = true;
    bool applyB64Encoding = true;
    bool includeInternalHeaders = true;
    bool includeHeaders = false;
    bool generateSignatureTimestamp = true;
    bool usePss = false;
    bool useOaep = false;
    bool useRandomFilling = true;
    bool requirePss = false;
    bool requireOaep = false;
    bool useAlgorithmOids = false;
    int signerInfoType = 0;
    int recipientInfoType = 0;
    ByteString oaepRsaHashAlgorithm{"SHA256"};
    ByteString oaepMgf1HashAlgorithm, oaepParams;
    ByteString inputContentType, inputContentTransferEncoding;

    // Identifiers: see SetEncryptionAlgorithm and SetSigningHash.
    ByteString encryptionAlgorithm{Oid::kTripleDesCbc};
    ByteString signingHash{HashIdToDigestOid(MicAlgorithm::Sha256)};
    int rc2KeyBits = 0;  // 0 means 128

    ByteString signatureScheme, encryptionPaddingScheme;  // of the last message read
    std::vector<CertificatePtr> signerCertChain;
};

class SmimeProcessor : public ObjectBase, public SmimeProcessorSettings, private SmimeDecodeEvents {
public:
    // A new processor is as after Reset.
    [[nodiscard]] int Reset();
    [[nodiscard]] int ResetSettings();
    const SettingTable& GetSettingTable() const override;

    // A failure leaves the output empty and the output file alone, unless writing it is what fails.
    [[nodiscard]] int Run(SmimeOperation operation);
    std::string_view GetOutput() const { return outputMessage.View(); }
    [[nodiscard]] int GetOutputBase64(ByteString& text) const;

    // Names in any case, or identifiers. The empty hash name is SHA-256.
    [[nodiscard]] int SetEncryptionAlgorithm(std::string_view name);
    [[nodiscard]] int SetSigningHash(std::string_view name);
    // Of `certificate`; 278 for a security key.
    [[nodiscard]] int SetStoreType(StoreType type);

    void SetRecipientCount(int count) { recipients.SetCount(count); }

    // The header lines that go inside the protection, for an operation that encrypts or signs.
    [[nodiscard]] int PrepareEntityHeaders(SmimeOperation operation, ByteString& headers);

    CertStore certificate;  // signs and decrypts
    RecipientList recipients;
    // The only signer to accept, if it has a selection; a verification leaves the signer here.
    CertManager signerCertificate;
    bool includeChain = false;
    ByteString csp;  // only stored

    // With "UseCryptoAPI": digests of the entity inside the protection, where they are wanted.
    bool wantsMd5Mic = false, wantsSha1Mic = false;
    ByteString md5Mic, sha1Mic;

private:
    const ByteString& GetInputBuffer() const;
    ByteString& GetOutputBuffer();
    int ReadInputFile();
    int WriteOutputFile();
    int RunWithFiles(SmimeOperation operation);
    std::string_view InputHeaderLines() const;  // without line ends behind the last

    int ConfigUseCryptoApi(const ConfigSetting& request, ByteString& reply);
    int ConfigInputSigned(const ConfigSetting& request, ByteString& reply);
    int ConfigInputEncrypted(const ConfigSetting& request, ByteString& reply);

    // SmimeProcessorOperations.cpp
    int Protect(SmimeOperation operation);
    int SetUpSigning(MessageProtection& protection);
    int SetUpEncryption(MessageProtection& protection);
    int ProtectBytes(MessageProtection& protection, const ProtectionLayers& layers,
                     std::string_view headers, const ByteString& content, ByteString& body);
    int Decode(SmimeOperation operation);
    int SetUpChain(SmimeOperation operation, SmimeDecodeChain& chain);
    int TakeResults(SmimeDecodeChain& chain);
    void OnDecodeError(int code, const char* text) override;
    void OnRecipientInfo(const char* issuer, const char* serialNumber, const char* subjectKeyId,
                         const char* algorithm) override;
    void OnSignerCertInfo(const char* issuer, const char* serialNumber, const char* subjectKeyId,
                          const ByteString& found) override;

    // SmimeProcessorCryptoApi.cpp
    int RunWithCryptoApi(SmimeOperation operation);
    int CapiSign(std::string_view entityHeaders);
    int CapiSignDetached(std::string_view entityHeaders);
    int CapiSignEnveloping(std::string_view entityHeaders, ByteString& headers, ByteString& body);
    int CapiSignAndEncrypt(std::string_view entityHeaders);
    int CapiEncrypt(std::string_view entityHeaders, const ByteString& content);
    int CapiDecode(SmimeOperation operation);
    int CapiProtect(const ProtectionLayers& layers, bool signatureOnly, std::string_view headers,
                    const ByteString& content, ByteString& body);
    int SetCapiOutput(std::string_view headers, std::string_view body);
    int KeepMics(std::string_view headers, std::string_view content);
    int ReportCryptoApiError(int code);

    ByteString inputFileData_, outputFileData_;
    bool transferEncodeInput_ = false;
    SmimeDecodeChain* chain_ = nullptr;  // while one runs
};
