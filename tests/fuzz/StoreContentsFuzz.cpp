// Any store: a failure has a message and no entries, and every writer copes with the keys read.
#include "fuzz/KeyFileFuzz.h"
#include "pki/keyfiles/Jwk.h"
#include "pki/keyfiles/PrivateKeyBlob.h"
#include "pki/keyfiles/StoreContents.h"
#include "pki/keyfiles/TraditionalKeys.h"
#include "pki/keyfiles/XmlKeys.h"
#include "pki/keyfiles/pkcs/Pkcs8.h"
#include "pki/keyfiles/ssh/OpenSshKey.h"
#include "pki/keyfiles/ssh/PuttyKey.h"

namespace {

// Results are dropped, as a writer may refuse a key. The RSA and DSA writers run whatever kind the
// key has, so they have to cope with numbers that were not filled in.
void WriteEveryForm(const KeyMaterial& key) {
    SecretString out;
    (void)WriteKeyInfo(key, true, out);
    (void)ExportTraditionalPrivateKey(key, "", out);
    (void)ExportOpenSshPrivateKey(key, "", "", out);
    (void)WritePuttyKey(key, "", out);
    (void)WriteJwk(key, true, out);
    (void)WriteRsaKeyValue(key.rsa, true, out);
    (void)WriteDsaKeyValue(key.dsa, true, out);
    (void)WritePrivateKeyBlob(key, out);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    StoreContents contents;
    ByteString message, trace;
    const StoreInput input{BytesOf(data, size), kFuzzPassword, false, kFuzzIterations};
    // The loop below also runs after a failure, but the list has then just been required to be
    // empty.
    if (contents.Recognise(input, message, &trace) != 0) {
        Require(!message.IsEmpty() && contents.Entries().empty());
    }
    for (const StoreEntry& entry : contents.Entries()) {
        // An entry may give a null pointer instead of a key, and is then skipped.
        if (const KeyPtr key = entry.KeyAt(0)) {
            WriteEveryForm(*key);
        }
    }
    return 0;
}
