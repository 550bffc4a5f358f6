#include "as2/receiver/payload/Delivery.h"

#include "as2/receiver/payload/PayloadNames.h"
#include "runtime/io/FileHelpers.h"

Delivery::~Delivery() {
    for (const std::string& path : published_) {
        (void)DeleteFileByName(path, codePage_);  // the first failure is the result
    }
}

int Delivery::Publish(PayloadContent& content, std::string_view name, std::string& path) {
    Prepare(content);
    // The content may wait in another folder. If this one can't be made, publishing tells.
    (void)CreateDirectoryTree(folder_, codePage_);
    published_.emplace_back();  // nothing may fail once the file has its name
    std::string candidate;
    const auto pathOf = [&](int attempt) {
        return payload_names::InFolder(folder_, payload_names::MakeUniqueFileName(name, attempt));
    };
    const int code = content.Publish([&](int) {
        // Looking is much cheaper than trying, which syncs the file.
        candidate = pathOf(payload_names::FindFreeAttempt(
            [&](int attempt) { return payload_names::IsTaken(pathOf(attempt), codePage_); }));
        ByteString utf8;
        return std::string(PathToUtf8(candidate, codePage_, utf8) == 0 ? utf8.View() : "");
    });
    if (code != 0) {
        published_.pop_back();
        return code;
    }
    published_.back() = std::move(candidate);
    path = published_.back();
    return 0;
}
