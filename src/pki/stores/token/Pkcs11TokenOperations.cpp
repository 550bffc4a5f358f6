// What a Pkcs11Token does with keys.
#include "pki/stores/token/Pkcs11Token.h"
#include "pki/stores/token/SecurityKeyText.h"
#include "runtime/SettingTable.h"

using namespace pkcs11;
using Type = AttributeType;

int Pkcs11Token::GetKeyHandle(int index, Half half, Handle& key) {
    if (index < 0 || index >= std::ssize(results_)) {
        return ReportFailure(kTokenMisused, "CurrentKey is out of the Certificate's boundary");
    }
    const KeyPtr fields = results_[index]->GetSelectedKey();
    key = 0;
    if (fields != nullptr && half != Half::Public) {
        key = NumberInField(*fields, SecurityKeyField::kPrivateKeyHandle);
    }
    if (fields != nullptr && half != Half::Private && key == 0) {
        key = NumberInField(*fields, SecurityKeyField::kPublicKeyHandle);
    }
    return key != 0 || half == Half::Either
               ? 0
               : ReportFailure(kTokenMisused, {"No ", half == Half::Private ? "private" : "public",
                                               " key is available for the current key"});
}

int Pkcs11Token::RequireCurrentKey(std::string_view operation, Half half, Handle& key) {
    RETURN_IF_ERROR(RequireLogin());
    if (currentKey_ < 0) {
        return ReportFailure(kTokenMisused, {"No key is selected for ", operation, " operation"});
    }
    return GetKeyHandle(currentKey_, half, key);
}

Mechanism Pkcs11Token::MechanismOf(MechanismType type) const {
    return {type, parameter_.empty() ? nullptr : parameter_.data(), parameter_.size()};
}

int Pkcs11Token::Begin(Start start, MechanismType type, Handle key) {
    const Mechanism mechanism = MechanismOf(type);
    return Call(start, *session_, &mechanism, key);
}

// The first call learns the length.
template <class Signature, class... Arguments>
int Pkcs11Token::CallForOutput(ByteString& out, const Function<Signature>& function,
                               Arguments... arguments) {
    Ulong length = 0;
    RETURN_IF_ERROR(Call(function, *session_, arguments..., nullptr, &length));
    SecretString output;
    RETURN_IF_ERROR(output.Resize(static_cast<std::int64_t>(length)));
    length = static_cast<Ulong>(output.Length());
    RETURN_IF_ERROR(Call(function, *session_, arguments..., output.Data(), &length));
    return out.Assign(output.View().substr(0, length));
}

int Pkcs11Token::Sign(MechanismType mechanism, std::string_view data, ByteString& signature) {
    Handle key = 0;
    RETURN_IF_ERROR(RequireCurrentKey("sign", Half::Private, key));
    RETURN_IF_ERROR(Begin(module_.C_SignInit, mechanism, key));
    return CallForOutput(signature, module_.C_Sign, data.data(), data.size());
}

int Pkcs11Token::Verify(MechanismType mechanism, std::string_view data,
                        std::string_view signature) {
    Handle key = 0;
    RETURN_IF_ERROR(RequireCurrentKey("verify", Half::Public, key));
    RETURN_IF_ERROR(Begin(module_.C_VerifyInit, mechanism, key));
    const Result result = module_.C_Verify.call(*session_, data.data(), data.size(),
                                                signature.data(), signature.size());
    return result == kSignatureInvalid || result == kSignatureLengthRange
               ? ReportFailure(kTokenFailed, "The supplied signature is invalid.")
               : CheckRv(result, module_.C_Verify.name);
}

int Pkcs11Token::Encrypt(MechanismType mechanism, std::string_view input, ByteString& out) {
    Handle key = 0;
    RETURN_IF_ERROR(RequireCurrentKey("encrypt", Half::Public, key));
    RETURN_IF_ERROR(Begin(module_.C_EncryptInit, mechanism, key));
    return CallForOutput(out, module_.C_Encrypt, input.data(), input.size());
}

int Pkcs11Token::Decrypt(MechanismType mechanism, std::string_view input, ByteString& out) {
    Handle key = 0;
    RETURN_IF_ERROR(RequireCurrentKey("decrypt", Half::Private, key));
    RETURN_IF_ERROR(Begin(module_.C_DecryptInit, mechanism, key));
    return CallForOutput(out, module_.C_Decrypt, input.data(), input.size());
}

int Pkcs11Token::SignEncrypt(MechanismType mechanism, std::string_view input, ByteString& out) {
    Handle key = 0;
    RETURN_IF_ERROR(RequireCurrentKey("sign and encrypt", Half::Public, key));
    RETURN_IF_ERROR(Begin(module_.C_SignInit, mechanism, key));
    RETURN_IF_ERROR(Begin(module_.C_EncryptInit, mechanism, key));
    return CallForOutput(out, module_.C_SignEncryptUpdate, input.data(), input.size());
}

int Pkcs11Token::DecryptVerify(MechanismType mechanism, std::string_view input, ByteString& out) {
    Handle key = 0;
    RETURN_IF_ERROR(RequireCurrentKey("decrypt and verify", Half::Private, key));
    RETURN_IF_ERROR(Begin(module_.C_DecryptInit, mechanism, key));
    RETURN_IF_ERROR(Begin(module_.C_VerifyInit, mechanism, key));
    return CallForOutput(out, module_.C_DecryptVerifyUpdate, input.data(), input.size());
}

int Pkcs11Token::WrapKey(MechanismType type, int index, ByteString& out) {
    Handle wrapper = 0, key = 0;
    RETURN_IF_ERROR(RequireCurrentKey("wrap key", Half::Either, wrapper));
    RETURN_IF_ERROR(GetKeyHandle(index, Half::Either, key));
    const Mechanism mechanism = MechanismOf(type);
    return CallForOutput(out, module_.C_WrapKey, &mechanism, wrapper, key);
}

int Pkcs11Token::UnwrapKey(MechanismType type, std::string_view wrapped, Ulong keyClass,
                           Ulong keyType) {
    Handle wrapper = 0, key = 0;
    RETURN_IF_ERROR(RequireCurrentKey("unwrap key", Half::Either, wrapper));
    const Mechanism mechanism = MechanismOf(type);
    const Attribute wanted[] = {Number(Type::Class, keyClass), Number(Type::KeyType, keyType)};
    RETURN_IF_ERROR(Call(module_.C_UnwrapKey, *session_, &mechanism, wrapper, wrapped.data(),
                         wrapped.size(), wanted, std::size(wanted), &key));
    return CreateKeyStore(key);
}

int Pkcs11Token::GenerateKey(MechanismType type) {
    RETURN_IF_ERROR(RequireLogin());
    const Mechanism mechanism = MechanismOf(type);
    const auto length = static_cast<Ulong>(keyLength_);
    const Attribute wanted[] = {
        Number(Type::Class, kSecretKeyClass),
        Bytes(Type::Id, keyId_),
        keyLength_ < 1 ? Attribute{Type::ValueLength} : Number(Type::ValueLength, length),
        Flag(Type::Token),
        Flag(Type::Sign),
        Flag(Type::Verify),
        Flag(Type::Encrypt),
        Flag(Type::Decrypt),
        Flag(Type::Wrap),
        Flag(Type::Unwrap),
        Flag(Type::Extractable),
    };
    Handle key = 0;
    return Call(module_.C_GenerateKey, *session_, &mechanism, wanted, std::size(wanted), &key);
}

int Pkcs11Token::GenerateKeyPair(MechanismType type) {
    RETURN_IF_ERROR(RequireLogin());
    const Mechanism mechanism = MechanismOf(type);
    const Ulong bits = keyLength_ < 1 ? 1024 : keyLength_;
    const Attribute publicHalf[] = {
        Number(Type::Class, kPublicKeyClass),
        Bytes(Type::Id, keyId_),
        Flag(Type::Token),
        Flag(Type::Verify),
        Flag(Type::Encrypt),
        Flag(Type::Wrap),
        Number(Type::ModulusBits, bits),
    };
    const Attribute privateHalf[] = {
        Number(Type::Class, kPrivateKeyClass),
        Bytes(Type::Id, keyId_),
        Flag(Type::Token),
        Flag(Type::Sign),
        Flag(Type::Decrypt),
        Flag(Type::Unwrap),
        Flag(Type::Extractable),
    };
    Handle publicKey = 0, privateKey = 0;
    RETURN_IF_ERROR(Call(module_.C_GenerateKeyPair, *session_, &mechanism, publicHalf,
                         std::size(publicHalf), privateHalf, std::size(privateHalf), &publicKey,
                         &privateKey));
    return CreateKeyStore(publicKey);
}

int Pkcs11Token::DeleteKeyPair(int index) {
    RETURN_IF_ERROR(RequireLogin());
    for (const Half half : {Half::Public, Half::Private}) {
        Handle key = 0;
        RETURN_IF_ERROR(GetKeyHandle(index, half, key));
        RETURN_IF_ERROR(Call(module_.C_DestroyObject, *session_, key));
    }
    return 0;
}

int Pkcs11Token::DeleteCertificate(int index) {
    RETURN_IF_ERROR(RequireLogin());
    if (index < 0 || index >= std::ssize(results_)) {
        return ReportFailure(kTokenMisused, "Invalid certificate index");
    }
    Handle key = 0;
    RETURN_IF_ERROR(GetKeyHandle(index, Half::Public, key));
    return Call(module_.C_DestroyObject, *session_, key);
}

int Pkcs11Token::ConfigParameter(const ConfigSetting& request, ByteString& reply) {
    return ConfigHex(parameter_, request, reply);
}

int Pkcs11Token::ConfigKeyId(const ConfigSetting& request, ByteString& reply) {
    return ConfigHex(keyId_, request, reply);
}

const SettingTable& Pkcs11Token::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FunctionSetting<&Pkcs11Token::ConfigParameter>("AlgorithmParameter", "",
                                                       "The parameter of the mechanism, in hex"),
        FunctionSetting<&Pkcs11Token::ConfigKeyId>("KeyId", "", "The id of new keys, in hex"),
        FieldSetting<&Pkcs11Token::keyLength_>("KeyLength", "0",
                                               "Bits of a new pair, or bytes of a new secret key"),
    };
    static const SettingTable kTable{"tokens", kRows, &ObjectBase::GetSettingTable()};
    return kTable;
}
