// The files of one message in the host's folder: all of them, or none. No file is ever replaced,
// and those that were published are removed again unless the delivery is completed.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "as2/receiver/payload/PayloadContent.h"
#include "platform/files/NativePath.h"

class Delivery {
public:
    // The folder, names and paths are texts of the code page.
    Delivery(std::string_view folder, std::uint32_t codePage)
        : folder_(folder), codePage_(codePage) {}
    Delivery(const Delivery&) = delete;
    Delivery& operator=(const Delivery&) = delete;
    ~Delivery();

    // For content that is yet to be written.
    void Prepare(PayloadContent& content) const { content.MoveToFolder(folder_, codePage_); }
    // Takes the first free form of the sanitised name. A failure also stays in the content.
    int Publish(PayloadContent& content, std::string_view name, std::string& path);
    void Complete() { published_.clear(); }

private:
    std::string folder_;
    std::uint32_t codePage_;
    std::vector<platform::NativePath> published_;
};
