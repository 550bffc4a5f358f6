/*
 * Writes RSA and DSA keys and certificates as XML elements and collects them from a document. One
 * table per key family drives both directions: a row ties an element name to a part, says whether
 * it is private, and how reading treats it. Writing pads a copy of the parts and then goes through
 * the table. Reading builds a tree and walks it in document order, with the parser's selection as
 * the one cursor that all helpers share, so a helper that steps down into an element has to step
 * back up before the walk goes on.
 */
#include "pki/keyfiles/XmlKeys.h"

#include <span>

#include "pki/keyfiles/KeyCompletion.h"
#include "pki/keyfiles/KeyFileErrors.h"
#include "runtime/codec/Base64.h"
#include "xml/XmlParser.h"

namespace {

constexpr std::string_view kRsaElement = "RSAKeyValue";
constexpr std::string_view kDsaElement = "DSAKeyValue";
constexpr std::string_view kCertificateElement = "X509Data";

// A Required element must be there and not be empty, an Optional one may be missing or empty, and
// a Never one is written but passed over when read.
enum class Reading { Required, Optional, Never };

// The member pointer lets one loop serve both families, as it finds the part in whichever object
// is at hand.
template <class Parts>
struct PartElement {
    std::string_view name;
    SecretString Parts::*part;
    bool isPrivate;
    Reading reading;
};
// The order of the rows is the order of the elements in the output. DP and DQ are not read because
// they follow from D, P and Q.
constexpr PartElement<RsaKeyParts> kRsaElements[] = {
    {"Modulus", &RsaKeyParts::N, false, Reading::Required},
    {"Exponent", &RsaKeyParts::E, false, Reading::Required},
    {"P", &RsaKeyParts::P, true, Reading::Optional},
    {"Q", &RsaKeyParts::Q, true, Reading::Optional},
    {"DP", &RsaKeyParts::DP, true, Reading::Never},
    {"DQ", &RsaKeyParts::DQ, true, Reading::Never},
    {"InverseQ", &RsaKeyParts::InverseQ, true, Reading::Optional},
    {"D", &RsaKeyParts::D, true, Reading::Optional},
};
// J is not read either; it is (P - 1) / Q and so adds nothing to the key.
constexpr PartElement<DsaKeyParts> kDsaElements[] = {
    {"P", &DsaKeyParts::P, false, Reading::Required},
    {"Q", &DsaKeyParts::Q, false, Reading::Required},
    {"G", &DsaKeyParts::G, false, Reading::Required},
    {"Y", &DsaKeyParts::Y, false, Reading::Optional},
    {"J", &DsaKeyParts::J, false, Reading::Never},
    {"X", &DsaKeyParts::X, true, Reading::Optional},
};

// --- Writing ---

enum class EmptyParts { LeftOut, Written };

int AppendTag(std::string_view start, std::string_view name, ByteString& out) {
    RETURN_IF_ERROR(out.Append(start));
    RETURN_IF_ERROR(out.Append(name));
    return out.AppendChar('>');
}

// Room for the whole key is reserved before the first append, so that the text need not move while
// it grows.
template <class Parts>
int WriteParts(std::string_view name, std::span<const PartElement<Parts>> elements,
               const Parts& parts, bool includePrivate, EmptyParts emptyParts, SecretString& out) {
    out.Wipe();
    RETURN_IF_ERROR(out.Reserve(RoomForKey(parts)));
    RETURN_IF_ERROR(AppendTag("<", name, out));
    for (const PartElement<Parts>& element : elements) {
        const SecretString& part = parts.*element.part;
        // The two conditions are independent: EmptyParts::Written never brings in a private
        // element that includePrivate rules out. An empty DP, if written, gives "<DP></DP>".
        if ((includePrivate || !element.isPrivate) &&
            (emptyParts == EmptyParts::Written || !part.IsEmpty())) {
            RETURN_IF_ERROR(AppendTag("<", element.name, out));
            RETURN_IF_ERROR(out.AppendBase64(part.Data(), part.Length()));
            RETURN_IF_ERROR(AppendTag("</", element.name, out));
        }
    }
    return AppendTag("</", name, out);
}

int WriteRsa(const RsaKeyParts& parts, bool includePrivate, EmptyParts emptyParts,
             SecretString& out) {
    RsaKeyParts padded;
    RETURN_IF_ERROR(padded.CopyFrom(parts));
    RETURN_IF_ERROR(padded.PadToModulusLength());
    // The template argument has to be spelled out, because it can't be deduced from an array that
    // is to become a span.
    return WriteParts<RsaKeyParts>(kRsaElement, kRsaElements, padded, includePrivate, emptyParts,
                                   out);
}

int WriteDsa(const DsaKeyParts& parts, bool includePrivate, EmptyParts emptyParts,
             SecretString& out) {
    DsaKeyParts padded;
    RETURN_IF_ERROR(padded.CopyFrom(parts));
    RETURN_IF_ERROR(padded.PadToSize());
    return WriteParts<DsaKeyParts>(kDsaElement, kDsaElements, padded, includePrivate, emptyParts,
                                   out);
}

// --- Reading ---

int DecodeText(const XmlDocument& document, SecretString& bytes) {
    // The text of the selected element is decoded in the buffer it was put in. Whatever the Base64
    // decoder objects to is reported as a malformed key file.
    RETURN_IF_ERROR(bytes.AssignStr(document.GetText()));
    return DecodeWholeBase64(bytes) == 0 ? 0 : kKeyFileMalformed;
}

// The selection stays.
int DecodeChild(XmlDocument& document, std::string_view name, SecretString& bytes) {
    // When decoding fails, the selection is left on the child. That does no harm to ReadParts,
    // which ends the reading on such a code.
    RETURN_IF_ERROR(document.FindChild(name));
    RETURN_IF_ERROR(DecodeText(document, bytes));
    return document.SelectParent();
}

template <class Parts>
int ReadParts(XmlDocument& document, std::span<const PartElement<Parts>> elements, Parts& parts) {
    for (const PartElement<Parts>& element : elements) {
        if (element.reading == Reading::Never) {
            continue;
        }
        SecretString& part = parts.*element.part;
        const int code = DecodeChild(document, element.name, part);
        if (element.reading == Reading::Required) {
            // An element that is there but empty has code 0 and needs a code of its own; a missing
            // one passes on the code of FindChild.
            RETURN_IF_ERROR(code == 0 && part.IsEmpty() ? kKeyFileMalformed : code);
        } else if (code != kNoSuchChild.code) {
            RETURN_IF_ERROR(code);
        }
    }
    return 0;
}

int ReadKey(XmlDocument& document, bool isRsa, KeyMaterial& key) {
    // The kind comes first, since CompleteReadKey is given nothing but the key to tell the family
    // by.
    key.kind = isRsa ? KeyMaterial::Kind::Rsa : KeyMaterial::Kind::Dsa;
    RETURN_IF_ERROR(isRsa ? ReadParts<RsaKeyParts>(document, kRsaElements, key.rsa)
                          : ReadParts<DsaKeyParts>(document, kDsaElements, key.dsa));
    return CompleteReadKey(key);
}

// One element may hold a whole chain, among other children. The selection stays.
int ReadCertificates(XmlDocument& document, std::vector<CertificatePtr>& certificates) {
    constexpr std::string_view kChild = "X509Certificate";
    // An element without a single certificate child fails here, and with it the whole reading.
    RETURN_IF_ERROR(document.FindChild(kChild));
    do {
        // FindChild stops at the first match only. The siblings behind it can be of other names,
        // so each is tested again.
        if (document.GetLocalName() == kChild) {
            CertificatePtr certificate;
            SecretString der;
            RETURN_IF_ERROR(DecodeText(document, der));
            RETURN_IF_ERROR(X509Certificate::ParseBytes(der.View(), certificate));
            certificates.push_back(std::move(certificate));
        }
    } while (document.SelectNextSibling() == 0);
    return document.SelectParent();
}

// On to the element behind the selected one and all its children; false at the end.
bool SelectFollowing(XmlDocument& document) {
    // Climbs until an ancestor has a next sibling. In <a><b><c/></b><d/></a>, c has none, so b is
    // tried and leads to d; from d the way goes up to a, which has neither sibling nor parent, and
    // the walk ends.
    while (document.SelectNextSibling() != 0) {
        if (document.SelectParent() != 0) {
            return false;
        }
    }
    return true;
}

int ReadDocument(XmlParser& parser, std::string_view text,
                 std::vector<CertificatePtr>& certificates, std::vector<KeyPtr>& keys) {
    RETURN_IF_ERROR(parser.Feed(text));
    RETURN_IF_ERROR(parser.Finish(true));
    // Navigation starts from the root, and only after Finish, when the tree is complete.
    RETURN_IF_ERROR(parser.Select(0));
    for (bool more = parser.HasRoot(); more;) {
        const std::string_view name = parser.GetLocalName();
        // The name need only contain the word here, whereas the names of keys must match in full.
        if (name.find(kCertificateElement) != std::string_view::npos) {
            RETURN_IF_ERROR(ReadCertificates(parser, certificates));
        } else if (name == kRsaElement || name == kDsaElement) {
            auto key = std::make_shared<KeyMaterial>();
            RETURN_IF_ERROR(ReadKey(parser, name == kRsaElement, *key));
            keys.push_back(std::move(key));
        } else if (parser.SelectChild(1) == 0) {
            // The child just selected has to be examined itself, so the step to the following
            // element is skipped. Recognised elements are never entered by this walk; their
            // readers have dealt with the children.
            continue;
        }
        more = SelectFollowing(parser);
    }
    return certificates.empty() && keys.empty() ? kKeyFileMalformed : 0;
}

}  // namespace

int WriteRsaKeyValue(const RsaKeyParts& parts, bool includePrivate, SecretString& out) {
    return WriteRsa(parts, includePrivate, EmptyParts::LeftOut, out);
}

int WriteDsaKeyValue(const DsaKeyParts& parts, bool includePrivate, SecretString& out) {
    return WriteDsa(parts, includePrivate, EmptyParts::LeftOut, out);
}

// With includePrivate set, a key of only N and E still gets its six private elements, all empty.
int WriteRsaKeyValueFull(const RsaKeyParts& parts, bool includePrivate, SecretString& out) {
    return WriteRsa(parts, includePrivate, EmptyParts::Written, out);
}

int WriteDsaKeyValueFull(const DsaKeyParts& parts, bool includePrivate, SecretString& out) {
    return WriteDsa(parts, includePrivate, EmptyParts::Written, out);
}

int WriteX509Data(const X509Certificate& certificate, ByteString& out) {
    // The certificate goes out in the encoding it holds, not encoded anew, as its signature covers
    // exact bytes.
    const std::string_view der = certificate.encoded.View();
    RETURN_IF_ERROR(out.Assign("<X509Data><X509Certificate>"));
    RETURN_IF_ERROR(out.AppendBase64(der.data(), std::ssize(der), true));
    return out.Append("</X509Certificate></X509Data>");
}

int ReadXmlKeys(std::string_view text, std::vector<CertificatePtr>& certificates,
                std::vector<KeyPtr>& keys) {
    const auto mentions = [text](std::string_view name) { return text.find(name) != text.npos; };
    // A cheap test that spares unrelated content the parser. It is necessary but not sufficient: a
    // name that occurs only in a comment passes, and ReadDocument then finds nothing.
    if (!mentions(kRsaElement) && !mentions(kDsaElement) && !mentions(kCertificateElement)) {
        return kKeyFileMalformed;
    }
    XmlParser parser;
    // Must be set before the text is fed, since ReadDocument navigates the tree.
    parser.SetBuildDOM(true);
    const int code = ReadDocument(parser, text, certificates, keys);
    // Done on failure too, because the tree may hold the text of private keys.
    parser.Wipe();
    return code;
}
