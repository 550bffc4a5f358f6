// The settings of a CertManager.
#include <algorithm>
#include <charconv>
#include <cstdint>

#include "json/JsonParser.h"
#include "pki/certmgr/CertManager.h"
#include "pki/keyfiles/pkcs/Pkcs8.h"
#include "runtime/SettingTable.h"

namespace {

constexpr Failure kBadExtensionIndex{289, "Invalid extension index (out of range)."};
constexpr Failure kBadKeyOperations{kBadArgument, "The key operations must be a JSON array."};
// Checked before the resize, so that a huge count can't make the list allocate without bound.
// 65535 itself is accepted.
constexpr int kMaxCustomExtensions = 65535;

// Named arrays, since a string literal can't be a template argument. ConfigJwkMember recognises
// the key operations by the address of their array.
constexpr char kJwkAlgorithm[] = "JWK_2_alg";
constexpr char kJwkKeyId[] = "JWK_2_kid";
constexpr char kJwkKeyOps[] = "JWK_1_key_ops";
constexpr char kJwkUse[] = "JWK_2_use";

// An export writes the text as it is. Without any it writes null.
bool IsArrayOrNothing(std::string_view text) {
    // The first character rules out objects and plain values, and also a space in front of the
    // array. So ["sign"] passes, while {} and an array without its closing bracket don't.
    JsonParser parser;
    return text.empty() ||
           (text.starts_with('[') && parser.ParseText(text) == 0 && parser.IsComplete());
}

// A larger one would wrap, and may well become small.
bool IsNumber(std::string_view text) {
    // Takes decimal digits with at most one sign, or hex digits after 0x without a sign. -5 and
    // 0xFF pass, but -0x10 fails, because after the sign the decimal parse stops at the x.
    const bool isHex = text.starts_with("0x") || text.starts_with("0X");
    text.remove_prefix(isHex ? 2 : text.starts_with('-') || text.starts_with('+') ? 1 : 0);
    std::uint32_t size = 0;
    const char* const textEnd = text.data() + text.size();
    const auto [end, error] = std::from_chars(text.data(), textEnd, size, isHex ? 16 : 10);
    // Empty text and overflow of 32 bits fail through error, and 12a fails through end. The size
    // is compared without its sign, so 2147483647 passes while 2147483648 and -2147483648 don't.
    return error == std::errc() && end == textEnd && size <= INT32_MAX;
}

// A setting of new certificates where 0, which any other text would give, may do harm.
enum class EmptyValue { Refused, Zero };
// Makes a table row whose function checks the text before ApplyField gets it for the field that
// kPath leads to. The lambda captures nothing, so the path and the choice about empty text have to
// be template arguments.
template <EmptyValue kEmpty, auto... kPath>
constexpr SettingRow NumberSetting(const char* name, const char* initial, const char* summary) {
    return {name, initial, summary,
            [](ObjectBase& self, const ConfigSetting& request, ByteString& reply) {
                // Empty text counts as 0 only for settings marked Zero, such as the validity
                // offset and the key usage bits. With Refused it goes on to IsNumber, which
                // rejects it, and the field keeps its value. Queries skip the check.
                const bool isZero = kEmpty == EmptyValue::Zero && request.value.IsEmpty();
                if (!request.isQuery && !isZero && !IsNumber(request.value.View())) {
                    return self.ReportFailure(kBadArgument,
                                              {"\"", request.value.View(), "\" is no number."});
                }
                return setting_rows::ApplyField<kPath...>(self, request, reply);
            }};
}

// Null means that the index is out of range, and each caller decides how to answer that. The
// pointer is good until ConfigExtensionCount resizes the list.
IssuingSettings::Extension* ExtensionAt(IssuingSettings& settings, int index) {
    auto& list = settings.customExtensions;
    return index < 0 || index >= std::ssize(list) ? nullptr : &list[index];
}

}  // namespace

int CertManager::ConfigExportFormat(const ConfigSetting& request, ByteString& reply) {
    // A query leaves the flag as it is, and a write can only turn it on. This comes before the
    // format is stored, so it holds whatever ConfigValue returns.
    exportsPrivateKey_ |= !request.isQuery;
    return ConfigValue(exportFormat_, request, reply);
}

// A write goes to the issuing settings and a query to store_, so a query after a write need not
// give back the written text.
int CertManager::ConfigAltNames(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignStr(store_.GetSubjectAltNames(true))
                           : ConfigValue(issuing_.subjectAltNames, request, reply);
}

int CertManager::ConfigExtendedKeyUsage(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignStr(GetExtendedKeyUsage())
                           : ConfigValue(issuing_.extendedKeyUsage, request, reply);
}

int CertManager::ConfigFriendlyName(const ConfigSetting& request, ByteString& reply) {
    // The name comes from the platform's certificate and there is no field here to hold another,
    // so a write fails with -1.
    if (!request.isQuery) {
        return ReportResult(*this, -1);
    }
    // Null reads as an empty name and not as an error, so a host can query this before it has
    // selected anything.
    const PlatformCertificatePtr certificate = GetPlatformCertificate();
    return reply.Assign(certificate == nullptr ? "" : certificate->friendlyName);
}

int CertManager::ConfigRequestSubject(const ConfigSetting& request, ByteString& reply) {
    return ConfigHex(issuing_.requestSubjectPairs, request, reply);
}

int CertManager::ConfigExtensionCount(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignInt64(std::ssize(issuing_.customExtensions));
    }
    // Kept in 64 bits until the range is checked, so 4294967297 is refused instead of wrapping to
    // 1.
    const std::int64_t count = request.GetInt64();
    if (count < 0 || count > kMaxCustomExtensions) {
        return ReportFailure(kBadExtensionIndex);
    }
    // A smaller count drops the last extensions with their contents. A larger one adds blank ones
    // for the indexed settings to fill, so the count has to be written before them.
    issuing_.customExtensions.resize(count);
    return 0;
}

int CertManager::ConfigExtensionCritical(const ConfigSetting& request, ByteString& reply) {
    if (auto* extension = ExtensionAt(issuing_, request.index)) {
        return ConfigFlag(extension->critical, request, reply);
    }
    // Outside the count a query succeeds with the initial value from the table, while a write has
    // no extension to go to and fails.
    return request.isQuery ? reply.Assign("0") : ReportFailure(kBadExtensionIndex);
}

int CertManager::ConfigExtensionOid(const ConfigSetting& request, ByteString& reply) {
    if (auto* extension = ExtensionAt(issuing_, request.index)) {
        return ConfigValue(extension->oid, request, reply);
    }
    return request.isQuery ? reply.Assign("") : ReportFailure(kBadExtensionIndex);
}

int CertManager::ConfigExtensionValue(const ConfigSetting& request, ByteString& reply) {
    auto* extension = ExtensionAt(issuing_, request.index);
    // Here a query outside the count fails too, unlike one for the identifier or the critical
    // flag.
    return extension == nullptr ? ReportFailure(kBadExtensionIndex)
                                : ConfigHex(extension->content, request, reply);
}

int CertManager::ConfigIsGenerated(const ConfigSetting& request, ByteString& reply) {
    // A local copy, needed only so that ConfigValue can turn a bool into the reply. Writes are
    // turned away before they get to it.
    bool isKey = store_.Selection().IsKey();
    return request.isQuery ? ConfigValue(isKey, request, reply) : ReportUnknownSetting(reply);
}

int CertManager::ConfigExportedData(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        return ReportUnknownSetting(reply);
    }
    // A single byte above 0x7F makes the data binary. DER that starts with the bytes 30 82 becomes
    // text that starts with 3082, while PEM and base64 are plain ASCII and stay as they are.
    const auto isBinary = [](char byte) { return (byte & 0x80) != 0; };
    if (std::ranges::any_of(exportedData_.View(), isBinary)) {
        SecretString digits;
        RETURN_IF_ERROR(digits.AppendHexLower(exportedData_.Data(), exportedData_.Length()));
        // The member itself changes, so whatever reads exportedData_ later sees the hex as well.
        // The digits are ASCII, which keeps a second query from converting them again.
        RETURN_IF_ERROR(exportedData_.Replace(digits.View()));
    }
    return reply.AssignString(exportedData_);
}

int CertManager::ConfigIgnoredExtensions(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return ReportUnknownSetting(reply);
    }
    // Split into a local list first, so that a failure leaves the old identifiers in place. On
    // success the new ones replace the old instead of adding to them.
    PackedStringList oids;
    RETURN_IF_ERROR(SplitTrimmed(request.value.Data(), ",", oids));
    issuing_.ignoredExtensions.clear();
    for (const std::string_view oid : oids) {
        issuing_.ignoredExtensions.emplace_back(oid);
    }
    return 0;
}

// A query finds the first value, while an export takes the last.
template <const char* kTag>
int CertManager::ConfigJwkMember(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        // Compares addresses, not text, which works because the table instantiates this method
        // with the arrays above. The other three members take any text.
        if (kTag == kJwkKeyOps && !IsArrayOrNothing(request.value.View())) {
            return ReportFailure(kBadKeyOperations);
        }
        jwkMembers_.push_back({kTag, request.value.Data()});
        return 0;
    }
    const auto member = std::ranges::find(jwkMembers_, kTag, &KeyTag::name);
    // A member that was never written reads as empty text.
    return reply.Assign(member == jwkMembers_.end() ? "" : member->value);
}

int CertManager::ConfigImportFormat(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.Assign("") : ReportUnknownSetting(reply);
}

// Queries and writes both succeed with an empty answer, so a program that sets such a name carries
// on.
int CertManager::ConfigWithoutEffect(const ConfigSetting&, ByteString& reply) {
    return reply.Assign("");
}

int CertManager::ConfigCreatedKey(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        return ReportUnknownSetting(reply);
    }
    // Before the first successful CreateKey the answer is empty, and not an error.
    reply.Clear();
    if (createdKey_ == nullptr) {
        return 0;
    }
    // Both parts are encoded before anything goes into the reply, so when the second one fails the
    // reply doesn't hold a private key on its own.
    SecretString privateKey, publicKey;
    RETURN_IF_ERROR(ReportResult(*this, EncodePkcs8PrivateKey(*createdKey_, privateKey, true)));
    RETURN_IF_ERROR(ReportResult(*this, WriteKeyInfo(*createdKey_, true, publicKey, true)));
    return reply.AppendAll({privateKey.View(), "\r\n", publicKey.View()});
}

// Ties each setting's name to the field or method that serves it. A new setting needs a row here,
// and a method as well if reading and writing it takes more than a plain field.
const SettingTable& CertManager::GetSettingTable() const {
    using Self = CertManager;
    using Issuing = IssuingSettings;
    // Shared by SubjectAltNames and CertSubjectAltNames, two names for one method.
    static constexpr char kAltNames[] =
        "Alternative names of new certificates, as in dns:a.example,ip:192.0.2.1; a query answers "
        "those of the selected certificate";
    // Shared by ExportedCert and SavedCert. Both read the same member, so a query of either one
    // converts it for the other.
    static constexpr char kExported[] =
        "The data of the last export; binary data turns into hex, in ExportedCertData too";
    // A row holds the name, the initial value as text or a marker such as kReadOnly, and a
    // summary. FieldSetting rows lead straight to a field, NumberSetting rows check the text
    // first, and FunctionSetting rows call their method for queries and writes alike. The methods
    // behind kReadOnly rows turn writes away themselves, so a new one has to do the same.
    static constexpr SettingRow kRows[] = {
        FieldSetting<&Self::comment_>("CertComment", "",
                                      "Comment of exported SSH public keys and PuTTY files; a "
                                      "selection sets it to that of its key"),
        FieldSetting<&Self::outputFormat_>("CertificateOutputFormat", "PEM",
                                           "Format of SaveCertificate"),
        FunctionSetting<&Self::ConfigExportFormat>(
            "ExportFormat", "PFX", "As the property, but writing it turns ExportPrivateKey on"),
        NumberSetting<EmptyValue::Refused, &Self::issuing_, &Issuing::validityDays>(
            "CertValidityTime", "365",
            "Days until a new certificate ends: from now, and for SignCSR from its start"),
        NumberSetting<EmptyValue::Zero, &Self::issuing_, &Issuing::validityOffsetDays>(
            "CertValidityOffset", "0", "Days from now until a new certificate starts"),
        NumberSetting<EmptyValue::Refused, &Self::issuing_, &Issuing::keyBits>(
            "CertKeyLength", "2048", "Bits of new RSA and DSA keys"),
        NumberSetting<EmptyValue::Refused, &Self::keyType_>(
            "CertKeyType", "1",
            "Usage that is saved with a named key: 1 key exchange, 2 signature"),
        FieldSetting<&Self::issuing_, &Issuing::provider>(
            "CSP", kDefaultCryptoProvider,
            "With DSS in this name, CreateKey and GenerateCSR make DSA keys"),
        FunctionSetting<&Self::ConfigAltNames>("SubjectAltNames", "", kAltNames),
        FunctionSetting<&Self::ConfigAltNames>("CertSubjectAltNames", "", kAltNames),
        NumberSetting<EmptyValue::Zero, &Self::issuing_, &Issuing::keyUsageBits>(
            "CertUsageFlags", "0", "Key usage bits of new certificates"),
        FunctionSetting<&Self::ConfigExtendedKeyUsage>("CertExtendedKeyUsage", "",
                                                       "As the property"),
        FunctionSetting<&Self::ConfigFriendlyName>("CertFriendlyName", kReadOnly,
                                                   "The friendly name of the selected certificate"),
        NumberSetting<EmptyValue::Refused, &Self::importAction_>(
            "ImportCertAction", "3",
            "For a certificate that is in the store already: 1, 6 and 7 fail, 2 keeps it, 3 and 4 "
            "replace it, 5 replaces it and keeps its key"),
        FieldSetting<&Self::issuing_, &Issuing::hashName>(
            "CertSignatureAlgorithm", "SHA256",
            "Hash with which RSA keys sign certificates and requests"),
        FunctionSetting<&Self::ConfigRequestSubject>(
            "CSRSubjectHex", "",
            "Replaces the subject of GenerateCSR: the hex of OID=value pairs between commas"),
        FieldSetting<&Self::replacesKey_>("ReplaceKey", "False",
                                          "CreateKey may overwrite a key of the same name"),
        FieldSetting<&Self::keyFormat_>(
            "KeyFormat", "0", "1: CertEncoded, CertPublicKey and CertPrivateKey are XML, not PEM"),
        FunctionSetting<&Self::ConfigExtensionCount>("CertCustomExtensionCount", "0",
                                                     "Further extensions of new certificates"),
        FunctionSetting<&Self::ConfigExtensionCritical>("CertCustomExtensionCritical[i]", "0",
                                                        "Whether the extension is critical"),
        FunctionSetting<&Self::ConfigExtensionOid>("CertCustomExtensionOID[i]", "",
                                                   "Its dotted identifier"),
        FunctionSetting<&Self::ConfigExtensionValue>("CertCustomExtensionValue[i]",
                                                     Varies("empty; 289 outside the count"),
                                                     "Its DER in hex"),
        FunctionSetting<&Self::ConfigIsGenerated>("CertIsGenerated", kReadOnly,
                                                  "Whether the selection is a bare key"),
        FunctionSetting<&Self::ConfigExportedData>("ExportedCert", kReadOnly, kExported),
        FunctionSetting<&Self::ConfigExportedData>("SavedCert", kReadOnly, kExported),
        FieldSetting<&Self::issuing_, &Issuing::requestAltNames>(
            "RequestSubjectAltNames", "", "Alternative names that GenerateCSR asks for"),
        FieldSetting<&Self::importType_>("ImportCertStoreType", "99",
                                         "Store type of the input of ImportCertificate"),
        FunctionSetting<&Self::ConfigIgnoredExtensions>(
            "CSRIgnoredExtensions", kWriteOnly,
            "Identifiers, between commas, of requested extensions that SignCSR leaves out"),
        FieldSetting<&Self::persistsPfxKey_>("PersistPFXKey", "True", "Has no effect"),
        FunctionSetting<&Self::ConfigJwkMember<kJwkAlgorithm>>("JWKAlgorithm", "",
                                                               "Member alg of JWK exports"),
        FunctionSetting<&Self::ConfigJwkMember<kJwkKeyId>>("JWKKeyId", "",
                                                           "Member kid of JWK exports"),
        FunctionSetting<&Self::ConfigJwkMember<kJwkKeyOps>>(
            "JWKKeyOps", "", "Member key_ops of JWK exports, as in [\"sign\"]"),
        FunctionSetting<&Self::ConfigJwkMember<kJwkUse>>("JWKUse", "", "Member use of JWK exports"),
        FunctionSetting<&Self::ConfigImportFormat>("ImportCertFormat", kReadOnly, "Always empty"),
        FunctionSetting<&Self::ConfigWithoutEffect>("CSRKey", "", "Has no effect"),
        FieldSetting<&Self::issuing_, &Issuing::keyAlgorithm>(
            "CertPublicKeyAlgorithm", "RSA",
            "Of new keys: RSA, DSA, ECDSA_P256, ECDSA_P384, ECDSA_P521, Ed25519 or Ed448"),
        FunctionSetting<&Self::ConfigCreatedKey>(
            "CreatedKey", kReadOnly,
            "The private and the public key of the last CreateKey, as PEM"),
        FieldSetting<&Self::logLevel_>("LogLevel", "1", "0 turns the Log event off"),
        FieldSetting<&Self::encodesExport_>("EncodeExportedCert", "False",
                                            "ExportCertificate writes PFX as base64, P7B as PEM"),
    };
    // Built once, at the first call, and shared by all managers. The rows are static too, so they
    // last as long as the table made from them. The last argument links the settings of
    // SocketSettings to these.
    static const SettingTable kTable{"the certificate manager", kRows,
                                     &SocketSettings::GetSettingTable()};
    return kTable;
}
