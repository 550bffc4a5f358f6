// The input is two strings: a host key, which is tried as every algorithm, and a signature.
#include "ssh/keys/SshHostKey.h"
#include "ssh/keys/SshSignatures.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    ByteReader input({reinterpret_cast<const char*>(data), size});
    const std::string_view blob = input.Text();
    const std::string_view signature = input.Text();
    const std::string names = WithCertificateNames(kDefaultSshHostKeys, true) + ",ssh-ed448";
    for (const std::string_view name : SplitList(names)) {
        const SshKeyAlgorithm& algorithm = *FindSshKeyAlgorithm(name);
        SshHostKey key;
        std::string remark;
        if (key.Load(algorithm, names, blob, remark)) {
            VerifySignature(algorithm, key.keyBlob, "data", signature, size % 2 == 1);
            if (SshHostKeyPolicy().Accepts(key, {}, "host")) {
                std::abort();  // nobody is trusted unless the host says so
            }
        }
    }
    return 0;
}
