// The input is an answer of the agent.
#include "pki/keyfiles/ssh/SshPublicKey.h"
#include "ssh/auth/PageantClient.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view answer(reinterpret_cast<const char*>(data), size);
    std::string signature;
    std::vector<std::string> blobs;
    // The same bytes are tried as both kinds of answer. Results are ignored, as a refusal is no
    // failure.
    PageantClient::ReadSignature(answer, signature);
    // Null is the good result here, and only then are the blobs read.
    if (PageantClient::ReadKeys(answer, blobs) == nullptr) {
        for (const std::string& blob : blobs) {
            KeyMaterial key;
            (void)ReadSshKeyBlob(blob, key);
        }
    }
    return 0;
}
