/*
 * Reads BER on demand: callers open, copy, skip or close one element after another, and a stack of
 * open elements tells where each of them ends. Fill chooses the source when bytes are first
 * needed, so the parsing sees only binary, whatever form the message came in. While elements are
 * read, bytes leave through Advance, which keeps offset_ within the limit of the innermost
 * element. CopyInto rewrites small elements with definite lengths, while OpenContent and
 * ReadContent hand out a long string in blocks.
 */
#include "mime/smime/streams/BerInputStream.h"

#include <utility>

#include "mime/cms/CmsLog.h"

namespace {

constexpr int kNotPrimitive = 780;
constexpr std::uint8_t kLongForm = 0x80;
constexpr std::size_t kMostLengthBytes = 4;
constexpr std::string_view kEndMark{"\0\0", 2};

}  // namespace

int BerInputStream::Fill() {
    RETURN_IF_ERROR(hasSource_ ? 0 : ChooseSource());
    return FilterInputStream::Fill();
}

int BerInputStream::ChooseSource() {
    hasSource_ = true;
    std::string_view text;
    RETURN_IF_ERROR(Relay(input_, LooksBase64(input_, text)));
    // An empty stream goes this way too, and fails later with 447, when Require finds no bytes.
    if (text.empty()) {
        SetSource(&input_, false);
        return 0;
    }
    const bool isPem = text.find(kPemCmsHeader) != std::string_view::npos;
    LogText(GetLogSink(), 1, {"Input message ", isPem ? "PEM" : "Base64", " encoded"});
    // PEM passes through pem_ and then base64_, plain base64 through base64_ alone. Both are
    // members of this object, so SetSource must not take ownership of them.
    base64_.SetSource(isPem ? &pem_ : &input_, false);
    SetSource(&base64_, false);
    return 0;
}

int BerInputStream::Require(std::size_t count, std::string_view& bytes) {
    RETURN_IF_ERROR(Peek(count, bytes));
    // At the end of the stream a peek can succeed with fewer bytes than were asked for, which is
    // where 447 comes from. The view may also be longer than the count, so callers cut it.
    return bytes.size() < count ? kDerMissing : 0;
}

int BerInputStream::Advance(std::size_t count) {
    // Written as a subtraction because the limit is INT64_MAX when nothing is open. As offset_
    // never passes the limit, the difference is never negative.
    if (static_cast<std::int64_t>(count) > Limit() - offset_) {
        return kDerMalformed;
    }
    Consume(count);
    offset_ += static_cast<std::int64_t>(count);
    return 0;
}

int BerInputStream::PeekTag(int& tag) {
    tag = kNoElement;
    const bool isDefinite = !open_.empty() && open_.back().isDefinite;
    // The end of a definite element is known from the offset alone, so nothing is peeked: the
    // stream may end right here.
    if (isDefinite && offset_ == Limit()) {
        return 0;
    }
    std::string_view bytes;
    RETURN_IF_ERROR(Require(kEndMark.size(), bytes));
    // Two zero bytes are an end mark only inside an indefinite element. Elsewhere the first of
    // them is given as the tag 0.
    if (open_.empty() || isDefinite || !bytes.starts_with(kEndMark)) {
        tag = static_cast<std::uint8_t>(bytes[0]);
    }
    return 0;
}

int BerInputStream::ReadHeader(Header& header) {
    std::string_view bytes;
    RETURN_IF_ERROR(Require(2, bytes));
    header.tag = static_cast<std::uint8_t>(bytes[0]);
    const auto first = static_cast<std::uint8_t>(bytes[1]);
    // A first byte of 0x82 says that two length bytes follow: 01 00 after it makes 256. Up to 0x7F
    // the byte is the length itself, and 0x80 alone is the indefinite form, which only a
    // constructed element may have.
    const std::size_t lengthBytes = first > kLongForm ? first - kLongForm : 0;
    if (lengthBytes > kMostLengthBytes || (first == kLongForm && !header.IsConstructed())) {
        return kDerMalformed;
    }
    RETURN_IF_ERROR(Require(2 + lengthBytes, bytes));
    header.length = first == kLongForm ? kIndefinite : lengthBytes == 0 ? first : 0;
    for (const char byte : bytes.substr(2, lengthBytes)) {
        header.length = header.length << 8 | static_cast<std::uint8_t>(byte);
    }
    RETURN_IF_ERROR(Advance(2 + lengthBytes));
    // No element may reach beyond the one around it. The indefinite length, -1, passes this test.
    return header.length > Limit() - offset_ ? kDerMalformed : 0;
}

int BerInputStream::Enter(const Header& header) {
    if (open_.size() == kMostDepth) {
        return RefuseSize();
    }
    const bool isDefinite = header.length != kIndefinite;
    // An indefinite element inherits the limit around it. One opened inside an element that ends
    // at offset 30 may not read past 30 either.
    open_.push_back({isDefinite, isDefinite ? offset_ + header.length : Limit()});
    return 0;
}

int BerInputStream::OpenConstructed(std::uint8_t tag) {
    Header header;
    RETURN_IF_ERROR(ReadHeader(header));
    return header.tag == tag ? Enter(header) : kDerMalformed;
}

int BerInputStream::CloseElement() {
    int next = kNoElement;
    RETURN_IF_ERROR(open_.empty() ? kDerMalformed : PeekTag(next));
    // An element with unread children cannot be closed, so callers must first read or skip them.
    RETURN_IF_ERROR(next == kNoElement ? 0 : kDerMalformed);
    // An indefinite element still has its two zero bytes to consume; a definite one has nothing
    // left.
    RETURN_IF_ERROR(open_.back().isDefinite ? 0 : Advance(kEndMark.size()));
    open_.pop_back();
    return 0;
}

int BerInputStream::ExpectEnd() {
    while (!open_.empty()) {
        RETURN_IF_ERROR(CloseElement());
    }
    return Drain();
}

int BerInputStream::RefuseSize() {
    isBeyondLimits_ = true;
    return kDerMalformed;
}

int BerInputStream::CopyElement(ByteString& der) {
    DerWriter writer;
    RETURN_IF_ERROR(CopyInto(writer));
    return writer.Finish(der);
}

int BerInputStream::SkipElement() {
    // The count of elements is set aside during the copy and restored even if it fails, while
    // copiedBytes_ goes on growing. The copy replaces scratch_, which ReadPrimitive, ReadAlgorithm
    // and ForEachElement use as well.
    const std::int64_t left = std::exchange(elementsLeft_, INT64_MAX);
    const int code = CopyElement(scratch_);
    elementsLeft_ = left;
    return code;
}

// Enter bounds the recursion.
int BerInputStream::CopyInto(DerWriter& writer) {
    const std::int64_t start = offset_;
    Header header;
    RETURN_IF_ERROR(ReadHeader(header));
    // A constructed element adds only its header, since its children add themselves: 30 06 04 04
    // and four bytes count as 2 + 6 = 8. The sum is checked before the content is peeked, so a
    // huge length is refused without buffering it.
    copiedBytes_ += offset_ - start + (header.IsConstructed() ? 0 : header.length);
    if (copiedBytes_ > kMostCopiedBytes || --elementsLeft_ < 0) {
        return RefuseSize();
    }
    if (!header.IsConstructed()) {
        const auto length = static_cast<std::size_t>(header.length);
        std::string_view bytes;
        RETURN_IF_ERROR(Require(length, bytes));
        RETURN_IF_ERROR(writer.DerAppendString(bytes.substr(0, length), header.tag));
        return Advance(length);
    }
    RETURN_IF_ERROR(Enter(header));
    writer.DerOpenConstructed(header.tag);
    while (true) {
        int next = kNoElement;
        RETURN_IF_ERROR(PeekTag(next));
        if (next == kNoElement) {
            RETURN_IF_ERROR(CloseElement());
            return writer.DerCloseConstructed();
        }
        RETURN_IF_ERROR(CopyInto(writer));
    }
}

int BerInputStream::ReadPrimitive(std::uint8_t tag, DerReader& reader) {
    int next = kNoElement;
    RETURN_IF_ERROR(PeekTag(next));
    if (next != tag) {
        // Where the tag 0x02 is expected, 0x22 gives 780. Any other tag, or the end of the
        // element, gives 446.
        return next == (tag | DerTag::kConstructedBit) ? kNotPrimitive : kDerMalformed;
    }
    RETURN_IF_ERROR(CopyElement(scratch_));
    reader = DerReader(scratch_.View());
    return 0;
}

int BerInputStream::ReadOid(ByteString& text) {
    DerReader reader;
    RETURN_IF_ERROR(ReadPrimitive(DerTag::kOid, reader));
    return reader.ReadOid(text);
}

int BerInputStream::ReadInteger(std::int32_t& value) {
    DerReader reader;
    RETURN_IF_ERROR(ReadPrimitive(DerTag::kInteger, reader));
    return reader.ReadInteger(value);
}

int BerInputStream::ReadAlgorithm(AlgorithmIdentifier& algorithm) {
    RETURN_IF_ERROR(CopyElement(scratch_));
    return algorithm.ParseDer(scratch_.View());
}

int BerInputStream::OpenContentInfo(ByteString& type) {
    RETURN_IF_ERROR(OpenConstructed());
    return ReadOid(type);
}

int BerInputStream::OpenTypedContent(std::int32_t& version) {
    RETURN_IF_ERROR(OpenConstructed(DerTag::ContextConstructed(0)));
    RETURN_IF_ERROR(OpenConstructed());
    return ReadInteger(version);
}

int BerInputStream::OpenContent(std::uint8_t tag) {
    // Taken before StartPiece can open anything, so ReadContent knows that the string is over once
    // the stack is back at this depth.
    contentDepth_ = open_.size();
    return StartPiece(tag);
}

int BerInputStream::StartPiece(std::uint8_t tag) {
    Header header;
    RETURN_IF_ERROR(ReadHeader(header));
    if (header.tag == tag) {
        pieceLeft_ = header.length;
        return 0;
    }
    // For the constructed form pieceLeft_ stays 0, which sends ReadContent looking for the first
    // piece inside.
    return header.tag == (tag | DerTag::kConstructedBit) ? Enter(header) : kDerMalformed;
}

int BerInputStream::ReadContent(std::string_view& block) {
    block = {};
    // Passes over empty pieces and closes nested strings until there are bytes or the string ends.
    // With 24 80 04 02 AB CD 04 00 00 00, the first call gives AB CD; the second skips the empty
    // piece, takes the end mark and gives nothing.
    while (pieceLeft_ == 0) {
        if (open_.size() <= contentDepth_) {
            return 0;
        }
        int next = kNoElement;
        RETURN_IF_ERROR(PeekTag(next));
        RETURN_IF_ERROR(next == kNoElement ? CloseElement() : StartPiece(DerTag::kOctetString));
    }
    // One byte is enough to go on, so a long piece comes in as many blocks as the buffer happens
    // to hold.
    RETURN_IF_ERROR(Require(1, block));
    block = block.substr(0, static_cast<std::size_t>(pieceLeft_));
    pieceLeft_ -= std::ssize(block);
    return Advance(block.size());
}
