/*
 * Reads and writes PuTTY private key files of version 2, text files with a public blob, a private
 * blob and a MAC. Reading collects the header lines into a PuttyFile, learns the kind of key from
 * the public blob, and then decrypts and parses the private blob. Writing fills the same struct
 * and turns it into text. The MAC covers the plain private blob with its padding, so writing must
 * pad, compute the MAC and encrypt in that order, and reading must decrypt before it compares.
 */
#include "pki/keyfiles/ssh/PuttyKey.h"

#include <algorithm>

#include "crypto/symmetric/ConstantTime.h"
#include "crypto/symmetric/hash/HashObject.h"
#include "crypto/symmetric/hash/HmacObject.h"
#include "pki/keyfiles/KeyCompletion.h"
#include "pki/keyfiles/PasswordCipher.h"
#include "pki/keyfiles/ssh/SshKeyFields.h"
#include "pki/keyfiles/ssh/SshPublicKey.h"
#include "runtime/text/TextHelpers.h"
#include "runtime/time/DateTime.h"

namespace {

using namespace std::string_view_literals;
using Kind = KeyMaterial::Kind;

constexpr std::string_view kFileStart = "PuTTY-User-Key-File-";
constexpr std::string_view kCipherName = "aes256-cbc";
constexpr int kBlockLength = 16;
// 48 bytes make a line of 64 base64 characters.
constexpr int kBytesPerLine = 48;

// The blobs and the MAC are owned, but the three views point into the text being read or into the
// writer's locals and tables, which must outlive the struct.
struct PuttyFile {
    std::string_view type, encryption, comment;
    SecretString publicBlob, privateBlob;
    ByteString mac;
};

// The SHA-1 digest of the prefix followed by the password. The prefix separates the uses: two
// counters for the cipher key and a fixed text for the MAC key.
int HashPassword(std::string_view prefix, std::string_view password, SecretString& digest) {
    SecretString input;
    RETURN_IF_ERROR(input.Assign(prefix));
    RETURN_IF_ERROR(input.Append(password));
    return Sha1Digest(digest, input.Data(), input.Length());
}

int RunCipher(bool encrypting, std::string_view password, SecretString& blob) {
    static constexpr char kZeroIv[kBlockLength] = {};
    SecretString key, second;
    // Room for both digests, 40 bytes, so that appending the second need not move the first.
    RETURN_IF_ERROR(key.Reserve(64));
    // The sv suffix keeps the NULs. As a plain literal the prefix would end at the first one and
    // be empty.
    RETURN_IF_ERROR(HashPassword("\0\0\0\0"sv, password, key));
    RETURN_IF_ERROR(HashPassword("\0\0\0\1"sv, password, second));
    RETURN_IF_ERROR(key.AppendString(second));
    // AES-256 takes 32 bytes: all 20 of the first digest and 12 of the second.
    const KeyedCipher cipher{
        CipherId::Aes, CipherMode::Cbc, key.View().substr(0, 32), {kZeroIv, sizeof kZeroIv}};
    // Works in place and without cipher padding, so a blob to be encrypted must already fill whole
    // blocks.
    return encrypting ? cipher.Encrypt(blob.View(), CipherPadding::None, blob)
                      : cipher.Decrypt(blob.View(), blob);
}

// Over the plain private blob, with its padding.
int ComputeMac(const PuttyFile& file, std::string_view password, ByteString& mac) {
    SshKeyPacket input;
    // Each text goes in with its length, so a character can't move from one field to the next
    // without changing the MAC. The type, the encryption and the comment must be set before this
    // is called.
    for (const std::string_view text :
         {file.type, file.encryption, file.comment, file.publicBlob.View()}) {
        RETURN_IF_ERROR(input.WriteText(text));
    }
    RETURN_IF_ERROR(input.WriteByteString(file.privateBlob));  // last: nothing moves it any more
    SecretString key;
    // With an empty password the key is the digest of the fixed text alone, so plain files get a
    // MAC too.
    RETURN_IF_ERROR(HashPassword("putty-private-key-file-mac-key", password, key));
    HmacObject hmac;
    hmac.Init(FindHashAlgorithmId("SHA1"), key.Data(), key.Length());
    return hmac.Compute(input.Data(), input.Length(), mac);
}

// --- Reading ---

// Decodes what stands before the next header, and leaves `rest` at that header.
int TakeBlob(std::string_view& rest, std::string_view nextHeader, SecretString& blob) {
    // The name of the next header marks the end of the blob; the line count in front of it is not
    // used.
    const std::size_t end = rest.find(nextHeader);
    if (end == std::string_view::npos) {
        return kKeyFileMalformed;
    }
    RETURN_IF_ERROR(blob.Replace(rest.substr(0, end)));
    rest.remove_prefix(end);
    return blob.Base64DecodeInPlace(false);
}

int TakeLine(std::string_view& rest, PuttyFile& file) {
    std::string_view line = TakeUntil(rest, '\n');
    line.remove_suffix(line.ends_with('\r') ? 1 : 0);
    // A line without a colon becomes a name with an empty value. The limits here and below keep
    // substr from being asked for a position behind the end, which would throw.
    const std::size_t colon = std::min(line.find(':'), line.size());
    const std::string_view name = Trimmed(line.substr(0, colon));
    const std::string_view value = line.substr(std::min(colon + 1, line.size()));
    if (name == "Encryption") {
        file.encryption = Trimmed(value);
    } else if (name == "Comment") {
        // Just the one blank after the colon is dropped. Trimming more would change the text under
        // the MAC, and a correct password would be refused.
        file.comment = value.substr(value.starts_with(' ') ? 1 : 0);  // the MAC covers its blanks
    } else if (name == "Public-Lines") {
        return TakeBlob(rest, "Private-Lines", file.publicBlob);
    } else if (name == "Private-Lines") {
        return TakeBlob(rest, "Private-MAC", file.privateBlob);
    } else if (name == "Private-MAC") {
        ByteString digits;
        RETURN_IF_ERROR(digits.Assign(Trimmed(value)));
        return file.mac.AppendHexDecoded(digits.Data());
    }
    // Other headers are passed over, the first line of the file among them.
    return 0;
}

// Returns the code for a wrong password, unless storing the message fails first.
int RefusePassword(ByteString& message) {
    RETURN_IF_ERROR(message.AssignStr(kWrongPuttyPassword.text));
    return kWrongPuttyPassword.code;
}

int DecryptPrivateBlob(PuttyFile& file, std::string_view password, ByteString& message) {
    if (EqualsNoCase(file.encryption, "none")) {
        return 0;
    }
    if (!EqualsNoCase(file.encryption, kCipherName) ||
        RunCipher(false, password, file.privateBlob) != 0) {
        return kKeyFileMalformed;
    }
    ByteString mac;
    RETURN_IF_ERROR(ComputeMac(file, password, mac));
    // The lengths are compared first, so the comparison doesn't run past the end of a shorter MAC
    // from the file. It takes the same time wherever the first difference lies.
    return mac.Length() == file.mac.Length() &&
                   EqualConstantTime(mac.Data(), file.mac.Data(), mac.View().size())
               ? 0
               : RefusePassword(message);
}

int ReadEdwardsSecret(ByteReader& blob, EcKeyParts& parts) {
    SecretString& octets = parts.PrivateOctets;
    RETURN_IF_ERROR(ReadKeyParts(blob, {&octets}));
    // Older versions wrote a little-endian number, without the zeros at its end.
    const int length = CurveKeyLength(parts.curveId);
    // A secret of 31 bytes for a 32-byte curve is lengthened at its end to 32; a longer one than
    // the curve allows is refused.
    return octets.Length() > length ? kKeyFileMalformed : octets.Resize(length);
}

int ReadPrivateBlob(std::string_view bytes, KeyMaterial& key) {
    ByteReader blob(bytes);
    // The kind was set from the public blob, as the private one doesn't name it. Padding behind
    // the last part is left unread.
    switch (key.kind) {
        case Kind::Rsa:
            return ReadKeyParts(blob, {&key.rsa.D, &key.rsa.P, &key.rsa.Q, &key.rsa.InverseQ});
        case Kind::Dsa:
            return ReadKeyParts(blob, {&key.dsa.X});
        case Kind::PrimeCurve:
            return ReadKeyParts(blob, {&key.ec.D});
        default:
            return ReadEdwardsSecret(blob, key.okp);
    }
}

// --- Writing ---

int WritePrivateBlob(const KeyMaterial& key, SecretString& out) {
    SshKeyPacket blob;
    RETURN_IF_ERROR(blob.Reserve(RoomForKey(key)));
    if (key.kind == Kind::Rsa) {
        RETURN_IF_ERROR(blob.WriteMpints({&key.rsa.D, &key.rsa.P, &key.rsa.Q, &key.rsa.InverseQ}));
    } else if (key.kind == Kind::OctetCurve) {
        // Written as a string of bytes, not as a number, so that zeros at either end survive.
        RETURN_IF_ERROR(blob.WriteByteString(key.okp.PrivateOctets));
    } else {
        RETURN_IF_ERROR(blob.WriteMpints({key.kind == Kind::Dsa ? &key.dsa.X : &key.ec.D}));
    }
    // The spare block lets PadPrivateBlob append its bytes, at most 15, without moving the secret.
    RETURN_IF_ERROR(out.Reserve(blob.Length() + kBlockLength));
    return out.Assign(blob.View());
}

// The padding is the start of the blob's own digest, whose 20 bytes are more than the 15 that can
// be needed. A blob of 100 bytes gets 12; one of 96 gets none, because of the outer remainder.
int PadPrivateBlob(SecretString& blob) {
    SecretString digest;
    RETURN_IF_ERROR(Sha1Digest(digest, blob.Data(), blob.Length()));
    return blob.Append(digest.Data(), (kBlockLength - blob.Length() % kBlockLength) % kBlockLength);
}

// Takes the key's own comment if it yields any text, else the prefix of the type followed by
// today's date.
int MakeComment(const SshKeyType& type, const KeyMaterial& key, ByteString& comment) {
    RETURN_IF_ERROR(AppendCommentLine(key.GetAttribute("Comment"), comment));
    if (!comment.IsEmpty()) {
        return 0;
    }
    ByteString date;
    RETURN_IF_ERROR(FormatDateOffsetDays(0, "yyyyMMdd", date));
    RETURN_IF_ERROR(comment.Assign(type.commentPrefix));
    return comment.AppendString(date);
}

int AppendHeader(std::string_view start, std::string_view value, ByteString& out) {
    RETURN_IF_ERROR(out.Append(start));
    RETURN_IF_ERROR(out.Append(value));
    return out.Append("\r\n");
}

int AppendBlob(std::string_view start, const ByteString& blob, ByteString& out) {
    ByteString lineCount;
    // Rounds up: 100 bytes give 147 / 48 = 3 lines, of 48, 48 and 4 bytes.
    RETURN_IF_ERROR(lineCount.AppendInt((blob.Length() + kBytesPerLine - 1) / kBytesPerLine));
    RETURN_IF_ERROR(AppendHeader(start, lineCount.View(), out));
    RETURN_IF_ERROR(out.AppendBase64(blob.Data(), blob.Length(), true));
    return out.Append("\r\n");
}

int WriteFile(PuttyFile& file, SecretString& out) {
    out.Wipe();
    RETURN_IF_ERROR(
        out.Reserve(2 * (std::int64_t{file.publicBlob.Length()} + file.privateBlob.Length()) +
                    std::ssize(file.comment) + 256));
    RETURN_IF_ERROR(AppendHeader("PuTTY-User-Key-File-2: ", file.type, out));
    RETURN_IF_ERROR(AppendHeader("Encryption: ", file.encryption, out));
    RETURN_IF_ERROR(AppendHeader("Comment: ", file.comment, out));
    RETURN_IF_ERROR(AppendBlob("Public-Lines: ", file.publicBlob, out));
    RETURN_IF_ERROR(AppendBlob("Private-Lines: ", file.privateBlob, out));
    // Overwrites the binary MAC with its digits, so `file` can't be compared or written again
    // afterwards.
    RETURN_IF_ERROR(file.mac.HexEncodeInPlace(true));
    return AppendHeader("Private-MAC: ", file.mac.View(), out);
}

}  // namespace

int ReadPuttyKey(KeyMaterial& key, std::string_view text, std::string_view password,
                 ByteString& message) {
    // The cast matters where char is signed: bytes from 0x80 up would be negative there and be
    // skipped as blanks.
    while (!text.empty() && static_cast<unsigned char>(text.front()) <= ' ') {
        text.remove_prefix(1);
    }
    if (!text.starts_with(kFileStart)) {
        return kKeyFileOtherForm;
    }
    if (text.find("\nKey-Derivation:") != std::string_view::npos) {
        return kKeyFileMalformed;  // encrypted as version 3 does it: no password would help
    }
    PuttyFile file;
    // Stops at the MAC and ignores what follows it. After a blob the text stands at the next
    // header, which the next turn reads.
    while (!text.empty() && file.mac.IsEmpty()) {
        RETURN_IF_ERROR(TakeLine(text, file));
    }
    if (file.privateBlob.IsEmpty() || ReadSshKeyBlob(file.publicBlob.View(), key) != 0) {
        return kKeyFileMalformed;
    }
    // The type for the MAC is the name in the table for the key just read, not the text of the
    // file's first line.
    file.type = FindSshKeyType(key)->name;
    RETURN_IF_ERROR(DecryptPrivateBlob(file, password, message));
    if (ReadPrivateBlob(file.privateBlob.View(), key) != 0) {
        return RefusePassword(message);
    }
    return CompleteReadKey(key) == 0 ? 0 : kKeyFileMalformed;
}

int WritePuttyKey(const KeyMaterial& key, std::string_view password, SecretString& out) {
    KeyMaterial complete;
    const SshKeyType* type = nullptr;
    ByteString comment;
    RETURN_IF_ERROR(PrepareSshPrivateKey(key, complete, type));
    RETURN_IF_ERROR(MakeComment(*type, key, comment));
    PuttyFile file;
    file.type = type->name;
    file.encryption = password.empty() ? "none" : kCipherName;
    file.comment = comment.View();
    RETURN_IF_ERROR(WriteSshKeyBlob(complete, file.publicBlob));
    RETURN_IF_ERROR(WritePrivateBlob(complete, file.privateBlob));
    // An unencrypted blob stays unpadded, and the MAC then covers it as it is.
    if (!password.empty()) {
        RETURN_IF_ERROR(PadPrivateBlob(file.privateBlob));
    }
    // Must stand between the padding and the encryption, since DecryptPrivateBlob recomputes the
    // MAC from the decrypted blob with its padding.
    RETURN_IF_ERROR(ComputeMac(file, password, file.mac));
    if (!password.empty()) {
        RETURN_IF_ERROR(RunCipher(true, password, file.privateBlob));
    }
    return WriteFile(file, out);
}
