#include "auth/NtlmAuthenticator.h"

#include "auth/NtlmBuffer.h"
#include "auth/NtlmResponses.h"
#include "auth/TokenDump.h"
#include "crypto/symmetric/Random.h"

namespace {

constexpr Failure kInvalidSignature{
    -1, "Could not process server's NTLM authentication token: invalid signature."};
constexpr Failure kInvalidMessageType{
    -1, "Could not process server's NTLM authentication token: invalid message type."};
constexpr Failure kNoCharset{
    -1, "Could not process server's NTLM authentication token: no charset negotiated."};
constexpr Failure kNoVersion{
    -1, "Could not process server's NTLM authentication token: no NTLM version negotiated."};

constexpr int kChallengeLength = 8;
constexpr std::uint32_t kOfferedFlags = NtlmFlag::k56 | NtlmFlag::k128 | NtlmFlag::kVersion |
                                        NtlmFlag::kSessionSecurity | NtlmFlag::kAlwaysSign |
                                        NtlmFlag::kNtlm | NtlmFlag::kRequestTarget |
                                        NtlmFlag::kOem | NtlmFlag::kUnicode;

// None of its bytes is zero.
int MakeClientChallenge(ByteString& challenge) {
    do {
        RETURN_IF_ERROR(RandomBytes(kChallengeLength, challenge));
    } while (challenge.FindChar('\0') >= 0);
    return 0;
}

}  // namespace

void NtlmAuthenticator::Clear() {
    flags_ = 0;
    account_ = {};
    password_.Wipe();
    trace_.clear();
}

int NtlmAuthenticator::SetCredentials(std::string_view account, std::string_view password) {
    account_ = AccountName(account);
    return password_.Replace(password);
}

int NtlmAuthenticator::GetToken(ByteString& output, std::string_view protocol,
                                std::string_view server, std::string_view input) {
    if (input.empty()) {
        trace_.clear();
    }
    trace_ += FormatText(
        "Getting authentication token.\r\nParameters:\r\n\tprotocol=\"%s\", user=\"%s\", "
        "domain=\"%s\", password(len)=\"%d\", server=\"%s\", server side=\"%s\"\r\n",
        std::string(protocol).c_str(), account_.user.c_str(), account_.domain.c_str(),
        password_.Length(), std::string(server).c_str(), "False");
    TraceInputToken(input, trace_);
    NtlmBuffer message;
    RETURN_IF_ERROR(input.empty() ? BuildNegotiate(message) : BuildAuthenticate(message, input));
    TraceGeneratedToken(message.View(), trace_);
    trace_ += "Finished getting authentication token.\r\n";
    return output.Assign(message.View());
}

int NtlmAuthenticator::BuildNegotiate(NtlmBuffer& message) {
    namespace At = NtlmAt::Negotiate;
    flags_ = kOfferedFlags;
    const std::uint32_t supplied = account_.domain.empty() ? 0 : NtlmFlag::kDomainSupplied;
    RETURN_IF_ERROR(
        message.WriteHead(NtlmMessageType::Negotiate, At::kFlags, flags_ | supplied, At::kVersion));
    return WriteField(message, account_.domain, At::kDomain);
}

// Also adjusts our flags. UTF-16 and the session response stay, whatever the server grants.
int NtlmAuthenticator::CheckChallenge(std::string_view challenge) {
    const NtlmView message(challenge);
    if (!challenge.starts_with(kNtlmSignature)) {
        return ReportFailure(kInvalidSignature);
    }
    if (message.Type() != NtlmMessageType::Challenge ||
        message.ReadBytes(NtlmAt::Challenge::kChallenge, kChallengeLength).empty()) {
        return ReportFailure(kInvalidMessageType);
    }
    const std::uint32_t granted = message.ReadLittleEndian(NtlmAt::Challenge::kFlags);
    if ((granted & NtlmFlag::kUnicode) != 0) {
        flags_ &= ~NtlmFlag::kOem;
    } else if ((granted & NtlmFlag::kOem) == 0) {
        return ReportFailure(kNoCharset);
    }
    if ((granted & (NtlmFlag::kNtlm | NtlmFlag::kSessionSecurity)) == 0) {
        return ReportFailure(kNoVersion);
    }
    if ((granted & NtlmFlag::kRequestTarget) != 0) {
        flags_ |= NtlmFlag::kTargetInfo;
    }
    return 0;
}

int NtlmAuthenticator::BuildAuthenticate(NtlmBuffer& message, std::string_view challenge) {
    namespace At = NtlmAt::Authenticate;
    RETURN_IF_ERROR(CheckChallenge(challenge));
    ByteString clientChallenge;
    RETURN_IF_ERROR(MakeClientChallenge(clientChallenge));
    NtlmResponses responses;
    RETURN_IF_ERROR(responses.Compute(
        flags_, password_.View(), GetCodePage(),
        challenge.substr(NtlmAt::Challenge::kChallenge, kChallengeLength), clientChallenge.View()));

    RETURN_IF_ERROR(
        message.WriteHead(NtlmMessageType::Authenticate, At::kFlags, flags_, At::kVersion));
    RETURN_IF_ERROR(WriteWideText(message, account_.domain, At::kDomain));
    RETURN_IF_ERROR(WriteWideText(message, account_.user, At::kUser));
    RETURN_IF_ERROR(WriteField(message, responses.lm.View(), At::kLmResponse));
    return WriteField(message, responses.nt.View(), At::kNtResponse);
}

int NtlmAuthenticator::WriteWideText(NtlmBuffer& message, std::string_view text, int field) {
    ByteString wide;
    RETURN_IF_ERROR(wide.AssignAsWideN(text, GetCodePage()));
    return WriteField(message, wide.View(), field);
}

int NtlmAuthenticator::WriteField(NtlmBuffer& message, std::string_view data, int field) {
    const int code = message.WriteSecurityBuffer(data, field);
    return code == NtlmBuffer::kOverflow.code ? ReportFailure(NtlmBuffer::kOverflow) : code;
}
