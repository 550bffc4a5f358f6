/*
 * Holds one selected certificate or key together with the description of its source: store,
 * password, subject and type. Loading opens a system store or parses the store's bytes, after
 * which Select installs the result and TakeSubject copies the subject of what was found. Select
 * also discards what belonged to the earlier selection, so members that go with the new one, such
 * as systemStore_, have to be set after it. The platform's form of the certificate is built on
 * first demand and kept until the selection or its system store changes.
 */
#include "pki/stores/CertStore.h"

#include <new>

#include "pki/keyfiles/pkcs/Pkcs8.h"
#include "pki/stores/StoreTypes.h"
#include "pki/x509/PeerCertificate.h"
#include "platform/security/credentials.h"
#include "runtime/text/HostText.h"

namespace {

// "text (0x2)."
int ReportWithNumber(ObjectBase& object, int code, std::string_view text, std::uint32_t number) {
    ByteString digits;
    RETURN_IF_ERROR(digits.AppendHex(number));
    return object.ReportFailure(code, {text, " (", digits.View(), ")."});
}

}  // namespace

// Everything derived from the old selection goes with it, the record of the last choice included.
// The store, password, subject and type stay, since callers select again while they still need
// them.
void CertStore::Select(StoreSelection selection) {
    selection_ = std::move(selection);
    systemStore_ = nullptr;
    platformCertificate_ = nullptr;
    texts_.clear();
    choice_ = {};
}

void CertStore::Reset() {
    Select({});
    type_ = StoreType::User;
    store_.Wipe();
    password_.Wipe();
    subject_.Clear();
}

// Without a certificate, as with a bare key, the subject stays as it was and the result is still
// 0.
int CertStore::TakeSubject() {
    const CertificatePtr certificate = GetSelected();
    return certificate == nullptr ? 0 : subject_.AssignString(certificate->tbs.subject);
}

int CertStore::Load(std::string_view store, std::string_view password, std::string_view subject,
                    StoreType type, ByteString* trace) {
    RETURN_IF_ERROR(subject_.Assign(subject));
    RETURN_IF_ERROR(SetStore(store));
    RETURN_IF_ERROR(SetPassword(password));
    type_ = type;
    // The search reads the store, password and type from the members, so they must all be set by
    // now. It may replace type_ with the type that the contents turn out to have, which is why the
    // requested one is checked afterwards.
    RETURN_IF_ERROR(SelectBySubject(subject_.View(), trace));
    return CheckStoreType(type);
}

int CertStore::LoadEncoded(std::string_view bytes, StoreType type) {
    RETURN_IF_ERROR(SetStore(bytes));
    password_.Wipe();
    subject_.Clear();
    type_ = type;
    RETURN_IF_ERROR(OpenContents({store_.View()}, nullptr));
    // The empty subject asks for no particular certificate.
    RETURN_IF_ERROR(SelectInContents({}));
    return CheckStoreType(type);
}

int CertStore::Open(std::string_view bytes) {
    // Empty input is no error and leaves the present selection alone.
    return bytes.empty() ? 0 : choice_.Note(LoadEncoded(bytes, StoreType::Auto), *this);
}

int CertStore::NameStore(std::string_view store) {
    // This must be settled before SetStore overwrites the name that it compares with.
    const bool isShown = HasSelection() && store_.Equals(store);
    RETURN_IF_ERROR(SetStore(store));
    choice_.NameStore(store_.View(), isShown);
    return 0;
}

int CertStore::SelectNamed() {
    const bool isDefault = StoreChoice::IsDefaultStore(type_, store_, password_);
    // The type is captured by value because a search that gets as far as the contents overwrites
    // type_. When it fails, the host's own setting is put back, so that a later attempt starts
    // from the same type.
    return choice_.Complete(*this, isDefault, [this, type = type_] {
        if (const int code = SelectBySubject("*"); code != 0) {
            type_ = type;
            return code;
        }
        return PreferKey();
    });
}

int CertStore::PreferKey() {
    const CertificatePtr before = GetSelected();
    selection_.PreferKey();
    // Only a change of certificate makes the cached forms stale. Select would be too much here, as
    // it would also drop the system store and the recorded choice.
    if (GetSelected() != before) {
        platformCertificate_ = nullptr;
        texts_.clear();
    }
    return TakeSubject();
}

int CertStore::CheckStoreType(StoreType requested) {
    if (requested == StoreType::Auto || IsAcceptedAs(type_, requested)) {
        return 0;
    }
    // A certificate from a store of the wrong type must not stay in use, so the selection goes
    // before the failure is reported.
    Select({});
    return ReportFailure(kWrongStoreType);
}

int CertStore::SelectBySubject(std::string_view subject, ByteString* trace) {
    const bool takesAny = subject.empty();
    const int code = choice_.Note(FindBySubject(subject, trace), *this, takesAny);
    // The failure is only forgotten for later; this call still returns its code.
    if (takesAny && store_.IsEmpty()) {
        choice_.ForgetFailure();  // nothing is named: there is no certificate
    }
    return code;
}

int CertStore::FindBySubject(std::string_view subject, ByteString* trace) {
    SecretString wanted;
    RETURN_IF_ERROR(subject_.Assign(subject));
    // Hosts give back the subject that they were shown, which is UTF-8 whatever the page.
    const bool isUtf8 = ByteString(subject_.View()).Utf8ToUtf16Le() == 0;
    RETURN_IF_ERROR(HostTextToUtf8(subject_.View(), isUtf8 ? 0 : GetCodePage(), wanted));
    // The type alone decides the way: types with a place are searched in the system's store of
    // that name, while for others the store's text is itself the contents. An empty subject
    // selects nothing in a system store and isn't an error.
    if (const auto place = PlaceOf(type_)) {
        Select({});
        return wanted.IsEmpty() ? 0 : SearchSystemStore(*place, wanted.View());
    }
    RETURN_IF_ERROR(OpenWithPassword(trace));
    return SelectInContents(wanted.View());
}

int CertStore::OpenWithPassword(ByteString* trace) {
    SecretString password;
    RETURN_IF_ERROR(HostTextToUtf8(password_.View(), GetCodePage(), password));
    // A second attempt is made only if the two forms differ. A password in plain ASCII is the same
    // in both; "é" is E9 in page 1252 but C3 A9 in UTF-8, so it is tried both ways. The trace
    // covers the first attempt alone.
    const int code = OpenContents({store_.View(), password.View(), true}, trace);
    // Older versions have encrypted keys with the bytes of the host's page.
    if (code == 0 || password.View() == password_.View() ||
        OpenContents({store_.View(), password_.View(), true}, nullptr) != 0) {
        return code;
    }
    // The first attempt has left its error text behind, which must not outlive the success of the
    // second.
    SetErrorText({});
    return 0;
}

int CertStore::OpenContents(const StoreInput& input, ByteString* trace) {
    // The old selection goes first, so contents that can't be loaded leave nothing selected.
    Select({});
    auto contents = std::make_shared<StoreContents>();
    ByteString message;
    if (const int code = contents->Load(input, message, trace); code != 0) {
        return ReportFailure(code, message.View());
    }
    Select(StoreSelection(std::move(contents)));
    return 0;
}

int CertStore::SelectInContents(std::string_view subject) {
    // From here on the type is what the contents really are, which also resolves StoreType::Auto.
    type_ = selection_.Contents()->Type();
    if (!selection_.SelectBySubject(subject)) {
        Select({});  // or its first entry would act in the place of the wanted one
        subject_.Clear();
        return ReportFailure(kNoSuchSubject);
    }
    return TakeSubject();
}

int CertStore::SearchSystemStore(platform::StorePlace place, std::string_view subject) {
    const auto store =
        std::make_shared<SystemStore>(platform::StoreName{place, std::string(store_.View())});
    if (const std::uint32_t number = store->Open(); number != 0) {
        return ReportWithNumber(*this, kStoreNotOpened, "The certificate store could not be opened",
                                number);
    }
    // The item belongs to the store object, so the pointer is good only while that object lives.
    // SelectItem gets both and keeps the store.
    const SystemStore::Item* item = store->FindBySubject(subject);
    if (item == nullptr) {
        return ReportWithNumber(*this, kCertificateNotFound, "The certificate could not be found",
                                platform::kNoSuchCertificate);
    }
    return SelectItem(store, *item);
}

int CertStore::SelectItem(std::shared_ptr<const SystemStore> store, const SystemStore::Item& item) {
    KeyPtr key;
    if (const std::uint32_t number = store->FindKey(item, key); number != 0) {
        return ReportWithNumber(*this, kStoreNotOpened, "The private key could not be read",
                                number);
    }
    // With a key, certificate and key are put into one container so that they form a single entry;
    // without one, the certificate is the entry by itself. type_ isn't touched and goes on naming
    // the system store.
    if (key != nullptr) {
        auto container = std::make_shared<Pkcs12Container>();
        container->AddCertificate(item.certificate, item.friendlyName);
        container->AddKey(std::move(key));
        Select({StoreEntry(std::move(container)), StoreType::PfxBlob});
    } else {
        Select({StoreEntry(item.certificate), StoreType::PemBlob});
    }
    // This has to follow Select, which sets systemStore_ to null.
    systemStore_ = std::move(store);
    return TakeSubject();
}

bool CertStore::SelectInSystemStore(const platform::StoreName& name,
                                    const X509Certificate& certificate) {
    const auto store = std::make_shared<SystemStore>(name);
    if (!store->Holds(certificate) || store->Open() != 0) {
        return false;
    }
    const SystemStore::Item* item = store->FindByEncoded(certificate.encoded.View());
    // Up to the call of SetStore nothing in this object has changed, so a certificate that isn't
    // in the store leaves the present selection intact.
    if (item == nullptr || SetStore(name.name) != 0) {
        return false;
    }
    type_ = name.place == platform::StorePlace::User ? StoreType::User : StoreType::Machine;
    return SelectItem(store, *item) == 0;
}

std::uint32_t CertStore::AddToSystemStore(const platform::StoreName& name, int keyUsage,
                                          ImportAction action) {
    const auto store = std::make_shared<SystemStore>(name);
    const SystemStore::Item item{GetSelected(), {}, GetPlatformCertificate()->friendlyName};
    const std::uint32_t number = store->Add(item, GetSelectedKey().get(), keyUsage, action);
    if (number != 0) {
        return number;
    }
    // What is stored is stored: a failure now would make the host add it again.
    try {
        // Opening the store again lists the new item. The cached platform certificate was built
        // without it and is dropped, so the next one can take the key's name from the store. If
        // the store doesn't open, the old state stays and the result is still success.
        if (store->Open() == 0) {
            systemStore_ = store;
            platformCertificate_ = nullptr;
        }
    } catch (const std::bad_alloc&) {
    }
    return 0;
}

int CertStore::SelectByEncoded(std::string_view bytes) {
    // The bytes are parsed in a store of their own, so input that can't be read doesn't disturb
    // this one.
    CertStore wanted;
    if (wanted.Open(bytes) != 0 || wanted.GetSelected() == nullptr) {
        return -1;
    }
    const int index = selection_.SelectByEncoded(wanted.GetSelected()->encoded.View());
    if (index < 0) {
        return -1;
    }
    platformCertificate_ = nullptr;
    texts_.clear();
    return TakeSubject() == 0 ? index : -1;
}

int CertStore::LoadCertificate(std::string_view der) {
    CertificatePtr certificate;
    if (const int code = X509Certificate::ParseBytes(der, certificate); code != 0) {
        Reset();
        return ReportResult(*this, code);
    }
    return LoadCertificate(std::move(certificate));
}

// The certificate is taken by value, so this reference outlives Reset even when the caller passes
// the one that is selected here. Null gives an empty store.
int CertStore::LoadCertificate(CertificatePtr certificate) {
    Reset();
    if (certificate != nullptr) {
        type_ = StoreType::PemBlob;
        Select({StoreEntry(std::move(certificate)), type_});
    }
    return TakeSubject();
}

int CertStore::LoadKey(const KeyMaterial& key) {
    auto copy = std::make_shared<KeyMaterial>();
    // The copy is made before Reset, since the key may belong to the selection that Reset drops.
    // The code is reported only afterwards, so a failure leaves the store empty.
    const int code = CopyCompleted(key, *copy);
    Reset();
    RETURN_IF_ERROR(ReportResult(*this, code));
    type_ = StoreType::PemBlob;
    Select({StoreEntry(KeyPtr(std::move(copy))), type_});
    return 0;
}

int CertStore::CopyFrom(const CertStore& source) {
    // Select below clears the system store, the platform certificate and the choice, so copying an
    // object onto itself would lose them.
    if (&source == this) {
        return 0;
    }
    // Select must come first, or it would wipe the members that are copied next.
    Select(source.selection_);
    choice_ = source.choice_;
    systemStore_ = source.systemStore_;
    platformCertificate_ = source.platformCertificate_;
    type_ = source.type_;
    RETURN_IF_ERROR(SetStore(source.store_.View()));
    RETURN_IF_ERROR(SetPassword(source.password_.View()));
    return subject_.AssignString(source.subject_);
}

std::unique_ptr<CertStore> CertStore::Clone() const {
    auto clone = std::make_unique<CertStore>();
    return clone->CopyFrom(*this) == 0 ? std::move(clone) : nullptr;
}

PlatformCertificatePtr CertStore::GetPlatformCertificate() {
    // A cached record is returned as it is. Without a certificate, or with a PKCS #11 key, there
    // is none and the answer is null.
    if (platformCertificate_ != nullptr || GetSelected() == nullptr || selection_.IsPkcs11Key()) {
        return platformCertificate_;
    }
    auto record = std::make_shared<PlatformCertificate>();
    record->certificate = GetSelected();
    record->friendlyName = selection_.GetFriendlyName();
    record->others = selection_.ListCertificates();
    if (systemStore_ != nullptr) {
        for (const SystemStore::Item& item : systemStore_->Items()) {
            record->others.push_back(item.certificate);
        }
        // If the system store has the same certificate, its friendly name replaces that of the
        // selection, and the name of its key is added.
        if (const auto* item = systemStore_->FindByEncoded(record->certificate->encoded.View())) {
            record->keyName = item->keyName;
            record->friendlyName = item->friendlyName;
        }
    }
    // Both lists may contain the certificate itself, so it is removed by its encoded bytes, which
    // also catches separate objects with the same content.
    std::erase_if(record->others, [&](const CertificatePtr& other) {
        return other->encoded.Equals(record->certificate->encoded);
    });
    if (HasKeyPrivatePart() &&
        EncodePkcs8PrivateKey(*GetSelectedKey(), record->pkcs8Key, false) != 0) {
        // Nothing is cached on this path, so the next call tries again.
        return nullptr;
    }
    platformCertificate_ = std::move(record);
    return platformCertificate_;
}

int CertStore::BuildChain(CertificateChain& chain, const ChainOptions& options) {
    const PlatformCertificatePtr leaf = GetPlatformCertificate();
    if (leaf == nullptr) {
        return ReportFailure(kNoCertificateForChain);
    }
    if (CollectChain(*leaf, options, chain) == 0) {
        return 0;
    }
    // If the platform's cryptography has already shut down, its last error would explain nothing,
    // so a fixed text is reported. The code of the failure is that of the chain.
    return platform::HasCryptoEnded()
               ? ReportFailure(kChainNotBuilt.code, kPeerUnchecked.text)
               : ReportSystemFailure(*this, kChainNotBuilt, platform::kGeneralFailure);
}
