/*
 * Turns an input into store entries, reading it from disk first when it may name a file and does.
 * Recognise clears everything, lets TakeContent fill the content, and takes over entries and type
 * only once a StoreRecogniser has succeeded. The content, and the path of a file, stay even after
 * a failure. Load differs only in keeping the password, which Recognise leaves empty.
 */
#include "pki/keyfiles/StoreContents.h"

#include <algorithm>

#include "pki/keyfiles/StoreRecogniser.h"
#include "platform/system.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr std::size_t kFileNameLimit = 1024;

// Any line break or other control character rules a name out. The comparison is unsigned, so that
// names with UTF-8 letters pass.
bool LooksLikeName(std::string_view text) {
    return text.size() < kFileNameLimit &&
           std::ranges::none_of(text, [](unsigned char c) { return c < ' '; });
}

// A key that was given as text must never reach a message.
bool IsSurelyName(std::string_view text) {
    // Without a slash in front a name needs a dot, which base64 doesn't have, and none of the
    // characters typical of JSON, XML and PEM. "store.pfx" passes; "my store.pfx" doesn't, and is
    // then left out of the message.
    return text.starts_with('/') ||
           (text.find('.') != text.npos && text.find_first_of(" {<\"") == text.npos);
}

}  // namespace

bool NamesStoreFile(std::string_view text) {
    // The cheap tests keep long content away from the file system. A zero byte would end the name
    // early for the platform, and some other path would be looked up.
    return !text.empty() && text.size() < kFileNameLimit && text.find('\0') == text.npos &&
           PathExists(text);
}

int StoreContents::TakeContent(const StoreInput& input, ByteString* trace) {
    if (!input.mayNameFile || !NamesStoreFile(input.text)) {
        return content_.Assign(input.text);
    }
    RETURN_IF_ERROR(AppendTraceLine(trace, {"Input data is a file: ", input.text}));
    // Set before the file is read, because IsFile goes by it.
    RETURN_IF_ERROR(filePath_.Assign(input.text));
    return ReadWholeFile(input.text, content_);
}

int StoreContents::Recognise(const StoreInput& input, ByteString& message, ByteString* trace) {
    Clear();
    message.Clear();
    if (const int code = TakeContent(input, trace); code != 0) {
        // Only lack of memory keeps its code; any other failure is reported as an unreadable file.
        RETURN_IF_ERROR(code == kOutOfMemory.code ? code : 0);
        RETURN_IF_ERROR(message.Assign(DescribeFileFailure(kStoreFileUnreadable.text, input.text)));
        return kStoreFileUnreadable.code;
    }
    StoreRecogniser recogniser(KeyFilePassword(input.password, input.iterationLimit), message,
                               trace);
    if (const int code = recogniser.Recognise(content_.View()); code != 0) {
        // Text that no reader understood may be a path with a typing error, so the message then
        // speaks of a missing file. The code stays that of the recogniser, and a more precise
        // message, such as one about the password, isn't replaced.
        const bool mayBeName = input.mayNameFile && !IsFile() && LooksLikeName(input.text);
        if (mayBeName && message.Equals(kStoreNotRecognised.text)) {
            platform::SetError(platform::kFileNotFound);
            RETURN_IF_ERROR(message.Assign(DescribeFileFailure(
                kStoreNotFound.text, IsSurelyName(input.text) ? input.text : "")));
        }
        return code;
    }
    unreadKey_ = recogniser.UnreadKey();
    entries_ = recogniser.TakeEntries();
    type_ = IsFile() ? recogniser.Types().file : recogniser.Types().blob;
    return 0;
}

int StoreContents::Load(const StoreInput& input, ByteString& message, ByteString* trace) {
    RETURN_IF_ERROR(Recognise(input, message, trace));
    return password_.Replace(input.password);
}

// Path, content, password and the note on an unread key belong to the former entries, so none of
// them may survive next to the new ones.
void StoreContents::Assign(std::vector<StoreEntry> entries, StoreType type) {
    entries_ = std::move(entries);
    type_ = type;
    filePath_.Clear();
    content_.Wipe();
    password_.Wipe();
    unreadKey_.clear();
}

int StoreContents::CopyFrom(const StoreContents& source) {
    entries_ = source.entries_;
    type_ = source.type_;
    unreadKey_ = source.unreadKey_;
    RETURN_IF_ERROR(filePath_.AssignString(source.filePath_));
    RETURN_IF_ERROR(content_.Replace(source.content_.View()));
    return password_.Replace(source.password_.View());
}
