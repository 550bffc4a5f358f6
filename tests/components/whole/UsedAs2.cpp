// The jobs of the AS2 components.
#include "Texts.h"
#include "components/whole/HttpOtherSide.h"

namespace {

// Yields a single step. Run splits it at the first '=', so everything behind "Request=", line
// breaks and later '=' included, is the value. The name goes into the sender, the message ID and
// the file name: "A" gives <1@A> and A.edi, so a leftover of one job can be told from another's
// data.
std::string RequestFrom(const std::string& name, const std::string& payload) {
    return "Request=AS2-From: " + name + "\r\nAS2-To: us\r\nMessage-ID: <1@" + name +
           ">\r\nDisposition-Notification-To: " + name +
           "\r\nContent-Type: application/edi-x12\r\n"
           "Content-Disposition: attachment; filename=" +
           name + ".edi\r\n\r\n" + payload;
}

}  // namespace

// Each job has a partner and a payload of its own, so that data carried over from an earlier one
// can be recognised. The setup steps run when an instance is made and lead the tunnel to the other
// side. The basics run again before each job and take back what jobs change, such as MDNTo, User
// and the proxy. The third job resumes: after its own unsuccessful run without Reset it may
// rightly differ from a new instance, so CompareAfter skips that pair.
UsedComponent UsedAs2Sender() {
    return {
        .name = "AS2Sender",
        .setup = {"FirewallType=1", "FirewallHost=127.0.0.1", "FirewallPort={port}",
                  "Config(LogOptions=status)"},
        .basics = {"Config(TimeoutInMilliseconds=False)", "Timeout=60", "AS2From=us",
                   "URL=http://127.0.0.1:{port}/as2", "MDNOptions=", "MDNTo=", "CookieCount=0",
                   "ProxyServer=", "ProxyPort=80", "Config(ProxyExceptionsList=)", "Config(User=)",
                   "Config(Password=)", "RestartDirectory={folder}"},
        .jobs = {{"a file",
                  {"AS2To=A", "MDNTo=a", "Config(User=a)", "Config(Password=secret)",
                   "EDIInputFile={folder}/a.edi", "Post()"}},
                 {"data, past the tunnel",
                  {"AS2To=B", "Config(ProxyExceptionsList=127.0.0.1)", "EDIData=for B", "Post()"}},
                 {"data, through a proxy",
                  {"AS2To=C", "ProxyServer=127.0.0.1", "ProxyPort={port}", "EDIData=for C",
                   "PostRestartable()"},
                  false,
                  true}},
        .files = {{"a.edi", "for A"}},
        .start = StartHttpOtherSide,
        .interruptedAt = "StartTransfer",
        .survivors = {"URL", "User", "Password", "ProxyServer", "ProxyPort", "ProxyExceptionsList",
                      "RestartDirectory"},
        .otherAfterReset = {"AS2From", "EncryptionAlgorithm", "MDNOptions", "SignatureAlgorithm",
                            "UserAgent", "setting SendContentTransferEncoding",
                            "setting UserAgent"},
        // The data lie behind a file that is written after them.
        .lastAnswers = {"EDIData", "setting SingleLineMode"},
    };
}

// Call cuts the last step at each ", " into the address, "a receipt" and "X-Kind: test", so none
// of these may contain that separator. The half request names no receiver, yet it isn't marked as
// failing, so its last step must still return 0.
UsedComponent UsedAs2Receiver() {
    return {
        .name = "AS2Receiver",
        .basics = {"Config(TimeoutInMilliseconds=False)", "Config(Timeout=60)",
                   "IncomingDirectory={folder}/in"},
        .jobs = {{"an order of A", {RequestFrom("A", "for us"), "ProcessRequest()"}},
                 {"a file of B", {RequestFrom("B", "more"), "ParseRequest()"}},
                 {"half a request", {"Request=AS2-From: C\r\n\r\nthe rest", "ProcessRequest()"}},
                 {"a receipt for D",
                  {RequestFrom("D", "for us"), "ProcessRequest()",
                   "SendAsyncMDN(http://127.0.0.1:{port}/receipts, a receipt, X-Kind: test)"}}},
        .start = StartHttpOtherSide,
        .lastAnswers = {"setting NegotiatedHTTPVersion", "setting RemoteHostName",
                        "setting SingleLineMode", "setting StatusLine",
                        "setting TransferredHeaders"},
    };
}

// Without a start function there is no other side, so CompareAll tries just the successful ending.
// The profiles lie in {folder}, which RunJob empties before each job: a profile saved by an
// earlier job is gone from the disk, and what still shows of it comes from the instance. The code
// of LoadProfile(self) isn't checked by itself, as Run returns that of the last step.
UsedComponent UsedAs2ProfileMgr() {
    return {
        .name = "AS2ProfileMgr",
        // There is none, and then no field either, as behind a load that has failed.
        .basics = {"DataDir={folder}/profiles", "LoadProfile(self)"},
        .jobs = {{"save A", {"Organization=A", "Url=http://a.invalid", "SaveProfile(A)"}},
                 {"save and read B",
                  {"Organization=B", "Url=http://b.invalid", "SaveProfile(B)", "LoadProfile(B)"}},
                 {"read what is not there", {"LoadProfile(C)"}, true}},
        .otherAfterReset = {"EncryptionCertStore", "EncryptionCertStoreType", "SigningCertStore",
                            "SigningCertStoreType", "SSLCertStore", "SSLCertStoreType"},
        .lastAnswers = {"DirDeleted", "DirIncoming", "DirLogs", "DirOutgoing", "DirPending",
                        "DirPendingInfo", "DirSent"}};
}
