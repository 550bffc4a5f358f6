// One profile of a trading partner, or our own ("self"), and the tree of folders in which profiles
// are kept: "me.cfg", and for each partner a folder with "partner.cfg" and its working folders.
//
// Profiles hold passwords and keys: their files are for the owner alone and are replaced whole, and
// their values are wiped.
#pragma once

#include <deque>
#include <string>
#include <string_view>

#include "as2/profiles/ProfileFields.h"
#include "pki/certmgr/CertManager.h"
#include "runtime/SecretString.h"

inline constexpr EventType kPartnerEvent{
    "Partner", {{"Organization", EventParameterKind::Text}, {"Url", EventParameterKind::Text}}};
inline constexpr EventType kPartnerDirectoryEvent{
    "PartnerDirectory",
    {{"Partner", EventParameterKind::Text}, {"Directory", EventParameterKind::TextInOut}}};
inline constexpr EventType kProfilePropertyEvent{
    "Property", {{"Name", EventParameterKind::Text}, {"Value", EventParameterKind::Text}}};

class ProfileStore : public ObjectBase {
public:
    static constexpr char kSelf[] = "self";

    bool createDirectoryStructure = true;

    // Forgets the data directory and the profile.
    void Clear();
    // "self", a partner's name, or empty.
    const std::string& Name() const { return profile_.name; }

    // --- Fields. A text lasts until its field is set, or another profile is loaded. ---
    bool HasField(std::string_view name) const { return FindField(name) != nullptr; }
    // Empty when it is missing.
    const ByteString& GetField(std::string_view name) const;
    [[nodiscard]] int SetField(std::string_view name, std::string_view value);
    bool GetFlag(std::string_view name) const;
    [[nodiscard]] int SetFlag(std::string_view name, bool on) {
        return SetField(name, on ? "true" : "false");
    }
    void ListProperties();

    // --- Texts. ---
    // Adds the fields of a profile's text, and takes its name and its data directory.
    [[nodiscard]] int SetProfileAggregate(const char* text);
    // Loads the profile and gives its text, with the data directory.
    [[nodiscard]] int GetProfileAggregate(const char* name, const char*& text);

    // --- The tree. ---
    const char* GetDataDir() const { return dataDir_.c_str(); }
    [[nodiscard]] int SetDataDir(const char* path);
    [[nodiscard]] int LoadProfile(const char* name) {
        return Load(std::string(ViewOf(name)), true);
    }
    [[nodiscard]] int SaveProfile(const char* name);
    [[nodiscard]] int DeleteProfile(const char* name);
    // Each partner is the loaded profile during its event. Afterwards all is as it was before.
    [[nodiscard]] int ListPartners();
    int CountPartners();
    // The full path, which need not exist; empty without a partner.
    const char* GetFolder(profile::Folder folder);

    // --- Certificates. ---
    // The store "MY" without a subject is what a new profile holds, and names none.
    bool NamesCertificate(profile::Role role) const;
    // Reads it anew; password and subject are texts of the page. A failure has the loader's code
    // and text; -1 when none is named.
    [[nodiscard]] int LoadCertificate(profile::Role role, std::uint32_t codePage = 0);
    CertManager& Certificate(profile::Role role) { return certificates_[static_cast<int>(role)]; }
    // -1 when the field is missing.
    int GetStoreType(profile::Role role) const;

private:
    struct Field {
        std::string name;
        SecretString value;
    };
    struct Profile {
        std::string name;
        std::deque<Field> fields;
    };

    const Field* FindField(std::string_view name) const;
    int ParseProfileXml(const char* text, std::string_view expectedRoot);
    int WriteProfileXml(bool withDataDir, SecretString& text);

    int RequireDataDir();
    std::string PartnerFolder(std::string_view name) const;
    std::string FullPathOf(const std::string& path) const;
    int Load(const std::string& name, bool asksForFolder);
    int LoadFrom(const std::string& folder, bool isSelf);
    int LoadFile(const std::string& path, std::string_view root, const Failure& failure);
    int SavePartnerProfile();
    int MakePartnerFolders(const std::string& folder);
    int SaveFile(const std::string& folder, const char* fileName, const Failure& failure);
    template <class Visit>
    int ForEachPartner(Visit visit);

    Profile profile_;
    std::string dataDir_;
    std::string folders_[std::size(profile::kFolderNames)];
    SecretString aggregate_;
    CertManager certificates_[std::size(profile::kCertificateFields)];
};
