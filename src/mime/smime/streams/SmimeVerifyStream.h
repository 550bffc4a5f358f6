// Gives signed content while it hashes it: the first part of a multipart/signed body, or what a
// SignedData holds. The signature is checked behind the last byte, so the stage reports its end
// only when that has passed.
#pragma once

#include <optional>

#include "mime/cms/CmsVerifier.h"
#include "mime/smime/EntityHeaders.h"
#include "mime/smime/MultipartReader.h"
#include "mime/smime/streams/BerInputStream.h"

class SmimeVerifyStream : public FilterInputStream {
public:
    static constexpr std::size_t kMostSigners = 256;

    struct Options : VerifyOptions {
        bool acceptAnyHashAlgorithm = false;
        // The content may be signed with CR LF for its bare LFs, whatever its headers say.
        bool normalizeLineEndings = false;
        bool signerInfoOnly = false;
    };

    // The source is borrowed.
    SmimeVerifyStream(FilterInputStream& source, const EntityType& type, const Options& options);

    // Only the check itself sets it.
    const std::optional<VerifiedSignature>& Verified() const { return verified_; }

private:
    enum class State { Start, FirstPart, Content, Signers, Check };

    int Fill() override;
    int StartMultipart();
    int PassFirstPart();
    int ParseSignedDataStream();
    int ReadLeadingFields();
    int PassContent();
    int ReadTrailingFields();
    int ReportReaderFailure(int code);
    int Check();

    Options options_;
    MicAlgorithm announcedDigest_;
    std::optional<MultipartReader> parts_;
    BerInputStream reader_;
    State state_ = State::Start;
    ContentDigests digests_;
    CmsSignedData signedData_;
    std::optional<VerifiedSignature> verified_;
};
