// The keys on a smart card or token, through the PKCS #11 module that the host names.
//
// One object serves one thread, for one listing or one authentication. What the module refuses is
// 900, with the function and the name of its result; a call out of order is 202.
#pragma once

#include <optional>
#include <vector>

#include "pki/stores/CertStore.h"
#include "pki/stores/token/Pkcs11Module.h"

class Pkcs11Token : public ObjectBase {
public:
    using Handle = pkcs11::Handle;
    using MechanismType = pkcs11::Ulong;

    ~Pkcs11Token() override { Reset(); }

    // The key pairs in all slots where the PIN opens a token. When it opens none, the first failure
    // is the result.
    [[nodiscard]] int Enumerate(std::string_view modulePath, std::string_view pin);
    // Finds the selected security key again, with the store's password as the PIN, and makes it the
    // current key. 202 when slot, token or key are not those of its text.
    [[nodiscard]] int Open(const CertStore& store);
    [[nodiscard]] int Sign(MechanismType mechanism, std::string_view data, ByteString& signature);
    // Closes the session and lets go of the module.
    void Reset();

    // One store for each key pair; its store text opens it again.
    const std::vector<std::unique_ptr<CertStore>>& Results() const { return results_; }
    void SetCurrentKey(int index) { currentKey_ = index; }

    // --- The steps of the above. ---

    [[nodiscard]] int LoadModule(std::string_view path);
    [[nodiscard]] int ListSlots(std::vector<Handle>& slots);
    void SetSlot(Handle slot) { slot_ = slot; }
    [[nodiscard]] int Login(std::string_view pin);
    [[nodiscard]] int Logout();
    // Public keys without an id, or of a kind that we can't read, are passed over.
    [[nodiscard]] int FindKeys();

    // --- What no component needs. The settings "AlgorithmParameter", "KeyId" and "KeyLength" give
    // the mechanism's parameter and describe new keys. ---

    [[nodiscard]] int Verify(MechanismType mechanism, std::string_view data,
                             std::string_view signature);
    [[nodiscard]] int Encrypt(MechanismType mechanism, std::string_view input, ByteString& out);
    [[nodiscard]] int Decrypt(MechanismType mechanism, std::string_view input, ByteString& out);
    [[nodiscard]] int SignEncrypt(MechanismType mechanism, std::string_view input, ByteString& out);
    [[nodiscard]] int DecryptVerify(MechanismType mechanism, std::string_view input,
                                    ByteString& out);
    [[nodiscard]] int WrapKey(MechanismType mechanism, int index, ByteString& out);
    // These two add a result, which is empty for a secret key.
    [[nodiscard]] int UnwrapKey(MechanismType mechanism, std::string_view wrapped,
                                pkcs11::Ulong keyClass, pkcs11::Ulong keyType);
    [[nodiscard]] int GenerateKeyPair(MechanismType mechanism);
    [[nodiscard]] int GenerateKey(MechanismType mechanism);
    [[nodiscard]] int DeleteKeyPair(int index);
    [[nodiscard]] int DeleteCertificate(int index);  // destroys the public key object

    const SettingTable& GetSettingTable() const override;

private:
    enum class Half { Private, Public, Either };
    struct KeyPair {
        std::string id, label, pem;
        Handle privateKey = 0, publicKey = 0;
    };
    using Start = const pkcs11::Function<pkcs11::StartOperation>&;

    int CheckRv(pkcs11::Result result, const char* function);
    template <class Type, class... Arguments>
    int Call(const pkcs11::Function<Type>& function, Arguments... arguments) {
        return CheckRv(function.call(arguments...), function.name);
    }
    int RequireDllPath();
    int RequireLogin();
    int ListSlot(Handle slot, std::string_view pin);
    int DescribeSlot(KeyMaterial& fields);
    int CheckSlot(const KeyMaterial& stored);

    int FindObjects(pkcs11::Ulong objectClass, std::optional<std::string_view> id,
                    std::vector<Handle>& objects);
    int FindById(pkcs11::Ulong objectClass, std::string_view id, Handle& object);
    int ReadAttribute(Handle object, pkcs11::Attribute& attribute);
    // Empty, or kNoValue, when the object has none to show.
    int GetAttribute(Handle object, pkcs11::AttributeType type, std::string& value);
    int GetAttribute(Handle object, pkcs11::AttributeType type, pkcs11::Ulong& value);
    int ReadPublicKeyPem(Handle object, std::string& pem);
    int FindKeyPair(KeyPair& pair);
    int BuildSecurityKeyText(const KeyPair& pair, ByteString& text);
    int AddResult(const ByteString& text);
    int CreateKeyStore(Handle object);

    int GetKeyHandle(int index, Half half, Handle& key);
    int RequireCurrentKey(std::string_view operation, Half half, Handle& key);
    pkcs11::Mechanism MechanismOf(MechanismType type) const;
    int Begin(Start start, MechanismType mechanism, Handle key);
    template <class Type, class... Arguments>
    int CallForOutput(ByteString& out, const pkcs11::Function<Type>& function,
                      Arguments... arguments);
    int ConfigParameter(const ConfigSetting& request, ByteString& reply);
    int ConfigKeyId(const ConfigSetting& request, ByteString& reply);

    Pkcs11Module module_;
    std::string modulePath_;
    std::optional<Handle> slot_;
    std::optional<Handle> session_;  // there while logged in
    SecretString pin_;
    std::vector<std::unique_ptr<CertStore>> results_;
    int currentKey_ = -1;

    std::string parameter_;
    std::string keyId_;
    int keyLength_ = 0;
};
