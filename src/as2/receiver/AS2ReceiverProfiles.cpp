// What a receiver takes from our own profile and from that of a partner.
#include <new>

#include "as2/profiles/ProfileStore.h"
#include "as2/receiver/AS2Receiver.h"
#include "as2/receiver/payload/PayloadNames.h"
#include "runtime/codec/Codecs.h"
#include "runtime/io/FileHelpers.h"

using profile::Role;

namespace {

constexpr int kBadProfile = 607;

// Where the wanted certificate is missing, the other one serves.
std::optional<Role> FindRole(const ProfileStore& profile, Role wanted, Role other) {
    if (profile.NamesCertificate(wanted)) {
        return wanted;
    }
    return profile.NamesCertificate(other) ? std::optional(other) : std::nullopt;
}

// A profile is UTF-8, and the property a text of the code page. Hosts also write profiles in their
// own page; such a path is no UTF-8, does not come back the same, and stays as it is.
std::string InPage(std::string_view path, std::uint32_t codePage) {
    ByteString converted, back;
    int code = ConvertBytes(*MakeUtf8Decoder(codePage), path, converted);
    code = code != 0 ? code : PathToUtf8(converted.View(), codePage, back);
    if (code == kOutOfMemory.code) {  // which tells nothing of the path
        throw std::bad_alloc();
    }
    return std::string(code == 0 && back.Equals(path) ? converted.View() : path);
}

}  // namespace

void AS2Receiver::SetIncomingDirectory(const char* path) {
    options_.incomingDirectory = ViewOf(path);
    KeepWritten(&PartnerSettings::incomingDirectory);
}

int AS2Receiver::SetLogDirectory(const char* path) {
    KeepWritten(&PartnerSettings::logDirectory);
    return log.directoryTemplate.AssignStr(path);
}

int AS2Receiver::ApplyPartnerProfile(const char* text) {
    ProfileStore profile;
    if (const int code = profile.SetProfileAggregate(text); code != 0) {
        UndoLastPartner();  // whoever was meant, the last one's certificate must not verify for him
        return ReportResultOf(*this, profile, code);
    }
    return profile.Name() == ProfileStore::kSelf ? ApplySelf(profile) : ApplyPartner(profile);
}

int AS2Receiver::ApplySelf(ProfileStore& profile) {
    if (const ByteString& name = profile.GetField(profile::kOrganization); !name.IsEmpty()) {
        options_.requireAs2To = name.View();
    }
    CertificateSlot& slot = OwnCertificate();
    const auto role = &slot == &certificates_.own[ReceiverCertificates::kDecrypting]
                          ? FindRole(profile, Role::Encryption, Role::Signing)
                          : FindRole(profile, Role::Signing, Role::Encryption);
    if (!role) {
        return 0;
    }
    if (profile.LoadCertificate(*role, GetCodePage()) != 0) {
        return ReportFailure(kBadProfile, profile.LastErrorText());
    }
    return ReportResultOf(*this, slot, slot.CopyFrom(profile.Certificate(*role)));
}

int AS2Receiver::ApplyPartner(ProfileStore& profile) {
    UndoLastPartner();
    // First, so that no failure leaves them off. No profile turns them off again.
    options_.requireEncrypt |= profile.GetFlag(profile::kRequireEncrypt);
    if (profile.GetFlag(profile::kRequireSign)) {
        options_.requireSign = true;
    }
    if (inSituRequestDir_.IsEmpty()) {
        RETURN_IF_ERROR(TakePartnerCertificates(profile));
    } else {
        beforeProfile_.acceptAnyServerCert = std::exchange(options_.acceptAnyServerCert, true);
    }
    return TakePartnerFolders(profile);
}

// What the profile has changed for what was there before, and back.
void AS2Receiver::ExchangePartnerSettings() {
    const auto exchange = [](auto& other, auto& value) {
        if (other) {
            std::swap(*other, value);
        }
    };
    exchange(beforeProfile_.incomingDirectory, options_.incomingDirectory);
    exchange(beforeProfile_.logDirectory, log.directoryTemplate);
    exchange(beforeProfile_.acceptAnyServerCert, options_.acceptAnyServerCert);
}

void AS2Receiver::UndoLastPartner() {
    ExchangePartnerSettings();
    PartnerSettings last = std::exchange(beforeProfile_, {});
    if (!certificates_.asksForSigner) {
        hiddenProfile_.reset();
    } else if (!hiddenProfile_) {
        hiddenProfile_ = std::move(last);
    }
    certificates_.DropProfile();
}

// The one that a handler has applied was for its message alone.
void AS2Receiver::ShowHiddenProfile() {
    if (hiddenProfile_) {
        ExchangePartnerSettings();
        beforeProfile_ = std::move(*hiddenProfile_);
        hiddenProfile_.reset();
        ExchangePartnerSettings();
    }
}

int AS2Receiver::TakePartnerCertificates(ProfileStore& profile) {
    if (const auto role = FindRole(profile, Role::Signing, Role::Encryption)) {
        if (profile.LoadCertificate(*role, GetCodePage()) != 0) {
            return ReportFailure(kBadProfile, profile.LastErrorText());
        }
        CertificateSlot& slot = SignerCertificate();
        const bool isStandIn = *role == Role::Encryption;
        RETURN_IF_ERROR(ReportResultOf(
            *this, slot, slot.TakeFromProfile(profile.Certificate(*role), isStandIn)));
    }
    // No step uses this one, so it may be missing.
    const auto role = FindRole(profile, Role::Ssl, Role::Encryption);
    if (!role || profile.LoadCertificate(*role, GetCodePage()) != 0) {
        return 0;
    }
    CertificateSlot& slot = PartnerCertificate();
    return ReportResultOf(*this, slot, slot.TakeFromProfile(profile.Certificate(*role)));
}

int AS2Receiver::TakePartnerFolders(ProfileStore& profile) {
    if (const std::string_view logs = profile.GetFolder(profile::Folder::Logs); !logs.empty()) {
        const std::string received = payload_names::InFolder(logs, "Received");
        if (CreateDirectoryTree(received) != 0 || !IsDirectory(received)) {
            // The spelling stays: hosts may compare the text.
            return ReportFailure(kAs2LogFailed,
                                 {"Uanble to access the log directory ", received, "."});
        }
        beforeProfile_.logDirectory = std::exchange(log.directoryTemplate, ByteString(received));
    }
    if (const char* incoming = profile.GetFolder(profile::Folder::Incoming); *incoming != 0) {
        beforeProfile_.incomingDirectory =
            std::exchange(options_.incomingDirectory, InPage(incoming, GetCodePage()));
    }
    return 0;
}
