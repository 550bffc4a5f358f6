// The parts of a multipart/related payload: the first is the document, and the others are its
// attachments, which count from 0. They are decoded from the whole entity when they are needed.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "as2/receiver/Refusal.h"
#include "as2/receiver/payload/Delivery.h"
#include "mime/MimeMessage.h"

class Attachments {
public:
    struct Document {
        std::string contentType;
        std::string fileName;  // sanitised
        std::string path{};    // once it is published
    };

    // Finds the parts. If there are any it takes the entity over, and leaves the first part in
    // its place, pending in the folder or in memory.
    [[nodiscard]] Verdict Split(std::string_view headers, std::unique_ptr<PayloadContent>& content,
                                std::string_view folder, std::uint32_t codePage);
    // Null when the entity had no parts.
    const Document* First() const { return documents_.empty() ? nullptr : &documents_.front(); }

    int Count() const { return documents_.empty() ? 0 : static_cast<int>(documents_.size()) - 1; }
    const Document& At(int index) const { return documents_[static_cast<std::size_t>(index) + 1]; }
    const ByteString& HeadersAt(int index) const { return message_.PartAt(index + 1)->headers; }
    // The view lasts as long as the object.
    [[nodiscard]] Verdict Read(int index, std::string_view& bytes);

    [[nodiscard]] Verdict PublishAll(Delivery& delivery);
    // Without a folder: an attachment that does not decode must not be confirmed.
    [[nodiscard]] Verdict ReadAll();

private:
    // A failure to write stays in the content.
    Verdict Decode(int part, PayloadContent& content);

    std::unique_ptr<PayloadContent> entity_;
    std::unique_ptr<PayloadContent::Reader> reader_;
    MimeMessage message_;
    std::vector<Document> documents_;
};
