/*
 * Turns the selected certificate or key into the bytes of a format given by name. ExportStoreEntry
 * empties the result, refuses the private part of a key on a token and passes the rest to Export,
 * which looks the name up in kFormats and calls the function of Exporter found there. These
 * functions write straight into the caller's data and error text, and pass ReleasePrivateKey
 * before they write a private part. Back in ExportStoreEntry a failure wipes the bytes, and an
 * unsupported format gets its text.
 */
#include "pki/stores/StoreExport.h"

#include "pki/keyfiles/Jwk.h"
#include "pki/keyfiles/Pem.h"
#include "pki/keyfiles/TraditionalKeys.h"
#include "pki/keyfiles/XmlKeys.h"
#include "pki/keyfiles/pkcs/Pkcs12Writer.h"
#include "pki/keyfiles/pkcs/Pkcs8.h"
#include "pki/keyfiles/ssh/OpenSshKey.h"
#include "pki/keyfiles/ssh/PuttyKey.h"
#include "pki/keyfiles/ssh/SshPublicKey.h"
#include "runtime/text/TextHelpers.h"

namespace {

using Kind = KeyMaterial::Kind;

// Others say in their texts what cannot become what.
constexpr Failure kCannotExport{288, "Cannot export to PFX/PKCS#12."};
constexpr int kDefaultSshLineLength = 72;

// One export of a selection that is not empty, with a function for each format.
class Exporter {
public:
    // The order, data and error text are held by reference and password_ is a view into the order,
    // so all of them must outlive this object. A null key does no harm in here, but the format
    // functions use key_ unchecked; ExportStoreEntry calls them only when there is one.
    Exporter(const StoreSelection& selection, const ExportOrder& order, ExportedData& data,
             ByteString& errorText)
        : selection_(selection),
          certificate_(selection.GetSelected()),
          key_(selection.GetSelectedKey()),
          order_(order),
          password_(order.password.View()),
          data_(data),
          out_(data.bytes),
          errorText_(errorText) {}

    int Auto();
    int Pkcs12();
    int Pkcs7();
    int X509();
    int Xml();
    int Pkcs8();
    int Pem();
    int Pkcs1();
    int OpenSsh();
    int Ssh2PublicKey() { return SshPublicKey(SshPublicKeyForm::Ssh2File); }
    int Jwk();
    int Putty();

    int Refuse(std::string_view text) { return RefuseWith(kCannotExport.code, text); }

private:
    int RefuseWith(int code, std::string_view text) {
        RETURN_IF_ERROR(errorText_.Assign(text));
        // The note starts with its own blank and so continues the text as a second sentence. It is
        // left out when only public parts were asked for, where an unread private key explains
        // nothing.
        RETURN_IF_ERROR(
            errorText_.Append(order_.includePrivate ? selection_.MissingKeyNote() : ""));
        return code;
    }
    // The code of the writer is dropped for 288, so the caller gets a text that fits the format.
    int RefuseOnFailure(int result, std::string_view text) {
        return result == 0 ? 0 : Refuse(text);
    }
    // The one gate of the private key: every format asks here before it writes one.
    bool ReleasePrivateKey() {
        // The answer is also stored for the caller, so holdsPrivateKey follows the last question
        // asked here.
        data_.holdsPrivateKey = order_.includePrivate && key_->HasPrivateKey();
        return data_.holdsPrivateKey;
    }
    int SshPublicKey(SshPublicKeyForm form);

    const StoreSelection& selection_;
    const CertificatePtr certificate_;  // may be null
    const KeyPtr key_;
    const ExportOrder& order_;
    const std::string_view password_;
    ExportedData& data_;
    SecretString& out_;
    ByteString& errorText_;
};

// A bare key becomes PKCS#8 and a container becomes a PFX if its private part is wanted. Whatever
// else has a certificate goes out as PEM, so of a collection only the selected certificate is
// exported.
int Exporter::Auto() {
    if (selection_.IsPkcs11Key()) {
        return kUnsupportedExportFormat.code;
    }
    if (selection_.IsKey()) {
        return Pkcs8();
    }
    return selection_.IsContainer() && order_.includePrivate ? Pkcs12() : X509();
}

int Exporter::Pkcs12() {
    CertificatePtr certificate = certificate_;
    // A bare key may lack a certificate because one is made for it below. A token entry without
    // one has no such way out.
    if (certificate == nullptr && !selection_.IsKey()) {
        return kUnsupportedExportFormat.code;
    }
    // Without this check a store whose key could not be read would still export: ReleasePrivateKey
    // would say no, and the caller would get a PFX with the certificate alone and no hint that the
    // key is missing.
    if (order_.includePrivate && !selection_.MissingKeyNote().empty()) {
        return Refuse(kCannotExport.text);
    }
    // The new certificate lives in the local pointer only; the selection keeps showing a key
    // without one.
    int code = certificate == nullptr ? MakeKeyCertificate(*key_, certificate) : 0;
    if (code == 0) {
        code = ReleasePrivateKey() ? WritePkcs12(*certificate, password_, *key_, out_)
                                   : WritePkcs12CertificateOnly(*certificate, password_, out_);
    }
    return RefuseOnFailure(code, kCannotExport.text);
}

int Exporter::Pkcs7() {
    // A collection goes out whole, whichever of its certificates is selected. Any other entry
    // gives a P7B with just the selected certificate.
    if (selection_.IsCollection()) {
        return out_.Assign(selection_.GetSelectedEntry()->GetCollection()->Bytes());
    }
    return certificate_ == nullptr ? Refuse("Cannot export key to P7B format.")
                                   : WritePkcs7Certificates({&certificate_, 1}, out_);
}

int Exporter::X509() {
    return certificate_ == nullptr ? Refuse("Cannot export key to X509 format.")
                                   : WritePem(certificate_->encoded.View(), "CERTIFICATE", out_);
}

int Exporter::Xml() {
    // A container gives its key only if the private part is wanted, else its certificate. When no
    // key is wanted certificate_ can't be null, since a selection without certificate is either a
    // bare key or on a token.
    const bool wantsKey = selection_.IsKey() || selection_.IsPkcs11Key() ||
                          (selection_.IsContainer() && order_.includePrivate);
    if (!wantsKey) {
        return WriteX509Data(*certificate_, out_);
    }
    if (order_.includePrivate && !ReleasePrivateKey()) {
        return Refuse("Cannot export public key to XML private key format.");
    }
    if (key_->kind == Kind::Rsa) {
        return WriteRsaKeyValueFull(key_->rsa, order_.includePrivate, out_);
    }
    return key_->kind == Kind::Dsa ? WriteDsaKeyValueFull(key_->dsa, order_.includePrivate, out_)
                                   : Refuse("Cannot export ECDSA key or EdDSA key to xml format.");
}

int Exporter::Pkcs8() {
    if (!order_.includePrivate) {
        return WriteKeyInfo(*key_, true, out_, true);
    }
    return ReleasePrivateKey() ? ExportPkcs8PrivateKey(*key_, password_, out_)
                               : Refuse("Cannot export public key to PKCS8 private key format.");
}

int Exporter::Pem() {
    // A certificate goes before its public key here. With a private part wanted, or no
    // certificate, the kind of key decides: RSA and DSA take the PKCS#1 route, the others PKCS#8.
    if (!order_.includePrivate && certificate_ != nullptr) {
        return X509();
    }
    return key_->kind == Kind::Rsa || key_->kind == Kind::Dsa ? Pkcs1() : Pkcs8();
}

int Exporter::Pkcs1() {
    if (order_.includePrivate && !ReleasePrivateKey()) {
        return Refuse("Cannot export public key to PKCS1/PEM private key format.");
    }
    return RefuseOnFailure(order_.includePrivate
                               ? ExportTraditionalPrivateKey(*key_, password_, out_)
                               : ExportTraditionalPublicKey(*key_, out_),
                           "Cannot export to PKCS#1.");
}

int Exporter::OpenSsh() {
    if (!order_.includePrivate) {
        return SshPublicKey(SshPublicKeyForm::OpenSshLine);
    }
    return ReleasePrivateKey()
               ? ExportOpenSshPrivateKey(*key_, password_, key_->GetAttribute("Comment"), out_)
               : Refuse("Cannot export public key to OpenSSHPrivateKey format.");
}

int Exporter::SshPublicKey(SshPublicKeyForm form) {
    PackedStringList pieces;
    // "OpenSSH|100" gives the pieces "OpenSSH" and "100", thus lines of 100; a width that is not
    // above 0 gives way to 72.
    RETURN_IF_ERROR(SplitTrimmed(order_.format.c_str(), "|", pieces));
    const int lineLength = pieces.GetIntAt(1);
    return WriteSshPublicKey(*key_, form, lineLength > 0 ? lineLength : kDefaultSshLineLength,
                             order_.comment, out_);
}

int Exporter::Jwk() {
    if (order_.includePrivate && !ReleasePrivateKey()) {
        // The spelling stays: hosts may compare the text.
        return Refuse("Canot export public key to JWK private key format.");
    }
    // The tags go onto a copy, because the key belongs to the selection, whose contents are
    // shared.
    KeyMaterial tagged;
    RETURN_IF_ERROR(tagged.CopyFrom(*key_));
    RETURN_IF_ERROR(TagKey(order_.jwkMembers, tagged));
    return RefuseOnFailure(WriteJwk(tagged, order_.includePrivate, out_),
                           "Unsupported key algorithm.");
}

int Exporter::Putty() {
    // There is no public form of this format here: the gate also says no when includePrivate is
    // off, so such an order is refused, too.
    if (!ReleasePrivateKey()) {
        return Refuse("Cannot export public key to PPK format.");
    }
    KeyMaterial tagged;
    RETURN_IF_ERROR(tagged.CopyFrom(*key_));
    RETURN_IF_ERROR(tagged.SetAttribute("Comment", order_.comment));
    return WritePuttyKey(tagged, password_, out_);
}

// With isPrefix only as many characters are compared as the name has: "OpenSSH|100" is cut to its
// first 7, "OpenSSH", which leaves room for a width. The other formats need the whole name.
struct ExportFormat {
    std::string_view name;
    int (Exporter::*write)();
    bool isPrefix = false;
};

constexpr ExportFormat kFormats[] = {
    {"Auto", &Exporter::Auto},
    {"PFX", &Exporter::Pkcs12},
    {"PKCS12", &Exporter::Pkcs12},
    {"P7B", &Exporter::Pkcs7},
    {"X509", &Exporter::X509},
    {"XML", &Exporter::Xml},
    {"PKCS8", &Exporter::Pkcs8},
    {"PEM", &Exporter::Pem},
    {"PKCS1", &Exporter::Pkcs1},
    {"OpenSSH", &Exporter::OpenSsh, true},
    {"SSH2PublicKey", &Exporter::Ssh2PublicKey, true},
    {"JWK", &Exporter::Jwk},
    {"PPK", &Exporter::Putty},
};

int Export(Exporter& exporter, std::string_view name) {
    for (const ExportFormat& format : kFormats) {
        if (EqualsNoCase(format.isPrefix ? name.substr(0, format.name.size()) : name,
                         format.name)) {
            return (exporter.*format.write)();
        }
    }
    return kUnsupportedExportFormat.code;
}

}  // namespace

// Stops at the first failure and leaves the attributes set so far, so callers tag a copy that they
// can drop.
int TagKey(std::span<const KeyTag> tags, KeyMaterial& key) {
    for (const KeyTag& tag : tags) {
        RETURN_IF_ERROR(key.SetAttribute(tag.name, tag.value));
    }
    return 0;
}

int ExportStoreEntry(const StoreSelection& selection, const ExportOrder& order, ExportedData& data,
                     ByteString& errorText) {
    data.bytes.Wipe();
    data.holdsPrivateKey = false;
    errorText.Clear();
    Exporter exporter(selection, order, data, errorText);
    // Tested ahead of the format, so that no format function meets a token key with a private part
    // wanted.
    if (order.includePrivate && selection.IsPkcs11Key()) {
        return exporter.Refuse("Cannot export PKCS#11 certificate's private key");
    }
    const int code = selection.GetSelectedKey() == nullptr ? kUnsupportedExportFormat.code
                                                           : Export(exporter, order.format);
    // A writer may have failed halfway, with part of a private key already in the bytes.
    if (code != 0) {
        data.bytes.Wipe();
    }
    // Format functions return this code without a text, as Auto does for a token key. The name is
    // added here as the caller wrote it.
    if (code == kUnsupportedExportFormat.code) {
        RETURN_IF_ERROR(errorText.AppendAll({kUnsupportedExportFormat.text, order.format, "."}));
    }
    return code;
}
