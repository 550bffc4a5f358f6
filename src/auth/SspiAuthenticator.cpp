#include "auth/SspiAuthenticator.h"

#include "auth/ChannelBindings.h"
#include "auth/TokenDump.h"
#include "runtime/text/HostText.h"

namespace {

using platform::SecurityContext;

constexpr Failure kNoLibrary{270, "The security library could not be loaded"};
constexpr Failure kTokenTooLong{883,
                                "Error computing Authentication Token: buffer boundary exceeded."};
// These go on with a status and its message.
constexpr Failure kNoCredentials{880, "Could not acquire security credentials ("};
constexpr Failure kNoBindings{881, "Error querying Channel Bindings token for TLS ("};
constexpr Failure kNoContext{882, "Could not initialize security context ("};
constexpr Failure kNotEncrypted{884, "Could not encrypt data ("};
constexpr Failure kNotDecrypted{885, "Could not decrypt message data ("};

const char* BoolText(bool value) {
    return value ? "True" : "False";
}

}  // namespace

void SspiAuthenticator::Clear() {
    DeleteContext();
    FreeCredentials();
    account_ = {};
    password_.Wipe();
    trace_.clear();
}

int SspiAuthenticator::SetCredentials(std::string_view package, std::string_view account,
                                      std::string_view password) {
    DeleteContext();
    FreeCredentials();
    package_ = package;
    SecretString name, secret;
    RETURN_IF_ERROR(HostTextToUtf8(account, GetCodePage(), name));
    RETURN_IF_ERROR(HostTextToUtf8(password, GetCodePage(), secret));
    account_ = AccountName(name.View());
    RETURN_IF_ERROR(password_.Replace(secret.View()));
    return AcquireCredentials();
}

int SspiAuthenticator::AcquireCredentials() {
    SetErrorText("");
    if (context_.Acquire(package_, {account_.user, account_.domain, password_.View()},
                         serverSide_)) {
        return 0;
    }
    if (context_.Status() == SecurityContext::kMissingMechanism && EqualsNoCase(package_, "NTLM")) {
        return ReportStatus(kNoCredentials, context_.Status(),
                            "The system has no NTLM mechanism. Install the package gss-ntlmssp, or "
                            "set UseSystemSSPI to False.");
    }
    return ReportStatus(kNoCredentials);
}

int SspiAuthenticator::GetToken(ByteString& output, std::string_view scheme,
                                std::string_view target, std::string_view input,
                                std::string_view serverCertificate, bool extendedProtection) {
    if (input.empty()) {
        trace_.clear();
    }
    trace_ += FormatText(
        "Getting authentication token (System SSPI).\r\nParameters:\r\n\tauth=\"%s\", remote "
        "host=\"%s\", user=\"%s\", domain=\"%s\", password(len)=\"%d\", server side=\"%s\", "
        "extended protection=\"%s\"\r\n",
        std::string(scheme).c_str(), std::string(target).c_str(), account_.user.c_str(),
        account_.domain.c_str(), password_.Length(), BoolText(serverSide_),
        BoolText(extendedProtection));
    TraceInputToken(input, trace_);
    RETURN_IF_ERROR(input.empty()
                        ? InitialToken(output, target)
                        : NextToken(output, target, input, serverCertificate, extendedProtection));
    TraceGeneratedToken(output.View(), trace_);
    trace_ += "\r\nFinished getting authentication token (System SSPI).\r\n";
    return 0;
}

int SspiAuthenticator::InitialToken(ByteString& output, std::string_view target) {
    DeleteContext();
    return RunStep({.target = target}, {}, kNoContext, kMaxTokenLength, output);
}

int SspiAuthenticator::NextToken(ByteString& output, std::string_view target,
                                 std::string_view input, std::string_view serverCertificate,
                                 bool extendedProtection) {
    ByteString bindings;
    if (!serverSide_ && extendedProtection && !serverCertificate.empty() &&
        MakeEndPointBindings(serverCertificate, bindings) != 0) {
        return ReportStatus(kNoBindings, SecurityContext::kBadBindings,
                            "The server's certificate cannot be read.");
    }
    return RunStep({.target = target, .channelBindings = bindings.View()}, input, kTokenRefused,
                   kMaxTokenLength, output);
}

int SspiAuthenticator::RunStep(const SecurityContext::Request& request, std::string_view input,
                               const Failure& failure, std::size_t maxLength, ByteString& output) {
    std::string token;
    if (!context_.Step(request, input, token)) {
        return ReportStatus(failure);
    }
    if (token.size() > maxLength) {
        return ReportFailure(kTokenTooLong);
    }
    return token.empty() ? 0 : output.Assign(token);
}

int SspiAuthenticator::Encrypt(bool noEncryption, std::string_view data, ByteString& output) {
    std::string token;
    return context_.Wrap(data, !noEncryption, token) ? output.Assign(token)
                                                     : ReportStatus(kNotEncrypted);
}

int SspiAuthenticator::Decrypt(std::string_view data, ByteString& output, bool& noEncryption) {
    std::string plain;
    bool wasEncrypted = false;
    if (!context_.Unwrap(data, plain, wasEncrypted)) {
        return ReportStatus(kNotDecrypted);
    }
    noEncryption = !wasEncrypted;
    return output.Assign(plain);
}

int SspiAuthenticator::ReportStatus(const Failure& failure) {
    return ReportStatus(failure, context_.Status(), context_.Message());
}

int SspiAuthenticator::ReportStatus(const Failure& failure, std::uint32_t status,
                                    std::string_view message) {
    if (!platform::HasSecurityLibrary()) {
        return ReportFailure(kNoLibrary);
    }
    message = Trimmed(message);
    return ReportFailure(failure.code, {failure.text, FormatText("0x%x", status),
                                        "): ", message.empty() ? "Unknown error." : message});
}
