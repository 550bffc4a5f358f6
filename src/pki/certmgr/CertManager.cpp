// The selection of a CertManager, and what it shows of it.
#include "pki/certmgr/CertManager.h"

#include "pki/keyfiles/Jwk.h"
#include "pki/keyfiles/XmlKeys.h"
#include "pki/stores/StoreTypes.h"
#include "platform/text/text.h"

namespace {

constexpr char kBareKeyName[] = "CN=pem_cert";
constexpr Failure kStoreLacksKey{CertManager::kNoPrivateKey,
                                 "No certificate of the store has its private key."};

// A writer that fails halfway may leave part of a key in the text, so it is wiped before the
// pointer goes out.
const char* TextOrNothing(int code, SecretString& text) {
    if (code != 0) {
        text.Wipe();
    }
    return text.Data();
}

}  // namespace

void CertManager::LogInfo(std::initializer_list<std::string_view> pieces) {
    ByteString message;
    // The pieces are joined after the level and the sink have been checked, which spares the work
    // when nobody listens. An empty message raises no event, so callers may pass a trace that
    // stayed empty.
    if (logLevel_ >= 1 && Sink() != nullptr && message.AppendAll(pieces) == 0 &&
        !message.IsEmpty()) {
        RaiseEvent(kLogEvent, 1, message, "Info");
    }
}

// Without the store, just the settings for new certificates and the listing flag go back, and the
// selection stays. With it, the usages are emptied after RestoreDefaults, so that they end up
// empty whatever that call sets.
void CertManager::ClearCertificate(bool withStore) {
    isEnumerating_ = false;
    encodesExport_ = false;
    issuing_.RestoreDefaults();
    if (withStore) {
        issuing_.keyUsageBits = 0;
        issuing_.extendedKeyUsage.clear();
        store_.Reset();
        choice_ = {};
        for (SecretString* text : {&encodedText_, &privateKeyText_, &publicKeyText_, &jwkText_}) {
            text->Wipe();
        }
    }
}

int CertManager::Reset() {
    storePassword_.Wipe();
    storeType_ = StoreType::User;
    subject_.Clear();
    exportedData_.Wipe();  // both may hold a private key
    createdKey_ = nullptr;
    // The next certificate must not speak for the last one's hosts.
    issuing_.subjectAltNames.clear();
    issuing_.requestAltNames.clear();
    ClearCertificate(true);
    // The step that can fail comes last, when the old secrets and the selection are already gone.
    return storeName_.Replace(kDefaultStore);
}

int CertManager::SetCertStore(std::string_view store) {
    // Must come before the name is replaced, or the comparison would hold every time. Once false,
    // the flag stays false even if the old name returns, until TakeSelection sets it anew.
    isSelectionCurrent_ &= storeName_.Equals(store);
    // Also taken before the change: it tells the choice whether the store now named is the one the
    // present selection came from.
    const bool isShown = HasCertificate() && store_.GetStore() == store;
    RETURN_IF_ERROR(storeName_.Replace(store));
    choice_.NameStore(storeName_.View(), isShown);
    ClearCertificate(false);
    return 0;
}

int CertManager::SetCertStorePassword(const char* text) {
    isSelectionCurrent_ &= storePassword_.Equals(ViewOf(text));
    return storePassword_.Replace(ViewOf(text));
}

void CertManager::SetCertStoreType(StoreType type) {
    isSelectionCurrent_ &= storeType_ == type;
    storeType_ = type;
}

int CertManager::GetCertStore(std::string_view& store) const {
    store = storeName_.View();
    return 0;
}

// The old selection is dropped before the load, so a subject that isn't found leaves nothing
// selected instead of the previous certificate.
int CertManager::SetCertSubject(const char* subject) {
    RETURN_IF_ERROR(subject_.AssignStr(subject));
    store_.Reset();
    choice_ = {};
    if (subject_.IsEmpty()) {
        return 0;
    }
    LogInfo({"Parsing certificate: \n\tSubject: ", subject_.View(),
             "\n\tStore Type: ", StoreTypeName(storeType_)});
    ByteString trace;
    store_.SetCodePage(GetCodePage());
    int code =
        store_.Load(storeName_.View(), storePassword_.View(), subject_.View(), storeType_, &trace);
    // The type that was found replaces Auto, so the getter shows it and the next load starts from
    // it.
    if (code == 0 && storeType_ == StoreType::Auto) {
        storeType_ = store_.GetStoreType();
    }
    code = TakeSelection(code);
    // TakeSelection has already reported the result; reporting and noting this case again makes it
    // the last failure that the choice was told of. The code returned is still the one from
    // TakeSelection.
    if (code == kNoSuchSubject.code) {
        choice_.Note(ReportFailure(kNoSuchSubject), *this);
    }
    LogInfo({trace.View()});
    return code;
}

// Loads with the subject "*", which also stays behind as the subject, and then lets the store move
// on to a certificate with a key if one is preferred.
int CertManager::SelectFirst(bool prefersKey) {
    RETURN_IF_ERROR(SetCertSubject("*"));
    return prefersKey ? ReportResultOf(*this, store_, store_.PreferKey()) : 0;
}

int CertManager::SelectNamed(bool needsKey) {
    const bool isDefault = StoreChoice::IsDefaultStore(storeType_, storeName_, storePassword_);
    // The choice decides whether the lambda runs at all. When it does, the selection is made first
    // and its key checked afterwards, so a store without keys still ends with a certificate
    // selected, beside the error.
    return choice_.Complete(*this, isDefault, [&] {
        RETURN_IF_ERROR(SelectFirst(needsKey));
        return needsKey && !HasPrivateKey() ? ReportFailure(kStoreLacksKey) : 0;
    });
}

int CertManager::SetCertEncoded(std::string_view bytes) {
    if (bytes.empty()) {
        store_.Reset();
        choice_.ForgetFailure();
        return 0;
    }
    // Copied before the first event, since a handler may change or free the bytes that the host
    // passed.
    const SecretString encoded(bytes);
    const bool looksInStore = storeName_.EqualsNoCase(kDefaultStore);
    if (looksInStore) {
        LogInfo({"Parsing certificate: \n\tStore Type: ", StoreTypeName(storeType_)});
    }
    const int code = store_.LoadEncoded(encoded.View(), StoreType::PemBlob);
    // Held by its own pointer, because the lookup below may replace the selection it came from.
    const CertificatePtr certificate = store_.GetSelected();
    // The system store is searched when decoding succeeded, the type stands for a place there, and
    // the bytes brought a certificate without its private key. The result of the search is not
    // looked at: the code from decoding decides whether the call succeeds.
    if (const auto place = PlaceOf(storeType_);
        code == 0 && looksInStore && place && certificate != nullptr && !HasPrivateKey()) {
        store_.SelectInSystemStore({*place, std::string(kDefaultStore)}, *certificate);
    }
    return TakeSelection(code);
}

int CertManager::LoadCertificate(std::string_view der) {
    return TakeSelection(store_.LoadCertificate(der));
}

int CertManager::LoadKey(const KeyMaterial& key) {
    return TakeSelection(store_.LoadKey(key));
}

// A failure midway leaves the fields before it already copied.
int CertManager::CopySelectionFrom(const CertManager& source) {
    storeType_ = source.storeType_;
    RETURN_IF_ERROR(storeName_.Replace(source.storeName_.View()));
    RETURN_IF_ERROR(storePassword_.Replace(source.storePassword_.View()));
    RETURN_IF_ERROR(subject_.AssignString(source.subject_));
    RETURN_IF_ERROR(TakeSelection(store_.CopyFrom(source.store_)));
    // Copied last, because TakeSelection notes its result in choice_ and would otherwise alter the
    // copy.
    choice_ = source.choice_;
    return 0;
}

// After the store has loaded, with this result.
int CertManager::TakeSelection(int code) {
    // The file path and the flag are set before the first return, so they describe a failed load
    // too: the path is empty without contents, and the flag is false.
    const StoreContents* contents = store_.Selection().Contents();
    selectionFile_ = contents == nullptr ? "" : contents->FilePath().View();
    isSelectionCurrent_ = code == 0;
    RETURN_IF_ERROR(choice_.Note(ReportResultOf(*this, store_, code), *this));
    const KeyPtr key = GetSelectedKey();
    if (key == nullptr) {
        return 0;
    }
    // From here on a key is selected. Members that the host had added go too, as they belonged to
    // the key before; without a key the old list and comment stay.
    jwkMembers_.clear();
    // Names and values are two parallel lists. The iterator must move on for skipped names as
    // well, or a later name would get the value of an earlier one.
    auto value = key->AttributeValues().begin();
    for (const std::string_view name : key->AttributeNames()) {
        if (name.starts_with("JWK_")) {
            jwkMembers_.push_back({std::string(name), std::string(*value)});
        }
        ++value;
    }
    return comment_.Assign(key->GetAttribute("Comment"));
}

const char* CertManager::GetCertSubject() {
    if (store_.Selection().IsKey()) {
        return kBareKeyName;
    }
    // Code page 0 stands for the default one. If the chosen page resolves to the same, the store's
    // text needs no conversion.
    if (platform::ResolveCodePage(GetCodePage()) == platform::ResolveCodePage(0)) {
        return store_.GetSubject();
    }
    // Converts a copy held in a member, so the pointer outlives the call. If a step fails, the
    // unconverted text is returned instead of nothing.
    const bool converted =
        subjectText_.AssignStr(store_.GetSubject()) == 0 && subjectText_.Utf8ToLatin1() == 0;
    return converted ? subjectText_.Data() : store_.GetSubject();
}

const char* CertManager::GetSelectedIssuer() const {
    return store_.Selection().IsKey() ? kBareKeyName : store_.GetIssuer();
}

int CertManager::GetCertEncoded(std::string_view& text) {
    return ReportResultOf(*this, store_, store_.GetEncoded(text));
}

int CertManager::GetEncoded(std::string_view& text) {
    if (keyFormat_ != kKeyFormatXml) {
        return GetCertEncoded(text);
    }
    encodedText_.Wipe();
    const CertificatePtr certificate = store_.GetSelected();
    // A certificate is written as X509Data, a bare key as its public key value. The view is set
    // before the result is reported, on failure too.
    const int code = certificate != nullptr ? WriteX509Data(*certificate, encodedText_)
                                            : GetKeyXml(false, encodedText_);
    text = encodedText_.View();
    return ReportResult(*this, code);
}

// A key that is neither RSA nor DSA gives 0 and an empty text, so callers can't tell it from
// success by the code.
int CertManager::GetKeyXml(bool includePrivate, SecretString& out) const {
    out.Wipe();
    if (store_.IsRsaKey()) {
        return WriteRsaKeyValue(GetSelectedKey()->rsa, includePrivate, out);
    }
    return store_.IsDsaKey() ? WriteDsaKeyValue(GetSelectedKey()->dsa, includePrivate, out) : 0;
}

const char* CertManager::GetPrivateKey() {
    // XML needs the private numbers themselves. Where the key doesn't have them, the question goes
    // to the store, whatever the format.
    if (keyFormat_ != kKeyFormatXml || !store_.HasKeyPrivatePart()) {
        return store_.GetPrivateKeyPkcs8();
    }
    return TextOrNothing(GetKeyXml(true, privateKeyText_), privateKeyText_);
}

const char* CertManager::GetPublicKey() {
    return keyFormat_ != kKeyFormatXml
               ? store_.GetPublicKeyText()
               : TextOrNothing(GetKeyXml(false, publicKeyText_), publicKeyText_);
}

const char* CertManager::GetJwk(bool includePrivate) {
    jwkText_.Wipe();
    // Works on a copy, because TagKey writes the members into the key, and the selected one is
    // shared with others.
    KeyMaterial key;
    // The codes form a chain: after the first failure the later steps are skipped, and
    // TextOrNothing returns a wiped text. Private members are written if they were asked for and
    // the key has them.
    int code = HasCertificate() ? key.CopyFrom(*GetSelectedKey()) : kNothingSelected.code;
    code = code != 0 ? code : TagKey(jwkMembers_, key);
    code = code != 0 ? code : WriteJwk(key, includePrivate && key.HasPrivateKey(), jwkText_);
    return TextOrNothing(code, jwkText_);
}

const char* CertManager::GetKeyContainer() {
    const PlatformCertificatePtr certificate = GetPlatformCertificate();
    return certificate == nullptr ? "" : certificate->keyName.c_str();
}

const char* CertManager::GetExtendedKeyUsage() {
    return issuing_.extendedKeyUsage.empty() ? store_.GetExtendedKeyUsage()
                                             : issuing_.extendedKeyUsage.c_str();
}

int CertManager::GetUsageFlags() const {
    // Zero bits count as a certificate that states no usage, and the setting steps in.
    const int bits = store_.GetKeyUsageBits();
    return bits != 0 ? bits : issuing_.keyUsageBits;
}

// Asked first by the three getters below, so that a missing selection is reported as such and not
// as a key of the wrong kind.
int CertManager::RequireKey() {
    return GetSelectedKey() == nullptr ? ReportFailure(kNothingSelected) : 0;
}

int CertManager::GetRsaKey(RsaKeyParts& parts, bool publicOnly) {
    RETURN_IF_ERROR(RequireKey());
    return ReportResult(*this, store_.GetRsaParts(parts, publicOnly));
}

int CertManager::GetDsaKey(DsaKeyParts& parts, bool publicOnly) {
    RETURN_IF_ERROR(RequireKey());
    return ReportResult(*this, store_.GetDsaParts(parts, publicOnly));
}

int CertManager::GetEcKey(EcKeyParts& parts, bool publicOnly) {
    RETURN_IF_ERROR(RequireKey());
    return ReportResult(*this, store_.GetEcParts(parts, publicOnly));
}
