#include "auth/SspiGssContext.h"

namespace {

// These go on with a status.
constexpr Failure kNotSigned{881, "Error signing data ("};
constexpr Failure kNoName{881, "Error querying username from context ("};
constexpr Failure kNoRealm{1119, "Could not query for the Domain Controller information ("};

}  // namespace

int SspiGssContext::Step(ByteString& output, std::string_view target, std::string_view input,
                         bool& more) {
    ByteString token;  // the input may lie in the output
    const int code =
        RunStep({.target = target, .mutual = true, .integrity = true, .delegation = delegation_},
                input, kTokenRefused, kMaxStepTokenLength, token);
    output = std::move(token);
    more = !Context().IsComplete();
    return code;
}

int SspiGssContext::SignMic(const PacketBuffer& data, PacketBuffer& output) {
    std::string signature;
    if (!Context().Sign({data.Data(), static_cast<std::size_t>(data.Length())}, signature)) {
        return ReportStatus(kNotSigned);
    }
    return output.WriteString(signature.data(), static_cast<int>(signature.size()));
}

int SspiGssContext::QueryName(ByteString& name) {
    std::string text;
    return Context().GetClientName(text) ? name.Assign(text) : ReportStatus(kNoName);
}

int QueryDefaultRealm(ObjectBase& caller, ByteString& realm) {
    std::string text;
    if (const std::uint32_t code = platform::GetDefaultRealm(text); code != 0) {
        return caller.ReportFailure(kNoRealm.code, {kNoRealm.text, FormatText("0x%x", code), ")"});
    }
    return realm.Assign(text);
}
