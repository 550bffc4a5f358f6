/*
 * Runs Pkcs11Token against a software token. SetUp puts keys on the device, lists them once with
 * the PIN and keeps a text for each listed key, which names the module, slot, token and key. A
 * test loads such a text into a CertStore and passes that to Open, which compares the text with
 * the token at hand before it logs in; only then can the token sign or make keys. TextWith changes
 * one field to provoke a refusal, and ChangedModule replaces a function of the module itself.
 */
#include "pki/stores/token/Pkcs11Token.h"

#include <map>
#include <memory>
#include <thread>

#include "crypto/symmetric/hash/HashObject.h"
#include "peers/SoftToken.h"
#include "pki/keyfiles/KeyFixtures.h"
#include "pki/stores/token/SecurityKeyText.h"

namespace {

using peers::SoftToken;
namespace Field = SecurityKeyField;

class Pkcs11TokenTest : public testing::Test {
protected:
    void SetUp() override {
        // The secret key and the Ed25519 key are there to be passed over: only the RSA key and the
        // P-256 key are listed.
        device_.AddSecretKey("00");
        device_.AddKey(FixturePath("ed25519.pem"), "01");
        device_.AddKey(FixturePath("rsa.pem"), "02");
        // The same id as the RSA key ties this certificate to it, which is why the text of that
        // key has the subject CN=Leaf.
        device_.AddCertificate(FixturePath("leaf.der"), "02");
        device_.AddKey(FixturePath("p256.pem"), "03");
        Pkcs11Token token;
        ASSERT_EQ(token.Enumerate(SoftToken::ModulePath(), SoftToken::kPin), 0)
            << token.LastErrorText();
        ASSERT_EQ(token.Results().size(), 2u);
        for (const auto& key : token.Results()) {
            texts_[key->IsRsaKey() ? "rsa" : "p256"] = key->GetStore();
        }
    }

    // The PIN travels as the password of the store. The store ends with this call, and the token
    // goes on being used without it. Being static, the function can also be called from the
    // threads below.
    static int Open(Pkcs11Token& token, const std::string& text,
                    const char* pin = SoftToken::kPin) {
        CertStore store;
        EXPECT_EQ(store.Load(text, pin, "*", StoreType::SecurityKey), 0);
        return token.Open(store);
    }

    // The RSA key's text, with another value in one field.
    std::string TextWith(std::string_view field, std::string_view value) {
        KeyMaterial fields;
        ByteString text;
        // The parsed key is copied first, and the attribute is changed in the copy before the text
        // is written anew.
        EXPECT_EQ(fields.CopyFrom(*Opened(texts_["rsa"]).Key()), 0);
        EXPECT_EQ(fields.SetAttribute(field, value), 0);
        EXPECT_EQ(WriteSecurityKeyText(fields, text), 0);
        return text.Data();
    }

    SoftToken device_;
    std::map<std::string, std::string> texts_;
};

TEST_F(Pkcs11TokenTest, TextsShowTheKeysWithoutTheToken) {
    CertStore store;
    // Bare CR line ends must not keep the text from being recognised.
    ASSERT_EQ(store.Load(ReplacedAll(texts_["rsa"], "\r\n", "\r"), "", "*", StoreType::Auto), 0);
    EXPECT_EQ(store.GetStoreType(), StoreType::SecurityKey);
    EXPECT_STREQ(store.GetSubject(), "CN=Leaf");
    EXPECT_TRUE(store.HasPrivateKey());
    // The subject is known from the text, but there is no platform certificate, unlike for a
    // certificate from a file.
    EXPECT_EQ(store.GetPlatformCertificate(), nullptr);
    EXPECT_EQ(store.GetSelectedKey()->GetAttribute(Field::kKeyLabel), "key02");

    ASSERT_EQ(store.Load(texts_["p256"], "", "*", StoreType::SecurityKey), 0);
    EXPECT_EQ(WithoutCr(store.GetPublicKeyText()), Fixture("p256-public.pem"));
    // Zero is the invalid handle of PKCS#11, so the text then describes a key without its private
    // half.
    ASSERT_EQ(store.Load(TextWith(Field::kPrivateKeyHandle, "0"), "", "*", StoreType::Auto), 0);
    EXPECT_FALSE(store.HasPrivateKey());
    // The tag alone makes this a security key text, even after a line of other text. The body is
    // sound DER without the expected fields, which gives 202 and not the general 271.
    EXPECT_EQ(Opened("x\n" + Armoured("\x30\x03\x04\x01!", kSecurityKeyTag)).code, 202);
}

TEST_F(Pkcs11TokenTest, OpenSslVerifiesEachMechanism) {
    static constexpr struct {
        const char* key;
        pkcs11::Ulong mechanism;
        const char* hash;
    } kCases[] = {{"rsa", 6, "-sha1"},
                  {"rsa", 0x40, "-sha256"},
                  {"rsa", 0x42, "-sha512"},
                  {"p256", 0x1041, "-sha256"}};
    const TempFolder folder;
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.mechanism);
        Pkcs11Token token;
        ASSERT_EQ(Open(token, texts_[c.key]), 0) << token.LastErrorText();
        ByteString input("data"), signature;
        if (c.mechanism == pkcs11::kEcdsa) {
            // This mechanism signs a digest as it is given, while the RSA mechanisms in the table
            // hash the data themselves. OpenSSL is told the hash and gets the plain data in both
            // cases.
            ASSERT_EQ(HashBufferByName("data", 4, "SHA256", input), 0);
        }
        ASSERT_EQ(token.Sign(c.mechanism, input.View(), signature), 0) << token.LastErrorText();
        if (c.mechanism == pkcs11::kEcdsa) {
            DerWriter pair;
            // PKCS#11 returns the two numbers of an ECDSA signature side by side, 32 bytes each
            // for P-256, but OpenSSL expects a SEQUENCE of two INTEGERs. They are written as
            // unsigned, because a first byte of 0x80 or more would otherwise make the number
            // negative.
            pair.DerAppendUnsignedInteger(signature.View().substr(0, 32));
            pair.DerAppendUnsignedInteger(signature.View().substr(32));
            pair.DerWrapContents(DerTag::kSequence);
            ASSERT_EQ(pair.Finish(signature), 0);
        }
        const auto verdict = peers::Run(
            {{"openssl", "dgst", c.hash, "-verify", FixturePath(c.key + std::string("-public.pem")),
              "-signature", folder.Put("signature", signature.View())}},
            "data");
        EXPECT_EQ(verdict.output, "Verified OK\n");
    }
}

TEST_F(Pkcs11TokenTest, RefusesWhatIsNotTheSame) {
    Pkcs11Token token;
    // The module's own errors come back as 900, with the name and number of its result in the
    // text.
    EXPECT_EQ(token.Enumerate(SoftToken::ModulePath(), "0000"), 900);
    EXPECT_STREQ(token.LastErrorText(),
                 "Failed to call function C_Login: CKR_PIN_INCORRECT(0x000000A0)");
    EXPECT_EQ(Open(token, texts_["rsa"], "0000"), 900);
    ByteString signature;
    // After a failed Open there is no session to sign with, which is 202 and not an error of the
    // module.
    EXPECT_EQ(token.Sign(6, "data", signature), 202);

    const std::string otherKey = Fixture("p256-public.pem");
    // The code tells who refused: -1 the loader, 900 the module, 202 our own comparison.
    // "libz.so.1" does load but is no PKCS#11 module. Two of the endings differ only in the case
    // of one letter, so they must be copied exactly.
    const struct {
        std::string_view field, value;
        int code;
        std::string_view ending;
    } cases[] = {
        {Field::kModulePath, "/no/such/module", -1, "Failed to load library"},
        {Field::kModulePath, "libz.so.1", 202, "Can't load C_Initialize function."},
        {Field::kSlotId, "99", 900, "CKR_SLOT_ID_INVALID(0x00000003)"},
        {Field::kHardwareVersion, "1", 202, "Invalid PKCS#11 Certificate store"},
        {Field::kSlotDescription, "other", 202, "Slot is not consistent"},
        {Field::kSerialNumber, "other", 202, "Token is not consistent"},
        {Field::kPublicKeyPem, otherKey, 202, "Invalid PKCS#11 certificate store"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Open(token, TextWith(c.field, c.value)), c.code) << c.field;
        // Only the end is compared, so what stands before it, such as the name of a failed call,
        // may vary.
        EXPECT_TRUE(std::string_view(token.LastErrorText()).ends_with(c.ending))
            << token.LastErrorText();
    }
    // Another token never sees the PIN.
    EXPECT_EQ(Open(token, TextWith(Field::kSerialNumber, "other"), "0000"), 202);
}

TEST_F(Pkcs11TokenTest, OneUserDoesNotEndTheWorkOfAnother) {
    const auto sign = [](const std::string& text) {
        for (int round = 0; round < 5; round++) {
            // A new token in each round makes opening and closing fall into the work of the other
            // threads. In PKCS#11 both the login and C_Finalize hold for the whole process, so a
            // careless close would end their sessions.
            Pkcs11Token token;
            ByteString signature;
            ASSERT_EQ(Open(token, text), 0) << token.LastErrorText();
            for (int i = 0; i < 10; i++) {
                ASSERT_EQ(token.Sign(0x40, "data", signature), 0) << token.LastErrorText();
            }
        }
    };
    const auto list = [] {
        for (int round = 0; round < 10; round++) {
            Pkcs11Token token;
            ASSERT_EQ(token.Enumerate(SoftToken::ModulePath(), SoftToken::kPin), 0);
            ASSERT_EQ(token.Results().size(), 2u);
        }
    };
    // The thread sanitizer does not see the lock under which a module starts up when it is loaded.
    const std::unique_ptr<void, void (*)(void*)> loaded(
        platform::OpenLibrary(SoftToken::ModulePath().c_str()), platform::CloseLibrary);
    // The threads are declared after the library, so they are joined before it is closed.
    const std::jthread first(sign, texts_["rsa"]), second(sign, texts_["rsa"]), third(list);
}

TEST_F(Pkcs11TokenTest, AModuleOfTheHostStaysInitialised) {
    // This handle keeps the module loaded, so its state lasts from one listing to the next.
    void* library = platform::OpenLibrary(SoftToken::ModulePath().c_str());
    // C_Initialize and C_Finalize both take a single pointer that may be null, so one signature
    // serves for both.
    const auto call = [&](const char* name) {
        return reinterpret_cast<pkcs11::Result (*)(void*)>(platform::FindSymbol(library, name))(
            nullptr);
    };
    const auto list = [] { return Pkcs11Token().Enumerate(SoftToken::ModulePath(), "1234"); };
    EXPECT_EQ(list(), 0);
    // PKCS#11 answers a second C_Initialize with an error, so success proves that the module was
    // down. The same holds for C_Finalize below, which fails on a module that isn't up.
    ASSERT_EQ(call("C_Initialize"), pkcs11::kOk);  // so we had finalised it
    EXPECT_EQ(list(), 0);
    EXPECT_EQ(call("C_Finalize"), pkcs11::kOk);  // and now had not
    platform::CloseLibrary(library);
}

// The module's own function list, with another function in one place.
class ChangedModule {
public:
    // The place counts from 0 in the list of functions. The list belongs to the loaded module, so
    // a token that opens the same module in this process sees the change too.
    explicit ChangedModule(void* function, int place)
        : library_(platform::OpenLibrary(SoftToken::ModulePath().c_str())) {
        pkcs11::FunctionList* list = nullptr;
        const auto getList = reinterpret_cast<pkcs11::Result (*)(pkcs11::FunctionList**)>(
            platform::FindSymbol(library_, "C_GetFunctionList"));
        EXPECT_EQ(getList(&list), pkcs11::kOk);
        function_ = &list->functions[place];
        original = std::exchange(*function_, function);
    }
    // The function is put back while the library is still held; after the close the list may be
    // gone.
    ~ChangedModule() {
        *function_ = original;
        platform::CloseLibrary(library_);
    }
    // The replacement is a plain function and can carry no state, so it finds the real one here.
    // Hence only one ChangedModule can be in use at a time.
    static inline void* original = nullptr;

private:
    void* library_;
    void** function_;
};

TEST_F(Pkcs11TokenTest, AnAttributeThatIsNotThereHidesNoKey) {
    // Static, because a lambda that becomes a function pointer cannot capture.
    static pkcs11::AttributeType missing;
    const auto getValue = +[](pkcs11::Handle session, pkcs11::Handle object,
                              pkcs11::Attribute* attribute, pkcs11::Ulong count) {
        if (attribute->type == missing) {
            // PKCS#11 reports an absent attribute in two ways at once, by this length and by the
            // result, and the replacement does both.
            attribute->length = pkcs11::kNoValue;
            return pkcs11::kAttributeTypeInvalid;
        }
        return reinterpret_cast<decltype(pkcs11::Functions::C_GetAttributeValue.call)>(
            ChangedModule::original)(session, object, attribute, count);
    };
    // Place 24 of the PKCS#11 list is C_GetAttributeValue. Another number would put this function
    // where calls with other arguments arrive.
    const ChangedModule module(reinterpret_cast<void*>(getValue), 24);
    using enum pkcs11::AttributeType;
    const std::pair<pkcs11::AttributeType, std::size_t> cases[] = {
        {Label, 2}, {Value, 2}, {EcPoint, 1}};  // without its point, only the curve's key is lost
    for (const auto& [type, count] : cases) {
        missing = type;
        Pkcs11Token token;
        EXPECT_EQ(token.Enumerate(SoftToken::ModulePath(), SoftToken::kPin), 0)
            << token.LastErrorText();
        EXPECT_EQ(token.Results().size(), count);
    }
}

TEST_F(Pkcs11TokenTest, MakesUsesAndDeletesAPair) {
    using pkcs11::kRsaPkcs;
    Pkcs11Token token;
    const char* reply = nullptr;
    ASSERT_EQ(Open(token, texts_["rsa"]), 0);
    // The id is set before the pair is made, as it is to apply to the new keys.
    ASSERT_EQ(token.ConfigText("KeyId=0A", reply), 0);
    ASSERT_EQ(token.GenerateKeyPair(pkcs11::kRsaKeyPairGeneration), 0) << token.LastErrorText();
    // The new pair is at index 1. No length was set before, so 1024 bits is what it gets by
    // default.
    EXPECT_EQ(token.Results().at(1)->GetKeyBits(), 1024);

    token.SetCurrentKey(1);
    ByteString sealed, opened, signature;
    // The text is exactly sixteen bytes, a valid length for an AES key, so the same ciphertext can
    // be unwrapped as one below.
    ASSERT_EQ(token.Encrypt(kRsaPkcs, "sixteen byte key", sealed), 0);
    ASSERT_EQ(token.Decrypt(kRsaPkcs, sealed.View(), opened), 0);
    EXPECT_EQ(opened.View(), "sixteen byte key");
    constexpr pkcs11::Ulong kAesKey = 0x1F, kAesKeyGeneration = 0x1080;
    EXPECT_EQ(token.UnwrapKey(kRsaPkcs, sealed.View(), pkcs11::kSecretKeyClass, kAesKey), 0);
    // The length is in bytes: 16 of them make a key of 128 bits.
    ASSERT_EQ(token.ConfigText("KeyLength=16", reply), 0);
    EXPECT_EQ(token.GenerateKey(kAesKeyGeneration), 0) << token.LastErrorText();
    ASSERT_EQ(token.Sign(0x40, "data", signature), 0);
    EXPECT_EQ(token.Verify(0x40, "data", signature.View()), 0);
    // One changed letter is enough for the module to refuse the signature.
    EXPECT_EQ(token.Verify(0x40, "date", signature.View()), 900);
    EXPECT_STREQ(token.LastErrorText(), "The supplied signature is invalid.");

    EXPECT_EQ(token.DeleteKeyPair(1), 0);
    // The device is searched again, so the count shows what is left on it and not just in the
    // list. The AES keys made above are not listed.
    ASSERT_EQ(token.FindKeys(), 0);
    EXPECT_EQ(token.Results().size(), 2u);
}

}  // namespace
