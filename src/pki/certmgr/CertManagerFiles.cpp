// How certificates leave a CertManager and enter the system's stores.
#include "pki/certmgr/CertManagerFiles.h"

#include "pki/certmgr/CertManager.h"
#include "pki/keyfiles/Pem.h"
#include "pki/stores/StoreTypes.h"
#include "runtime/io/File.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/HostText.h"

namespace {

// Carries certificates out of the manager as bytes or files, and brings them in from data, files
// and signed answers, on request into a system store. ExportCertificate and SaveCertificate both
// describe the job in an ExportOrder, let ExportStoreEntry build the bytes and end in WriteExport,
// which fills exportedData_ before any file. ImportCertificate selects the input first and adds
// the selection to the store afterwards, while ImportSignedCertificate adds first and selects
// last. Log events may run host code, so settings needed after one are copied before it. The mask
// replaces secrets in those logs.
constexpr std::string_view kMask = "********";

constexpr Failure kNothingToExport{144,
                                   "No certificate selected. Please select a certificate first."};
constexpr Failure kNothingToDelete{kCertificateNotFound, "Please select a certificate first"};
constexpr Failure kNotDeleted{287, "Cannot delete certificate"};
constexpr Failure kTargetNotOpened{kStoreNotOpened, "Cannot open certificate store"};
constexpr Failure kNothingToAdd{kCertificateNotFound, "The certificate could not be found"};
constexpr Failure kNotAdded{282, "Cannot add certificate to store"};
// Has the same code as kNotAdded, so the code alone does not tell a host which of the two
// happened.
constexpr Failure kOtherKey{282, "The certificate is for another key"};
constexpr int kUnknownOutputFormat = 202;

// The table must follow the numbers of ImportAction, which start at 1.
std::string_view ImportActionName(ImportAction action) {
    constexpr std::string_view kNames[] = {
        "CERT_STORE_ADD_NEW",
        "CERT_STORE_ADD_USE_EXISTING ",
        "CERT_STORE_ADD_REPLACE_EXISTING",
        "CERT_STORE_ADD_ALWAYS",
        "CERT_STORE_ADD_REPLACE_EXISTING_INHERIT_PROPERTIES",
        "CERT_STORE_ADD_NEWER",
        "CERT_STORE_ADD_NEWER_INHERIT_PROPERTIES",
    };
    // Action 1 gives index 0 and action 7 gives index 6, the last name. Action 0 wraps round to
    // the largest unsigned number, so the one comparison below catches values that are too small
    // as well as too large.
    const std::size_t index = static_cast<unsigned>(action) - 1;
    return index < std::size(kNames) ? kNames[index] : "Unknown import certificate action value.";
}

// The formats for which encodesExport_ has an effect; ExportCertificate ignores that setting for
// others.
bool IsBinaryFormat(std::string_view format) {
    return EqualsNoCase(format, "P7B") || EqualsNoCase(format, "PFX") ||
           EqualsNoCase(format, "PKCS12");
}

// Works in place: the text is built aside because the encoder still reads from bytes, which is
// replaced in the last step and so stays as it was if encoding fails. P7B becomes PEM with the
// PKCS7 label, the other binary formats become Base64.
int EncodeAsText(std::string_view format, SecretString& bytes) {
    SecretString text;
    RETURN_IF_ERROR(EqualsNoCase(format, "P7B")
                        ? WritePem(bytes.View(), "PKCS7", text)
                        : text.AppendBase64(bytes.Data(), bytes.Length(), true));
    return bytes.Replace(text.View());
}

// An authority may answer a request with its whole chain, in any order.
int FindCertificateOf(const KeyMaterial& key, std::string_view answer,
                      CertificatePtr& certificate) {
    CertStore contents;
    RETURN_IF_ERROR(contents.LoadEncoded(answer, StoreType::Auto));
    for (const CertificatePtr& candidate : contents.Selection().ListCertificates()) {
        // The match is by public key, not by position or name, which picks the holder's
        // certificate out of a chain. The loop runs on after a match, so the last of several wins.
        if (HaveSamePublicKey(candidate->tbs.publicKey.key, key)) {
            certificate = candidate;
        }
    }
    // Finding no match is no error here: certificate keeps its former value, and the caller has to
    // test it for null.
    return 0;
}

}  // namespace

// Reports nothing itself, so that WriteExport and Deliver can each word the failure in their own
// way.
int WriteBytesToFile(std::string_view path, std::string_view bytes, bool holdsPrivateKey) {
    using platform::FileAccess;
    return WriteWholeFile(path, bytes, holdsPrivateKey ? FileAccess::Private : FileAccess::Usual);
}

// Hands out a view into exportedData_, not a copy. The next export wipes and refills that buffer,
// so a caller who needs the bytes for longer must copy them first.
int CertManager::GetExportedData(std::string_view& data) const {
    data = exportedData_.View();
    return 0;
}

void CertManager::LogKeyTags(const ExportOrder& order) {
    // Six characters are cut from the front of each member name: "JWK_2_kid" is logged as "kid".
    // Names must have at least six characters, since substr throws std::out_of_range when the
    // start lies beyond the end.
    constexpr std::size_t kPrefixLength = std::string_view("JWK_2_").size();
    if (EqualsNoCase(order.format, "JWK")) {
        std::string members;
        for (const KeyTag& member : order.jwkMembers) {
            members += "\n\t" + member.name.substr(kPrefixLength) + ": " + member.value;
        }
        LogInfo({members});
    }
    if (!order.comment.empty()) {
        LogInfo({"\n\tComment: ", order.comment});
    }
}

int CertManager::WriteExport(const ExportedData& exported, std::string_view path) {
    // The file comes last: once it has its new content, nothing may fail.
    RETURN_IF_ERROR(exportedData_.Replace(exported.bytes.View()));
    // An empty path means the export stays in memory, which counts as success.
    const int code =
        path.empty() ? 0 : WriteBytesToFile(path, exported.bytes.View(), exported.holdsPrivateKey);
    if (code == 0) {
        return 0;
    }
    ReportFailure(code, DescribeFileFailure("Cannot write to certificate file.", path));
    // A failed write also empties the buffer, so GetExportedData does not offer the result of an
    // export that was reported as failed.
    exportedData_.Wipe();
    return code;
}

int CertManager::ExportCertificate(const char* pathText, const char* password) {
    const std::string path(pathText);
    ExportOrder order{exportFormat_, exportsPrivateKey_, {}, comment_.Data(), jwkMembers_};
    RETURN_IF_ERROR(HostTextToUtf8(password, GetCodePage(), order.password));
    const StoreSelection selection = store_.Selection();
    // Read before the first log event, whose handler could change the setting.
    const bool encodes = encodesExport_ && IsBinaryFormat(order.format);
    // Wiped before the check for a selection, so that a call with nothing selected does not leave
    // the previous export to be fetched as if it were new.
    exportedData_.Wipe();
    if (selection.IsEmpty()) {
        return ReportFailure(kNothingToExport);
    }
    LogInfo({"Exporting certificate: \n\tExport Format: ", order.format,
             "\n\tExport Private Key: ", order.includePrivate ? "True" : "False",
             "\n\tPFXFile: ", path, "\n\tPassword: ", kMask,
             "\n\tCurrent Certificate Type: ", StoreTypeName(selection.Contents()->Type())});
    LogKeyTags(order);

    ExportedData exported;
    ByteString errorText;
    if (const int code = ExportStoreEntry(selection, order, exported, errorText); code != 0) {
        return ReportFailure(code, errorText.View());
    }
    LogInfo({"Successfully exported certificate."});
    if (encodes) {
        LogInfo({"Encoding the exported certificate data in Base64 format."});
        RETURN_IF_ERROR(EncodeAsText(order.format, exported.bytes));
    }
    if (!path.empty()) {
        LogInfo({"Writing exported certificate data to file: ", path, "."});
    }
    return WriteExport(exported, path);
}

int CertManager::SaveCertificate(const char* path) {
    exportedData_.Wipe();
    if (!HasCertificate()) {
        return ReportFailure(kNothingSelected);
    }
    // Unlike ExportCertificate, sets neither a password nor the private key choice, which keep the
    // defaults of ExportOrder. The one format name that ExportStoreEntry knows differently is
    // translated here.
    const ExportOrder order{
        .format = EqualsNoCase(outputFormat_, "OpenSSHPublicKey") ? "OpenSSH" : outputFormat_,
        .comment = comment_.Data(),
        .jwkMembers = jwkMembers_};
    ExportedData exported;
    ByteString errorText;
    const int code = ExportStoreEntry(store_.Selection(), order, exported, errorText);
    // Turned into a code of its own, with a text that names the property and the value the host
    // has set, before translation.
    if (code == kUnsupportedExportFormat.code) {
        return ReportFailure(kUnknownOutputFormat,
                             {"CertificateOutputFormat \"", outputFormat_, "\" not supported."});
    }
    return code != 0 ? ReportFailure(code, errorText.View()) : WriteExport(exported, path);
}

int CertManager::AddSelectionTo(const platform::StoreName& store, ImportAction action) {
    // The store is tried first, so that one that cannot be opened is reported as such and not as a
    // failed add. System numbers are 0 on success.
    if (const std::uint32_t number = platform::CheckStore(store); number != 0) {
        return ReportSystemFailure(*this, kTargetNotOpened, number);
    }
    if (GetPlatformCertificate() == nullptr) {
        return ReportSystemFailure(*this, kNothingToAdd, platform::kNoSuchCertificate);
    }
    const std::uint32_t number = store_.AddToSystemStore(store, keyType_, action);
    return number == 0 ? 0 : ReportSystemFailure(*this, kNotAdded, number);
}

int CertManager::ImportCertificate(const char* dataOrPath, const char* passwordText,
                                   const char* subjectText) {
    // Copies, because the pointers belong to the caller and storeName_ can be changed by a handler
    // of the events below. The type and the action are copied for the same reason.
    const SecretString data(dataOrPath), password(passwordText), storeName(storeName_.View());
    const std::string subject(subjectText);
    const StoreType type = storeType_;
    const ImportAction action = importAction_;

    // A file path is shown, but certificate data passed directly is masked like the password, as
    // it may contain a private key.
    LogInfo({"Parsing the input certificate. (data: ",
             NamesStoreFile(data.View()) ? data.View() : kMask, ", password: ", kMask,
             ", subject: ", subject, ")"});
    // Loaded aside, since the events that follow may select something else.
    CertStore input;
    input.SetCodePage(GetCodePage());
    ByteString trace;
    const int code = input.Load(data.View(), password.View(), subject, importType_, &trace);
    // Logged before the code is looked at, so the trace of a failed load reaches the host too.
    LogInfo({trace.View()});
    const auto place = PlaceOf(type);
    // The same conditions that let the import go on below, so these messages do not announce an
    // import that is then refused.
    if (code == 0 && place && !input.Selection().IsKey()) {
        LogInfo({"Importing the certificate into the Windows ", PlaceName(*place), " store."});
        LogInfo({"Import Certificate Action: ", std::to_string(static_cast<int>(action)), " (",
                 ImportActionName(action), ")"});
    }

    // Done even when Load failed: store_ takes over what input then holds, along with its error
    // text, and only then does TakeSelection get the code.
    RETURN_IF_ERROR(store_.CopyFrom(input));
    store_.SetErrorText(input.LastErrorText());
    RETURN_IF_ERROR(TakeSelection(code));
    // By now the certificate is selected and stays so. A type with no system store behind it makes
    // the import fail, but not the loading.
    if (!place) {
        return ReportFailure(
            kNotAdded.code, {"Cannot import certificates into a ", StoreTypeName(type), " store."});
    }
    if (input.Selection().IsKey()) {
        return ReportFailure(kStoreNotOpened, {"Cannot import certificate of type (",
                                               StoreTypeName(input.GetStoreType()),
                                               ") to the Windows certificate store."});
    }
    return AddSelectionTo({*place, std::string(storeName.View())}, action);
}

int CertManager::ImportSignedCertificate(std::string_view encoded, const char* keyName) {
    const auto place = PlaceOf(storeType_);
    // Tried before the key is looked up or the answer decoded, so a wrong store setting is
    // reported first.
    if (!place || platform::CheckStore({*place, std::string(storeName_.View())}) != 0) {
        return ReportFailure(kSystemStoreNotOpened);
    }
    KeyPtr key;
    RETURN_IF_ERROR(FindKey(keyName, key));
    SystemStore::Item item{nullptr, keyName};
    if (FindCertificateOf(*key, encoded, item.certificate) != 0) {
        return ReportSystemFailure(*this, kNotAdded, kBadEncodingNumber);
    }
    // The answer could be decoded, but none of its certificates carries the public key of this
    // key.
    if (item.certificate == nullptr) {
        return ReportFailure(kOtherKey);
    }
    const SystemStore store({*place, std::string(storeName_.View())});
    // With a key name, the item refers to the key by that name. Without one, the key itself goes
    // along to be stored with the certificate.
    const KeyMaterial* unsavedKey = item.keyName.empty() ? key.get() : nullptr;
    // The action is fixed to Replace; importAction_ plays no part here.
    if (const auto number = store.Add(item, unsavedKey, keyType_, ImportAction::Replace);
        number != 0) {
        return ReportSystemFailure(*this, kNotAdded, number);
    }
    // Selected only after the store has accepted it.
    return TakeSelection(store_.LoadCertificate(item.certificate));
}

int CertManager::ReadCertificateFile(const char* pathText) {
    const std::string path(pathText);
    // Cleared before reading, so a file that cannot be read does not leave the former certificate
    // selected.
    ClearCertificate(true);
    SecretString content;
    if (const int code = ReadWholeFile(path, content); code != 0) {
        return ReportFailure(code, DescribeFileFailure("Cannot read from certificate file.", path));
    }
    if (content.IsEmpty()) {
        return ReportFailure(kStoreNotRecognised);
    }
    RETURN_IF_ERROR(SetCertEncoded(content.View()));
    // Remembered only after the content was accepted. CreateCertificate compares it with its
    // target file, to avoid writing over the issuer it is using.
    selectionFile_ = path;
    return 0;
}

int CertManager::DeleteCertificate() {
    if (GetPlatformCertificate() == nullptr) {
        return ReportFailure(kNothingToDelete);
    }
    const SystemStore* store = store_.GetSystemStore();
    // A selection that did not come from a system store has nothing to be removed from, and is
    // reported like a certificate that is not there. This method does not clear the selection
    // after a removal.
    const std::uint32_t number =
        store == nullptr ? platform::kNoSuchCertificate : store->Remove(*store_.GetSelected());
    return number == 0 ? 0 : ReportSystemFailure(*this, kNotDeleted, number);
}
