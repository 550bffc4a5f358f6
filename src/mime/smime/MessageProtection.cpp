/*
 * Builds the chain of pull streams that turns an entity into its signed, compressed or encrypted
 * form. AddLayers wraps `top` step by step: input log, transfer encoding, compression if it goes
 * first, MIC hash, signature, later compression, encryption. The steps share `entityHeaders_`: a
 * layer takes the current headers in with the content, then puts its own in their place.
 * ProtectMessage hands the chain out only when every step has succeeded.
 */
#include "mime/smime/MessageProtection.h"

#include "mime/cms/AlgorithmNames.h"
#include "mime/cms/CmsLog.h"
#include "mime/smime/EntityHeaders.h"
#include "mime/smime/streams/CompressInputStream.h"
#include "mime/smime/streams/DetachedSignInputStream.h"
#include "mime/smime/streams/EncryptInputStream.h"
#include "mime/smime/streams/EnvelopedSignInputStream.h"
#include "platform/system.h"
#include "runtime/codec/CodecInputStream.h"
#include "runtime/text/HeaderEnd.h"
#include "runtime/text/TextHelpers.h"

namespace {

// RC2 by its identifier has always meant 40 bits, and by its bare name 128.
constexpr struct {
    std::string_view name;
    int keyBits;
} kShortRc2Keys[] = {{"RC2CBC40", 40}, {Oid::kRc2Cbc, 40}, {"RC2CBC64", 64}};

// `release` must come before the assignment, which would otherwise delete the source that the
// encoder reads.
template <class Encoder>
void AddEncoder(std::unique_ptr<InputStream>& top) {
    auto encoder = std::make_unique<Encoder>();
    encoder->SetSource(top.release());
    top = std::move(encoder);
}

SigningOptions SigningOptionsOf(const ProtectionSettings& settings) {
    SigningOptions options;
    options.digest = MicAlgorithmFromOid(settings.signingAlgorithm.View());
    options.withAttributes = settings.includeSigningTime;
    options.usePss = settings.usePss;
    // Only 1 selects the key identifier here, whereas for recipients every value but 0 does.
    options.byKeyIdentifier = settings.signerInfoType == 1;
    options.includeCertificates = settings.includeCertificates;
    options.includeChain = settings.includeChain;
    options.contentType = settings.contentType.View();
    options.log = settings.logger;
    return options;
}

int SetPkcs7Headers(std::string_view smimeType, bool base64, ByteString& headers) {
    // Assign drops the former headers, which by now have gone into the layer below.
    RETURN_IF_ERROR(headers.Assign("Mime-Version: 1.0\r\n"));
    RETURN_IF_ERROR(AppendPkcs7Headers(smimeType, base64, headers));
    return headers.Append("\r\n");
}

}  // namespace

int BoundaryName(std::uint64_t number, ByteString& name) {
    name.Clear();
    return name.AppendAll({"boundary", std::to_string(number)});
}

int AppendPkcs7Headers(std::string_view smimeType, bool base64, ByteString& headers) {
    return headers.AppendAll({"Content-Type: application/pkcs7-mime; smime-type=", smimeType,
                              "; name=\"smime.p7m\"\r\n",
                              base64 ? "Content-Transfer-Encoding: base64\r\n" : "",
                              "Content-Disposition: attachment; filename=\"smime.p7m\"\r\n"});
}

void MessageProtection::Reset() {
    // The cast limits this assignment to the settings, among them the logger, which becomes null.
    // `micStream_` is only a pointer: an output that was handed out lives on with its MIC stream.
    static_cast<ProtectionSettings&>(*this) = {};
    signerCerts.Clear();
    recipientCerts.Clear();
    entityHeaders_.Clear();
    micStream_ = nullptr;
}

int MessageProtection::SetSigningAlgorithm(std::string_view name) {
    return signingAlgorithm.Assign(AlgorithmNameToOid(name));
}

int MessageProtection::SetEncryptionAlgorithm(std::string_view name) {
    const std::string_view oid = AlgorithmNameToOid(name);
    // RC2 and AES take their key length from ContentKeyBits, with a negative answer read as 0;
    // other algorithms get 0.
    const bool hasChoice = oid == Oid::kRc2Cbc || oid.starts_with(Oid::kAesArc);
    encryptionKeyBits = hasChoice ? std::max(ContentKeyBits(oid), 0) : 0;
    for (const auto& row : kShortRc2Keys) {
        // Compares the name as given, since the identifier alone cannot tell the RC2 key lengths
        // apart: "RC2CBC64" gives 64, the bare RC2 identifier 40. A name in no row keeps the
        // length from above.
        encryptionKeyBits = EqualsNoCase(name, row.name) ? row.keyBits : encryptionKeyBits;
    }
    return encryptionAlgorithm.Assign(oid);
}

void MessageProtection::Report(int level, std::initializer_list<std::string_view> text) const {
    LogText(logger, level, text);
}

int MessageProtection::ProtectMessage(std::unique_ptr<InputStream> input,
                                      const ProtectionLayers& layers, std::string_view headers,
                                      std::unique_ptr<InputStream>& output) {
    output.reset();
    SetErrorText("");
    // `input` is the `top` that the layers wrap. After a failure it is destroyed on return with
    // all that it owns, so `micStream_` must not go on pointing into it.
    const int code = AddLayers(input, layers, headers);
    if (code != 0) {
        micStream_ = nullptr;
        entityHeaders_.Clear();
        return code;
    }
    output = std::move(input);
    return 0;
}

// At every step `entityHeaders_` holds the headers that belong before what `top` gives.
int MessageProtection::AddLayers(Stream& top, const ProtectionLayers& layers,
                                 std::string_view headers) {
    RETURN_IF_ERROR(entityHeaders_.Assign(headers));
    if (!headers.empty()) {
        Report(2, {"Input headers ", entityHeaders_.View()});
    }
    RETURN_IF_ERROR(AddStageLog(top, ".input"));
    AddTransferEncoding(top);

    // `compressFirst` counts only together with a signature. Without one, compression comes behind
    // the hash and the MIC covers the uncompressed entity.
    const bool compressesFirst = layers.compress && layers.sign && compressFirst;
    const bool compressesLast = layers.compress && !compressesFirst;
    if (compressesFirst) {
        RETURN_IF_ERROR(AddCompression(top, false));
    }
    auto hashed = std::make_unique<MicHashStream>();
    // Taken before `hashed` is moved on; only the ownership moves, so the pointer holds as long as
    // the chain does.
    micStream_ = hashed.get();
    RETURN_IF_ERROR(hashed->Init(top.release(), entityHeaders_.View(),
                                 MicAlgorithmFromOid(signingAlgorithm.View())));
    if (hashesTextForm) {
        hashed->AddTextForm();
    }
    // The hash stream now gives the headers in front of the content. If they stayed here, the next
    // layer would take them in a second time.
    entityHeaders_.Clear();
    if (layers.sign) {
        // Base64 is for the outermost layer alone: with signing and encryption both on, this is
        // false and AddEncryption gets `layers.base64`.
        const bool base64 = layers.base64 && !layers.encrypt && !compressesLast;
        RETURN_IF_ERROR(AddSignature(std::move(hashed), base64, top));
    } else {
        top = std::move(hashed);
    }
    RETURN_IF_ERROR(compressesLast ? AddCompression(top, layers.base64 && !layers.encrypt) : 0);
    return layers.encrypt ? AddEncryption(top, layers.base64) : 0;
}

// Runs before the hash is added, so MIC and signature cover the encoded text. Encodings other than
// base64 and quoted-printable add no stage.
void MessageProtection::AddTransferEncoding(Stream& top) const {
    if (!transferEncodeInput) {
        return;
    }
    const TransferEncoding encoding = TransferEncodingOf(entityHeaders_.View());
    if (encoding == TransferEncoding::Base64) {
        AddEncoder<Base64EncodeInputStream>(top);
    } else if (encoding == TransferEncoding::QuotedPrintable) {
        AddEncoder<QpEncodeInputStream>(top);
    }
}

int MessageProtection::AddSignature(Hashed hashed, bool base64, Stream& top) {
    Report(1, {"Beginning signing"});
    // The detached form gets no `base64`, as a multipart is not encoded as a whole;
    // `binarySignature` governs its signature part.
    RETURN_IF_ERROR(detachedSignature ? AddDetachedSignature(std::move(hashed), top)
                                      : AddEnvelopingSignature(std::move(hashed), base64, top));
    return AddStageLog(top, ".sign");
}

int MessageProtection::AddDetachedSignature(Hashed hashed, Stream& top) {
    Report(2, {"Signature detached"});
    // Nobody who writes the content can know it.
    std::uint64_t number = 0;
    platform::FillRandom(&number, sizeof number);
    ByteString boundary;
    RETURN_IF_ERROR(BoundaryName(number, boundary));
    Report(2, {"Generated boundary: ", boundary.View()});

    auto stage = std::make_unique<DetachedSignInputStream>();
    // The stage gets the same boundary as the header below; a reader finds the parts only if the
    // two match.
    const int code = stage->Init(std::move(hashed), signerCerts, SigningOptionsOf(*this),
                                 {std::string(boundary.View()), binarySignature, signatureOnly});
    RETURN_IF_ERROR(ReportResultOf(*this, *stage, code));
    top = std::move(stage);
    // Appending starts from an empty text, because AddLayers cleared the headers after the hash.
    return entityHeaders_.AppendAll(
        {"MIME-Version: 1.0\r\n",
         "Content-Type: multipart/signed; protocol=\"application/pkcs7-signature\"; micalg=",
         OidToAlgorithmName(signingAlgorithm.View()), "; boundary=\"", boundary.View(),
         "\"\r\n\r\n"});
}

int MessageProtection::AddEnvelopingSignature(Hashed hashed, bool base64, Stream& top) {
    Report(2, {"Signature non-detached"});
    auto stage = std::make_unique<EnvelopedSignInputStream>();
    const int code = stage->Init(std::move(hashed), signerCerts, SigningOptionsOf(*this));
    RETURN_IF_ERROR(ReportResultOf(*this, *stage, code));
    top = std::move(stage);
    if (base64) {
        AddEncoder<Base64EncodeInputStream>(top);
    }
    return SetPkcs7Headers("signed-data", base64, entityHeaders_);
}

int MessageProtection::AddCompression(Stream& top, bool base64) {
    Report(2, {"Compression enabled"});
    Report(1, {"Beginning Compression"});
    if (!entityHeaders_.IsEmpty()) {
        // The headers become part of the compressed data and need an empty line before the
        // content. Only the caller's own, when compression goes first, can lack it; those of a
        // signature already end with one.
        RETURN_IF_ERROR(entityHeaders_.Append(MissingHeaderEnd(entityHeaders_.View())));
    }
    auto stage = std::make_unique<CompressInputStream>();
    stage->SetLogSink(logger);
    RETURN_IF_ERROR(stage->Init(std::move(top), entityHeaders_.View()));
    top = std::move(stage);
    if (base64) {
        AddEncoder<Base64EncodeInputStream>(top);
    }
    entityHeaders_.Clear();
    RETURN_IF_ERROR(entityHeaders_.AppendAll(
        {"Content-Type: application/pkcs7-mime; smime-type=compressed-data; name=\"smime.p7z\"\r\n",
         "Content-Disposition: attachment; filename=smime.p7z\r\n",
         "Content-Transfer-Encoding: ", base64 ? "base64" : "binary", "\r\n\r\n"}));
    return AddStageLog(top, ".compress");
}

int MessageProtection::AddEncryption(Stream& top, bool base64) {
    Report(1, {"Beginning encryption"});
    const EncryptionOptions options{.algorithm = encryptionAlgorithm.View(),
                                    .keyBits = encryptionKeyBits,
                                    .useOaep = useOaep,
                                    .oaepHash = oaepHash.View(),
                                    .oaepMaskHash = oaepMaskHash.View(),
                                    .oaepParams = oaepParams.Data(),
                                    .byKeyIdentifier = recipientInfoType != 0,
                                    .log = logger};
    auto stage = std::make_unique<EncryptInputStream>();
    // Unlike AddCompression, this need not complete the headers: behind the hash they are either
    // empty or written by a layer that closed them with an empty line.
    const int code = stage->Init(std::move(top), entityHeaders_.View(), recipientCerts, options);
    RETURN_IF_ERROR(ReportResultOf(*this, *stage, code));
    top = std::move(stage);
    if (base64) {
        AddEncoder<Base64EncodeInputStream>(top);
    }
    RETURN_IF_ERROR(SetPkcs7Headers("enveloped-data", base64, entityHeaders_));
    return AddStageLog(top, ".encrypt");
}

int MessageProtection::AddStageLog(Stream& top, std::string_view suffix) {
    if (logger == nullptr || !logger->IsDataLogOn()) {
        return 0;
    }
    auto tee = std::make_unique<TeeInputStream>();
    // `top` owns the stream until Attach has succeeded, and lets go of it before the assignment
    // below, which would delete it. Callers set `entityHeaders_` first, since the log is given the
    // headers that belong before these bytes.
    if (!tee->Attach(top.get(), logger, suffix, entityHeaders_.View(), true)) {
        return ReportFailure(kFileWriteFailed, {"The ", suffix, " log could not be written."});
    }
    (void)top.release();
    top = std::move(tee);
    return 0;
}
