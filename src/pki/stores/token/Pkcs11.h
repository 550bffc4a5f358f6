// The few types and numbers of PKCS #11 (version 2.20) that we use. Records are not packed.
#pragma once

#include <string>

namespace pkcs11 {

using Ulong = unsigned long;
using Result = Ulong;
using Handle = Ulong;  // of a slot, a session or an object; 0 is no object

inline constexpr Ulong kNoValue = ~Ulong{0};

inline constexpr Result kOk = 0, kCantLock = 0xA, kAttributeSensitive = 0x11,
                        kAttributeTypeInvalid = 0x12, kSignatureInvalid = 0xC0,
                        kSignatureLengthRange = 0xC1, kUserAlreadyLoggedIn = 0x100,
                        kAlreadyInitialized = 0x191;

inline constexpr Ulong kOsLockingOk = 2;
inline constexpr Ulong kSerialReadWriteSession = 6;
inline constexpr Ulong kNormalUser = 1;

inline constexpr Ulong kCertificateClass = 1, kPublicKeyClass = 2, kPrivateKeyClass = 3,
                       kSecretKeyClass = 4;
inline constexpr Ulong kRsaKey = 0, kEcKey = 3;

// ECDSA takes the hash and gives the two bare numbers; the others take the data.
inline constexpr Ulong kRsaKeyPairGeneration = 0, kRsaPkcs = 1, kSha1RsaPkcs = 6,
                       kSha256RsaPkcs = 0x40, kSha512RsaPkcs = 0x42, kEcdsa = 0x1041;

enum class AttributeType : Ulong {
    Class = 0,
    Token = 1,
    Label = 3,
    Value = 0x11,
    KeyType = 0x100,
    Id = 0x102,
    Encrypt = 0x104,
    Decrypt = 0x105,
    Wrap = 0x106,
    Unwrap = 0x107,
    Sign = 0x108,
    Verify = 0x10A,
    Modulus = 0x120,
    ModulusBits = 0x121,
    PublicExponent = 0x122,
    ValueLength = 0x161,
    Extractable = 0x162,
    EcParameters = 0x180,
    EcPoint = 0x181,
};

struct Attribute {
    AttributeType type;
    const void* value = nullptr;
    Ulong length = 0;
};

// These borrow their values.
inline Attribute Flag(AttributeType type) {
    static constexpr unsigned char kTrue = 1;
    return {type, &kTrue, sizeof kTrue};
}
inline Attribute Number(AttributeType type, const Ulong& value) {
    return {type, &value, sizeof value};
}
inline Attribute Bytes(AttributeType type, std::string_view value) {
    return {type, value.data(), value.size()};
}

struct Mechanism {
    Ulong type;
    const void* parameter;
    Ulong parameterLength;
};

struct InitializeArguments {
    void* mutexFunctions[4];
    Ulong flags;
    void* reserved;
};

// Texts are filled up with blanks, and have no terminator.
struct SlotInfo {
    char description[64];
    char manufacturer[32];
    Ulong flags;
    char hardwareVersion[2];
    char firmwareVersion[2];
};

struct TokenInfo {
    char label[32];
    char manufacturer[32];
    char model[16];
    char serialNumber[16];
    Ulong flagsCountsAndSizes[11];
    char hardwareVersion[2];
    char firmwareVersion[2];
    char utcTime[16];
};

struct FunctionList {
    unsigned char version[2];
    void* functions[68];
};

using StartOperation = Result(Handle session, const Mechanism*, Handle key);
// Without an output, only its length is set.
using RunOperation = Result(Handle session, const void* input, Ulong, void* output, Ulong* length);

// Each with its place in the function list, and its type.
#define PKCS11_FUNCTIONS(F)                                                                      \
    F(C_Initialize, 0, Result(InitializeArguments*))                                             \
    F(C_Finalize, 1, Result(void*))                                                              \
    F(C_GetSlotList, 4, Result(unsigned char withToken, Handle*, Ulong* count))                  \
    F(C_GetSlotInfo, 5, Result(Handle slot, SlotInfo*))                                          \
    F(C_GetTokenInfo, 6, Result(Handle slot, TokenInfo*))                                        \
    F(C_OpenSession, 12, Result(Handle slot, Ulong flags, void*, void*, Handle* session))        \
    F(C_CloseSession, 13, Result(Handle))                                                        \
    F(C_Login, 18, Result(Handle, Ulong user, const void* pin, Ulong))                           \
    F(C_Logout, 19, Result(Handle))                                                              \
    F(C_FindObjectsInit, 26, Result(Handle, const Attribute*, Ulong))                            \
    F(C_FindObjects, 27, Result(Handle, Handle* objects, Ulong room, Ulong* count))              \
    F(C_FindObjectsFinal, 28, Result(Handle))                                                    \
    F(C_GetAttributeValue, 24, Result(Handle, Handle object, Attribute*, Ulong))                 \
    F(C_GenerateKey, 58, Result(Handle, const Mechanism*, const Attribute*, Ulong, Handle*))     \
    F(C_GenerateKeyPair, 59,                                                                     \
      Result(Handle, const Mechanism*, const Attribute*, Ulong, const Attribute*, Ulong,         \
             Handle* publicKey, Handle* privateKey))                                             \
    F(C_DestroyObject, 22, Result(Handle, Handle object))                                        \
    F(C_SignInit, 42, StartOperation)                                                            \
    F(C_Sign, 43, RunOperation)                                                                  \
    F(C_VerifyInit, 48, StartOperation)                                                          \
    F(C_Verify, 49, Result(Handle, const void* data, Ulong, const void* signature, Ulong))       \
    F(C_EncryptInit, 29, StartOperation)                                                         \
    F(C_Encrypt, 30, RunOperation)                                                               \
    F(C_DecryptInit, 33, StartOperation)                                                         \
    F(C_Decrypt, 34, RunOperation)                                                               \
    F(C_SignEncryptUpdate, 56, RunOperation)                                                     \
    F(C_DecryptVerifyUpdate, 57, RunOperation)                                                   \
    F(C_WrapKey, 60, Result(Handle, const Mechanism*, Handle with, Handle key, void*, Ulong*))   \
    F(C_UnwrapKey, 61,                                                                           \
      Result(Handle, const Mechanism*, Handle with, const void*, Ulong, const Attribute*, Ulong, \
             Handle*))

// A function of the module, with its name for error texts.
template <class Type>
struct Function {
    const char* name;
    Type* call = nullptr;
};

struct Functions {
#define DECLARE_FUNCTION(name, place, ...) Function<__VA_ARGS__> name{#name};
    PKCS11_FUNCTIONS(DECLARE_FUNCTION)
#undef DECLARE_FUNCTION
};

// "CKR_PIN_INCORRECT(0x000000A0)"
std::string DescribeResult(Result result);

}  // namespace pkcs11
