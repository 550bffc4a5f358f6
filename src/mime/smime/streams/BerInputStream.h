// Walks one CMS element of any size, in BER, base64 or PEM. Content moves in blocks; everything
// else is copied, element by element, for the DER reader.
//
// 446 for what is malformed or beyond the limits, 447 when the stream ends too early, 780 for a
// constructed element in place of a primitive one. HasFailed tells the failures of the source from
// these.
#pragma once

#include <vector>

#include "mime/smime/TransferDecoding.h"
#include "pki/asn1/AlgorithmIdentifier.h"

class BerInputStream : public FilterInputStream {
public:
    // Of what is not content.
    static constexpr std::int64_t kMostCopiedBytes = 16 << 20;
    // At any depth. Each may become a record, which takes memory however short its encoding was.
    static constexpr std::int64_t kMostKeptElements = 250'000;
    static constexpr std::size_t kMostDepth = 32;
    // PeekTag gives it at the end of the innermost open element.
    static constexpr int kNoElement = -1;

    // The source is borrowed.
    explicit BerInputStream(FilterInputStream& source) : input_(source), pem_(source) {}

    [[nodiscard]] int PeekTag(int& tag);
    [[nodiscard]] int OpenConstructed(std::uint8_t tag = DerTag::kSequence);
    [[nodiscard]] int CloseElement();
    // Closes all that is open, and drops whatever follows.
    [[nodiscard]] int ExpectEnd();

    // Replaces `der` by the next element, with definite lengths.
    [[nodiscard]] int CopyElement(ByteString& der);
    // Only its bytes count against the limits.
    [[nodiscard]] int SkipElement();
    [[nodiscard]] int ReadOid(ByteString& text);
    [[nodiscard]] int ReadInteger(std::int32_t& value);
    [[nodiscard]] int ReadAlgorithm(AlgorithmIdentifier& algorithm);
    // Hands the DER of every element inside the next one to the function.
    template <class Function>
    [[nodiscard]] int ForEachElement(std::uint8_t tag, Function function);

    // Opens a ContentInfo and reads its type; then opens its content and reads that one's version.
    [[nodiscard]] int OpenContentInfo(ByteString& type);
    [[nodiscard]] int OpenTypedContent(std::int32_t& version);

    // Starts a string with this primitive tag, or its constructed form.
    [[nodiscard]] int OpenContent(std::uint8_t tag = DerTag::kOctetString);
    // Its next bytes, without a copy; none at its end, and then it is closed.
    [[nodiscard]] int ReadContent(std::string_view& block);

    // For limits of the caller; returns 446.
    int RefuseSize();
    bool IsBeyondLimits() const { return isBeyondLimits_; }

private:
    static constexpr std::int64_t kIndefinite = -1;

    struct Header {
        std::uint8_t tag = 0;
        std::int64_t length = 0;

        bool IsConstructed() const { return (tag & DerTag::kConstructedBit) != 0; }
    };
    struct OpenElement {
        bool isDefinite;
        std::int64_t limit;  // its end, or that of the nearest definite element around it
    };

    int Fill() override;
    int ChooseSource();
    int Require(std::size_t count, std::string_view& bytes);
    int Advance(std::size_t count);
    int ReadHeader(Header& header);
    int Enter(const Header& header);
    int CopyInto(DerWriter& writer);
    int ReadPrimitive(std::uint8_t tag, DerReader& reader);
    int StartPiece(std::uint8_t tag);
    std::int64_t Limit() const { return open_.empty() ? INT64_MAX : open_.back().limit; }

    FilterInputStream& input_;
    PemCmsDecodeInputStream pem_;
    SmimeInputStream base64_;
    bool hasSource_ = false;

    std::int64_t offset_ = 0;
    std::vector<OpenElement> open_;
    std::int64_t copiedBytes_ = 0;
    std::int64_t elementsLeft_ = kMostKeptElements;
    bool isBeyondLimits_ = false;
    std::size_t contentDepth_ = 0;  // of the elements around the string
    std::int64_t pieceLeft_ = 0;
    ByteString scratch_;
};

template <class Function>
int BerInputStream::ForEachElement(std::uint8_t tag, Function function) {
    RETURN_IF_ERROR(OpenConstructed(tag));
    while (true) {
        int next = kNoElement;
        RETURN_IF_ERROR(PeekTag(next));
        if (next == kNoElement) {
            return CloseElement();
        }
        RETURN_IF_ERROR(CopyElement(scratch_));
        RETURN_IF_ERROR(function(scratch_.View()));
    }
}
