/*
 * Maps the names of textual settings to the sender's options, properties and actions. A static
 * table joins each name to a help text and to either a path of member pointers or a handler. The
 * handlers here share one form: the request says whether it asks or sets, the reply takes the
 * answer, and the result is zero or an error code. They cover what a plain field cannot do, such
 * as starting work, turning a boolean into a number or refusing a value. The table is also given
 * that of the base class.
 */
#include "as2/sender/AS2Sender.h"
#include "runtime/SettingTable.h"

namespace {

constexpr Failure kNotSupported{-1, "cms not supported yet"};

}  // namespace

// A setting that acts on its value, which a handler's own request would replace.
template <auto kWork>
int AS2Sender::ConfigAction(const ConfigSetting& request, ByteString& reply) {
    // A query must not start the work, so it succeeds with nothing done. The work itself gets a
    // copy of the value, which stays intact whatever happens to the request meanwhile.
    const int code = request.isQuery ? 0 : (this->*kWork)(std::string(request.value.View()));
    // Emptied after the work and also when that has failed, so an action never answers with text.
    reply.Clear();
    return code;
}

// A boolean whose property is a number.
template <auto kField>
int AS2Sender::ConfigSwitch(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        // The property may hold other numbers than 0 and 1. A 2 set there is answered as 1 here,
        // while setting through this handler stores 1 or 0 only.
        return reply.AssignInt64(options_.*kField != 0 ? 1 : 0);
    }
    options_.*kField = request.GetBool() ? 1 : 0;
    return 0;
}

int AS2Sender::ConfigFollowRedirects(const ConfigSetting& request, ByteString& reply) {
    // A reference into the HTTP settings, so the assignments below take effect at once.
    RedirectMode& mode = Http().followRedirects;
    if (request.isQuery) {
        // The enumerator's own number is the answer. The enumeration must therefore keep the
        // numbers that the help text gives for this setting, or a value that was read could not be
        // set again.
        return reply.AssignInt64(static_cast<int>(mode));
    }
    // The boolean reading decides first and the number 2 then overrides it. "0" gives Never and
    // "1" gives Always; "2" ends as SameScheme whatever GetBool makes of it. In the other order
    // the boolean would overwrite that third mode.
    mode = request.GetBool() ? RedirectMode::Always : RedirectMode::Never;
    mode = request.GetInt() == 2 ? RedirectMode::SameScheme : mode;
    return 0;
}

// Succeeds for queries and assignments alike and leaves the reply as it was, so a program that
// still sets such a name goes on without an error.
int AS2Sender::ConfigIgnored(const ConfigSetting& /*request*/, ByteString& /*reply*/) {
    return 0;
}

// Unlike an ignored setting this one fails, and a query fails just as an assignment does.
int AS2Sender::ConfigRefused(const ConfigSetting& /*request*/, ByteString& /*reply*/) {
    return ReportFailure(kNotSupported);
}

const SettingTable& AS2Sender::GetSettingTable() const {
    using Self = AS2Sender;
    using Options = SenderOptions;
    // The first step of the path for the rows that end in the options. A row for a receipt rule
    // goes from the sender through options_ and receiptRules to the flag, so nesting a field
    // deeper means one more member pointer in its row.
    constexpr auto kOptions = &Self::options_;
    // The rows hold member pointers and handler addresses but no object, so one array serves all
    // senders. They stand in alphabetical order without regard to case. After the name comes the
    // default value, or kAction or kReadOnly in its place where a setting has none. Rows made by
    // InheritedSetting name neither a member nor a handler of this class.
    static constexpr SettingRow kRows[] = {
        FlagSetting<kOptions, &Options::receiptRules, &ReceiptRules::acceptAnyHashAlgorithm>(
            "AcceptAnyHashAlgorithm", "0", "A receipt's micalg need not name its signer's digest"),
        FlagSetting<kOptions, &Options::receiptRules, &ReceiptRules::acceptBareSignatures>(
            "AcceptBareSignatures", "0",
            "Also takes receipts whose signature has no signed attributes: whatever else the "
            "partner's key signs, as in TLS, can then pass for one"),
        FlagSetting<kOptions, &Options::receiptRules, &ReceiptRules::allowMdnWarnings>(
            "AllowMDNWarnings", "0", "A receipt that says \"processed\" with a warning passes"),
        FlagSetting<kOptions, &Options::applyBase64>(
            "ApplyB64Encoding", "0", "Sends attachments and the outermost layer as base64"),
        FieldSetting<kOptions, &Options::as2Version>("AS2Version", "1.2", "The AS2-Version header"),
        FieldSetting<kOptions, &Options::binarySignature>(
            "BinarySignature", "0", "Other than 0: the signature is not written as base64"),
        FlagSetting<&Self::cem, &CemRequestRecord::normalizesIssuer>(
            "CEMNormalizeIssuer", "1",
            "A certificate exchange writes issuers in their normal form"),
        FunctionSetting<&Self::ConfigRefused>("CompressFirst", kAction,
                                              "Refused: compression follows signing"),
        FieldSetting<kOptions, &Options::encodeToTempDir>(
            "EncodeToTempDir", "",
            "Folder in which a request waits to be sent; empty: memory up to 4 MiB, then the "
            "folder that the variable TMPDIR names, or /tmp"),
        FunctionSetting<&Self::ConfigFollowRedirects>(
            "FollowRedirects", "0",
            "Posts again where a redirect points: 0 never, "
            "1 always, 2 while the scheme stays the same"),
        FieldSetting<&Self::Request, &HttpRequest::from>("From", "", "The same as the property"),
        FunctionSetting<&Self::ConfigAction<&Self::FetchUrl>>(
            "GetSSLUrl", kAction, "Sets URL and gets it, so that the server shows its certificate"),
        FlagSetting<kOptions, &Options::includeHeaders>(
            "IncludeHeaders", "1", "PostToFile writes the head of the request before its body"),
        FunctionSetting<&Self::ConfigIgnored>("InSitu-File", kAction, "Ignored"),
        FunctionSetting<&Self::ConfigIgnored>("InSitu-Originator", kAction, "Ignored"),
        FunctionSetting<&Self::ConfigIgnored>("InSitu-Recipient", kAction, "Ignored"),
        FunctionSetting<&Self::ConfigIgnored>("InSitu-Start", kAction, "Ignored"),
        InheritedSetting("LogFilename", "%Timestamp%-sent"),
        FieldSetting<&Self::receipt, &ReceiptRecord::disposition>(
            "MDNDisposition", kReadOnly, "The Disposition of the receipt that was checked last"),
        FunctionSetting<&Self::ConfigAction<&Self::LoadMdnFile>>(
            "MDNFile", kAction,
            "Loads a receipt with its headers from that file, for VerifyReceipt"),
        FieldSetting<&Self::messageHeaders_>("MessageHeaders", kReadOnly,
                                             "The headers that PostToFile has left out"),
        FlagSetting<kOptions, &Options::receiptRules, &ReceiptRules::normalizeMic>(
            "NormalizeMIC", "0", "A signed receipt is verified with CR LF for its bare LFs"),
        FieldSetting<kOptions, &Options::oaepMaskHash>(
            "OAEPMGF1HashAlgorithm", "", "Digest of OAEP's mask; empty: that of OAEP"),
        FieldSetting<kOptions, &Options::oaepParams>("OAEPParams", "", "Label of OAEP, in hex"),
        FieldSetting<kOptions, &Options::oaepHash>("OAEPRSAHashAlgorithm", "sha256",
                                                   "Digest of OAEP"),
        InheritedSetting("OutBufferSize", "262144"),
        FunctionSetting<&Self::ConfigAction<&Self::PostToFile>>(
            "PostToFile", kAction, "Builds the message and writes it to that file; posts nothing"),
        FieldSetting<kOptions, &Options::receiptSignerCertType>(
            "ReceiptSignerCertType", "0",
            "1: a profile's signer of receipts counts beside ReceiptSignerCert, not in its place"),
        FieldSetting<kOptions, &Options::receiptRules, &ReceiptRules::requiredSignatureAlgorithms>(
            "RequiredSignatureAlgorithms", "",
            "Digests, between commas, with which a receipt may be signed; empty for all"),
        FlagSetting<kOptions, &Options::sendContentTransferEncoding>(
            "SendContentTransferEncoding", "1",
            "The protected payload says that it is binary; Reset turns it off"),
        FieldSetting<&Self::subject>("Subject", "", "The same as the property"),
        FunctionSetting<&Self::ConfigSwitch<&Options::useOaep>>("UseOAEP", "0",
                                                                "The same as the property"),
        FunctionSetting<&Self::ConfigSwitch<&Options::usePss>>("UsePSS", "0",
                                                               "The same as the property"),
        InheritedSetting("UserAgent", "Quorvel EDI AS2Sender Component"),
        FunctionSetting<&Self::ConfigRefused>("WrapDigestInfo", kAction, "Refused"),
    };
    // Built at the first call and kept until the program ends, so the returned reference stays
    // valid. The rows must be static as well, since the table outlives the call that builds it.
    static const SettingTable kTable{"AS2Sender", kRows, &As2Agent::GetSettingTable()};
    return kTable;
}
