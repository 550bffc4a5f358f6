// How the KDC's hints choose the type and the salt of the client's key.
#include "auth/AuthText.h"
#include "auth/kerberos/KerberosExchange.h"

namespace {

constexpr Failure kNoTypeMatch{953, "Cannot find encryption type match with server."};

constexpr int kPaTimestamp = 2, kPaPasswordSalt = 3, kPaEncTypeInfo = 11, kPaSamChallenge = 12,
              kPaEncTypeInfo2 = 19;

// The realm and the components of the name, with nothing between them (RFC 4120, section 4).
std::string DefaultSalt(const KerberosProfile& profile) {
    std::string name = profile.user;
    std::erase(name, '/');
    return profile.realm + name;
}

}  // namespace

int KerberosExchange::ProcessPaData(const PaData& entry) {
    switch (entry.type) {
        case kPaPasswordSalt:
            salt_ = entry.value;
            return 0;
        case kPaTimestamp:
        case kPaEncTypeInfo:
        case kPaSamChallenge:
            return entry.value.empty() ? 0 : ProcessEncTypeInfo(entry.value);
        case kPaEncTypeInfo2:
            return ProcessEncTypeInfo2(entry.value);
        default:
            return 0;
    }
}

int KerberosExchange::ProcessEncTypeInfo(std::string_view der) {
    std::vector<EncTypeInfo> entries;
    const int code = ParseEncTypeInfoList(der, entries);
    if (entries.empty()) {
        return code;
    }
    const EncTypeInfo& first = entries.front();
    if (first.salt) {
        salt_ = *first.salt;
    } else if (first.parameters) {
        keyParameters_ = *first.parameters;
    }
    if (profile_.Allows(first.type) && SelectKeytabEntry(first.type) != nullptr) {
        profile_.currentEncType = first.type;
    }
    return 0;
}

// The parameters of these entries are not used.
int KerberosExchange::ProcessEncTypeInfo2(std::string_view der) {
    std::vector<EncTypeInfo> entries;
    RETURN_IF_ERROR(ParseEncTypeInfoList(der, entries));
    for (const EncTypeInfo& entry : entries) {
        if (!profile_.Allows(entry.type) ||
            (HasKeytab() && SelectKeytabEntry(entry.type) == nullptr)) {
            continue;
        }
        profile_.currentEncType = entry.type;
        log_.LogVerbose(
            FormatText(HasKeytab() ? "Encryption type match. Current encryption type is %s (%d)."
                                   : "Current encryption type is %s (%d).",
                       CurrentTypeName().Data(), entry.type));
        if (entry.salt) {
            salt_ = *entry.salt;
            log_.LogVerbose(FormatText("Current salt is \"%s\".", salt_.c_str()));
        }
        return 0;
    }
    if (HasKeytab() && profile_.currentEncType == EncType::kNone) {
        log_.LogInfo("Encryption type could not be matched");
        return owner_.ReportFailure(kNoTypeMatch);
    }
    return 0;
}

// The keytab of somebody else also names the realm and the service.
const KerberosListEntry* KerberosExchange::SelectKeytabEntry(int type) {
    const KerberosListEntry* const entry =
        HasKeytab() ? profile_.keytab.SelectByEncType(type, profile_.Client()) : nullptr;
    if (entry != nullptr && !entry->BelongsTo(profile_.Client())) {
        profile_.realm = entry->realm;
        profile_.service = entry->name;
    }
    return entry;
}

int KerberosExchange::MakeClientKey(std::string_view parameters, KerberosKey& key) {
    key.type = profile_.currentEncType;
    if (HasKeytab() && key.type != EncType::kNone) {
        const KerberosListEntry* const entry = SelectKeytabEntry(key.type);
        return entry == nullptr ? owner_.ReportFailure(kNoTypeMatch)
                                : key.bytes.Replace(entry->key.bytes.View());
    }
    const std::string salt = salt_.empty() ? DefaultSalt(profile_) : salt_;
    return KrbStringToKey({profile_.password.View(), salt, parameters, owner_.GetCodePage()}, key);
}

ByteString KerberosExchange::CurrentTypeName() const {
    ByteString name(EncTypeName(profile_.currentEncType));
    name.ToUpper();
    return name;
}
