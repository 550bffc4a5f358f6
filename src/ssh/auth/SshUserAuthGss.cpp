// The method "gssapi-with-mic" (RFC 4462).
#include "auth/SspiGssContext.h"
#include "pki/stores/StoreErrors.h"
#include "runtime/PacketBuffer.h"
#include "runtime/text/TextHelpers.h"
#include "ssh/auth/SshUserAuth.h"

using namespace ssh_message;
using namespace std::string_view_literals;

namespace {

constexpr auto kKerberosOid = "\x06\x09\x2A\x86\x48\x86\xF7\x12\x01\x02\x02"sv;
constexpr auto kNtlmOid = "\x06\x0A\x2B\x06\x01\x04\x01\x82\x37\x02\x02\x0A"sv;
constexpr auto kMethodName = "gssapi-with-mic"sv;

}  // namespace

int SshUserAuth::RunGssApi() {
    using Mechanisms = SshCredentials::GssMechanisms;
    transport_.Status({"Attempting GSS-API with MIC authentication."});
    SshWriter request = Request(kMethodName);
    if (credentials_.gssMechanisms == Mechanisms::Kerberos) {
        request.U32(1).Text(kKerberosOid);
    } else if (credentials_.gssMechanisms == Mechanisms::Ntlm) {
        request.U32(1).Text(kNtlmOid);
    } else {
        request.U32(2).Text(kKerberosOid).Text(kNtlmOid);
    }
    const bool offersNtlm = credentials_.gssMechanisms != Mechanisms::Kerberos;
    RETURN_IF_ERROR(Ask(request, kAuthContinue));
    if (!ReplyIs(kAuthContinue)) {
        return 0;
    }
    const bool isKerberos = ReplyFields().Text() == kKerberosOid;
    if (!isKerberos && !offersNtlm) {
        return 0;  // a refusal: the server must not draw an NTLM response that the host withheld
    }
    SspiGssContext context;
    context.SetCodePage(transport_.GetCodePage());
    std::string target;
    bool isEstablished = false;
    RETURN_IF_ERROR(AcquireGssCredentials(context, isKerberos, target));
    RETURN_IF_ERROR(ExchangeGssTokens(context, target, isEstablished));
    return isEstablished ? SendGssMic(context) : 0;
}

int SshUserAuth::AcquireGssCredentials(SspiGssContext& context, bool isKerberos,
                                       std::string& target) {
    ByteString realm(credentials_.kerberosRealm);
    if (isKerberos && realm.IsEmpty() && (credentials_.kerberosSpn.empty() || HasPassword())) {
        transport_.Status({"Looking up default Kerberos Realm."});
        RETURN_IF_ERROR(QueryDefaultRealm(transport_, realm));
    }
    if (!realm.IsEmpty()) {
        transport_.Status({"Using Kerberos Realm '", realm.View(), "'."});
    }
    target = credentials_.kerberosSpn;
    if (target.empty()) {
        target = JoinPieces(
            {"host/", transport_.RemoteHostName(), realm.IsEmpty() ? "" : "@", realm.View()});
    }
    transport_.Status(
        {"Acquiring client Kerberos credentials with service principal '", target, "'."});
    std::string account = HasPassword() ? credentials_.user : "";
    if (isKerberos && HasPassword() && account.find_first_of("@\\") == account.npos) {
        account += JoinPieces({"@", realm.View()});
    }
    return ReportResultOf(transport_, context,
                          context.SetCredentials(isKerberos ? "Kerberos" : "NTLM", account,
                                                 credentials_.password.View()));
}

int SshUserAuth::ExchangeGssTokens(SspiGssContext& context, std::string_view target,
                                   bool& isEstablished) {
    for (std::string_view input;;) {
        ByteString token;
        bool more = false;
        RETURN_IF_ERROR(
            ReportResultOf(transport_, context, context.Step(token, target, input, more)));
        SshWriter message(kAuthResponse);
        message.Text(token.View());
        if (!more) {
            isEstablished = true;
            return token.IsEmpty() ? 0 : transport_.SendPacket(message.View());
        }
        RETURN_IF_ERROR(Ask(message, kAuthResponse));
        if (!ReplyIs(kAuthResponse)) {
            transport_.Status({"GSSAPI-WITH-MIC authentication failed - invalid server response"});
            return 0;
        }
        input = ReplyFields().Text();
    }
}

int SshUserAuth::SendGssMic(SspiGssContext& context) {
    ByteString name;
    RETURN_IF_ERROR(ReportResultOf(transport_, context, context.QueryName(name)));
    transport_.Status({"Authenticating with username '", name.View(), "'."});
    transport_.Status({"Signing GSSAPI MIC packet."});
    PacketBuffer covered, mic;
    RETURN_IF_ERROR(covered.Assign(SshWriter()
                                       .Text(transport_.Session().SessionId())
                                       .Raw(Request(kMethodName).View())
                                       .View()));
    RETURN_IF_ERROR(ReportResultOf(transport_, context, context.SignMic(covered, mic)));
    return Ask(SshWriter(kGssMic).Raw({mic.Data(), static_cast<std::size_t>(mic.Length())}));
}
