// The fields of a profile, and their text.
#include "as2/profiles/ProfileStore.h"

#include <algorithm>

#include "xml/XmlCharacters.h"
#include "xml/XmlEscape.h"
#include "xml/XmlReader.h"

using profile::CertificateFields;

namespace {

constexpr int kBadAggregate = 607;
constexpr Failure kOtherRoot{
    kBadAggregate, "Invalid aggregate, the root element should either be MyInfo or PartnerInfo."};

constexpr std::string_view kSelfRoot = "MyInfo", kPartnerRoot = "PartnerInfo", kDataDir = "DataDir";

bool IsCertificateField(std::string_view name, const char* CertificateFields::*kind) {
    return std::ranges::any_of(profile::kCertificateFields, [&](const CertificateFields& fields) {
        return name == fields.*kind;
    });
}

// Without a colon, which would come back as a prefix.
bool IsElementName(std::string_view name) {
    const auto fits = [](char c) { return c != ':' && xml::IsAny(c, xml::kNameCharacter); };
    return !name.empty() && xml::IsAny(name[0], xml::kNameStart) && std::ranges::all_of(name, fits);
}

bool IsBinary(std::string_view bytes) {
    return std::ranges::any_of(bytes, [](unsigned char c) { return c < ' ' && !IsBlankChar(c); });
}

// Stores read base64 text as they read its bytes.
int AppendElement(std::string_view name, std::string_view value, ByteString& text) {
    RETURN_IF_ERROR(text.AppendAll({"<", name, ">"}));
    const bool isEncoded = IsCertificateField(name, &CertificateFields::store) && IsBinary(value);
    RETURN_IF_ERROR(isEncoded ? text.AppendBase64(value.data(), std::ssize(value))
                              : XmlEscape(value, text));
    return text.AppendAll({"</", name, ">\n"});
}

struct ProfileReader : XmlReader {
    ProfileReader() {
        Parser().SetBuildDOM(true);
        Parser().settings.includeUnknownPrefixes = true;
        Parser().settings.preserveWhitespace = true;
    }
    ~ProfileReader() override { Wipe(); }
};

}  // namespace

void ProfileStore::Clear() {
    dataDir_.clear();
    profile_ = {};
    createDirectoryStructure = true;
}

const ProfileStore::Field* ProfileStore::FindField(std::string_view name) const {
    const auto found = std::ranges::find(profile_.fields, name, &Field::name);
    return found == profile_.fields.end() ? nullptr : &*found;
}

const ByteString& ProfileStore::GetField(std::string_view name) const {
    static const ByteString kMissing;
    const Field* field = FindField(name);
    return field == nullptr ? kMissing : field->value;
}

int ProfileStore::SetField(std::string_view name, std::string_view value) {
    const auto found = std::ranges::find(profile_.fields, name, &Field::name);
    Field& field = found == profile_.fields.end() ? profile_.fields.emplace_back() : *found;
    field.name = name;
    return field.value.Replace(value);
}

bool ProfileStore::GetFlag(std::string_view name) const {
    return ParseBool(GetField(name).Data(),
                     name == profile::kRequestMdnSigned || name == profile::kRequestMdnSynchronous);
}

// By index and with copies: a handler may change the profile.
void ProfileStore::ListProperties() {
    for (std::size_t i = 0, count = profile_.fields.size();
         i < std::min(count, profile_.fields.size()) && KeepsWaiting(); ++i) {
        const std::string name = profile_.fields[i].name;
        const SecretString value(profile_.fields[i].value.View());
        RaiseEvent(kProfilePropertyEvent, name.c_str(), value.Data());
    }
}

// --- Texts ---

int ProfileStore::SetProfileAggregate(const char* text) {
    return ParseProfileXml(text, "") == 0
               ? 0
               : ReportFailure(kBadAggregate, {"Invalid aggregate: ", LastErrorText()});
}

int ProfileStore::GetProfileAggregate(const char* name, const char*& text) {
    text = kEmptyText;
    RETURN_IF_ERROR(LoadProfile(name));
    aggregate_.Wipe();
    RETURN_IF_ERROR(WriteProfileXml(true, aggregate_));
    text = aggregate_.Data();
    return 0;
}

int ProfileStore::ParseProfileXml(const char* text, std::string_view expectedRoot) {
    ProfileReader reader;
    reader.PrepareParse(true);
    int code = reader.ParseString(text);
    code = code != 0 ? code : reader.Finish(true);
    const std::string path = "/" + std::string(expectedRoot.empty() ? "[1]" : expectedRoot);
    code = code != 0 ? code : reader.SetXPath(path);
    if (code != 0) {
        return ReportFailure(code, reader.LastErrorText());
    }
    XmlParser& document = reader.Parser();
    const std::string root = document.GetLocalName();
    if (root != kSelfRoot && root != kPartnerRoot) {
        return ReportFailure(kOtherRoot);
    }
    std::string name = root == kSelfRoot ? kSelf : "";
    for (bool more = document.SelectChild(1) == 0; more; more = document.SelectNextSibling() == 0) {
        const std::string_view field = document.GetLocalName(), whole = document.GetText();
        // Only in a password are blanks at the ends meant.
        const std::string_view value =
            IsCertificateField(field, &CertificateFields::password) ? whole : Trimmed(whole);
        RETURN_IF_ERROR(field == kDataDir ? SetDataDir(std::string(value).c_str())
                                          : SetField(field, value));
        if (field == profile::kOrganization && root == kPartnerRoot) {
            name = value;
        }
    }
    if (expectedRoot.empty()) {
        profile_.name = name;
    }
    return 0;
}

int ProfileStore::WriteProfileXml(bool withDataDir, SecretString& text) {
    const std::string dataDir = withDataDir ? FullPathOf(dataDir_) : "";
    std::int64_t longest = 64 + 6 * std::ssize(dataDir);
    for (const Field& field : profile_.fields) {
        longest += 2 * std::ssize(field.name) + 6 * std::int64_t{field.value.Length() + 2};
    }
    RETURN_IF_ERROR(text.Reserve(longest));
    const std::string_view root = Name() == kSelf ? kSelfRoot : kPartnerRoot;
    RETURN_IF_ERROR(text.AppendAll({"<", root, ">\n"}));
    for (const Field& field : profile_.fields) {
        if (!field.value.IsEmpty() && !IsElementName(field.name)) {
            return ReportFailure(kBadAggregate, {"Invalid field name: ", field.name});
        }
        RETURN_IF_ERROR(
            field.value.IsEmpty() ? 0 : AppendElement(field.name, field.value.View(), text));
    }
    RETURN_IF_ERROR(withDataDir ? AppendElement(kDataDir, dataDir, text) : 0);
    return text.AppendAll({"</", root, ">\n"});
}
