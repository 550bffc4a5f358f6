// The ciphers of enveloped content, in CBC with the padding of RFC 5652, section 6.3.
#pragma once

#include "crypto/publickey/Wiped.h"
#include "crypto/symmetric/cipher/Cipher.h"
#include "crypto/symmetric/hash/HashObject.h"
#include "crypto/symmetric/stream/Poly1305.h"
#include "pki/asn1/AlgorithmIdentifier.h"
#include "runtime/ListedValue.h"

struct ContentAlgorithm {
    std::string_view oid;
    std::string_view name;  // empty where the identifier serves
    CipherId cipher;
    int keyBits;
    int ivLength;  // and that of a block; 0 for a stream cipher
    int rc2Version = 0;
};

ValueList ListContentAlgorithms();
// Null outside the table. The key size only chooses among the rows of RC2.
const ContentAlgorithm* FindContentAlgorithm(std::string_view oid, int keyBits);
const ContentAlgorithm* FindRc2Version(int version);
// 128 for RC2; -1 outside the table.
int ContentKeyBits(std::string_view oid);

// Takes content in pieces of any size, and appends to the output. Failures are those of Cipher.
class ContentCipher {
public:
    [[nodiscard]] int Start(const ContentAlgorithm& algorithm, bool encrypting,
                            std::string_view key, std::string_view iv);
    [[nodiscard]] int Update(std::string_view bytes, ByteString& output);
    // Bad padding is no failure and is left in the output: whoever can tell it from good padding
    // can decrypt the message.
    [[nodiscard]] int Finish(ByteString& output);
    bool HasBadPadding() const { return hasBadPadding_; }
    // What Finish has taken off the decrypted bytes.
    std::size_t StrippedLength() const { return strippedLength_; }

    // Two codes that tell what is decrypted, and that nobody can make without the key: of the key
    // with that text, and of the IV with all ciphertext that was added.
    [[nodiscard]] int GetKeyCode(std::string_view text, ByteString& code) const;
    void AddToCode(std::string_view ciphertext);
    [[nodiscard]] int GetCiphertextCode(ByteString& code) const;

private:
    int StartCodes(std::string_view key, std::string_view iv);
    int Convert(std::string_view blocks, ByteString& output);
    int FinishDecrypting(ByteString& output);

    Cipher cipher_;
    std::size_t blockLength_ = 0;
    bool encrypting_ = true;
    bool hasBadPadding_ = false;
    std::size_t strippedLength_ = 0;
    SecretString carry_;  // up to a whole block: the last one is special
    HashObject keyCode_;  // of the key alone
    Wiped<Poly1305> ciphertextCode_{};
};
