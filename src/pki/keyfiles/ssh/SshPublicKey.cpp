/*
 * Reads and writes public keys around one form, the SSH blob, which is a type name followed by the
 * fields of that type. The OpenSSH line and the SSH2 file wrap the blob in base64, and a key's
 * fingerprint is a digest of it, so all three start from WriteSshKeyBlob. When a line is read, the
 * name inside the blob decides the type; the name in front of the base64 is skipped without a
 * comparison.
 */
#include "pki/keyfiles/ssh/SshPublicKey.h"

#include "crypto/symmetric/hash/HashObject.h"
#include "pki/keyfiles/KeyCompletion.h"
#include "pki/keyfiles/Pem.h"
#include "pki/keyfiles/ssh/SshKeyFields.h"

namespace {

int WriteSsh2File(std::string_view blob, int lineLength, std::optional<std::string_view> comment,
                  ByteString& out) {
    ByteString header;
    if (comment && !comment->empty()) {
        RETURN_IF_ERROR(header.Assign("Comment: "));
        RETURN_IF_ERROR(AppendCommentLine(*comment, header));
        // From here on the comment is a view into the header, which is therefore declared outside
        // this block and lives until the file is written.
        comment = header.View();
    }
    return WritePemWithHeaders(blob, "SSH2 PUBLIC KEY", 4, lineLength, comment, out);
}

}  // namespace

int ReadSshKeyBlob(std::string_view blob, KeyMaterial& key) {
    ByteReader packet(blob);
    const SshKeyType* type = FindSshKeyType(packet.Text());
    const int code = type == nullptr ? kKeyFileMalformed : ReadPublicFields(packet, *type, key);
    if (code != 0) {
        // ReadPublicFields may have set the kind already; without this a half-read key would pass
        // as a whole one.
        key.kind = KeyMaterial::Kind::None;
    }
    return code;
}

int WriteSshKeyBlob(const KeyMaterial& key, ByteString& out) {
    const SshKeyType* type = FindSshKeyType(key);
    if (type == nullptr) {
        // A key of no kind at all ends up here as well as an elliptic key on a curve without a
        // row, and the two get different codes.
        return key.IsEllipticCurve() ? kKeyFileOtherForm : kKeyFileMalformed;
    }
    KeyMaterial complete;
    SshKeyPacket packet;
    RETURN_IF_ERROR(CopyCompleted(key, complete));
    RETURN_IF_ERROR(packet.WriteText(type->name));
    RETURN_IF_ERROR(packet.WritePublicFields(*type, complete));
    return out.Assign(packet.View());
}

int ReadSshPublicKey(std::string_view bytes, KeyMaterial& key) {
    // A blob starts with the length of a short name.
    if (bytes.starts_with('\0')) {
        // "ssh-rsa" has 7 letters, so its blob begins with the bytes 0, 0, 0, 7, which no line of
        // text does.
        return ReadSshKeyBlob(bytes, key);
    }
    // Whatever no other format took comes here, private keys too.
    const std::string_view line = bytes.substr(0, bytes.find('\0'));
    constexpr std::string_view kBlanks = " \t\r\n";
    const std::size_t name = line.find_first_not_of(kBlanks);
    // In "ssh-rsa AAAA me" the name starts at 0, the blank after it is at 7 and the base64 starts
    // at 8 and ends before 12. A line with a single word finds no blank, and npos carries through
    // both searches to the test below.
    const std::size_t start = line.find_first_not_of(kBlanks, line.find_first_of(kBlanks, name));
    if (start == std::string_view::npos) {
        return kKeyFileMalformed;
    }
    SecretString blob;
    RETURN_IF_ERROR(blob.Assign(line.substr(start, line.find_first_of(" \t", start) - start)));
    RETURN_IF_ERROR(blob.Base64DecodeInPlace(false));
    return ReadSshKeyBlob(blob.View(), key);
}

int WriteSshPublicKey(const KeyMaterial& key, SshPublicKeyForm form, int lineLength,
                      std::optional<std::string_view> comment, ByteString& out) {
    ByteString blob;
    RETURN_IF_ERROR(WriteSshKeyBlob(key, blob));
    if (form == SshPublicKeyForm::Ssh2File) {
        return WriteSsh2File(blob.View(), lineLength, comment, out);
    }
    // The lookup can't give null here, because WriteSshKeyBlob has already succeeded with the same
    // key. Without a comment the line still ends in a blank.
    RETURN_IF_ERROR(out.Assign(FindSshKeyType(key)->name));
    RETURN_IF_ERROR(out.AppendChar(' '));
    RETURN_IF_ERROR(out.AppendBase64(blob.Data(), blob.Length()));
    RETURN_IF_ERROR(out.AppendChar(' '));
    return AppendCommentLine(comment.value_or(""), out);
}

int SshFingerprint(const KeyMaterial& key, ByteString& out, std::string_view hashName) {
    out.Clear();
    if (key.kind == KeyMaterial::Kind::None) {
        return 0;
    }
    // This comes before the blob is written, since WriteSshKeyBlob would answer with another code
    // for a curve without a type. It also precedes the test of the hash name, so such a key fails
    // with any name.
    if (FindSshKeyType(key) == nullptr) {
        return kKeyFileMalformed;
    }
    if (hashName != "MD5" && hashName != "SHA1" && hashName != "SHA256") {
        return 0;
    }
    ByteString blob;
    RETURN_IF_ERROR(WriteSshKeyBlob(key, blob));
    return SshBlobFingerprint(blob.View(), out, hashName);
}

int SshBlobFingerprint(std::string_view blob, ByteString& out, std::string_view hashName) {
    out.Clear();
    ByteString digest;
    RETURN_IF_ERROR(HashBufferByName(blob.data(), std::ssize(blob), hashName, digest));
    for (const char& byte : digest.View()) {
        // The output is empty only before the first byte, so no colon leads: 0x0A and 0x1B give
        // "0a", then ":" and "1b". This relies on the Clear above.
        RETURN_IF_ERROR(out.Append(out.IsEmpty() ? "" : ":"));
        RETURN_IF_ERROR(out.AppendHexLower(&byte, 1));
    }
    return 0;
}
