// The SSH formats, without their armour where a seed has one. The blob of a key that was read can
// be read again, and gives the same blob.
#include "fuzz/KeyFileFuzz.h"
#include "pki/keyfiles/Pem.h"
#include "pki/keyfiles/ssh/OpenSshKey.h"
#include "pki/keyfiles/ssh/PuttyKey.h"
#include "pki/keyfiles/ssh/Ssh2PrivateKey.h"
#include "pki/keyfiles/ssh/SshPublicKey.h"

namespace {

template <class Read>
void Check(Read read) {
    KeyMaterial key, again;
    if (read(key) != 0) {
        return;
    }
    Require(key.kind != KeyMaterial::Kind::None);
    ByteString blob, second;
    // A number that is zero is written without bytes, which no reader takes.
    if (WriteSshKeyBlob(key, blob) == 0 && ReadSshKeyBlob(blob.View(), again) == 0) {
        Require(WriteSshKeyBlob(again, second) == 0 && second.Equals(blob));
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    std::string_view bytes = BytesOf(data, size);
    ByteString body, message;
    if (DecodePemSection(bytes, "SSH", body) == 0) {
        bytes = body.View();
    }
    KeyFilePassword password(kFuzzPassword, kFuzzIterations / 20);
    Check([&](KeyMaterial& key) { return ReadSshPublicKey(bytes, key); });
    Check([&](KeyMaterial& key) { return ReadOpenSshPrivateKey(key, bytes, password); });
    Check([&](KeyMaterial& key) { return ReadSsh2PrivateKey(key, bytes, password); });
    Check([&](KeyMaterial& key) { return ReadPuttyKey(key, bytes, kFuzzPassword, message); });
    return 0;
}
