// Any text as a profile.
#include <string>

#include "as2/profiles/FileNameText.h"
#include "as2/profiles/ProfileStore.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string text(data, data + size);
    ByteString name, back;
    if (EncodeFileNameText(text, name) != 0 || DecodeFileNameText(name.View(), back) != 0 ||
        back.View() != text || name.Contains("/") || name.Contains("\\") || name.EndsWith(".")) {
        std::abort();
    }
    // That field creates folders, and certificates are read from any file.
    if (ProfileStore store;
        text.find("DataDir") == text.npos && store.SetProfileAggregate(text.c_str()) == 0) {
        store.ListProperties();
        store.NamesCertificate(profile::Role::Signing);
    }
    return 0;
}
