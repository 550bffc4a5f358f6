/*
 * Encrypts and decrypts key file contents under a key derived from a password. The cipher's name
 * selects a row of kNamedCiphers, Derive makes a key of that row's length, and Run does the work
 * for both directions. Decryption with a password goes through DecryptWithParameters, which
 * charges the iterations to the password's allowance before deriving.
 */
#include "pki/keyfiles/PasswordCipher.h"

#include "crypto/symmetric/cipher/CipherErrors.h"

namespace {

struct NamedCipher {
    std::string_view name;
    CipherId id;
    CipherMode mode;
    int keyLength;
    // Whether DecryptWithPassword takes this name; EncryptWithParameters and DecryptWithParameters
    // use all rows.
    bool inHeaders;
};
constexpr NamedCipher kNamedCiphers[] = {
    {"DES-EDE3-CBC", CipherId::TripleDes, CipherMode::Cbc, 24, true},
    {"3des-cbc", CipherId::TripleDes, CipherMode::Cbc, 24, true},
    {"DES-EDE3-CFB", CipherId::TripleDes, CipherMode::Cfb, 24, true},
    {"AES-128-CBC", CipherId::Aes, CipherMode::Cbc, 16, true},
    {"AES-256-CBC", CipherId::Aes, CipherMode::Cbc, 32, false},
};

const NamedCipher* FindNamedCipher(std::string_view name) {
    for (const NamedCipher& row : kNamedCiphers) {
        if (row.name == name) {
            return &row;
        }
    }
    return nullptr;
}

int Length(std::string_view bytes) {
    return static_cast<int>(bytes.size());
}

int Run(const KeyedCipher& keyed, bool encrypting, CipherPadding padding, std::string_view bytes,
        SecretString& out) {
    Cipher cipher;
    RETURN_IF_ERROR(cipher.SetAlgorithm(keyed.id));
    cipher.mode = keyed.mode;
    cipher.padding = padding;
    RETURN_IF_ERROR(cipher.SetKey(keyed.key.data(), Length(keyed.key)));
    RETURN_IF_ERROR(cipher.SetIv(keyed.iv.data(), Length(keyed.iv)));
    RETURN_IF_ERROR(encrypting ? cipher.InitEncrypt() : cipher.InitDecrypt());
    // A buffer of its own, since `bytes` may be a view of `out`, as when DecryptWithPassword
    // decrypts in place. The 32 extra bytes leave room for padding, so that the result needn't
    // grow and leave copies behind.
    SecretString result;
    RETURN_IF_ERROR(result.Reserve(std::ssize(bytes) + 32));
    RETURN_IF_ERROR(cipher.Transform(bytes.data(), Length(bytes), result));
    return out.Replace(result.View());
}

// `cipher` borrows `key`.
int Derive(std::string_view password, const PasswordCipherParameters& parameters, SecretString& key,
           KeyedCipher& cipher) {
    const NamedCipher* row = FindNamedCipher(parameters.cipherName);
    if (row == nullptr) {
        return kUnknownCipher;
    }
    // Zero means that no length was stated; any other has to be the cipher's own, so 16 with
    // "AES-256-CBC" is refused.
    if (parameters.keyLength != 0 && parameters.keyLength != row->keyLength) {
        return kKeyFileRefused;
    }
    RETURN_IF_ERROR(DerivePasswordKey(parameters.iterations, parameters.hashName, password,
                                      parameters.salt, row->keyLength, parameters.order, key));
    // The cipher borrows the IV of `parameters` as well, so both must outlive its use.
    cipher = {row->id, row->mode, key.View(), parameters.iv};
    return 0;
}

}  // namespace

int KeyedCipher::Encrypt(std::string_view bytes, CipherPadding padding, SecretString& out) const {
    return Run(*this, true, padding, bytes, out);
}

int KeyedCipher::Decrypt(std::string_view bytes, SecretString& out) const {
    // Padding is neither checked nor removed, so callers find it at the end of the decrypted
    // bytes.
    return Run(*this, false, CipherPadding::None, bytes, out);
}

int EncryptWithParameters(std::string_view bytes, std::string_view password,
                          const PasswordCipherParameters& parameters, SecretString& out) {
    SecretString key;
    KeyedCipher cipher{};
    RETURN_IF_ERROR(Derive(password, parameters, key, cipher));
    return cipher.Encrypt(bytes, CipherPadding::Pkcs5, out);
}

int DecryptWithParameters(std::string_view bytes, KeyFilePassword& password,
                          const PasswordCipherParameters& parameters, SecretString& out) {
    SecretString key;
    KeyedCipher cipher{};
    RETURN_IF_ERROR(password.Spend(parameters.iterations));
    RETURN_IF_ERROR(Derive(password.Text(), parameters, key, cipher));
    RETURN_IF_ERROR(cipher.Decrypt(bytes, out));
    password.NoteDecryption();
    return 0;
}

int DecryptWithPassword(std::string_view cipherName, std::string_view iv, ChainOrder order,
                        KeyFilePassword& password, SecretString& bytes) {
    static constexpr char kZeroIv[8] = {};
    const NamedCipher* row = FindNamedCipher(cipherName);
    if (row == nullptr || !row->inHeaders) {
        return kUnknownCipher;
    }
    // The first eight bytes of the IV double as the salt: a 16-byte AES IV gives bytes 0 to 7 as
    // salt and, unless the order is PasswordFirst, is still used whole as the IV. With
    // PasswordFirst the given IV is only salt, and decryption starts from zeros.
    const PasswordCipherParameters parameters{
        .cipherName = cipherName,
        .salt = iv.substr(0, 8),
        .iv = order == ChainOrder::PasswordFirst ? std::string_view(kZeroIv, sizeof kZeroIv) : iv,
        .order = order};
    return DecryptWithParameters(bytes.View(), password, parameters, bytes);
}
