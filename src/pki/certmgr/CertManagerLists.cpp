// How a CertManager walks stores, their certificates, and chains.
#include <algorithm>

#include "pki/certmgr/CertManager.h"
#include "pki/certmgr/CertManagerEvents.h"
#include "pki/keyfiles/Pem.h"
#include "pki/stores/StoreTypes.h"
#include "pki/stores/token/Pkcs11Token.h"

namespace {

using platform::StorePlace;

constexpr Failure kBusyListing{143, "Busy performing current action."};
constexpr Failure kStoresNotListed{279, "Error enumerating certificate stores"};

// What lines and events say of every certificate.
struct Listed {
    ByteString pem, subject, issuer;
    // Stays for a token's key without a certificate, while the other three fields are then empty.
    ByteString serial{"00"};

    int Take(const X509Certificate& certificate) {
        RETURN_IF_ERROR(WritePem(certificate.encoded.View(), "CERTIFICATE", pem));
        RETURN_IF_ERROR(subject.AssignString(certificate.tbs.subject));
        RETURN_IF_ERROR(issuer.AssignString(certificate.tbs.issuer));
        return certificate.SerialNumberText(serial);
    }

    // A name is chosen by whoever made the certificate, and must not forge fields or lines.
    int StartLine(ByteString& lines) const {
        for (const ByteString* field : {&subject, &issuer, &serial}) {
            // Measured before the append, so that only the new field is cleaned. With 10
            // characters in lines and a field of 4, positions 10 to 13 are searched, and the tab
            // at 14 that ends the field stays.
            const int start = lines.Length();
            RETURN_IF_ERROR(lines.AppendAll({field->View(), "\t"}));
            std::replace_if(lines.Data() + start, lines.Data() + lines.Length() - 1, IsBlankChar,
                            ' ');
        }
        return 0;
    }
};

}  // namespace

int CertManager::Enumerate(Walk walk, const char*& lines) {
    lines = "";
    // An event handler may call back into a listing. The refusal comes before busy exists, so it
    // leaves the flag of the running walk and its text alone.
    if (isEnumerating_) {
        return ReportFailure(kBusyListing);
    }
    SetErrorText({});
    // Sets the flag for the length of the walk and clears it however the walk ends. WalkStores and
    // WalkSystemStore read the flag too, and stop with an error when they find it cleared midway.
    struct Busy {
        bool& flag;
        ~Busy() { flag = false; }
    } const busy{isEnumerating_ = true};
    ByteString text;
    const int code = (this->*walk)(text);
    // Done after a failure as well, so the caller gets the lines gathered up to then along with
    // the error code. The member keeps them alive until the next listing.
    listText_ = std::move(text);
    lines = listText_.Data();
    return code;
}

// The place is a template argument because Enumerate takes a pointer to a method whose only
// parameter is the text.
template <StorePlace kPlace>
int CertManager::WalkStores(ByteString& lines) {
    std::vector<std::string> names;
    if (const std::uint32_t number = platform::ListStores(kPlace, &names); number != 0) {
        return ReportSystemFailure(*this, kStoresNotListed, number);
    }
    for (const std::string& name : names) {
        RETURN_IF_ERROR(lines.AppendAll({name, "\r\n"}));
        RaiseEvent(kStoreListEvent, name.c_str());
        // The flag may have been cleared while the event was handled. The check follows each
        // event, so it also counts during the last store.
        if (!isEnumerating_) {
            return ReportSystemFailure(*this, kStoresNotListed, 0);
        }
    }
    return 0;
}

int CertManager::ListCertificateStores(const char*& lines) {
    return Enumerate(&CertManager::WalkStores<StorePlace::User>, lines);
}

int CertManager::ListMachineStores(const char*& lines) {
    return Enumerate(&CertManager::WalkStores<StorePlace::Machine>, lines);
}

int CertManager::ListStoreCertificates(const char*& lines) {
    return Enumerate(&CertManager::WalkCertificates, lines);
}

int CertManager::ListCertificateChain(const char*& lines) {
    return Enumerate(&CertManager::WalkChain, lines);
}

int CertManager::WalkCertificates(ByteString& lines) {
    // Types with a system place are opened there by name, a security key is asked through PKCS
    // #11, and anything else is loaded as contents with the store's password.
    if (const auto place = PlaceOf(storeType_)) {
        return WalkSystemStore(*place, lines);
    }
    return storeType_ == StoreType::SecurityKey ? WalkToken(lines) : WalkContents(lines);
}

// Only a key on a token has no certificate, and brings its own encoded form.
int CertManager::ReportCertificate(const X509Certificate* certificate, bool hasPrivateKey,
                                   ByteString& lines, std::string_view encoded) {
    Listed listed;
    if (certificate != nullptr) {
        RETURN_IF_ERROR(listed.Take(*certificate));
    }
    RETURN_IF_ERROR(listed.StartLine(lines));
    RETURN_IF_ERROR(lines.Append(hasPrivateKey ? "1\r\n" : "0\r\n"));
    // The event carries the PEM of the certificate unless the caller brings another encoded form.
    // The line itself has neither of them.
    RaiseEvent(kCertListEvent, encoded.empty() ? listed.pem.View() : encoded, listed.subject,
               listed.issuer, listed.serial, hasPrivateKey);
    return 0;
}

int CertManager::WalkSystemStore(StorePlace place, ByteString& lines) {
    SystemStore store({place, std::string(storeName_.View())});
    if (const std::uint32_t number = store.Open(); number != 0) {
        return ReportSystemFailure(*this, kSystemStoreNotOpened, number);
    }
    for (const SystemStore::Item& item : store.Items()) {
        if (!isEnumerating_) {
            return ReportFailure(kInterrupted);
        }
        KeyPtr key;
        // Success with a null key puts 0 in the line. Refused access counts as a key that is there
        // and gives 1. Any other number ends the listing.
        const std::uint32_t number = store.FindKey(item, key);
        if (number != 0 && number != platform::kAccessDenied) {
            return ReportSystemFailure(*this, kSystemStoreNotOpened, number);
        }
        // Many may list the machine's certificates, and few read their keys.
        RETURN_IF_ERROR(
            ReportCertificate(item.certificate.get(), number != 0 || key != nullptr, lines));
    }
    return 0;
}

int CertManager::WalkToken(ByteString& lines) {
    Pkcs11Token token;
    RETURN_IF_ERROR(
        ReportResultOf(*this, token, token.Enumerate(storeName_.View(), storePassword_.View())));
    for (const auto& key : token.Results()) {
        RETURN_IF_ERROR(ReportCertificate(key->GetSelected().get(), key->HasPrivateKey(), lines,
                                          key->GetStore()));
    }
    return 0;
}

int CertManager::WalkContents(ByteString& lines) {
    // With nothing selected yet, this load looks for subject_ and its result becomes the
    // selection. If only the subject is missing, the code turns into 0 and the listing goes on
    // below.
    if (!HasCertificate()) {
        store_.SetCodePage(GetCodePage());
        const int code =
            store_.Load(storeName_.View(), storePassword_.View(), subject_.View(), storeType_);
        // Whoever looks for the right subject wants the list all the more.
        RETURN_IF_ERROR(code == kNoSuchSubject.code ? 0 : TakeSelection(code));
    }
    CertStore fresh;
    // store_ serves only while its selection is current. Otherwise the same source is loaded into
    // a local store with the subject "*", which leaves store_ and its selection as they are.
    const bool isOpen = HasCertificate() && isSelectionCurrent_;
    if (!isOpen) {
        fresh.SetCodePage(GetCodePage());
        const int code = fresh.Load(storeName_.View(), storePassword_.View(), "*", storeType_);
        RETURN_IF_ERROR(ReportResultOf(*this, fresh, code));
    }
    const StoreSelection selection = (isOpen ? store_ : fresh).Selection();
    const std::vector<CertificatePtr> certificates = selection.ListCertificates();
    // Goes from the last certificate to the first. Only the selected one can be marked as having
    // the private key, and it is recognised by its pointer, not by its contents.
    for (auto next = certificates.rbegin(); next != certificates.rend(); ++next) {
        RETURN_IF_ERROR(ReportCertificate(
            next->get(), *next == selection.GetSelected() && selection.HasPrivateKey(), lines));
    }
    return 0;
}

int CertManager::WalkChain(ByteString& lines) {
    constexpr int kInformationStatus = 0;
    CertificateChain chain;
    RETURN_IF_ERROR(ReportResultOf(*this, store_, store_.BuildChain(chain)));
    // The status belongs to the whole chain, so it repeats on each line, and the second status is
    // 0x0 throughout.
    for (const std::string& der : chain.certificates) {
        CertificatePtr certificate;
        // A certificate that can't be parsed ends the walk, but the lines before it still reach
        // the caller through Enumerate.
        if (X509Certificate::ParseBytes(der, certificate) != 0) {
            return ReportSystemFailure(*this, kChainNotBuilt, kBadEncodingNumber);
        }
        Listed listed;
        RETURN_IF_ERROR(listed.Take(*certificate));
        RETURN_IF_ERROR(listed.StartLine(lines));
        RETURN_IF_ERROR(lines.AppendFormat("0x%x\t0x%x\r\n", chain.status, kInformationStatus));
        RaiseEvent(kCertChainEvent, listed.pem, listed.subject, listed.issuer, listed.serial,
                   static_cast<int>(chain.status), kInformationStatus);
    }
    return 0;
}
