// RSA and DSA keys and certificates in the elements of XML signatures, with further elements for
// private parts. Writers replace `out`, and give every number the width of its key size.
#pragma once

#include <string_view>
#include <vector>

#include "pki/keyfiles/KeyCompletion.h"
#include "pki/x509/X509Certificate.h"

// These leave the elements of empty parts out.
[[nodiscard]] int WriteRsaKeyValue(const RsaKeyParts& parts, bool includePrivate,
                                   SecretString& out);
[[nodiscard]] int WriteDsaKeyValue(const DsaKeyParts& parts, bool includePrivate,
                                   SecretString& out);
// These write them empty.
[[nodiscard]] int WriteRsaKeyValueFull(const RsaKeyParts& parts, bool includePrivate,
                                       SecretString& out);
[[nodiscard]] int WriteDsaKeyValueFull(const DsaKeyParts& parts, bool includePrivate,
                                       SecretString& out);
[[nodiscard]] int WriteX509Data(const X509Certificate& certificate, ByteString& out);

// Appends what the document holds at any depth, in its order; keys come completed. 280 when that
// is nothing; else the code of the XML parser, of a missing child, or of a certificate.
[[nodiscard]] int ReadXmlKeys(std::string_view text, std::vector<CertificatePtr>& certificates,
                              std::vector<KeyPtr>& keys);
