// Undoes the protection of an incoming entity of any size: encryption, compression, a signature,
// and compression inside that, in this order; then the transfer encoding of what is left.
//
// The content is handed out while it is read, and the verdict comes last: whoever gets it must not
// use it before Process has returned 0. Then, if the result says `verified`, every byte of headers
// and content was covered by a signature that was checked. Whether its signer is to be trusted is
// for the owner to say.
#pragma once

#include <optional>
#include <vector>

#include "mime/cms/CertificateList.h"
#include "mime/cms/MicAlgorithm.h"
#include "mime/cms/SmimeDecodeEvents.h"
#include "mime/smime/EntityHeaders.h"
#include "runtime/io/InputStream.h"

// A result other than 0 ends the work with 304.
class SmimeContentSink {
public:
    // Once, before the content, unless the work fails earlier. See `outputHeaders`.
    virtual int OnHeaders(std::string_view headers) = 0;
    virtual int OnContent(std::string_view block) = 0;

protected:
    ~SmimeContentSink() = default;
};

// What ResetFlags sets back. All pointers are borrowed, and may be null.
struct SmimeDecodeSettings {
    bool autoDetect = false;  // decrypts and verifies what the Content-Type announces
    bool decrypt = false;     // whatever it says
    bool verify = false;

    bool requireEncryption = false;
    bool requireSignature = false;
    bool requireOaep = false;
    bool requirePss = false;
    bool requireSignedAttributes = false;  // with the type of a message in them
    // Names between commas. With any, a signature without micalg is refused.
    ByteString requiredSignatureAlgorithms;

    // A content key that does not decrypt is replaced by a random one (RFC 3218, section 2.3.2).
    // Without this, the results tell a stranger enough to use our private key.
    bool useRandomFilling = true;
    bool acceptAnyHashAlgorithm = false;  // the micalg need not name the signer's digest
    bool normalizeMic = false;            // bare LFs in a signed first part become CR LF
    bool keepTransferEncoding = false;    // of the innermost entity
    bool strictBase64 = false;            // 26 for its foreign characters, which are else dropped
    MicAlgorithm unsignedMicAlgorithm = MicAlgorithm::None;

    // These only give the notices. They decrypt and verify nothing, and meet no requirement.
    bool recipientReportOnly = false;
    bool signerInfoOnly = false;

    SmimeDecodeEvents* events = nullptr;
    SmimeContentSink* contentSink = nullptr;  // without one the content goes to Output
    LogSink* log = nullptr;
    bool logOutputData = false;  // the log gets the content too, as ".dat"
};

struct SmimeDecodeResult {
    bool decrypted = false;
    bool decompressed = false;
    bool verified = false;

    // Of the innermost entity as they came, without the empty line; empty when it has none. Without
    // any layer they are those that Process was given.
    ByteString outputHeaders;
    // Those that announced each layer.
    ByteString encryptedHeaders, compressedHeaders, signedHeaders;

    // The digest that was signed. Unsigned, that of `unsignedMicAlgorithm` over the innermost
    // entity with its headers, before transfer decoding. Empty without any layer.
    ByteString mic;
    MicAlgorithm micAlgorithm = MicAlgorithm::None;

    ByteString encryptionAlgorithm;  // an identifier; also when recipients were only reported
    int encryptionKeyBits = 0;
    ByteString encryptionPaddingScheme;

    ByteString signerCert;                        // DER, of the certificate that verified
    bool signerCertWasSupplied = false;           // by the owner; else it is the message's own
    std::vector<CertificatePtr> signerCertChain;  // those behind it in the message, unchecked
    // The micalg as written, or the signer's digest where that is another; empty without a micalg.
    ByteString signatureAlgorithms;
    ByteString signatureScheme;
    ByteString signingTime;  // "yyyyMMddHHmmss" in UTC, if it was signed
    ByteString smimeCapabilities;
};

// An encrypted message whose signature was good, as its owner can recognise it. The first three are
// no secrets, and help nobody to decrypt it.
struct OpenedText {
    static constexpr std::size_t kMostKeys = 16;

    // Codes of the content key with what it was encrypted to, for each recipient that is ours, the
    // used one first. Some programs encrypt one key anew for each message; no stranger can.
    std::vector<ByteString> keys;
    ByteString ciphertext;  // a code of IV and ciphertext
    ByteString mic;
    ByteString ownSigner;  // DER of the signer's certificate, if only the message has brought it
};

class SmimeDecodeChain : public ObjectBase, public SmimeDecodeSettings {
public:
    void ResetFlags() { static_cast<SmimeDecodeSettings&>(*this) = {}; }
    void SetProtectionChecks(bool detect, bool needsEncryption, bool needsSignature);

    // Reads the body to its end. 447 when it is cut off; for the rest see CmsErrors.h. Whatever
    // fails inside an encryption before a signature has been verified gives the one failure
    // kCannotDecrypt, and its cause as OnDecodeError.
    [[nodiscard]] int Process(std::string_view headers, InputStream& body);

    // Both are empty after a failure.
    const SmimeDecodeResult& Result() const { return result_; }
    ByteString& Output() { return output_; }
    // Also after a failure behind the signature, which tells a stranger as much as success.
    const std::optional<OpenedText>& Opened() const { return opened_; }
    // These replace the text by one line.
    [[nodiscard]] int MicBase64(ByteString& text) const;
    [[nodiscard]] int SignerCertBase64(ByteString& text) const;

    // Handlers of the notices may add to both.
    CertificateList decryptionCerts;
    // With any entry only these can verify; with none, those in the message can.
    CertificateList signerCerts;

private:
    struct Layers;
    using HeaderPeek = int (*)(FilterInputStream& stream, HeaderBlock& block);

    int Decode(Layers& layers);
    int TakeOpenedText(Layers& layers, int code);
    int HideCause(Layers& layers, int code);
    int HandOutRest(Layers& layers);
    int OpenDecryption(Layers& layers);
    int OpenDecompression(Layers& layers);
    int OpenVerification(Layers& layers);
    int EnterEntity(Layers& layers, HeaderPeek peek = PeekHeaders);
    int ReadContent(Layers& layers);
    int HandOut(InputStream& content, ByteString& output);
    int AppendOutput(std::string_view block, ByteString& output);
    int TakeResults(Layers& layers);
    int CheckRequiredSignatureAlgorithms(std::string_view used);
    int Judge(Layers& layers);

    SmimeDecodeResult result_;
    ByteString output_;
    std::optional<OpenedText> opened_;
};
