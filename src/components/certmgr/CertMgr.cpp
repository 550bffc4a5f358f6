// CertMgr.
#include "component/Exports.h"
#include "pki/certmgr/CertManager.h"
#include "pki/certmgr/CertManagerEvents.h"
#include "pki/stores/StoreTypes.h"

namespace {

// The manager, with what its store shows in the shape that rows take.
class CertMgr final : public CertManager {
public:
    template <auto kGetter>
    auto Selected() {
        return (Store().*kGetter)();
    }
    const char* GetAltNames() { return Store().GetSubjectAltNames(false); }
    int GetHasPrivateKey() const { return HasPrivateKey(); }
    int SetKeyUsage(const char* text) {
        int bits = 0;
        RETURN_IF_ERROR(
            ReportResult(*this, KeyUsageBitsFromText(ViewOf(text), bits), "Unknown key usage."));
        SetUsageFlags(bits);
        return 0;
    }

    int GetExtensionCount() const { return Store().GetExtensionCount(); }
    int GetExtensionCritical(int index) const { return Store().GetExtensionCritical(index); }
    const char* GetExtensionOid(int index) const { return Store().GetExtensionOid(index); }
    int GetExtensionValue(int index, std::string_view& value) const {
        value = Store().GetExtensionValue(index);
        return 0;
    }

    const char* GetNothing() const { return ""; }
    void IgnoreText(const char*) {}
    void IgnoreNumber(int) {}
};

template <auto kGetter, auto kSetter = nullptr>
constexpr PropertyRow SelectionProperty(int id, const char* name, const char* summary) {
    using Result = typename frame::MemberTraits<decltype(kGetter)>::Result;
    constexpr Result (CertMgr::*kSelected)() = &CertMgr::Selected<kGetter>;
    return Property<kSelected, kSetter>(id, name, summary);
}

constexpr IndexRange kExtensions = Range<&CertMgr::GetExtensionCount>(
    "Invalid extension index (out of range).", kBadArgument, false);

constexpr PropertyRow kProperties[] = {
    SelectionProperty<&CertStore::GetValidFrom>(1, "CertNotBefore",
                                                "Start of validity, in local time"),
    Property<&CertMgr::GetEncoded, &CertMgr::SetCertEncoded>(
        2, "CertEncoded", "The certificate as PEM; writing selects PEM, DER or an OpenSSH line"),
    SelectionProperty<&CertStore::GetValidTo>(3, "CertNotAfter", "End of validity, in local time"),
    Property<&CertMgr::GetExtendedKeyUsage, &CertMgr::SetExtendedKeyUsage>(
        4, "CertExtendedKeyUsage",
        "Identifiers between commas, for new certificates; while empty, it reads the selection's"),
    SelectionProperty<&CertStore::GetKeyFingerprint>(5, "CertKeyFingerprint",
                                                     "MD5 fingerprint of the key, as SSH shows it"),
    Property<&CertMgr::GetSelectedIssuer>(6, "CertIssuer", "Name of the issuer"),
    Property<&CertMgr::GetNothing, &CertMgr::IgnoreText>(7, "Reserved", "Has no effect"),
    Property<&CertMgr::GetPrivateKey>(8, "CertPrivateKey", "The private key as unencrypted PEM"),
    Property<&CertMgr::GetHasPrivateKey>(9, "CertHasPrivateKey",
                                         "1 when the private key is here or on a token"),
    Property<&CertMgr::GetKeyContainer>(10, "CertKeyContainer",
                                        "Name of the key, in a user or machine store"),
    Property<&CertMgr::GetPublicKey>(11, "CertPublicKey", "The public key as PEM"),
    Property<&CertMgr::GetKeyAlgorithmName, &CertMgr::IgnoreText>(
        12, "CertKeyAlgorithm", "RSA_RSA, X957_DSA, IdEcPublicKey or EdDSA; writing has no effect"),
    SelectionProperty<&CertStore::GetKeyBits>(13, "CertKeySize", "Bytes of the key times 8"),
    Property<&CertMgr::GetCertSerialNumber>(14, "CertSerialNumber", "In hex; 00 without one"),
    SelectionProperty<&CertStore::GetSignatureAlgorithm>(15, "CertSignatureAlgorithmName",
                                                         "How the issuer signed"),
    Property<&CertMgr::GetCertSubject, &CertMgr::SetCertSubject>(
        16, "CertSubject", "Name of the subject; writing opens the store and selects"),
    Property<&CertMgr::GetAltNames>(17, "CertSubjectAltNames",
                                    "Alternative names, without their prefixes"),
    SelectionProperty<&CertStore::GetMd5Thumbprint>(
        18, "CertMD5Thumbprint", "Hash of the certificate, or the SSH fingerprint of a bare key"),
    SelectionProperty<&CertStore::GetSha1Thumbprint>(19, "CertSHA1Thumbprint",
                                                     "The same with SHA-1"),
    SelectionProperty<&CertStore::GetSha256Thumbprint>(20, "CertSHA256Thumbprint",
                                                       "The same with SHA-256"),
    OneOf(
        ListKeyUsages,
        SelectionProperty<&CertStore::GetKeyUsage, &CertMgr::SetKeyUsage>(
            21, "CertKeyUsage",
            "The key usage, with commas between the words; writing sets that of new certificates")),
    Property<&CertMgr::GetUsageFlags, &CertMgr::SetUsageFlags>(
        22, "CertUsageFlags", "The same as bits: 0x80 signatures, 0x20 keys, 0x04 certificates"),
    SelectionProperty<&CertStore::GetVersion>(23, "CertVersion", "V1, V2 or V3"),
    Property<&CertMgr::GetExtensionCount, &CertMgr::IgnoreNumber>(
        24, "CertExtensionCount", "Extensions of the certificate; writing has no effect"),
    IndexedProperty<&CertMgr::GetExtensionCritical>(25, "CertExtensionCritical", kExtensions,
                                                    "1 when the extension is critical"),
    IndexedProperty<&CertMgr::GetExtensionOid>(26, "CertExtensionOID", kExtensions,
                                               "Its dotted identifier"),
    IndexedProperty<&CertMgr::GetExtensionValue>(27, "CertExtensionValue", kExtensions, "Its DER"),
    Property<&CertMgr::GetCertStore, &CertMgr::SetCertStore>(
        28, "CertStoreName",
        "Name, path or content of the store; writing resets settings of new certificates, but not "
        "their usage"),
    Property<&CertMgr::GetCertStorePassword, &CertMgr::SetCertStorePassword>(
        29, "CertStorePassword", "Password of the store, or PIN of the token"),
    OneOf(ListStoreTypes, Property<&CertMgr::GetCertStoreType, &CertMgr::SetCertStoreType>(
                              30, "CertStoreType", "What CertStoreName names or holds")),
    Property<&CertMgr::GetExportedData>(31, "ExportedCertData",
                                        "Data of the last ExportCertificate or SaveCertificate"),
    Property<&CertMgr::GetExportFormat, &CertMgr::SetExportFormat>(32, "ExportFormat",
                                                                   "Format of ExportCertificate"),
    Property<&CertMgr::GetExportPrivateKey, &CertMgr::SetExportPrivateKey>(
        33, "ExportPrivateKey", "ExportCertificate includes the private key"),
};

constexpr MethodRow kMethods[] = {
    Method<&ObjectBase::ConfigText>(2, "Config", {"request", "reply"},
                                    "Reads (Name) or changes (Name=Value) a setting"),
    Method<&CertMgr::CreateSelfSigned>(
        3, "CreateCertificate", {"subject", "serialNumber"},
        "Makes a key and a self-signed certificate, puts it into the store and selects it"),
    Method<&CertMgr::CreateKey>(4, "CreateKey", {"keyName"}, "Makes a named key"),
    Method<&CertMgr::DeleteCertificate>(
        5, "DeleteCertificate", {},
        "Removes the selected certificate from its user or machine store; its key stays"),
    Method<&CertMgr::DeleteKey>(6, "DeleteKey", {"keyName"}, "Removes a named key"),
    Method<&CertMgr::ExportCertificate>(7, "ExportCertificate", {"file", "password"},
                                        "Writes the selection in ExportFormat to ExportedCertData, "
                                        "and to the file if one is named"),
    Method<&CertMgr::GenerateCsr>(8, "GenerateCSR", {"subject", "keyName", "request"},
                                  "Makes a certificate request for a named key"),
    Method<&CertMgr::ImportCertificate>(
        9, "ImportCertificate", {"dataOrFile", "password", "subject"},
        "Selects a certificate and adds it, with its key, to the user or machine store"),
    Method<&CertMgr::ImportSignedCertificate>(
        10, "ImportSignedCertificate", {"certificate", "keyName"},
        "Adds a certificate to the user or machine store, and links it to a named key"),
    Method<&CertMgr::IssueWithSelection>(
        11, "IssueCertificate", {"subject", "serialNumber"},
        "As CreateCertificate, but signed by the selected certificate"),
    Method<&CertMgr::ListCertificateStores>(12, "ListCertificateStores", {"lines"},
                                            "The user's stores, also as StoreList events"),
    Method<&CertMgr::ListKeys>(13, "ListKeys", {"lines"},
                               "The user's named keys, also as KeyList events"),
    Method<&CertMgr::ListMachineStores>(14, "ListMachineStores", {"lines"},
                                        "The machine's stores, also as StoreList events"),
    Method<&CertMgr::ListStoreCertificates>(
        15, "ListStoreCertificates", {"lines"},
        "The certificates of the store or the keys of a token, also as CertList events"),
    Method<&CertMgr::ReadCertificateFile>(16, "ReadCertificate", {"file"},
                                          "Sets CertEncoded from a file"),
    Method<&CertMgr::ReadCsr>(
        17, "ReadCSR", {"requestOrFile", "text"},
        "Describes a request, and selects a stand-in with its subject and key"),
    Method<&CertMgr::Reset>(18, "Reset", {}, "Back to the store MY of the user, with no selection"),
    Method<&CertMgr::SaveCertificate>(
        19, "SaveCertificate", {"file"},
        "As ExportCertificate in the CertificateOutputFormat, never with a private key"),
    Method<&CertMgr::ListCertificateChain>(
        20, "ListCertificateChain", {"lines"},
        "The selected certificate and its issuers, also as CertChain events"),
    Method<&CertMgr::SignCsr>(21, "SignCSR", {"request", "serialNumber", "certificate"},
                              "Certifies a request with the selected certificate"),
};

constexpr const EventType* kEvents[] = {
    &kCertChainEvent, &kCertListEvent, &kErrorEvent, &kKeyListEvent, &kLogEvent, &kStoreListEvent,
};

}  // namespace

extern constexpr ComponentType kCertMgr{"CertMgr", CreateEngine<CertMgr>, kProperties, kMethods,
                                        kEvents};
EXPORT_COMPONENT(CertMgr, kCertMgr)
