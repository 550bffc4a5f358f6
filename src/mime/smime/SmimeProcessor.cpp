// The settings, the files, and the headers that go inside the protection.
#include "mime/smime/SmimeProcessor.h"

#include <algorithm>

#include "mime/FileTypes.h"
#include "mime/cms/AlgorithmNames.h"
#include "mime/cms/ContentCipher.h"
#include "mime/headers/HeaderFields.h"
#include "mime/headers/HeaderList.h"
#include "platform/system.h"
#include "runtime/SettingTable.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kNoInputFile{302, "Can't open input file."};
constexpr Failure kNoOutputFile{302, "Can't open output file."};
constexpr Failure kOutputFileExists{289, "OutputFile already exists and Overwrite is False."};
constexpr std::size_t kMostNameLength = 99;

constexpr std::string_view kTypeField = "Content-Type";
constexpr std::string_view kEncodingField = "Content-Transfer-Encoding";
constexpr std::string_view kPlainText = "text/plain; charset=\"iso-8859-1\"";

int ResolveAlgorithmName(std::string_view name, ByteString& oid) {
    // What comes back is cut to 99 characters without an error.
    return oid.Assign(AlgorithmNameToOid(name).substr(0, kMostNameLength));
}

bool HasField(const ByteString& headers, std::string_view name) {
    HeaderField field;
    return FindHeaderField(headers.View(), name, field);
}

// An empty value adds nothing, which callers use to leave a field out. The field is appended at
// the end, so the block has to be empty or end with CR LF, and must not have its closing empty
// line yet.
int AddMissingField(ByteString& headers, std::string_view name, std::string_view value) {
    return value.empty() || HasField(headers, name)
               ? 0
               : headers.AppendAll({name, ": ", value, "\r\n"});
}

// An empty type or encoding leaves that field as it was. The block is parsed before it is cleared,
// because the new lines are written into the same string.
int OverrideFields(ByteString& headers, const ByteString& type, const ByteString& encoding) {
    HeaderList list;
    RETURN_IF_ERROR(list.ParseBlock(headers.View()));
    RETURN_IF_ERROR(type.IsEmpty() ? 0 : list.Set(kTypeField, type.View()));
    RETURN_IF_ERROR(encoding.IsEmpty() ? 0 : list.Set(kEncodingField, encoding.View()));
    headers.Clear();
    RETURN_IF_ERROR(list.FormatLines(headers));
    return headers.Append("\r\n");
}

// For the result of a file operation, which may be 0.
int ReportFile(ObjectBase& object, const Failure& result, const ByteString& path) {
    return result.code == 0
               ? 0
               : object.ReportFailure(result.code, DescribeFileFailure(result.text, path.View()));
}

// Looks for the words anywhere in the text, whichever field they stand in; one of them is enough.
int AnswerWhetherAnyOccurs(const ByteString& text, std::initializer_list<const char*> words,
                           ByteString& reply) {
    const bool found = std::ranges::any_of(
        words, [&text](const char* word) { return StrIStr(text.Data(), word) != nullptr; });
    return reply.Assign(found ? "True" : "False");
}

}  // namespace

// Sets back three flags itself and leaves the rest to ResetSettings, which is also what
// SmimeOperation::Reset runs.
int SmimeProcessor::Reset() {
    wantsMd5Mic = wantsSha1Mic = false;
    includeChain = false;
    return ResetSettings();
}

int SmimeProcessor::ResetSettings() {
    // Assigning a fresh base sets its fields back to their defaults in one go, so a field added
    // there needs no line here. What lies outside that base has to be reset one by one below.
    static_cast<SmimeProcessorSettings&>(*this) = {};
    recipients.SetCount(0);
    inputFileData_.Clear();
    outputFileData_.Clear();
    transferEncodeInput_ = false;
    certificate.Reset();
    return signerCertificate.Reset();
}

const SettingTable& SmimeProcessor::GetSettingTable() const {
    using Self = SmimeProcessor;
    // UseInternalSecurityAPI and UseCryptoAPI are two names for one flag, so their defaults have
    // to stay opposite.
    static constexpr SettingRow kRows[] = {
        FieldSetting<&Self::csp>("CSP", "", "Only stored"),
        FieldSetting<&Self::useInternalSecurityApi>("UseInternalSecurityAPI", "True",
                                                    "The inverse of UseCryptoAPI"),
        FunctionSetting<&Self::ConfigUseCryptoApi>("UseCryptoAPI", "False",
                                                   "Chooses the other headers and error texts"),
        FieldSetting<&Self::includeHeaders>("IncludeHeaders", "False",
                                            "Messages start with their headers"),
        FieldSetting<&Self::includeInternalHeaders>("IncludeInternalHeaders", "True",
                                                    "The headers of the input are protected too"),
        FieldSetting<&Self::applyB64Encoding>("ApplyB64Encoding", "True", "Writes CMS as base64"),
        FieldSetting<&Self::inputContentType>("InputContentType", "",
                                              "Replaces that header of what is signed"),
        FieldSetting<&Self::inputContentTransferEncoding>("InputContentTransferEncoding", "",
                                                          "Replaces that header of what is signed"),
        FunctionSetting<&Self::ConfigInputSigned>("InputMessageSigned", kReadOnly,
                                                  "Whether the input headers name a signature"),
        FunctionSetting<&Self::ConfigInputEncrypted>("InputMessageEncrypted", kReadOnly,
                                                     "Whether the input headers name encryption"),
        FieldSetting<&Self::generateSignatureTimestamp>("GenerateSignatureTimestamp", "True",
                                                        "Signs attributes, with the time"),
        FieldSetting<&Self::usePss>("UsePSS", "False", "Signs with RSASSA-PSS"),
        FieldSetting<&Self::requirePss>("RequirePSS", "False", "Refuses other signatures"),
        FieldSetting<&Self::signerInfoType>("SignerInfoType", "0",
                                            "0: issuer and serial number, 1: key identifier"),
        FieldSetting<&Self::signatureScheme>("SignatureScheme", kReadOnly,
                                             "That of the signature verified last"),
        FieldSetting<&Self::useOaep>("UseOAEP", "False", "Encrypts keys with RSAES-OAEP"),
        FieldSetting<&Self::requireOaep>("RequireOAEP", "False", "Refuses other key transport"),
        FieldSetting<&Self::oaepRsaHashAlgorithm>("OAEPRSAHashAlgorithm", "SHA256",
                                                  "The hash of OAEP"),
        FieldSetting<&Self::oaepMgf1HashAlgorithm>("OAEPMGF1HashAlgorithm", "",
                                                   "The hash of its mask, if that is another"),
        FieldSetting<&Self::oaepParams>("OAEPParams", "", "Its label, in hexadecimal"),
        FieldSetting<&Self::recipientInfoType>("RecipientInfoType", "0",
                                               "0: issuer and serial number, 1: key identifier"),
        FieldSetting<&Self::useRandomFilling>("UseRandomFilling", "True",
                                              "Hides whether a content key could be decrypted"),
        FieldSetting<&Self::encryptionPaddingScheme>("EncryptionPaddingScheme", kReadOnly,
                                                     "That of the message decrypted last"),
        FlagSetting<&Self::useAlgorithmOids>("UseAlgorithmOIDs", "0", "Only stored"),
    };
    // Static like the rows, because the caller gets a reference. The table of the base class is
    // passed along, so that its settings stay within reach.
    static const SettingTable kTable{"S/MIME processors", kRows, &ObjectBase::GetSettingTable()};
    return kTable;
}

int SmimeProcessor::ConfigUseCryptoApi(const ConfigSetting& request, ByteString& reply) {
    // Works on an inverted copy, so that a query shows the inverse and a write stores it. If
    // ConfigValue fails, the flag keeps its value.
    bool useCryptoApi = !useInternalSecurityApi;
    RETURN_IF_ERROR(ConfigValue(useCryptoApi, request, reply));
    useInternalSecurityApi = !useCryptoApi;
    return 0;
}

int SmimeProcessor::ConfigInputSigned(const ConfigSetting& request, ByteString& reply) {
    // A write is answered like a setting that does not exist.
    if (!request.isQuery) {
        return ReportUnknownSetting(reply);
    }
    // Both forms of a signed message are found: multipart/signed by the protocol it names, such as
    // "application/pkcs7-signature", and the one inside CMS by "signed-data" in its Content-Type.
    return AnswerWhetherAnyOccurs(
        inputHeaders,
        {"application/pkcs7-signature", "application/x-pkcs7-signature", "signed-data"}, reply);
}

int SmimeProcessor::ConfigInputEncrypted(const ConfigSetting& request, ByteString& reply) {
    // A write is ignored here and gives 0.
    return request.isQuery ? AnswerWhetherAnyOccurs(inputHeaders, {"enveloped-data"}, reply) : 0;
}

int SmimeProcessor::SetEncryptionAlgorithm(std::string_view name) {
    // RC2 has one identifier for all its key sizes, so the size would be lost with the name. It is
    // kept here, and 0 stands for a name that is none of the three.
    rc2KeyBits = 0;
    for (const int bits : {40, 64, 128}) {
        // A pass that does not match keeps what an earlier one has found. For the 40-bit name the
        // first pass sets 40, and those for 64 and 128 leave it.
        rc2KeyBits =
            EqualsNoCase(name, ContentAlgorithmName(Oid::kRc2Cbc, bits)) ? bits : rc2KeyBits;
    }
    return ResolveAlgorithmName(name, encryptionAlgorithm);
}

int SmimeProcessor::SetSigningHash(std::string_view name) {
    // An empty name chooses SHA256; it does not clear the hash.
    return ResolveAlgorithmName(name.empty() ? "SHA256" : name, signingHash);
}

int SmimeProcessor::SetStoreType(StoreType type) {
    // Refused before anything is changed, so the former type stays in force.
    if (type == StoreType::SecurityKey) {
        return ReportFailure(kTokenNotSupported);
    }
    certificate.SetStoreType(type);
    return 0;
}

int SmimeProcessor::GetOutputBase64(ByteString& text) const {
    text.Clear();
    // Encodes outputMessage itself, so a result that went to a file does not appear here.
    return text.AppendBase64(outputMessage.Data(), outputMessage.Length());
}

const ByteString& SmimeProcessor::GetInputBuffer() const {
    // A named file wins over inputMessage. Its bytes are there only after ReadInputFile, so within
    // an operation this has to be called behind it.
    return inputFile.IsEmpty() ? inputMessage : inputFileData_;
}

ByteString& SmimeProcessor::GetOutputBuffer() {
    // With a file named, the result gathers in memory first, and WriteOutputFile puts it on disk
    // at the end.
    return outputFile.IsEmpty() ? outputMessage : outputFileData_;
}

int SmimeProcessor::Run(SmimeOperation operation) {
    ReportFailure(0, "");
    if (operation == SmimeOperation::None) {
        return 0;
    }
    const int code = RunWithFiles(operation);
    // No partial result is left behind. Only the buffer in use is emptied: with an output file
    // named, outputMessage keeps what it had.
    if (code != 0) {
        GetOutputBuffer().Clear();
        outputHeaders.Clear();
    }
    return code;
}

int SmimeProcessor::RunWithFiles(SmimeOperation operation) {
    // A reset needs no input, so a file that cannot be read does not stop it.
    RETURN_IF_ERROR(operation == SmimeOperation::Reset ? 0 : ReadInputFile());
    if (!outputFile.IsEmpty() && !overwrite && PathExists(outputFile.View())) {
        return ReportFailure(kOutputFileExists);
    }
    if (operation == SmimeOperation::Reset) {
        return ResetSettings();
    }
    // These have no output that could replace the file.
    if (operation == SmimeOperation::GetRecipientInfo ||
        operation == SmimeOperation::GetSignerInfo) {
        return Decode(operation);
    }
    // Relies on the order of the enumerators: from Encrypt up to DecryptAndVerify they turn one
    // message into another, and of these the ones before Decrypt protect while the others decode.
    // A new one has to be put in the right range. A value outside does nothing and gives 0.
    if (operation < SmimeOperation::Encrypt || operation > SmimeOperation::DecryptAndVerify) {
        return 0;
    }
    if (!useInternalSecurityApi) {
        RETURN_IF_ERROR(RunWithCryptoApi(operation));
    } else {
        RETURN_IF_ERROR(operation < SmimeOperation::Decrypt ? Protect(operation)
                                                            : Decode(operation));
    }
    // Reached only when the operation has succeeded, so the file is not written after a failure.
    return WriteOutputFile();
}

int SmimeProcessor::ReadInputFile() {
    platform::SetError(0);  // a file that shrinks meanwhile has no cause
    const int code = inputFile.IsEmpty() ? 0 : ReadWholeFile(inputFile.View(), inputFileData_);
    // A file that cannot be opened is reported as 302, whatever the helper's own code is; other
    // failures keep their code. Success takes the second branch, where ReportFile passes the 0
    // through.
    return code == kFileCannotOpen
               ? ReportFile(*this, kNoInputFile, inputFile)
               : ReportFile(*this, Failure{code, "Can't read input file."}, inputFile);
}

int SmimeProcessor::WriteOutputFile() {
    if (outputFile.IsEmpty()) {
        return 0;
    }
    const int code = WriteWholeFile(outputFile.View(), outputFileData_.View());
    // Split as in ReadInputFile: 302 if the file cannot be created, else the code of the write.
    return code == kFileCannotCreate
               ? ReportFile(*this, kNoOutputFile, outputFile)
               : ReportFile(*this, Failure{code, "Can't write output file."}, outputFile);
}

std::string_view SmimeProcessor::InputHeaderLines() const {
    // Cuts all line ends off the end. For "A: b\r\n\r\n" the last other character is at 3, so 4
    // are kept: "A: b". If there is none, npos + 1 wraps round to 0 and the view is empty. The
    // view points into inputHeaders and holds only until that changes.
    return inputHeaders.View().substr(0, inputHeaders.View().find_last_not_of("\r\n") + 1);
}

int SmimeProcessor::PrepareEntityHeaders(SmimeOperation operation, ByteString& headers) {
    const std::string_view lines = InputHeaderLines();
    // `headers` must not be inputHeaders, because `lines` still points into that when this clears
    // it.
    headers.Clear();
    // Behind an empty line, fields that are added would be content.
    RETURN_IF_ERROR(headers.AppendAll({lines, lines.empty() ? "" : "\r\n"}));
    // Only input without headers gets defaults here, namely plain text and 8bit; headers that are
    // present stay as they are, even if a field is missing. This returns before the two settings
    // that replace fields, as those apply to what is signed.
    if (operation == SmimeOperation::Encrypt) {
        RETURN_IF_ERROR(AddMissingField(headers, kTypeField, lines.empty() ? kPlainText : ""));
        return AddMissingField(headers, kEncodingField, lines.empty() ? "8bit" : "");
    }
    ByteString type(lines.empty() ? kPlainText : ""), encoding;
    if (detachedSignature) {
        RETURN_IF_ERROR(ContentTypeForFileName(inputFile.View(), type, encoding));
        // This can only raise the flag; ResetSettings lowers it. It has to come before the default
        // encoding is filled in below, as `encoding` would not be empty after that and would raise
        // it each time.
        transferEncodeInput_ = transferEncodeInput_ || !encoding.IsEmpty() ||
                               !inputContentTransferEncoding.IsEmpty() ||
                               HasField(headers, kEncodingField);
    }
    // An encoding found by the file name stays. Else input without headers gets 7bit, and input
    // with headers 8bit.
    RETURN_IF_ERROR(encoding.IsEmpty() ? encoding.Assign(lines.empty() ? "7bit" : "8bit") : 0);
    // Puts the type first when there are no input headers. The same call further down then finds
    // it and adds nothing; it serves input that has headers but no type. For "Subject: x" without
    // a detached signature, `type` is empty, so only the encoding 8bit is added.
    RETURN_IF_ERROR(lines.empty() ? AddMissingField(headers, kTypeField, type.View()) : 0);
    RETURN_IF_ERROR(AddMissingField(headers, kEncodingField, encoding.View()));
    RETURN_IF_ERROR(AddMissingField(headers, kTypeField, type.View()));
    // Without either setting the block is not parsed and written anew, so the input lines stay
    // just as they came.
    if (inputContentType.IsEmpty() && inputContentTransferEncoding.IsEmpty()) {
        return 0;
    }
    return OverrideFields(headers, inputContentType, inputContentTransferEncoding);
}
