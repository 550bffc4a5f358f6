// What a store file, or the bytes of one, turned out to hold.
//
// Recognition is for what the host gives: it may open files and derive keys. Bytes of peers go
// straight to X509Certificate::ParseBytes, Pkcs7Collection::Read or ReadSshKeyBlob.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "pki/keyfiles/KeyFilePassword.h"
#include "pki/keyfiles/StoreEntry.h"

// The numbers are those of the hosts' store type properties.
enum class StoreType : int {
    User = 0,
    Machine = 1,
    PfxFile = 2,
    PfxBlob = 3,
    JksFile = 4,
    JksBlob = 5,
    PemFile = 6,
    PemBlob = 7,
    PublicKeyFile = 8,
    PublicKeyBlob = 9,
    SshPublicKeyBlob = 10,
    P7bFile = 11,
    P7bBlob = 12,
    SshPublicKeyFile = 13,
    PpkFile = 14,
    PpkBlob = 15,
    XmlFile = 16,
    XmlBlob = 17,
    JwkFile = 18,
    JwkBlob = 19,
    SecurityKey = 20,
    Auto = 99,
};

// The texts are borrowed, and must not lie in the contents that they are loaded into.
// Whether the text has less than 1024 bytes, and is the name of something that exists.
bool NamesStoreFile(std::string_view text);

struct StoreInput {
    std::string_view text;
    std::string_view password{};
    // Whether a text that names a file stands for that file.
    bool mayNameFile = false;
    std::int64_t iterationLimit = KeyFilePassword::kMaxIterations;  // of all its derivations
};

class StoreContents {
public:
    // Replaces the entries by those of the input, in its order; every key is complete. A PEM text
    // with a certificate and a private key becomes one container. The trace may be null; it gets
    // the file's name and the formats that were tried, never a secret.
    //
    // 271 with a message for a wrong password and for input in which nothing could be read, 280
    // with a message for the wrong password of a PuTTY file, or the code of reading the file.
    // After a failure there are no entries.
    [[nodiscard]] int Recognise(const StoreInput& input, ByteString& message, ByteString* trace);
    // The same, and keeps the password.
    [[nodiscard]] int Load(const StoreInput& input, ByteString& message, ByteString* trace);

    // Contents that are not recognised but put together: system stores, and the bytes of peers.
    void Assign(std::vector<StoreEntry> entries, StoreType type);
    void Clear() { Assign({}, StoreType::User); }
    [[nodiscard]] int CopyFrom(const StoreContents& source);

    const std::vector<StoreEntry>& Entries() const { return entries_; }
    StoreType Type() const { return type_; }
    bool IsFile() const { return !filePath_.IsEmpty(); }
    const ByteString& FilePath() const { return filePath_; }
    const SecretString& Content() const { return content_; }  // of the file, or as given
    const SecretString& Password() const { return password_; }
    // The form of a private key that the content has too and that could not be read, or empty.
    const std::string& UnreadKey() const { return unreadKey_; }

private:
    int TakeContent(const StoreInput& input, ByteString* trace);

    std::vector<StoreEntry> entries_;
    StoreType type_ = StoreType::User;
    ByteString filePath_;
    SecretString content_;
    SecretString password_;
    std::string unreadKey_;
};
