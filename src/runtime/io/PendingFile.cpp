/*
 * Collects a file out of sight and gives it its name at the end. Create or CreatePrivate comes
 * first, and until then Write and ReadAt answer kFileNotOpen. The platform's file does the work,
 * and the methods here turn its results into codes. All ways of publishing meet in Publish, whose
 * mode decides what happens to a taken name.
 */
#include "runtime/io/PendingFile.h"

#include <limits>

#include "platform/system.h"

int PendingFile::Create(std::string_view folder) {
    return file_.Create(folder, platform::FileAccess::Usual) == 0 ? 0 : kFileCannotCreate;
}

int PendingFile::CreatePrivate(std::string_view folder) {
    return file_.Create(folder, platform::FileAccess::Private) == 0 ? 0 : kFileCannotCreate;
}

int PendingFile::Write(const void* bytes, std::int64_t count) {
    if (!IsOpen()) {
        return kFileNotOpen;
    }
    // The test also keeps a negative count from becoming a huge size in the cast.
    if (count > 0 && file_.Write(bytes, static_cast<std::size_t>(count)) != 0) {
        return kFileWriteFailed;
    }
    return 0;
}

int PendingFile::ReadAt(std::int64_t offset, void* buffer, std::int64_t count,
                        std::int64_t& bytesRead) const {
    bytesRead = 0;
    if (!IsOpen()) {
        return kFileNotOpen;
    }
    if (count <= 0) {
        return 0;
    }
    const std::int64_t result =
        platform::ReadFullyAt(file_.Handle(), offset, buffer, static_cast<std::size_t>(count));
    if (result < 0) {
        return kFileReadFailed;
    }
    bytesRead = result;
    return 0;
}

std::int64_t PendingFile::GetSize() const {
    return IsOpen() ? platform::FileSize(file_.Handle()) : -1;
}

int PendingFile::Publish(std::string_view path, platform::TakenName taken) {
    return file_.Publish(path, taken) == 0 ? 0 : kFileCannotCreate;
}

int PendingFile::PublishReplacing(std::string_view path) {
    return Publish(path, platform::TakenName::Replace);
}

int PendingFile::PublishNew(std::string_view path) {
    return Publish(path, platform::TakenName::Fail);
}

int PendingFile::PublishUnderFreeName(const std::function<std::string(int)>& pathFor,
                                      ByteString& path) {
    for (int attempt = 0; attempt < std::numeric_limits<int>::max(); ++attempt) {
        // Stored first: nothing may fail once the file has its name.
        RETURN_IF_ERROR(path.Assign(pathFor(attempt)));
        if (path.Length() == 0) {
            break;
        }
        if (PublishNew(path.View()) == 0) {
            return 0;
        }
        // Only a taken name is worth another try. If the names for 0 and 1 are taken, attempt 2 is
        // published and `path` holds its name; any other cause would only repeat.
        if (platform::LastError() != platform::kAlreadyExists) {
            break;
        }
    }
    // The last name tried must not pass for the file's.
    path.Clear();
    return kFileCannotCreate;
}
