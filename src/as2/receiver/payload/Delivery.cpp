#include "as2/receiver/payload/Delivery.h"

#include "as2/receiver/payload/PayloadNames.h"
#include "platform/files/move.h"
#include "runtime/io/FileHelpers.h"

Delivery::~Delivery() {
    for (const platform::NativePath& path : published_) {
        platform::RemoveQuietly(path);
    }
}

int Delivery::Publish(PayloadContent& content, std::string_view name, std::string& path) {
    Prepare(content);
    // The content may wait in another folder. If this one can't be made, publishing tells.
    (void)CreateDirectoryTree(folder_, codePage_);
    // Nothing may fail once the file has its name.
    published_.emplace_back(std::string_view());
    platform::NativePath native{std::string_view()};
    std::string candidate;
    const auto pathOf = [&](int attempt) {
        return payload_names::InFolder(folder_, payload_names::MakeUniqueFileName(name, attempt));
    };
    const int code = content.Publish([&](int) {
        // Looking is much cheaper than trying, which syncs the file.
        candidate = pathOf(payload_names::FindFreeAttempt(
            [&](int attempt) { return payload_names::IsTaken(pathOf(attempt), codePage_); }));
        ByteString utf8;
        native =
            platform::NativePath(PathToUtf8(candidate, codePage_, utf8) == 0 ? utf8.View() : "");
        return native.Text();
    });
    if (code != 0) {
        published_.pop_back();
        return code;
    }
    published_.back() = std::move(native);
    path = std::move(candidate);
    return 0;
}
