// Signs, compresses and encrypts an outgoing entity of any size.
//
// ProtectMessage only chains pull streams; the work is done while the caller reads the last one.
// All that can be checked beforehand is checked there, and the chain keeps what it needs of the
// settings and certificates. Only the logger must outlive it.
#pragma once

#include <memory>

#include "mime/cms/CertificateList.h"
#include "mime/cms/CmsOids.h"
#include "mime/smime/streams/MicHashStream.h"

struct ProtectionLayers {
    bool encrypt = false;
    bool compress = false;
    bool sign = false;
    bool base64 = false;  // for the outermost layer, unless that is multipart/signed
};

// What Reset sets back.
struct ProtectionSettings {
    // --- Signing. ---
    ByteString signingAlgorithm;     // the identifier of the digest, also for an unsigned MIC
    bool detachedSignature = true;   // multipart/signed, else signed data with the content inside
    bool binarySignature = false;    // the signature part is not base64
    bool signatureOnly = false;      // a detached signature without the multipart around it
    bool includeSigningTime = true;  // without it there are no signed attributes
    bool includeCertificates = true;
    bool includeChain = false;
    bool usePss = false;
    int signerInfoType = 0;  // 0: issuer and serial number, 1: subject key identifier
    ByteString contentType{Oid::kData};

    // --- Encryption. ---
    ByteString encryptionAlgorithm;  // an identifier
    int encryptionKeyBits = 0;       // only RC2 has a choice
    bool useOaep = false;
    ByteString oaepHash{"sha256"};  // empty: SHA-1
    ByteString oaepMaskHash;        // empty: the same
    ByteString oaepParams;          // the label, in hexadecimal
    int recipientInfoType = 0;      // 0: issuer and serial number, else subject key identifier

    bool hashesTextForm = false;  // the MIC stream also has the digest with CR LF for bare LFs
    bool compressFirst = false;   // the signature then covers the compressed entity
    // The content is given the Content-Transfer-Encoding that its headers name.
    bool transferEncodeInput = false;
    LogSink* logger = nullptr;
};

class MessageProtection : public ObjectBase, public ProtectionSettings {
public:
    // Also empties the certificate lists.
    void Reset();

    // Both take a name or an identifier; an unknown one fails when it is used.
    [[nodiscard]] int SetSigningAlgorithm(std::string_view name);
    [[nodiscard]] int SetEncryptionAlgorithm(std::string_view name);

    // From a CertificateDescription, or sharing the selection of a CertStore.
    template <class Source>
    [[nodiscard]] int LoadSignerCertificate(const Source& source) {
        const int code =
            signerCerts.IsEmpty() ? signerCerts.Add(source) : signerCerts.LoadAt(0, source);
        return ReportResultOf(*this, signerCerts, code);
    }
    template <class Source>
    [[nodiscard]] int LoadRecipientCertificate(int index, const Source& source) {
        return ReportResultOf(*this, recipientCerts, recipientCerts.LoadAt(index, source));
    }
    [[nodiscard]] int SetRecipientCertsCount(int count) {
        return ReportResultOf(*this, recipientCerts, recipientCerts.SetCount(count));
    }

    // `output` gives the body that belongs to EntityHeaders, and owns the input; it is null after a
    // failure. Without any layer it gives the headers and the content, and there is still a MIC.
    [[nodiscard]] int ProtectMessage(std::unique_ptr<InputStream> input,
                                     const ProtectionLayers& layers, std::string_view headers,
                                     std::unique_ptr<InputStream>& output);

    // Of the outermost layer, with the empty line; empty without a layer.
    const ByteString& EntityHeaders() const { return entityHeaders_; }
    // It belongs to the output and goes with it. It has the MIC once the output is read to its end.
    const MicHashStream* MicStream() const { return micStream_; }

    CertificateList signerCerts;
    CertificateList recipientCerts;

private:
    using Stream = std::unique_ptr<InputStream>;
    using Hashed = std::unique_ptr<MicHashStream>;

    int AddLayers(Stream& top, const ProtectionLayers& layers, std::string_view headers);
    void AddTransferEncoding(Stream& top) const;
    int AddSignature(Hashed hashed, bool base64, Stream& top);
    int AddDetachedSignature(Hashed hashed, Stream& top);
    int AddEnvelopingSignature(Hashed hashed, bool base64, Stream& top);
    int AddCompression(Stream& top, bool base64);
    int AddEncryption(Stream& top, bool base64);
    int AddStageLog(Stream& top, std::string_view suffix);
    void Report(int level, std::initializer_list<std::string_view> text) const;

    ByteString entityHeaders_;
    MicHashStream* micStream_ = nullptr;
};

// "boundary" and the number.
[[nodiscard]] int BoundaryName(std::uint64_t number, ByteString& name);
// The lines of an "smime.p7m" entity of that type, without an empty one.
[[nodiscard]] int AppendPkcs7Headers(std::string_view smimeType, bool base64, ByteString& headers);
