/*
 * Finds the format of some content by trying readers from two tables. Recognise looks for PEM
 * blocks first, unless the content is a single ASN.1 sequence, and otherwise goes through the
 * other formats, after decoding if the content is base64. All readers share one signature: a
 * Reading gives them bytes and password and takes their entries and message. Blocks that can't be
 * read only leave flags and a note, which ReadBlocks judges after the last one. Certificates and
 * private keys from the same text end up in one container.
 */
#include "pki/keyfiles/StoreRecogniser.h"

#include <algorithm>

#include "pki/asn1/DerReader.h"
#include "pki/keyfiles/Jwk.h"
#include "pki/keyfiles/KeyCompletion.h"
#include "pki/keyfiles/TraditionalKeys.h"
#include "pki/keyfiles/XmlKeys.h"
#include "pki/keyfiles/pkcs/Pkcs8.h"
#include "pki/keyfiles/ssh/OpenSshKey.h"
#include "pki/keyfiles/ssh/PuttyKey.h"
#include "pki/keyfiles/ssh/Ssh2PrivateKey.h"
#include "pki/keyfiles/ssh/SshPublicKey.h"
#include "pki/stores/token/SecurityKeyText.h"
#include "runtime/codec/Base64.h"
#include "runtime/text/TextHelpers.h"

namespace {

using Reading = StoreRecogniser::Reading;
using Reader = int (*)(const Reading& in);
using Kind = KeyMaterial::Kind;

// --- The readers. One that fails adds no entry. ---

int ReadCertificate(const Reading& in) {
    CertificatePtr certificate;
    RETURN_IF_ERROR(X509Certificate::ParseBytes(in.bytes, certificate));
    in.entries.emplace_back(std::move(certificate));
    return 0;
}

int ReadCollection(const Reading& in) {
    auto collection = std::make_shared<Pkcs7Collection>();
    RETURN_IF_ERROR(collection->Read(in.bytes));
    in.entries.emplace_back(std::move(collection));
    return 0;
}

int ReadContainer(const Reading& in) {
    auto container = std::make_shared<Pkcs12Container>();
    const int code = container->Load(in.bytes, in.password);
    // The message matters as much as the code: it makes ReadOtherFormats stop here, and marks a
    // PEM block as locked. Other failures leave it empty, so that the next format gets its turn.
    if (code == kKeyBagUnreadable) {
        RETURN_IF_ERROR(in.message.AssignStr(kWrongStorePassword.text));
        return kWrongStorePassword.code;
    }
    RETURN_IF_ERROR(code);
    in.entries.emplace_back(std::move(container));
    return 0;
}

int ReadXml(const Reading& in) {
    // Collected apart from the entries, so that a document that fails halfway adds none. Its
    // certificates come before its keys.
    std::vector<CertificatePtr> certificates;
    std::vector<KeyPtr> keys;
    RETURN_IF_ERROR(ReadXmlKeys(in.bytes, certificates, keys));
    for (const CertificatePtr& certificate : certificates) {
        in.entries.emplace_back(certificate);
    }
    for (const KeyPtr& key : keys) {
        in.entries.emplace_back(key);
    }
    return 0;
}

// Turns a function that fills a key into a Reader for the tables. As the function is a template
// argument, each instance is a plain function pointer. The key becomes an entry only after it was
// both read and completed.
template <int (*kRead)(const Reading& in, KeyMaterial& key)>
int ReadKey(const Reading& in) {
    auto key = std::make_shared<KeyMaterial>();
    RETURN_IF_ERROR(kRead(in, *key));
    RETURN_IF_ERROR(CompleteReadKey(*key));
    in.entries.emplace_back(std::move(key));
    return 0;
}

// Serves the formats that hold just one kind of key: sets the kind, then reads into the member
// that belongs to it.
template <Kind kKind, auto kParts, auto kRead>
int KeyParts(const Reading& in, KeyMaterial& key) {
    key.kind = kKind;
    return kRead(in.bytes, key.*kParts);
}
constexpr auto RsaPrivate = KeyParts<Kind::Rsa, &KeyMaterial::rsa, ReadRsaPrivateKey>;
constexpr auto RsaPublic = KeyParts<Kind::Rsa, &KeyMaterial::rsa, ReadRsaPublicKey>;
constexpr auto DsaPrivate = KeyParts<Kind::Dsa, &KeyMaterial::dsa, ReadDsaPrivateKey>;
constexpr auto DsaPublic = KeyParts<Kind::Dsa, &KeyMaterial::dsa, ReadDsaPublicKey>;
constexpr auto EcPrivate = KeyParts<Kind::PrimeCurve, &KeyMaterial::ec, ReadEcPrivateKey>;

int Pkcs8(const Reading& in, KeyMaterial& key) {
    return ReadPkcs8(key, in.bytes, false, nullptr);
}
int EncryptedPkcs8(const Reading& in, KeyMaterial& key) {
    return ReadPkcs8(key, in.bytes, false, &in.password);
}
int PublicInfo(const Reading& in, KeyMaterial& key) {
    return ReadPublicKeyInfo(in.bytes, key);
}
int OpenSsh(const Reading& in, KeyMaterial& key) {
    return ReadOpenSshPrivateKey(key, in.bytes, in.password);
}
int Ssh2Private(const Reading& in, KeyMaterial& key) {
    return ReadSsh2PrivateKey(key, in.bytes, in.password);
}
int SshPublic(const Reading& in, KeyMaterial& key) {
    return ReadSshPublicKey(in.bytes, key);
}
int Putty(const Reading& in, KeyMaterial& key) {
    // This reader gets the message too, so that it can report a wrong password itself and end the
    // search.
    return ReadPuttyKey(key, in.bytes, in.password.Text(), in.message);
}
int Jwk(const Reading& in, KeyMaterial& key) {
    return ReadJwk(key, in.bytes);
}

// --- The formats ---

constexpr StoreTypePair kPem{StoreType::PemFile, StoreType::PemBlob};
constexpr StoreTypePair kP7b{StoreType::P7bFile, StoreType::P7bBlob};
constexpr StoreTypePair kPfx{StoreType::PfxFile, StoreType::PfxBlob};

// Roles decide whether a text is joined: that takes at least one certificate block and one private
// key block that could be read. Entries of role Alone don't bring it about, but JoinEntries then
// takes in their certificates and private keys as well.
enum class Role {
    Alone,
    Certificate,
    PrivateKey,      // joins the certificates of the same text
    TraditionalKey,  // so too, and its headers may name a cipher
};

// Rows leave out what has a default. The tag shown in the trace is the row's own tag unless
// another one is given.
struct PemFormat {
    std::string_view tag;
    Reader read;
    Role role = Role::Alone;
    std::string_view name = "KeyStore";
    StoreTypePair types = kPem;
    std::string_view tagInTrace = tag;
};
// Looked up by the exact tag, and no tag stands here twice, so the order of the rows has no
// effect.
constexpr PemFormat kPemFormats[] = {
    {"CERTIFICATE", ReadCertificate, Role::Certificate, "X509 certificate"},
    {"X509 CERTIFICATE", ReadCertificate, Role::Certificate, "X509 certificate"},
    {"TRUSTED CERTIFICATE", ReadCertificate, Role::Certificate, "X509 certificate"},
    {"PKCS7", ReadCollection, Role::Alone, "P7B certificate", kP7b},
    {"PKCS12", ReadContainer, Role::Alone, "PFX certificate", kPfx},  // GnuTLS writes them so
    {"PRIVATE KEY", ReadKey<Pkcs8>, Role::PrivateKey},
    {.tag = "ENCRYPTED PRIVATE KEY",
     .read = ReadKey<EncryptedPkcs8>,
     .role = Role::PrivateKey,
     .tagInTrace = "PRIVATE KEY"},
    {"RSA PRIVATE KEY", ReadKey<RsaPrivate>, Role::TraditionalKey},
    {"DSA PRIVATE KEY", ReadKey<DsaPrivate>, Role::TraditionalKey},
    {"EC PRIVATE KEY", ReadKey<EcPrivate>, Role::TraditionalKey},
    {"PUBLIC KEY", ReadKey<PublicInfo>},
    {"RSA PUBLIC KEY", ReadKey<RsaPublic>},
    {"DSA PUBLIC KEY", ReadKey<DsaPublic>},
    {"OPENSSH PRIVATE KEY", ReadKey<OpenSsh>},
    {"SSH2 ENCRYPTED PRIVATE KEY", ReadKey<Ssh2Private>},
    {"SSH2 PUBLIC KEY", ReadKey<SshPublic>},
};

// Where the content is one ASN.1 sequence, only the rows marked as DER are read.
struct OtherFormat {
    bool isDer;
    std::string_view name;
    Reader read;
    StoreTypePair types;
};
constexpr OtherFormat kOtherFormats[] = {
    // in the order in which they are tried
    {true, "PFX certificate", ReadContainer, kPfx},
    {true, "X509 certificate", ReadCertificate, kPem},
    {true, "P7B certificate", ReadCollection, kP7b},
    {false, "XML", ReadXml, {StoreType::XmlFile, StoreType::XmlBlob}},
    {false, "PPK", ReadKey<Putty>, {StoreType::PpkFile, StoreType::PpkBlob}},
    {false, "JWK", ReadKey<Jwk>, {StoreType::JwkFile, StoreType::JwkBlob}},
    {false,
     "Openssh public key",
     ReadKey<SshPublic>,
     {StoreType::SshPublicKeyFile, StoreType::SshPublicKeyBlob}},
};

std::string_view Outcome(int code) {
    return code == 0 ? "Successfully parsed " : "Failed to parse ";
}

// No text is sought inside such content: any field of a certificate could hide another one.
bool IsOneSequence(std::string_view bytes) {
    // Both tests are needed: the first byte alone could also start ordinary text, as it is the
    // digit 0, and bytes behind the element mean that the content is more than one structure.
    return bytes.starts_with(static_cast<char>(DerTag::kSequence)) && IsSingleBerElement(bytes);
}

// PKCS #8, PKCS #1 and SEC 1 all start with a version, and only PKCS #8 doesn't go on with the key.
bool IsPrivateKey(std::string_view der) {
    DerReader fields;
    std::int32_t version = 0;
    // Only the start is looked at. A certificate fails, because its outer sequence opens with
    // another sequence and not with a number; a PKCS #12 file fails with its version 3.
    return DerReader(der).Enter(DerTag::kSequence, fields) == 0 &&
           fields.ReadInteger(version) == 0 && (version == 0 || version == 1);
}

}  // namespace

// Without a trace this does nothing and succeeds, so callers needn't ask whether there is one.
int AppendTraceLine(ByteString* trace, std::initializer_list<std::string_view> pieces) {
    if (trace == nullptr) {
        return 0;
    }
    for (const std::string_view piece : pieces) {
        RETURN_IF_ERROR(trace->Append(piece));
    }
    return trace->Append("\r\n");
}

int StoreRecogniser::Fail(const Failure& failure) {
    RETURN_IF_ERROR(message_.AssignStr(failure.text));
    return failure.code;
}

int StoreRecogniser::Recognise(std::string_view content) {
    std::deque<PemBlock> blocks;
    ByteString pemError;
    // The -1 stands for "no blocks", as ParsePemBlocks would report it, and leads on to the other
    // formats.
    const int code = IsOneSequence(content) ? -1 : ParsePemBlocks(content, blocks, pemError);
    if (code == 0 || code == kOutOfMemory.code) {
        return code == 0 ? ReadBlocks(blocks, content) : code;
    }
    if (!IsBase64Content(content)) {
        return ReadOtherFormats(content);
    }
    SecretString decoded;
    // The decoded bytes may be a private key, hence the SecretString. They are tried against the
    // other formats only and not searched for PEM blocks.
    RETURN_IF_ERROR(decoded.Assign(content));
    RETURN_IF_ERROR(decoded.Base64DecodeInPlace(false));
    return ReadOtherFormats(decoded.View());
}

int StoreRecogniser::ReadBlocks(std::deque<PemBlock>& blocks, std::string_view content) {
    RETURN_IF_ERROR(AppendTraceLine(trace_, {"Parsed PEM input data successfully."}));
    for (PemBlock& block : blocks) {
        RETURN_IF_ERROR(AppendTraceLine(trace_, {"PEM tag: ", block.tag}));
        // Such a key is read from the whole content and not from its block. The loop ends here,
        // and blocks behind it aren't read.
        if (block.tag == kSecurityKeyTag) {
            return ReadSecurityKey(content);
        }
        // A block that can't be read doesn't end the loop; just lack of memory does.
        RETURN_IF_ERROR(ReadBlock(block));
    }
    // Whoever gives no password may want just the certificates.
    const bool hasCertificate = std::any_of(
        entries_.begin(), entries_.end(), [](auto& entry) { return entry.CertificateCount() > 0; });
    // A certificate with an encrypted key opens without a password and yields the certificate.
    // With a wrong password the same text fails, since whoever gives one expects the key.
    if (hasLockedKey_ && !(password_.Text().empty() && hasCertificate)) {
        return Fail(kWrongStorePassword);
    }
    if (hasCertificateBlock_ && hasPrivateKeyBlock_) {
        JoinEntries();
    }
    // Some private key was seen but nothing could be read, so the message names its form, which
    // says more than that the store wasn't recognised.
    if (entries_.empty() && !unreadKey_.empty()) {
        RETURN_IF_ERROR(
            message_.Assign("The certificate store could not be opened: its key could "
                            "not be read (" +
                            unreadKey_ + ")."));
        return kKeyFileRefused;
    }
    return entries_.empty() ? Fail(kStoreNotRecognised) : 0;
}

// Its first line lies outside the block, so the content is this one key and nothing else.
int StoreRecogniser::ReadSecurityKey(std::string_view content) {
    CertificatePtr certificate;
    KeyPtr key;
    RETURN_IF_ERROR(ReadSecurityKeyText(content, certificate, key));
    // Replaces whatever earlier blocks have added.
    entries_ = {StoreEntry(std::move(certificate), std::move(key))};
    types_ = {StoreType::SecurityKey, StoreType::SecurityKey};
    return AppendTraceLine(trace_,
                           {"Successfully parsed PEM(SECURITY KEY) as PKCS#11 Certificate."});
}

int StoreRecogniser::ReadBlock(PemBlock& block) {
    const auto* format = std::find_if(std::begin(kPemFormats), std::end(kPemFormats),
                                      [&](const PemFormat& row) { return row.tag == block.tag; });
    if (format == std::end(kPemFormats)) {
        // An unknown tag is no failure, but if it is that of a private key, the final message can
        // name it.
        NoteUnreadKey(block);
        return AppendTraceLine(trace_, {"Unknown PEM tag (", block.tag, ") was ignored."});
    }
    // Only the traditional formats carry their cipher in the headers, so their body has to be
    // decrypted before the reader sees it. If that fails, the reader isn't called and the code
    // takes the same way as a failed reading.
    int code = format->role == Role::TraditionalKey ? DecryptPemBody(block, password_) : 0;
    if (code == 0) {
        code = format->read({block.body.View(), password_, entries_, message_});
    }
    // Only a wrong password brings a message here, and it may turn out not to matter.
    const bool isLocked = password_.TakeDecrypted() || !message_.IsEmpty();
    // What the message had to say is in `isLocked` by now. Left in place, it would make the next
    // block count as locked too.
    message_.Clear();
    RETURN_IF_ERROR(AppendTraceLine(
        trace_, {Outcome(code), "PEM(", format->tagInTrace, ") as ", format->name, "."}));
    if (code != 0) {
        NoteUnreadKey(block);
        hasLockedKey_ |= isLocked;
        // Anything but lack of memory is forgiven here; ReadBlocks decides at the end by the flag
        // and the note.
        return code == kOutOfMemory.code ? code : 0;
    }
    // Only blocks that were read get this far, so the last of them gives the type unless
    // JoinEntries sets it.
    types_ = format->types;
    hasCertificateBlock_ |= format->role == Role::Certificate;
    hasPrivateKeyBlock_ |= format->role == Role::PrivateKey || format->role == Role::TraditionalKey;
    return 0;
}

void StoreRecogniser::NoteUnreadKey(const PemBlock& block) {
    constexpr std::string_view kCipherHeader = "DEK-Info:";
    if (!block.tag.ends_with("PRIVATE KEY")) {
        return;
    }
    // A later unread key replaces the note on an earlier one. With the header "DEK-Info:
    // AES-256-CBC,00FF", an "RSA PRIVATE KEY" is noted as "RSA PRIVATE KEY under AES-256-CBC"; the
    // IV behind the comma is left out.
    unreadKey_ = block.tag;
    const std::string_view headers = block.headers.View();
    if (const std::size_t start = headers.find(kCipherHeader); start != headers.npos) {
        std::string_view cipher = headers.substr(start + kCipherHeader.size());
        unreadKey_.append(" under ").append(Trimmed(TakeUntil(cipher, ',')));
    }
}

void StoreRecogniser::JoinEntries() {
    auto container = std::make_shared<Pkcs12Container>();
    for (const StoreEntry& entry : entries_) {
        for (int i = 0; i < entry.CertificateCount(); i++) {
            container->AddCertificate(entry.CertificateAt(i), std::string(entry.FriendlyNameAt(i)));
        }
        // An entry that is just a key counts no certificates, but has to be asked once all the
        // same, hence the lower bound of 1.
        for (int i = 0; i < std::max(entry.CertificateCount(), 1); i++) {
            // For a certificate without its private key, KeyAt gives the public one, which must
            // not enter the container as a key. Blocks that hold only a public key drop out here
            // too.
            if (KeyPtr key = entry.KeyAt(i); key->HasPrivateKey()) {
                container->AddKey(std::move(key));
            }
        }
    }
    // Only after the loop, which still reads the old entries.
    entries_ = {StoreEntry(std::move(container))};
    types_ = kPem;
}

int StoreRecogniser::ReadOtherFormats(std::string_view content) {
    const bool isDer = IsOneSequence(content);
    for (const OtherFormat& format : kOtherFormats) {
        // One ASN.1 sequence is never given to the text readers. The other way round, content that
        // isn't one still goes through the DER readers first.
        const int code = isDer && !format.isDer
                             ? kKeyFileOtherForm
                             : format.read({content, password_, entries_, message_});
        RETURN_IF_ERROR(
            AppendTraceLine(trace_, {Outcome(code), format.isDer ? "binary ASN.1" : "ASCII",
                                     " input data as ", format.name, "."}));
        // A message without success means that a reader knew its format but couldn't open it, as
        // with a wrong password. Trying on would bury that under "not recognised". This relies on
        // the message being empty at the start, which StoreContents sees to.
        if (code == 0 || !message_.IsEmpty()) {
            types_ = format.types;
            return code;
        }
    }
    // A private key without armour gets a failure of its own instead of the general one.
    return Fail(isDer && IsPrivateKey(content) ? kStoreIsBareKey : kStoreNotRecognised);
}
