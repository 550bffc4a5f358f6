// The tree of profiles.
#include <utility>
#include <vector>

#include "as2/profiles/FileNameText.h"
#include "as2/profiles/ProfileStore.h"
#include "platform/system.h"
#include "runtime/ScopedValue.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/io/PendingFile.h"

namespace {

constexpr Failure kNoAccess{601, "Cannot access data directory."};
constexpr Failure kNoDataDir{602, "This operation requires data directory to be set."};
constexpr int kSelfNotSaved = 603, kSelfNotLoaded = 604, kPartnerNotSaved = 605, kBadPartner = 606;
constexpr Failure kNoPartnerFolder{
    kPartnerNotSaved, "Cannot save partner profile: cannot create the partner directory."};
constexpr Failure kNoStructure{kPartnerNotSaved, "Could not create partner directory structure."};
constexpr Failure kNoName{kBadPartner, "Partner name not specified."};
constexpr Failure kNotDeleted{kBadPartner, "Cannot load partner profile: no such partner."};

// The leading slash belongs to the names, as they are appended directly to a folder.
constexpr char kSelfFile[] = "/me.cfg", kPartnerFile[] = "/partner.cfg";

std::string SystemFailure() {
    return DescribeSystemError(platform::LastError());
}

}  // namespace

int ProfileStore::SetDataDir(const char* path) {
    // An empty path is accepted and unsets the directory. On a failure the former directory stays
    // in use.
    if (!IsEmptyStr(path) &&
        (CreateDirectoryTree(path, GetCodePage()) != 0 || !IsDirectory(path, GetCodePage()))) {
        return ReportFailure(kNoAccess);
    }
    dataDir_ = ViewOf(path);
    return 0;
}

int ProfileStore::RequireDataDir() {
    return dataDir_.empty() ? ReportFailure(kNoDataDir) : 0;
}

// Callers make sure that the data directory is set; without one, the path would start at the root.
// "/data" and "/data/" both give "/data/north" for the name "north".
std::string ProfileStore::PartnerFolder(std::string_view name) const {
    ByteString encoded;
    if (EncodeFileNameText(name, encoded) != 0) {
        throw std::bad_alloc();  // an empty name would be the data directory itself
    }
    return dataDir_ + (dataDir_.ends_with('/') ? "" : "/") + encoded.Data();
}

std::string ProfileStore::FullPathOf(const std::string& path) const {
    ByteString full;
    return GetFullPath(path, full, GetCodePage()) == 0 ? full.Data() : path;
}

const char* ProfileStore::GetFolder(profile::Folder folder) {
    const auto index = static_cast<std::size_t>(folder);
    // The own profile lies in the data directory itself and has no such folders, so the answer for
    // it is empty.
    const bool hasFolders = !dataDir_.empty() && !Name().empty() && Name() != kSelf;
    std::string path =
        hasFolders ? FullPathOf(PartnerFolder(Name()) + "/" + profile::kFolderNames[index]) : "";
    // The string is replaced when the path has really changed, so a pointer handed out earlier
    // stays good until then. Each folder has its own slot, and asking for one does not disturb
    // another.
    if (path != folders_[index]) {
        folders_[index] = std::move(path);
    }
    return folders_[index].c_str();
}

// --- Loading ---

int ProfileStore::Load(const std::string& name, bool asksForFolder) {
    RETURN_IF_ERROR(RequireDataDir());
    if (name.empty()) {
        return ReportFailure(kNoName);
    }
    // A failure leaves no field: it would be saved with what the host sets for another partner.
    profile_.fields.clear();
    const bool isSelf = EqualsNoCase(name, kSelf);
    ByteString folder(isSelf ? dataDir_ : PartnerFolder(name));
    // The handler gets the folder by address and may put another in its place. ForEachPartner
    // passes false, so walking through the partners does not raise this event.
    if (asksForFolder && !isSelf) {
        RaiseEvent(kPartnerDirectoryEvent, name.c_str(), &folder);
    }
    // Assigned after the event, so that fields set by a handler do not mix with those of the file.
    profile_ = {name, {}};
    // Unless Keep is reached, the fields are empty again on return, even when parsing stopped
    // halfway. The name stays.
    ScopedValue loading(profile_.fields, {});
    RETURN_IF_ERROR(LoadFrom(folder.Data(), isSelf));
    loading.Keep();
    return 0;
}

int ProfileStore::LoadFrom(const std::string& folder, bool isSelf) {
    const std::string path = folder + (isSelf ? kSelfFile : kPartnerFile);
    const bool exists = PathExists(path, GetCodePage());
    // A missing file of the own profile is normal and leaves it without fields; for a partner it
    // means that there is no such partner.
    if (isSelf) {
        return exists
                   ? LoadFile(path, "MyInfo", Failure{kSelfNotLoaded, "Cannot load self profile: "})
                   : 0;
    }
    if (!exists) {
        return ReportFailure(kBadPartner,
                             {"No such partner. [", Name(), "] Directory expected [", folder, "]"});
    }
    return LoadFile(path, "PartnerInfo", Failure{kBadPartner, "Cannot load partner profile. "});
}

int ProfileStore::LoadFile(const std::string& path, std::string_view root, const Failure& failure) {
    ByteString name;
    // A profile can hold certificate passwords, so its whole text is kept in a SecretString.
    SecretString text;
    if (PathToUtf8(path, GetCodePage(), name) != 0 || ReadWholeFile(name.View(), text) != 0) {
        return ReportFailure(failure.code, {failure.text, SystemFailure()});
    }
    // The parser's text is kept, but its code gives way to the caller's, 604 for the own profile
    // or 606 for a partner.
    return ParseProfileXml(text.Data(), root) == 0
               ? 0
               : ReportFailure(failure.code, {failure.text, LastErrorText()});
}

template <class Visit>
int ProfileStore::ForEachPartner(Visit visit) {
    ByteString root;
    std::vector<std::string> folders;
    // The names are gathered before the first visit, so a handler that adds or deletes partners
    // does not disturb the listing. The comma yields true, which asks for the next name.
    const auto collect = [&](std::string_view name) { return folders.emplace_back(name), true; };
    if (PathToUtf8(dataDir_, GetCodePage(), root) != 0 ||
        platform::ListNames(root.View(), collect) != 0) {
        return ReportFailure(kNoAccess);
    }
    // Loading works on profile_ itself, so the host's profile, and below it the data directory,
    // are put back on leaving.
    const ScopedValue visited(profile_, Profile());
    const std::string dataDir = dataDir_;
    const ScopedValue visitedDir(dataDir_, dataDir);
    int failure = 0;
    std::string failureText;
    for (const std::string& folder : folders) {
        ByteString name;
        PathKind kind;
        dataDir_ = dataDir;  // a profile may name another
        // A folder without a partner file is passed over in silence. When the query itself fails,
        // Load is still tried, so that the trouble is reported.
        const bool isKnown = QueryPath(root.Data() + ("/" + folder) + kPartnerFile, kind) == 0;
        if (!KeepsWaiting() || DecodeFileNameText(folder, name) != 0 ||
            (isKnown && kind == PathKind::Missing)) {
            continue;
        }
        // The first failure is kept, with its text copied before a later one replaces it, and the
        // walk goes on: one broken profile does not hide the partners after it.
        if (const int code = Load(name.Data(), false); code != 0 && failure == 0) {
            failure = code;
            // The profile must name the partner that its folder stands for, so a folder that was
            // copied under another name is not listed.
            failureText = LastErrorText();
        } else if (code == 0 && GetField(profile::kOrganization).Equals(name)) {
            visit(name);
        }
    }
    return ReportFailure(failure, failureText);
}

int ProfileStore::ListPartners() {
    RETURN_IF_ERROR(RequireDataDir());
    return ForEachPartner([&](const ByteString& name) {
        // The Url is copied, because a handler may load or change a profile while it still holds
        // the pointer.
        RaiseEvent(kPartnerEvent, name, std::string(GetField(profile::kUrl).View()).c_str());
    });
}

int ProfileStore::CountPartners() {
    int count = 0;
    if (!dataDir_.empty()) {
        // The result is dropped on purpose of a plain count: profiles that fail to load are not
        // counted, and an unreadable directory gives 0.
        ForEachPartner([&](const ByteString&) { ++count; });
    }
    return count;
}

// --- Saving and deleting ---

int ProfileStore::SaveProfile(const char* name) {
    // The name is taken over before the checks, so it stays changed even when saving fails.
    profile_.name = ViewOf(name);
    RETURN_IF_ERROR(RequireDataDir());
    if (Name().empty()) {
        return ReportFailure(kNoName);
    }
    return Name() == kSelf
               ? SaveFile(dataDir_, kSelfFile, Failure{kSelfNotSaved, "Cannot save self profile: "})
               : SavePartnerProfile();
}

int ProfileStore::SavePartnerProfile() {
    using namespace profile;
    // ForEachPartner lists a partner by this field, so it has to equal the name behind the folder.
    RETURN_IF_ERROR(SetField(kOrganization, Name()));
    for (const char* flag : {kRequestMdnSigned, kRequestMdnSynchronous, kRequestMdn, kRequireSign,
                             kRequireEncrypt, kOptionSign, kOptionEncrypt, kOptionCompress}) {
        // Missing flags are written out with their defaults, so the file states them in full;
        // those already set are not touched.
        RETURN_IF_ERROR(HasField(flag) ? 0 : SetFlag(flag, GetFlag(flag)));
    }
    const std::string folder = PartnerFolder(Name());
    // The subfolders are made together with a new partner folder; saving to an existing one does
    // not bring back those that were removed.
    RETURN_IF_ERROR(PathExists(folder, GetCodePage()) ? 0 : MakePartnerFolders(folder));
    // The two colons stay: hosts may compare the text.
    return SaveFile(folder, kPartnerFile,
                    Failure{kPartnerNotSaved, "Cannot save partner profile:: "});
}

int ProfileStore::MakePartnerFolders(const std::string& folder) {
    if (CreateDirectoryTree(folder, GetCodePage()) != 0) {
        return ReportFailure(kNoPartnerFolder);
    }
    bool failed = false;
    // The loop ends before Deleted. After a failure the remaining folders are still tried, and the
    // error is reported once at the end.
    for (int i = 0; createDirectoryStructure && i < static_cast<int>(profile::Folder::Deleted);
         ++i) {
        failed |= CreateOneDirectory(folder + "/" + profile::kFolderNames[i], GetCodePage()) != 0;
    }
    return failed ? ReportFailure(kNoStructure) : 0;
}

int ProfileStore::SaveFile(const std::string& folder, const char* fileName,
                           const Failure& failure) {
    SecretString text;
    // The text is complete before a file is opened, so an error here leaves the stored profile
    // alone. Lack of memory keeps its own code instead of the one for saving.
    if (const int code = WriteProfileXml(false, text); code != 0) {
        return code == kOutOfMemory.code
                   ? ReportFailure(kOutOfMemory)
                   : ReportFailure(failure.code, {failure.text, LastErrorText()});
    }
    ByteString name;
    PendingFile file;
    // The new file is written in the target folder and takes the old one's place last; if a step
    // fails, the old profile is still there. The chain stops at that step, so SystemFailure
    // describes it.
    if (PathToUtf8(folder, GetCodePage(), name) != 0 || file.CreatePrivate(name.View()) != 0 ||
        file.Write(text.View()) != 0 ||
        file.PublishReplacing(name.Data() + std::string(fileName)) != 0) {
        return ReportFailure(failure.code, {failure.text, SystemFailure()});
    }
    return 0;
}

// The fields that are set for another profile stay.
int ProfileStore::DeleteProfile(const char* text) {
    // Copied, because the text may point into the profile that is emptied below.
    const std::string name(ViewOf(text));
    RETURN_IF_ERROR(RequireDataDir());
    if (name.empty()) {
        return ReportFailure(kNoName);
    }
    const bool isSelf = EqualsNoCase(name, kSelf);
    const bool isLoaded = isSelf ? EqualsNoCase(Name(), kSelf) : name == Name();
    if (isSelf) {
        // Deleting the own profile saves an empty one over its file and leaves the partners alone.
        // The profile in memory comes back afterwards, unless it was the own one.
        ScopedValue deleting(profile_, {});
        const int code = SaveProfile(kSelf);
        if (isLoaded) {
            deleting.Keep();
            // SaveProfile has set the name again, so the profile is cleared once more.
            profile_ = {};
        }
        return code;
    }
    ByteString folder;
    RETURN_IF_ERROR(PathToUtf8(PartnerFolder(name), GetCodePage(), folder));
    PathKind kind;
    const int unknown = QueryPath(folder.Data() + std::string(kPartnerFile), kind);
    // A folder is removed if it holds a partner file. Without one nothing is touched and the call
    // succeeds, so deleting twice is no error.
    const bool isPartner = kind != PathKind::Missing;
    if (unknown != 0 || (isPartner && platform::RemoveTree(folder.View()) != 0)) {
        return ReportFailure(kNotDeleted);
    }
    // Otherwise the deleted partner would stay loaded, and the next save could bring it back.
    if (isLoaded) {
        profile_ = {};
    }
    return 0;
}
