// One parse for a MimeMessage: reads the source once, and leaves the headers and the place of every
// part in the message. Only parts that a delimiter has closed get into its list.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "mime/MimeMessage.h"

class MimeParser {
public:
    // `start` is the position of the source's first byte.
    MimeParser(MimeMessage& message, CodecStream& source, std::int64_t start)
        : message_(message), source_(source), start_(start) {}

    [[nodiscard]] int Run();

private:
    std::int64_t Position() const {
        return start_ + static_cast<std::int64_t>(source_.BytesDone());
    }
    int CollectHeaderLines(std::string_view& bytes, ByteString& headers);
    int ReadMessageHeaders();
    int ReportMessageHeaders(const ByteString& headers);
    int DescribePart(std::string_view headers, MimePart& part) const;
    int TakeSinglePart(std::unique_ptr<MimePart> part);

    int ReadParts();
    int OpenPart();
    int AddToPart(std::string_view bytes);
    int EndPartHeaders();
    int ClosePart();

    MimeMessage& message_;
    CodecStream& source_;
    std::int64_t start_;
    std::int64_t headerRoom_ = MimeMessage::kMostHeaderBytes;
    bool inHeaders_ = false;
    std::unique_ptr<MimePart> part_;  // null in the preamble
};
