#include "auth/AuthTokenProvider.h"

namespace {

constexpr Failure kNotAvailable{306, "This functionality is not currently available."};

}  // namespace

void AuthTokenProvider::Clear() {
    system_.Clear();
    own_.Clear();
}

void AuthTokenProvider::CopySettings(const AuthTokenProvider& other) {
    SetOwner(other.Owner());
    useSystemSspi = other.useSystemSspi;
    extendedProtection = other.extendedProtection;
}

int AuthTokenProvider::SetCredentials(std::string_view package, std::string_view account,
                                      std::string_view password) {
    system_.SetCodePage(Owner() == nullptr ? 0 : Owner()->GetCodePage());
    return Report(useSystemSspi ? system_.SetCredentials(package, account, password)
                                : own_.SetCredentials(account, password));
}

int AuthTokenProvider::GetToken(ByteString& output, std::string_view protocol,
                                std::string_view server, std::string_view challenge,
                                std::string_view serverCertificate) {
    ByteString input, token;
    RETURN_IF_ERROR(DecodeBase64Line(challenge, input));
    output.Clear();
    if (input.IsEmpty() && !Trimmed(challenge).empty()) {
        // Nothing but foreign bytes: that is a bad token, and not the start of another login.
        RETURN_IF_ERROR(input.AppendChar('\0'));
    }
    own_.SetCodePage(Owner() == nullptr ? 0 : Owner()->GetCodePage());
    RETURN_IF_ERROR(Report(useSystemSspi ? system_.GetToken(token, protocol, server, input.View(),
                                                            serverCertificate, extendedProtection)
                                         : own_.GetToken(token, protocol, server, input.View())));
    return EncodeBase64Line({token.View()}, output);
}

int AuthTokenProvider::Wrap(bool noEncryption, std::string_view data, ByteString& output) {
    return Report(useSystemSspi ? system_.Encrypt(noEncryption, data, output)
                                : own_.ReportFailure(kNotAvailable));
}

int AuthTokenProvider::Unwrap(std::string_view data, ByteString& output, bool& noEncryption) {
    return Report(useSystemSspi ? system_.Decrypt(data, output, noEncryption)
                                : own_.ReportFailure(kNotAvailable));
}

int AuthTokenProvider::WrapBase64(ByteString& output, std::string_view data, bool noEncryption) {
    ByteString token;
    RETURN_IF_ERROR(Wrap(noEncryption, data, token));
    return EncodeBase64Line({token.View()}, output);
}

int AuthTokenProvider::UnwrapBase64(ByteString& output, std::string_view text, bool& noEncryption) {
    ByteString token, data;
    RETURN_IF_ERROR(DecodeBase64Line(text, token));
    RETURN_IF_ERROR(Unwrap(token.View(), data, noEncryption));
    return EncodeBase64Line({data.View()}, output);
}

int AuthTokenProvider::SecurityLayerReply(ByteString& output, std::string_view challenge,
                                          std::string_view authorizationId) {
    constexpr std::string_view kNoLayerAndNoBuffer("\1\0\0\0", 4);
    ByteString offer, reply;
    bool noEncryption;
    RETURN_IF_ERROR(UnwrapBase64(offer, challenge, noEncryption));
    RETURN_IF_ERROR(JoinParts({kNoLayerAndNoBuffer, authorizationId}, reply));
    return WrapBase64(output, reply.View(), true);
}

const char* AuthTokenProvider::ErrorText() const {
    return useSystemSspi ? system_.LastErrorText() : own_.LastErrorText();
}

const std::string& AuthTokenProvider::TraceText() const {
    return useSystemSspi ? system_.TraceText() : own_.TraceText();
}

int AuthTokenProvider::Report(int code) const {
    return code == 0 ? 0 : ReportToOwner(code, ErrorText());
}

bool IsKerberosNegotiateToken(std::string_view token) {
    constexpr std::string_view kKerberos = "\x2A\x86\x48\x86\xF7\x12\x01\x02\x02";
    ByteString bytes;
    return DecodeBase64Line(token, bytes) == 0 && bytes.Find(kKerberos, 1) >= 0;
}
