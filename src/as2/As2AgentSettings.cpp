/*
 * Publishes the settings of an agent by name and holds the functions for those that are more than
 * a plain member. A row ties its name to a field, a flag or a Config function, or takes it over
 * from the HTTP client. A Config function serves both directions: with request.isQuery it fills
 * `reply`, otherwise it applies request.value. Either way its result is an error code, with 0 for
 * success.
 */
#include "as2/As2Agent.h"
#include "runtime/SettingTable.h"

// The rows name members, not objects, so one table serves all agents. They are built inside a
// member function because many of these members are protected or private.
const SettingTable& As2Agent::GetSettingTable() const {
    using Self = As2Agent;
    // The second argument repeats as text what a member starts with in the class, such as "1" for
    // quoteEncodedMessageId_ and "all" for logOptions_; change both together. Rows with two member
    // pointers reach through `log` into As2LogFile.
    static constexpr SettingRow kRows[] = {
        FlagSetting<&Self::acceptAnySignerCert_>("AcceptAnySignerCert", "0",
                                                 "Without a certificate of the partner, takes the "
                                                 "one in the signature: anyone's passes"),
        FunctionSetting<&Self::ConfigAuthScheme>("AuthScheme", "0", kAuthSchemes),
        FunctionSetting<&Self::ConfigCemRequestId>(
            "CEMRequestId", kReadOnly, "Id of the certificate exchange; made when there is none"),
        FieldSetting<&Self::customData_>(
            "CustomData", "",
            "A text of the host: %CustomData% in log names, and kept for receipts"),
        FieldSetting<&Self::dataDir_>("Data-Dir", "", "Only stored"),
        FieldSetting<&Self::debugInfo_>("DebugInfo", kReadOnly, "A summary of the last message"),
        FieldSetting<&Self::encodedMessageId_>("EncodedMessageId", "",
                                               "The message id as it last went into a file name"),
        FlagSetting<&Self::hashLogNames_>("HashLogNames", "0",
                                          "File names have the SHA-1 of the message id"),
        FieldSetting<&Self::inSituArchiveDir_>("InSitu-Archive-Dir", "", "Only stored"),
        FieldSetting<&Self::inSituLogDir_>("InSitu-Log-Dir", "", "Only stored"),
        FieldSetting<&Self::inSituMyId_>("InSitu-MyId", "", "Only stored"),
        FieldSetting<&Self::inSituPayloadDir_>("InSitu-Payload-Dir", "", "Only stored"),
        FieldSetting<&Self::inSituRequestDir_>(
            "InSitu-Request-Dir", "",
            "While set, a receiver takes no certificates from partner profiles"),
        FieldSetting<&Self::inSituStatusDir_>("InSitu-Status-Dir", "", "Only stored"),
        FlagSetting<&Self::log, &As2LogFile::debug>(
            "LogDebug", "0", "Also logs what passes signing, compression and encryption"),
        FieldSetting<&Self::log, &As2LogFile::fileNameTemplate>(
            "LogFilename", "%Timestamp%",
            "Name of the log files; knows %Timestamp%, %Date%, %date:pattern%, %MessageId%, "
            "%CustomData% and the partner's %AS2To% or %AS2From%. Up to 2000 logs of one name get "
            "a number"),
        FlagSetting<&Self::logHeadersToSeparateFile_>(
            "LogHeadersToSeparateFile", "0", "Request headers go to .headers, not to .req"),
        FunctionSetting<&Self::ConfigLogOptions>(
            "LogOptions", "all",
            "What is logged: all, status, errors, mdn, payload, request, etag"),
        InheritedSetting("MaxLineLength", "4000"),
        InheritedSetting("MaxTransferredData", "67108864", "Every post keeps to 64 MiB"),
        InheritedSetting("TransferredDataLimit", "67108864"),
        FunctionSetting<&Self::ConfigPassword>("Password", "", "Password of the HTTP login"),
        FlagSetting<&Self::quoteEncodedMessageId_>("QuoteEncodedMessageId", "1",
                                                   "A receiver puts %MessageId% between braces"),
        FieldSetting<&Self::sslAcceptServerCertType_>(
            "SSLAcceptServerCertType", "0",
            "1: a sender keeps the next SSLAcceptServerCertEncoded as a second accepted one"),
        FunctionSetting<&Self::ConfigUser>("User", "", "User of the HTTP login"),
    };
    // Built once, at the first call, and valid until the program ends. The qualified call runs the
    // base class's version; an unqualified one would come back to this override.
    static const SettingTable kTable{"AS2 agents", kRows, &HttpClient::GetSettingTable()};
    return kTable;
}

// The login belongs to the HTTP client, so this goes through its getter and setter instead of a
// field. What SetUser returns becomes the result of the write. ConfigPassword works the same way.
int As2Agent::ConfigUser(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignStr(GetUser()) : SetUser(request.value.View());
}

int As2Agent::ConfigPassword(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignStr(GetPassword()) : SetPassword(request.value.View());
}

int As2Agent::ConfigAuthScheme(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignInt64(GetAuthScheme());
    }
    // Gives no result to pass on, so a write ends with 0 whatever the number is.
    SetAuthScheme(request.GetInt());
    return 0;
}

int As2Agent::ConfigLogOptions(const ConfigSetting& request, ByteString& reply) {
    // Handles the query as well as the write. On an error the function ends here, before the text
    // is lowered.
    RETURN_IF_ERROR(ConfigValue(logOptions_, request, reply));
    // IsLogOptionOn looks for lower-case words: "Status,MDN" has to become "status,mdn" to turn on
    // those two categories. This also runs after a query, when `reply` is already filled.
    logOptions_.ToLower();
    return 0;
}

int As2Agent::ConfigCemRequestId(const ConfigSetting& request, ByteString& reply) {
    // A write changes nothing and still returns 0; the id comes from the exchange record, not from
    // the host.
    return request.isQuery ? reply.AssignString(cem.GetRequestId()) : 0;
}
