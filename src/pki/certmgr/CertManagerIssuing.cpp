// The new certificates and requests of a CertManager.
#include <set>

#include "pki/asn1/OidText.h"
#include "pki/certmgr/CertManager.h"
#include "pki/certmgr/CertManagerFiles.h"
#include "pki/certmgr/CertificateRequest.h"
#include "pki/keyfiles/KeyGeneration.h"
#include "pki/keyfiles/Pem.h"
#include "pki/keyfiles/pkcs/Pkcs12Writer.h"
#include "pki/stores/StoreTypes.h"
#include "pki/x509/DistinguishedName.h"
#include "pki/x509/GeneralNames.h"
#include "runtime/io/File.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/HostText.h"

namespace {

// Creates certificates with new keys, signs requests of others, and builds or displays requests.
// CreateSelfSigned and IssueWithSelection share CreateCertificate, which gathers its input in a
// Creation, has CreateContainer or CreateWithoutKey make the file, and lets Deliver select it and
// store it. SignCsr fills the same kind of CertificateOrder, but straight from the request,
// issuing_ and store_. An order only borrows, so what it points to must outlive the issuing.
// GenerateCsr and SignCsr return pointers into the shared signedText_, so the result of one ends
// with the next success of either.
constexpr Failure kNoIssuer{281, "Cannot issue certificate: No (Issuer) Certificate selected."};
constexpr Failure kNoIssuerKey{286, "Cannot acquire Issuer private key"};
constexpr Failure kBadRequest{280, "The CSR could not be decoded"};
constexpr Failure kNotSigned{282, "Cannot encode certificate"};
constexpr Failure kNeverValid{kBadArgument,
                              "The certificate would end before it starts: CertValidityTime "
                              "counts from now, like CertValidityOffset."};
// A text without a code, because the code comes from the step that failed.
constexpr char kNotDelivered[] = "Failed to export the certificate to cert store";
constexpr char kNotSelected[] = "Failed to set created certificate to Cert property.";
constexpr std::uint32_t kBadSignature = 0x80090006;

// The host's own come first, and none may stand twice (RFC 5280, section 4.2). Which keys there are
// is not for a request to say.
void AddRequestedExtensions(ExtensionList requested, const std::vector<std::string>& ignored,
                            ExtensionList& list) {
    // The set starts with all that a request may not add: the ignored OIDs, the two key
    // identifiers and the extensions already in the list. The ignored entries must be spelled like
    // extension.oid for the comparison to work.
    std::set<std::string> taken(ignored.begin(), ignored.end());
    taken.emplace(Oid::kSubjectKeyIdentifier);
    taken.emplace(Oid::kAuthorityKeyIdentifier);
    for (const X509Extension& extension : list) {
        taken.emplace(extension.oid.View());
    }
    for (X509Extension& extension : requested) {
        if (taken.emplace(extension.oid.View()).second) {
            list.push_back(std::move(extension));
        }
    }
}

// Views only: the owners have to live until BuildRequest returns. GenerateCsr fills either subject
// or subjectDer and leaves the other empty.
struct RequestOrder {
    std::string_view subject, subjectDer, altNames, hashName;
};

int BuildRequest(const RequestOrder& order, const KeyMaterial& key, ByteString& pem) {
    // Declared outside the condition, so that the bytes the attribute is made from still exist
    // when the request is built.
    DerWriter extensions;
    std::vector<RequestAttribute> attributes;
    // Without alternative names the request gets no extension attribute at all, rather than an
    // empty one.
    if (!order.altNames.empty()) {
        RETURN_IF_ERROR(AppendSubjectAltNames(order.altNames, extensions));
        // The extension is written first and then wrapped, since the attribute's value is a
        // SEQUENCE of extensions even when there is just one.
        RETURN_IF_ERROR(extensions.DerWrapContents(DerTag::kSequence));
        attributes.push_back({Oid::kExtensionRequest, extensions.View()});
    }
    ByteString der;
    RETURN_IF_ERROR(BuildCertificateRequest(key, order.subject, order.hashName, attributes, der,
                                            order.subjectDer));
    return WritePem(der.View(), "NEW CERTIFICATE REQUEST", pem);
}

// It only lets the certificate getters show a request; its signer is thrown away.
int MakeStandIn(const CertificateRequest& request, CertificatePtr& certificate) {
    KeyMaterial signer;
    RETURN_IF_ERROR(GenerateKeyByName("RSA", 1024, signer));
    // Subject and public key are the encoded bytes of the request, so the getters show what it
    // really asks for. Issuer, signature and the 1825 days, five times 365, are filler.
    return IssueCertificate({.subjectDer = request.subjectDer,
                             .publicKeyDer = request.publicKeyDer,
                             .issuer = "CN=FackCert",
                             .issuerKey = &signer,
                             .notAfterDays = 1825,
                             .hashName = "SHA1"},
                            certificate);
}

}  // namespace

// One new certificate, with its own copy of all that a handler could change meanwhile.
struct CertManager::Creation {
    ByteString subject;
    IssuingSettings settings;
    SecretString storeName, password;
    StoreType storeType;
    ImportAction action;
    // A copy of store_, because Deliver loads the new certificate into store_. It also keeps alive
    // the key that order.issuerKey points to.
    CertStore issuer = {};
    ExtensionList extensions = {};
    // Once this is filled, the struct must not be copied or moved, as the order in the copy would
    // still refer to the original. The helpers therefore take it by reference.
    CertificateOrder order = {};  // borrows from the others

    // True only if the store name is a file to be written. For system stores the name means a
    // store, and with an empty or default name the certificate is merely selected.
    bool HasFile() const {
        return !PlaceOf(storeType) && !storeName.IsEmpty() &&
               !storeName.EqualsNoCase(kDefaultStore);
    }
};

// The order borrows from the issuer.
int CertManager::TakeIssuer(CertificateOrder& order, const CertStore& issuer) {
    if (issuer.GetSelected() == nullptr) {
        return ReportFailure(kNoIssuer);
    }
    // A certificate alone cannot sign. If the store can say why the key is not there, that note
    // completes the message; otherwise the system's number for an absent key is reported.
    if (!issuer.HasKeyPrivatePart()) {
        const std::string note = issuer.Selection().MissingKeyNote();
        return note.empty() ? ReportSystemFailure(*this, kNoIssuerKey, platform::kNoSuchKey)
                            : ReportFailure(kNoIssuerKey.code, {kNoIssuerKey.text, ".", note});
    }
    const X509Certificate& certificate = *issuer.GetSelected();
    // The issuer's subject is taken over as encoded bytes, not built anew from text, so both names
    // match byte for byte when a chain is put together.
    order.issuerDer = certificate.tbs.subjectDer;
    // Lets the new certificate point to the key that signed it. An issuer without this extension
    // is no failure.
    if (const X509Extension* own = certificate.FindExtension(Oid::kSubjectKeyIdentifier)) {
        // A malformed one names no key.
        (void)DerReader(own->Content())
            .ReadContent(DerTag::kOctetString, order.issuerKeyIdentifier);
    }
    // A bare pointer: issuer has to keep its selected key until the certificate is signed.
    order.issuerKey = issuer.GetSelectedKey().get();
    return 0;
}

// From the host's code page, and with all its parts known.
int CertManager::TakeSubject(std::string_view text, ByteString& subject) {
    SecretString utf8;
    PackedStringList pairs;
    RETURN_IF_ERROR(HostTextToUtf8(text, GetCodePage(), utf8));
    RETURN_IF_ERROR(SplitDistinguishedName(utf8.View(), pairs));
    for (auto part = pairs.begin(); part != pairs.end(); ++part, ++part) {
        if (!IsDottedOid(*part)) {
            return ReportFailure(kDerCannotEncode,
                                 {"Unknown part of the subject: \"", *part, "\"."});
        }
    }
    // The pairs served only for the check; the caller gets the whole text in UTF-8.
    return subject.AssignString(utf8);
}

// Takes the settings as a parameter, since CreateCertificate works on its own copy and SignCsr on
// issuing_ itself.
int CertManager::BuildExtensions(const IssuingSettings& settings, ExtensionList& extensions) {
    ByteString errorText;
    const int code = settings.BuildExtensions(GetCodePage(), extensions, errorText);
    return ReportResult(*this, code, errorText.View());
}

int CertManager::CreateSelfSigned(const char* subject, int serial) {
    return CreateCertificate(subject, serial, true);
}

// Signs with the selected certificate, which needs its private key. On success the new certificate
// is the selection, so the issuer has to be selected again before it can sign another.
int CertManager::IssueWithSelection(const char* subject, int serial) {
    return CreateCertificate(subject, serial, false);
}

int CertManager::CreateCertificate(const char* subject, int serial, bool selfSigned) {
    // Both numbers count from now: with an offset of 10, a validity of 10 is refused and one of 11
    // leaves a single day. Offsets of zero or less are not checked.
    if (issuing_.validityOffsetDays > 0 && issuing_.validityDays <= issuing_.validityOffsetDays) {
        return ReportFailure(kNeverValid);
    }
    // Taken before the first log event, whose handler could change these members. The values are
    // positional and must follow the order of the fields in Creation.
    Creation creation{{},
                      issuing_,
                      SecretString(storeName_.View()),
                      SecretString(storePassword_.View()),
                      storeType_,
                      importAction_};
    RETURN_IF_ERROR(creation.issuer.CopyFrom(store_));
    RETURN_IF_ERROR(TakeSubject(subject, creation.subject));
    // Decided now, while selectionFile_ still belongs to the copied issuer, and acted on further
    // down. A self-signed certificate has no issuer file to protect.
    const bool wouldReplaceIssuer =
        !selfSigned && creation.HasFile() && MayBeSameFile(selectionFile_, storeName_.View());
    const IssuingSettings& settings = creation.settings;
    using std::to_string;
    LogInfo({"Creating certificate using internal security API:\n\tSubject: ",
             creation.subject.View(), "\n\tSerial Number : ", to_string(serial),
             "\n\tValidity Offset : ", to_string(settings.validityOffsetDays),
             "\n\tValidity Time: ", to_string(settings.validityDays),
             "\n\tIssuer: null\n\tCSP: null\n\tKey Length: ", to_string(settings.keyBits),
             "\n\tSignature Algorithm: ", settings.hashName,
             "\n\tPublic Key Algorithm: ", settings.keyAlgorithm});

    // Assigns the whole order, so it must come before the subject, issuer and extensions are put
    // in.
    creation.order = settings.StartOrder(serial);
    creation.order.subject = creation.subject.View();
    RETURN_IF_ERROR(selfSigned ? 0 : TakeIssuer(creation.order, creation.issuer));
    RETURN_IF_ERROR(BuildExtensions(settings, creation.extensions));
    // Set only once the list is complete, because the order borrows it.
    creation.order.extensions = creation.extensions;

    const StoreType type = creation.storeType;
    // System stores and PFX files receive the new private key. PEM and P7B get the certificate
    // alone, and its key is gone when CreateWithoutKey returns.
    const bool keepsKey = PlaceOf(type) || type == StoreType::PfxFile;
    if (!keepsKey && type != StoreType::PemFile && type != StoreType::P7bFile) {
        // The spelling stays: hosts may compare the text.
        return ReportFailure(kNoIssuer.code,
                             {"Create certificate failed. Unsupport certificate store type: ",
                              to_string(static_cast<int>(type))});
    }
    // Writing here would overwrite the file the issuer was read from, and possibly the only copy
    // of its key. It is refused before a new key is made.
    if (wouldReplaceIssuer) {
        return ReportFailure(kFileCannotCreate, kNotDelivered);
    }
    RETURN_IF_ERROR(keepsKey ? CreateContainer(creation) : CreateWithoutKey(creation));
    // Reached only on success, and given the key usage this certificate was made with, not one a
    // handler may have set since.
    issuing_.EndAuthority(settings.keyUsageBits);
    return 0;
}

int CertManager::CreateContainer(const Creation& creation) {
    LogInfo({"Creating PFX certificate and setting it to the Certificate property."});
    SecretString password, file;
    // The container is encrypted under the UTF-8 form of the password. Deliver uses the original
    // form instead, after telling store_ the code page.
    RETURN_IF_ERROR(HostTextToUtf8(creation.password.View(), GetCodePage(), password));
    RETURN_IF_ERROR(
        ReportResult(*this,
                     CreatePkcs12WithNewKey(creation.order, creation.settings.keyAlgorithm,
                                            creation.settings.keyBits, password.View(), file),
                     "Failed to create PFX certificate."));
    return Deliver(creation, file.View(), StoreType::PfxBlob);
}

int CertManager::CreateWithoutKey(const Creation& creation) {
    KeyMaterial key;
    RETURN_IF_ERROR(ReportResult(
        *this, GenerateKeyByName(creation.settings.keyAlgorithm, creation.settings.keyBits, key),
        "Failed to crate key."));
    // A copy, as creation is const and subjectKey points to a local key that ends with this
    // method.
    CertificateOrder order = creation.order;
    order.subjectKey = &key;
    CertificatePtr certificate;
    RETURN_IF_ERROR(ReportResult(*this, IssueCertificate(order, certificate),
                                 "Failed to create X509 certificate."));
    ByteString file;
    if (creation.storeType == StoreType::PemFile) {
        LogInfo({"Creating X509 certificate and setting it to the Certificate property."});
        RETURN_IF_ERROR(WritePem(certificate->encoded.View(), "CERTIFICATE", file));
        return Deliver(creation, file.View(), StoreType::PemBlob);
    }
    LogInfo({"Creating P7B certificate and setting it to the Certificate property."});
    RETURN_IF_ERROR(ReportResult(*this, WritePkcs7Certificates({&certificate, 1}, file),
                                 "Failed to create P7B certificate."));
    return Deliver(creation, file.View(), StoreType::P7bBlob);
}

// The last event comes before the selection, which so is still the new one when it is stored.
int CertManager::Deliver(const Creation& creation, std::string_view file, StoreType format) {
    const std::string storeName(creation.storeName.View());
    const auto place = PlaceOf(creation.storeType);
    if (place) {
        LogInfo({"Adding newly created certificate into Windows ", PlaceName(*place), " store."});
    } else if (creation.HasFile()) {
        LogInfo({"Writing newly created certificate data to file: ", storeName, "."});
    }
    store_.SetCodePage(GetCodePage());
    const int loaded = TakeSelection(store_.Load(file, creation.password.View(), "*", format));
    RETURN_IF_ERROR(ReportResult(*this, loaded, kNotSelected));
    if (place) {
        return AddSelectionTo({*place, storeName}, creation.action);
    }
    // Written only after the same bytes could be loaded, so a bad result does not replace an
    // existing file. HasPrivateKey already speaks of the new selection and decides the file's
    // access.
    if (creation.HasFile()) {
        RETURN_IF_ERROR(
            ReportResult(*this, WriteBytesToFile(storeName, file, HasPrivateKey()), kNotDelivered));
        // Lets a later IssueWithSelection notice that its target is the file of its own issuer.
        selectionFile_ = storeName;
    }
    return 0;
}

int CertManager::GenerateCsr(const char* subject, const char* keyName, const char*& request) {
    request = "";
    KeyPtr key;
    RETURN_IF_ERROR(FindKey(keyName, key));
    ByteString name, subjectDer, pem;
    SecretString altNames;
    // Pairs set by the host take precedence, and the subject argument is then ignored.
    if (issuing_.requestSubjectPairs.empty()) {
        RETURN_IF_ERROR(TakeSubject(subject, name));
    } else if (const int code = BuildNameFromOidPairs(issuing_.requestSubjectPairs, subjectDer)) {
        return ReportSystemFailure(*this, {code, "Cannot parse certificate subject"},
                                   platform::kInvalidParameter);
    }
    RETURN_IF_ERROR(HostTextToUtf8(issuing_.requestAltNames, GetCodePage(), altNames));
    RETURN_IF_ERROR(ReportResult(*this, BuildRequest({.subject = name.View(),
                                                      .subjectDer = subjectDer.View(),
                                                      .altNames = altNames.View(),
                                                      .hashName = issuing_.hashName},
                                                     *key, pem)));
    // Replaced only when the request is complete, so a failure leaves the earlier text in place
    // while the caller gets an empty one.
    signedText_ = std::move(pem);
    request = signedText_.Data();
    return 0;
}

int CertManager::SignCsr(std::string_view text, int serial, const char*& pem) {
    pem = "";
    CertificateRequest request;
    if (request.Parse(text) != 0) {
        return ReportSystemFailure(*this, kBadRequest, kBadEncodingNumber);
    }
    // The signature of a request shows that its sender holds the private key to the public key in
    // it, so it is checked before anything is taken over.
    if (!request.IsSigned()) {
        return ReportSystemFailure(*this, kBadRequest, kBadSignature);
    }
    ExtensionList extensions;
    const int usage = issuing_.keyUsageBits;
    RETURN_IF_ERROR(BuildExtensions(issuing_, extensions));
    // Called after the host's extensions are built, because those already in the list win over the
    // requested ones.
    AddRequestedExtensions(std::move(request.extensions), issuing_.ignoredExtensions, extensions);

    CertificateOrder order = issuing_.StartOrder(serial);
    // With a start of 10 and an end of 365 days the end becomes 375, a full 365 days of validity,
    // where CreateCertificate would give 355. So no check against kNeverValid is made here.
    order.notAfterDays += order.notBeforeDays;  // here the validity counts from its start
    order.subjectDer = request.subjectDer;
    order.publicKeyDer = request.publicKeyDer;
    order.extensions = extensions;
    // Borrowed from store_ itself, not from a copy: the selection must not change before
    // IssueCertificate is done. It stays selected afterwards, so several requests can be signed in
    // a row.
    RETURN_IF_ERROR(TakeIssuer(order, store_));
    CertificatePtr certificate;
    if (IssueCertificate(order, certificate) != 0) {
        return ReportSystemFailure(*this, kNotSigned, kBadEncodingNumber);
    }
    RETURN_IF_ERROR(WritePem(certificate->encoded.View(), "CERTIFICATE", signedText_));
    issuing_.EndAuthority(usage);
    pem = signedText_.Data();
    return 0;
}

int CertManager::ReadCsr(const char* requestOrPath, const char*& dump) {
    dump = "";
    ByteString text;
    CertificateRequest request;
    // From here each step runs only if code is still 0, so the first failure is kept and reported
    // once, after the chain.
    int code = NamesStoreFile(requestOrPath) ? ReadWholeFile(requestOrPath, text)
                                             : text.AssignStr(requestOrPath);
    code = code != 0 ? code : request.Parse(text.View());
    code = code != 0 ? code : DumpRequest(request, requestDump_);
    CertificatePtr standIn;
    code = code != 0 ? code : MakeStandIn(request, standIn);
    RETURN_IF_ERROR(ReportResult(*this, code));
    RETURN_IF_ERROR(subject_.AssignString(request.subject));
    // Set before the selection, so the dump is returned even if TakeSelection fails. It points
    // into requestDump_, which the next ReadCsr writes anew.
    dump = requestDump_.Data();
    return TakeSelection(store_.LoadCertificate(standIn));
}
