/*
 * Opens and positions the target of a download, but delays emptying an old file until the first
 * bytes arrive or Finish is called. Open sets the flags that the later calls go by; Write and
 * Finish both pass through EmptyOnce.
 */
#include "runtime/io/DownloadFile.h"

#include <utility>

#include "platform/system.h"

int DownloadFile::Open(std::string_view name, Mode mode, std::int64_t offset) {
    name_ = name;
    regular_ = toBeEmptied_ = emptied_ = written_ = false;
    // Creating is tried first, so that created_ tells a new file from an old one.
    created_ = mode != Mode::Resume && file_.CreateNew(name) == 0;
    if (!created_) {
        RETURN_IF_ERROR(mode == Mode::CreateNew ? kFileCannotCreate : OpenOld(mode));
    }
    regular_ = file_.IsRegular();
    toBeEmptied_ = regular_ && !created_ && mode == Mode::Replace;
    const bool appends = mode == Mode::Append;
    // Append seeks to 0 bytes from the end, Resume to the offset from the start.
    if (regular_ && (appends || mode == Mode::Resume) &&
        file_.Seek(appends ? 0 : offset, appends ? 2 : 0) < 0) {
        Close();
        return kFileSeekFailed;
    }
    return 0;
}

int DownloadFile::OpenOld(Mode mode) {
    // Kept now, because File::Open resets the last error.
    const std::uint32_t refusal = platform::LastError();
    const int code = file_.OpenRewrite(name_);
    // Why there could be no new file tells more than that there is no old one.
    if (code != 0 && mode != Mode::Resume && platform::LastError() == platform::kFileNotFound &&
        refusal != platform::kFileExists) {
        platform::SetError(refusal);
    }
    return code;
}

int DownloadFile::EmptyOnce() {
    // The flag falls at the first call, so a second Write does not cut off what the first one
    // wrote.
    if (std::exchange(toBeEmptied_, false)) {
        RETURN_IF_ERROR(file_.Resize(0));
        emptied_ = true;
    }
    return 0;
}

int DownloadFile::Write(std::string_view bytes) {
    if (bytes.empty()) {
        return 0;
    }
    RETURN_IF_ERROR(EmptyOnce());
    written_ = true;
    return file_.Write(bytes);
}

int DownloadFile::Finish() {
    RETURN_IF_ERROR(IsOpen() ? EmptyOnce() : kFileNotOpen);
    return file_.Finish();
}

void DownloadFile::Remove() {
    Close();
    if (std::exchange(regular_, false)) {
        (void)platform::RemoveFile(name_);  // the failure of the download is the one to tell
    }
}
