// Gives the content of an EnvelopedData. A wrong key or bad padding is no failure here: the stage
// gives the garbage, and its owner asks IsSuspect when it has judged everything else.
#pragma once

#include "mime/cms/CmsDecryptor.h"
#include "mime/smime/streams/BerInputStream.h"

class DecryptInputStream : public FilterInputStream {
public:
    // The source is borrowed. With `reportOnly` the stage gives the notices, and no content.
    DecryptInputStream(FilterInputStream& source, const DecryptOptions& options, bool reportOnly);

    // Once, for a reader that drops what follows its own end: blanks then stand for the padding.
    // Else good padding would cut a forged message short where bad padding leaves it whole, and the
    // two failures would let a stranger decrypt.
    [[nodiscard]] int BlankPadding();

    // Of the content key with each key that was encrypted for us, the used one first: see
    // OpenedText.
    [[nodiscard]] int GetKeyCodes(std::size_t most, std::vector<ByteString>& codes) const;

    // All four hold once the stage is read to its end.
    const CmsEnvelopedData& Envelope() const { return envelope_; }
    const CmsDecryptor& Decryptor() const { return decryptor_; }
    ContentCipher& GetCipher() { return cipher_; }
    bool IsSuspect() const { return decryptor_.RandomKeyUsed() || cipher_.HasBadPadding(); }

private:
    int Fill() override;
    int ReadEnvelope();
    int Start();
    int CheckKey();
    int ReadCiphertext(std::string_view& block);
    int DecryptBlock();
    int AppendBlanks();

    BerInputStream reader_;
    CmsEnvelopedData envelope_;
    CmsDecryptor decryptor_;
    ContentCipher cipher_;
    SmimeDecodeEvents* events_;
    HostStream* waiting_ = nullptr;  // ciphertext that has passed its check
    ByteString waitingBlock_;
    bool reportOnly_;
    bool started_ = false;
    bool blanksPadding_ = false;
};
