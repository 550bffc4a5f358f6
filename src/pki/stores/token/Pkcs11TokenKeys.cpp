// How a Pkcs11Token finds key pairs and turns them into stores. No secret value is ever read.
#include <cstring>

#include "pki/keyfiles/Pem.h"
#include "pki/keyfiles/pkcs/Pkcs8.h"
#include "pki/stores/token/Pkcs11Token.h"
#include "pki/stores/token/SecurityKeyText.h"

using namespace pkcs11;

namespace {

// Empty for a curve or a point that we can't read.
std::string EcPublicKeyPem(std::string_view parameters, std::string_view point) {
    if (IsSingleBerElement(point) && DerReader(point).NextIs(DerTag::kOctetString)) {
        (void)DerReader(point).ReadContent(DerTag::kOctetString, point);
    }
    DerWriter info;
    info.DerOpenConstructed();
    info.DerAppendOid(Oid::kEcPublicKey);
    info.Append(parameters);
    info.DerCloseConstructed();
    info.DerAppendBitString(point);
    KeyMaterial key;
    SecretString pem;
    const bool isRead = info.DerWrapContents(DerTag::kSequence) == 0 &&
                        ReadPublicKeyInfo(info.View(), key) == 0 &&
                        WriteKeyInfo(key, true, pem, true) == 0;
    return isRead ? pem.Data() : "";
}

std::string RsaPublicKeyPem(std::string_view modulus, std::string_view exponent) {
    KeyMaterial key;
    key.kind = KeyMaterial::Kind::Rsa;
    SecretString pem;
    const bool isRead = key.rsa.N.Assign(modulus) == 0 && key.rsa.E.Assign(exponent) == 0 &&
                        WriteKeyInfo(key, true, pem, true) == 0;
    return isRead ? pem.Data() : "";
}

}  // namespace

int Pkcs11Token::FindObjects(Ulong objectClass, std::optional<std::string_view> id,
                             std::vector<Handle>& objects) {
    const Attribute wanted[] = {Number(AttributeType::Class, objectClass),
                                Flag(AttributeType::Token),
                                Bytes(AttributeType::Id, id.value_or(""))};
    RETURN_IF_ERROR(Call(module_.C_FindObjectsInit, *session_, wanted, id ? 3 : 2));
    Handle object = 0;
    Ulong count = 0;
    Result result = kOk;
    while ((result = module_.C_FindObjects.call(*session_, &object, 1, &count)) == kOk &&
           count == 1) {
        objects.push_back(object);
    }
    RETURN_IF_ERROR(Call(module_.C_FindObjectsFinal, *session_));
    return CheckRv(result, module_.C_FindObjects.name);
}

int Pkcs11Token::FindById(Ulong objectClass, std::string_view id, Handle& object) {
    std::vector<Handle> objects;
    RETURN_IF_ERROR(FindObjects(objectClass, id, objects));
    object = objects.empty() ? 0 : objects.front();
    return 0;
}

// That an object lacks an attribute, or keeps it secret, is an answer and no failure.
int Pkcs11Token::ReadAttribute(Handle object, Attribute& attribute) {
    const Result result = module_.C_GetAttributeValue.call(*session_, object, &attribute, 1);
    if (result == kAttributeSensitive || result == kAttributeTypeInvalid) {
        attribute.length = kNoValue;
        return 0;
    }
    return CheckRv(result, module_.C_GetAttributeValue.name);
}

int Pkcs11Token::GetAttribute(Handle object, AttributeType type, std::string& value) {
    Attribute attribute{type};
    value.clear();
    RETURN_IF_ERROR(ReadAttribute(object, attribute));
    if (attribute.length == kNoValue || attribute.length == 0) {
        return 0;
    }
    value.resize(attribute.length);
    attribute.value = value.data();
    RETURN_IF_ERROR(ReadAttribute(object, attribute));
    value.resize(attribute.length <= value.size() ? attribute.length : 0);
    return 0;
}

int Pkcs11Token::GetAttribute(Handle object, AttributeType type, Ulong& value) {
    std::string bytes;
    RETURN_IF_ERROR(GetAttribute(object, type, bytes));
    value = kNoValue;
    if (bytes.size() == sizeof value) {
        std::memcpy(&value, bytes.data(), sizeof value);
    }
    return 0;
}

int Pkcs11Token::ReadPublicKeyPem(Handle object, std::string& pem) {
    Ulong keyType = 0;
    std::string first, second;
    pem.clear();
    RETURN_IF_ERROR(GetAttribute(object, AttributeType::KeyType, keyType));
    if (keyType == kRsaKey) {
        RETURN_IF_ERROR(GetAttribute(object, AttributeType::Modulus, first));
        RETURN_IF_ERROR(GetAttribute(object, AttributeType::PublicExponent, second));
        pem = RsaPublicKeyPem(first, second);
    } else if (keyType == kEcKey) {
        RETURN_IF_ERROR(GetAttribute(object, AttributeType::EcParameters, first));
        RETURN_IF_ERROR(GetAttribute(object, AttributeType::EcPoint, second));
        pem = EcPublicKeyPem(first, second);
    }
    return 0;
}

// By its id: both halves, and the text of its certificate or else of its public key.
int Pkcs11Token::FindKeyPair(KeyPair& pair) {
    if (pair.id.empty()) {
        return 0;
    }
    Handle certificate = 0;
    RETURN_IF_ERROR(FindById(kPublicKeyClass, pair.id, pair.publicKey));
    RETURN_IF_ERROR(FindById(kPrivateKeyClass, pair.id, pair.privateKey));
    RETURN_IF_ERROR(FindById(kCertificateClass, pair.id, certificate));
    std::string der;
    ByteString pem;
    RETURN_IF_ERROR(certificate == 0 ? 0 : GetAttribute(certificate, AttributeType::Value, der));
    if (der.empty()) {  // some tokens hold only the address of a certificate
        return pair.publicKey == 0 ? 0 : ReadPublicKeyPem(pair.publicKey, pair.pem);
    }
    RETURN_IF_ERROR(WritePem(der, "CERTIFICATE", pem));
    pair.pem = pem.View();
    return 0;
}

int Pkcs11Token::BuildSecurityKeyText(const KeyPair& pair, ByteString& text) {
    using namespace SecurityKeyField;
    KeyMaterial fields;
    RETURN_IF_ERROR(DescribeSlot(fields));
    RETURN_IF_ERROR(fields.AddAttribute(kPublicKeyPem, pair.pem));
    RETURN_IF_ERROR(fields.AddAttribute(kKeyId, pair.id));
    RETURN_IF_ERROR(fields.AddAttribute(kKeyLabel, pair.label));
    RETURN_IF_ERROR(fields.AddAttribute(kPrivateKeyHandle, std::to_string(pair.privateKey)));
    RETURN_IF_ERROR(fields.AddAttribute(kPublicKeyHandle, std::to_string(pair.publicKey)));
    return WriteSecurityKeyText(fields, text);
}

int Pkcs11Token::AddResult(const ByteString& text) {
    auto store = std::make_unique<CertStore>();
    const int code = store->Load(text.View(), pin_.View(), "*", StoreType::SecurityKey);
    RETURN_IF_ERROR(ReportResultOf(*this, *store, code));
    results_.push_back(std::move(store));
    return 0;
}

int Pkcs11Token::FindKeys() {
    RETURN_IF_ERROR(RequireLogin());
    results_.clear();
    std::vector<Handle> publicKeys;
    RETURN_IF_ERROR(FindObjects(kPublicKeyClass, std::nullopt, publicKeys));
    for (const Handle publicKey : publicKeys) {
        KeyPair pair;
        RETURN_IF_ERROR(GetAttribute(publicKey, AttributeType::Id, pair.id));
        RETURN_IF_ERROR(GetAttribute(publicKey, AttributeType::Label, pair.label));
        RETURN_IF_ERROR(FindKeyPair(pair));
        ByteString text;
        RETURN_IF_ERROR(BuildSecurityKeyText(pair, text));
        if (const int code = AddResult(text); code == kOutOfMemory.code) {
            return code;
        }
    }
    return 0;
}

// For a new object, whose other half has the id of the setting.
int Pkcs11Token::CreateKeyStore(Handle object) {
    Ulong objectClass = 0;
    RETURN_IF_ERROR(GetAttribute(object, AttributeType::Class, objectClass));
    if (objectClass != kPublicKeyClass && objectClass != kPrivateKeyClass) {
        results_.push_back(std::make_unique<CertStore>());
        return 0;
    }
    KeyPair pair;
    std::string modulus, exponent;
    RETURN_IF_ERROR(GetAttribute(object, AttributeType::Modulus, modulus));
    RETURN_IF_ERROR(GetAttribute(object, AttributeType::PublicExponent, exponent));
    if (modulus.empty()) {  // a curve's
        return CheckRv(kAttributeTypeInvalid, module_.C_GetAttributeValue.name);
    }
    pair.id = keyId_;
    pair.pem = RsaPublicKeyPem(modulus, exponent);
    pair.publicKey = pair.privateKey = object;
    RETURN_IF_ERROR(objectClass == kPublicKeyClass
                        ? FindById(kPrivateKeyClass, keyId_, pair.privateKey)
                        : FindById(kPublicKeyClass, keyId_, pair.publicKey));
    ByteString text;
    RETURN_IF_ERROR(BuildSecurityKeyText(pair, text));
    return AddResult(text);
}
