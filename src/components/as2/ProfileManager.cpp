// AS2ProfileMgr: every property is a field of the loaded profile.
#include "as2/profiles/ProfileStore.h"
#include "component/Exports.h"
#include "runtime/SettingTable.h"

using namespace profile;

namespace {

// Presents the named text fields of a profile as typed properties. The constructor gives the
// fields their starting values; each row of the table below points to a template accessor, fixed
// to one field name, role or folder, which converts between the property's type and the stored
// text. ProfileStore does the storing, the loading and the certificate work. Certificates are
// loaded when their encoded form or subject is read, not when the fields that name them are
// written.
class Manager : public ProfileStore {
public:
    // Starts 24 fields, four of them for each of the three certificate roles, so that a new object
    // has them all before any profile is loaded.
    Manager() {
        // In this order they are listed and saved.
        Start(kAsyncMdnUrl, "");
        Start(kEmail, "");
        StartCertificate(Role::Encryption);
        for (const char* flag : {kOptionCompress, kOptionEncrypt, kOptionSign}) {
            Start(flag, "false");
        }
        Start(kOrganization, "");
        for (const char* flag : {kRequestMdn, kRequestMdnSigned, kRequestMdnSynchronous,
                                 kRequireEncrypt, kRequireSign}) {
            // Nothing here has set these flags yet, so the answer that GetFlag gives by itself
            // becomes the field's text. Listing and saving then show the same value as the
            // property.
            Start(flag, GetFlag(flag) ? "true" : "false");
        }
        StartCertificate(Role::Signing);
        StartCertificate(Role::Ssl);
        Start(kUrl, "");
    }

    // The name is a template argument so that each property has its own function, to which a
    // constant row can point. That takes a named constant with static storage; a string literal
    // would not compile.
    template <const char* kName>
    const char* GetText() const {
        return GetField(kName).Data();
    }
    template <const char* kName>
    int SetText(const char* text) {
        return SetProperty(kName, text);
    }
    template <const char* kName>
    bool IsOn() const {
        return GetFlag(kName);
    }
    template <const char* kName>
    int SetOn(bool on) {
        return SetFlag(kName, on);
    }
    // Has no matching setter, so the folder properties can only be read.
    template <Folder kFolder>
    const char* GetDir() {
        return GetFolder(kFolder);
    }

    // Loads the certificate at each read, from whatever the fields of that role say at the time.
    // If that fails the result is -1 and the bytes are left as they were.
    template <Role kRole>
    int GetEncoded(std::string_view& bytes) {
        return LoadCertificate(kRole) == 0 ? Certificate(kRole).GetCertEncoded(bytes) : -1;
    }
    // Serves as the setter of the encoded certificates, so that writing them is accepted and has
    // no effect.
    void IgnoreBytes(std::string_view /*bytes*/) {}
    // Store values travel as views with a length and not as C strings, because a store may be
    // given by its bytes, and these may contain zeros.
    template <Role kRole>
    int GetStore(std::string_view& bytes) const {
        bytes = GetField(FieldsOf(kRole).store).View();
        return 0;
    }
    template <Role kRole>
    int SetStore(std::string_view bytes) {
        return SetField(FieldsOf(kRole).store, bytes);
    }
    template <Role kRole>
    const char* GetPassword() const {
        return GetField(FieldsOf(kRole).password).Data();
    }
    template <Role kRole>
    int SetPassword(const char* text) {
        return SetProperty(FieldsOf(kRole).password, text);
    }
    template <Role kRole>
    int GetType() const {
        return GetStoreType(kRole);
    }
    // Fields hold text, so type 2 is stored as "2". The temporary string lives until SetField has
    // returned.
    template <Role kRole>
    int SetType(int type) {
        return SetField(FieldsOf(kRole).type, std::to_string(type));
    }
    // Gives the subject of the certificate that loads, or else the text in the field. After
    // SetSubject, the value read may therefore differ from the one written.
    template <Role kRole>
    const char* GetSubject() {
        // Set aside before the load, which may put its own error text there. Reading a property
        // must not replace the message of an earlier failure.
        ByteString earlierText = TakeErrorText();
        const bool loads = LoadCertificate(kRole) == 0;
        PutErrorText(std::move(earlierText));
        // Also when the load failed: the field's text is then a valid answer, and the read must
        // not count as an error.
        SetLastErrorCode(0);
        return loads ? Certificate(kRole).GetCertSubject()
                     : GetField(FieldsOf(kRole).subject).Data();
    }
    // Only stores the text; the certificate is looked for at the next read that needs it.
    template <Role kRole>
    int SetSubject(const char* text) {
        return SetProperty(FieldsOf(kRole).subject, text);
    }

    void GetProperty(const char* name, const char*& value) const {
        value = GetField(ViewOf(name)).Data();
    }
    // The common way in for C strings, used by the typed text setters as well as by the method
    // SetProfileProperty.
    int SetProperty(const char* name, const char* value) {
        return SetField(ViewOf(name), ViewOf(value));
    }

    // It has no settings, and refuses none.
    int Config(const ConfigSetting& /*request*/, ByteString& /*reply*/) override { return 0; }
    // The table is built at the first call and shared by all instances, so the reference stays
    // valid after the return.
    const SettingTable& GetSettingTable() const override {
        static const SettingTable kTable{"AS2ProfileMgr", {}, nullptr};
        return kTable;
    }

private:
    void Start(const char* name, std::string_view value) {
        (void)SetField(name, value);  // short enough to need no memory
    }
    // The type starts as the text "0", not as an empty field.
    void StartCertificate(Role role) {
        Start(FieldsOf(role).store, CertManager::kDefaultStore);
        Start(FieldsOf(role).password, "");
        Start(FieldsOf(role).type, "0");
        Start(FieldsOf(role).subject, "");
    }
};

// The constant is both the key of the field and the public name of the property, so changing its
// text changes both.
template <const char* kName>
constexpr PropertyRow Text(int id, const char* summary) {
    return Property<&Manager::GetText<kName>, &Manager::SetText<kName>>(id, kName, summary);
}
template <const char* kName>
constexpr PropertyRow Flag(int id, const char* summary) {
    return Property<&Manager::IsOn<kName>, &Manager::SetOn<kName>>(id, kName, summary);
}
// Takes the name separately, as a Folder value holds no text that could serve as one.
template <Folder kFolder>
constexpr PropertyRow Dir(int id, const char* name) {
    return Property<&Manager::GetDir<kFolder>>(id, name, "That folder of the loaded partner");
}

// Shared by the three certificate groups. "The next four" are the rows that follow each: for id 12
// these are 13 to 16, so the order within a group matters to this text.
constexpr char kEncodedSummary[] =
    "The certificate that the next four name, with the length -1 when it does not load; writing is "
    "ignored";
constexpr char kStoreSummary[] = "Name of a store, a file (also below DataDir), or its bytes";
constexpr char kTypeSummary[] =
    "Its type, as for CertMgr; -1 when the profile has none, and it is deduced";
constexpr char kSubjectSummary[] =
    "Selects the certificate, if not the first; reads as that of the loaded one";

// The ids run from 1 to 37 without a gap. Of these rows, 24 stand for the fields that the
// constructor starts. The other 13 have no such field: CreateDirectoryStructure, DataDir, the
// seven folders, PartnerCount and the three encoded certificates.
constexpr PropertyRow kProperties[] = {
    Text<kAsyncMdnUrl>(1, "Where receipts are to be posted later"),
    Property<&Manager::createDirectoryStructure, &Manager::createDirectoryStructure>(
        2, "CreateDirectoryStructure", "A new partner gets its working folders"),
    Property<&Manager::GetDataDir, &Manager::SetDataDir>(
        3, "DataDir", "The root of the tree; writing creates it"),
    Dir<Folder::Deleted>(4, "DirDeleted"),
    Dir<Folder::Incoming>(5, "DirIncoming"),
    Dir<Folder::Logs>(6, "DirLogs"),
    Dir<Folder::Outgoing>(7, "DirOutgoing"),
    Dir<Folder::Pending>(8, "DirPending"),
    Dir<Folder::PendingInfo>(9, "DirPendingInfo"),
    Dir<Folder::Sent>(10, "DirSent"),
    Text<kEmail>(11, "The mail address"),
    Property<&Manager::GetEncoded<Role::Encryption>, &Manager::IgnoreBytes>(
        12, "EncryptionCertEncoded", kEncodedSummary),
    Property<&Manager::GetStore<Role::Encryption>, &Manager::SetStore<Role::Encryption>>(
        13, "EncryptionCertStore", kStoreSummary),
    Property<&Manager::GetPassword<Role::Encryption>, &Manager::SetPassword<Role::Encryption>>(
        14, "EncryptionCertStorePassword", "Its password"),
    Property<&Manager::GetType<Role::Encryption>, &Manager::SetType<Role::Encryption>>(
        15, "EncryptionCertStoreType", kTypeSummary),
    Property<&Manager::GetSubject<Role::Encryption>, &Manager::SetSubject<Role::Encryption>>(
        16, "EncryptionCertSubject", kSubjectSummary),
    Flag<kOptionCompress>(17, "Messages to this partner are compressed"),
    Flag<kOptionEncrypt>(18, "Messages to this partner are encrypted"),
    Flag<kOptionSign>(19, "Messages to this partner are signed"),
    Text<kOrganization>(20, "The AS2 name"),
    Property<&Manager::CountPartners>(21, "PartnerCount", "Partners in the tree"),
    Flag<kRequestMdn>(22, "Asks this partner for receipts"),
    Flag<kRequestMdnSigned>(23, "They are to be signed"),
    Flag<kRequestMdnSynchronous>(24, "They are to come in the reply"),
    Flag<kRequireEncrypt>(25, "Messages from this partner must be encrypted"),
    Flag<kRequireSign>(26, "Messages from this partner must be signed"),
    Property<&Manager::GetEncoded<Role::Signing>, &Manager::IgnoreBytes>(27, "SigningCertEncoded",
                                                                         kEncodedSummary),
    Property<&Manager::GetStore<Role::Signing>, &Manager::SetStore<Role::Signing>>(
        28, "SigningCertStore", kStoreSummary),
    Property<&Manager::GetPassword<Role::Signing>, &Manager::SetPassword<Role::Signing>>(
        29, "SigningCertStorePassword", "Its password"),
    Property<&Manager::GetType<Role::Signing>, &Manager::SetType<Role::Signing>>(
        30, "SigningCertStoreType", kTypeSummary),
    Property<&Manager::GetSubject<Role::Signing>, &Manager::SetSubject<Role::Signing>>(
        31, "SigningCertSubject", kSubjectSummary),
    Property<&Manager::GetEncoded<Role::Ssl>, &Manager::IgnoreBytes>(32, "SSLCertEncoded",
                                                                     kEncodedSummary),
    Property<&Manager::GetStore<Role::Ssl>, &Manager::SetStore<Role::Ssl>>(33, "SSLCertStore",
                                                                           kStoreSummary),
    Property<&Manager::GetPassword<Role::Ssl>, &Manager::SetPassword<Role::Ssl>>(
        34, "SSLCertStorePassword", "Its password"),
    Property<&Manager::GetType<Role::Ssl>, &Manager::SetType<Role::Ssl>>(35, "SSLCertStoreType",
                                                                         kTypeSummary),
    Property<&Manager::GetSubject<Role::Ssl>, &Manager::SetSubject<Role::Ssl>>(36, "SSLCertSubject",
                                                                               kSubjectSummary),
    Text<kUrl>(37, "Where messages to this partner are posted"),
};

// An ordinary method row whose call is replaced, because GetProperty alone has no way to report
// that a field is missing.
constexpr MethodRow GetProfileProperty(int id) {
    MethodRow row =
        Method<&Manager::GetProperty>(id, "GetProfileProperty", {"name", "value"},
                                      "Reads any field; a null pointer when the profile lacks it");
    row.call = [](ObjectBase& engine, Value* values) {
        // Asked before the call, while the values still hold just what the caller passed:
        // values[0] is the name, values[1] receives the text.
        const bool exists = static_cast<Manager&>(engine).HasField(values[0].text);
        const int code = frame::CallMethod<&Manager::GetProperty>(engine, values);
        // A missing field gives null, while one that exists but is empty keeps the pointer from
        // GetProperty. The code stays that of the call, so a missing field is not turned into a
        // failure.
        values[1].text = exists ? values[1].text : nullptr;
        return code;
    };
    return row;
}

// The quoted names are the public ones and may differ from the C++ methods: GetProfileText calls
// GetProfileAggregate, and Reset calls Clear. The ids run from 2 to 11.
constexpr MethodRow kMethods[] = {
    Method<&ObjectBase::ConfigText>(2, "Config", {"request", "reply"},
                                    "Answers nothing: there are no settings"),
    Method<&Manager::DeleteProfile>(
        3, "DeleteProfile", {"name"},
        "Deletes a partner with all its folders, or empties the own profile"),
    GetProfileProperty(4),
    Method<&Manager::GetProfileAggregate>(
        5, "GetProfileText", {"name", "text"},
        "Loads a profile and gives it as AS2Sender and AS2Receiver take it"),
    Method<&Manager::ListPartners>(6, "ListPartners", {}, "Raises Partner for each"),
    Method<&Manager::ListProperties>(7, "ListProfileProperties", {},
                                     "Raises Property for each field"),
    Method<&Manager::LoadProfile>(8, "LoadProfile", {"name"}, "Loads a partner, or \"self\""),
    Method<&Manager::Clear>(9, "Reset", {}, "Forgets DataDir and all fields"),
    Method<&Manager::SaveProfile>(10, "SaveProfile", {"name"},
                                  "Saves the fields as that partner, or as \"self\""),
    Method<&Manager::SetProperty>(11, "SetProfileProperty", {"name", "value"},
                                  "Sets or adds any field"),
};

constexpr const EventType* kEvents[] = {&kErrorEvent, &kPartnerEvent, &kPartnerDirectoryEvent,
                                        &kProfilePropertyEvent};

}  // namespace

// A constexpr object at namespace scope would be visible in this file alone. The extern gives it
// the external linkage that its declaration in the list of components needs; without it the
// library would not link.
extern constexpr ComponentType kAS2ProfileMgr{"AS2ProfileMgr", CreateEngine<Manager>, kProperties,
                                              kMethods, kEvents};
EXPORT_COMPONENT(AS2ProfileMgr, kAS2ProfileMgr)
