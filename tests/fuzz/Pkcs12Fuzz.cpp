// A container that loads gives every certificate its own private key, or none.
#include "fuzz/KeyFileFuzz.h"
#include "pki/keyfiles/pkcs/Pkcs12Container.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    Pkcs12Container container;
    KeyFilePassword password(kFuzzPassword, kFuzzIterations);
    if (container.Load(BytesOf(data, size), password) == 0) {
        for (const Pkcs12Container::Item& item : container.Items()) {
            Require(item.key == nullptr ||
                    (item.key->HasPrivateKey() &&
                     HaveSamePublicKey(*item.key, item.certificate->tbs.publicKey.key)));
        }
    }
    return 0;
}
