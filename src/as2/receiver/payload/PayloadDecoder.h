// Turns the body of one request into its content, with the MIC of RFC 4130 and RFC 5402.
//
// The content is written while the body is read, and means nothing until the verdict is there. A
// failure to write it stops nothing and stays in the content: the faults of the message come first.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <string_view>

#include "as2/receiver/IncomingRequest.h"
#include "as2/receiver/ReceiverCertificates.h"
#include "as2/receiver/ReceiverOptions.h"
#include "as2/receiver/payload/WaitingCiphertext.h"
#include "mime/smime/SmimeDecodeChain.h"

class PayloadDecoder final : private SmimeContentSink, private SmimeDecodeEvents {
public:
    // It is held in memory.
    static constexpr std::int64_t kLargestExchange = std::int64_t{64} << 20;

    // All are borrowed. The owner raises the events, and their handlers may change the other two.
    PayloadDecoder(ObjectBase& owner, const ReceiverOptions& options,
                   ReceiverCertificates& certificates)
        : owner_(owner), options_(options), certificates_(certificates) {}

    // By the setting, or else because there is a certificate for the partner's signatures.
    static bool NeedsSignature(const ReceiverOptions& options, ReceiverCertificates& certificates) {
        return options.requireSign.value_or(certificates.NameTheSigner());
    }
    // Whether the headers of a request announce a layer of S/MIME.
    static bool IsProtected(std::string_view headers);
    // Whether that is an encryption, as far as they tell.
    static bool IsEncrypted(std::string_view headers);
    // Of all handlers that this process has asked for a signer: microseconds, as a power of two.
    static std::int64_t LongestLookUp() { return longestLookUp_; }

    MicAlgorithm unsignedMicAlgorithm = MicAlgorithm::Sha1;
    bool dropsContent = false;
    std::string notesFolder;  // see OpenedTexts
    LogSink* log = nullptr;

    [[nodiscard]] Verdict DecodeProtected(std::string_view headers, InputStream& body);
    [[nodiscard]] Verdict DecodePlain(std::string_view headers, InputStream& body);
    const std::optional<OpenedText>& Opened() const { return chain_.Opened(); }

    std::chrono::steady_clock::time_point recipientKnownAt;  // behind the last RecipientInfo
    std::string entityHeaders;  // also after a failure, if it got so far
    std::unique_ptr<PayloadContent> content = std::make_unique<PayloadContent>();
    std::string mic;  // base64
    Protection protection;
    bool wasCompressed = false;
    // Nothing but an encryption protected the content, so every byte may be a stranger's, and no
    // failure may tell him its cause.
    bool isExposed = false;
    // What a failure inside an encryption does not tell.
    std::string hiddenCause;
    // DER of the certificate that verified the signature, if the message itself has brought it.
    std::string unknownSigner;

private:
    void TakePartnerSettings();
    template <class... Arguments>
    void AskForPartner(const EventType& event, const Arguments&... arguments);
    int TakeResult();

    int OnHeaders(std::string_view headers) override;
    int OnContent(std::string_view block) override;
    void OnDecodeError(int code, const char* text) override;
    void OnRecipientInfo(const char* issuer, const char* serialNumber, const char* subjectKeyId,
                         const char* algorithm) override;
    HostStream* OnContentKey(const ByteString& code) override;
    bool OnCiphertext(const ByteString& code) override;
    void OnSignerCertInfo(const char* issuer, const char* serialNumber, const char* subjectKeyId,
                          const ByteString& certificate) override;

    static inline std::atomic<std::int64_t> longestLookUp_ = 0;

    ObjectBase& owner_;
    const ReceiverOptions& options_;
    ReceiverCertificates& certificates_;
    SmimeDecodeChain chain_;
    Verdict certificateFailure_;
    std::optional<std::string> knownCiphertext_;
    std::optional<WaitingCiphertext> waiting_;
};
