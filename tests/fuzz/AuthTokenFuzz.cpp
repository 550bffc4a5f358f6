// The bytes as an NTLM Challenge, which also passes them through the dumps of all kinds of tokens.
#include "auth/ChannelBindings.h"
#include "auth/NtlmAuthenticator.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    NtlmAuthenticator client;
    ByteString output;
    (void)client.SetCredentials("EX\\alice", "secret");
    (void)client.GetToken(output, "NTLM", "host", "");
    (void)client.GetToken(output, "NTLM", "host", input);
    (void)MakeEndPointBindings(input, output);
    return 0;
}
