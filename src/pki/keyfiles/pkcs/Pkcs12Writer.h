// PKCS#12 files with one certificate and its key, both under 3DES. Writers replace `out`.
#pragma once

#include <string_view>

#include "crypto/publickey/KeyMaterial.h"
#include "pki/x509/Issuing.h"

// Without a key of any kind the file holds the certificate alone. 290 as EncodePkcs8PrivateKey.
[[nodiscard]] int WritePkcs12(const X509Certificate& certificate, std::string_view password,
                              const KeyMaterial& key, ByteString& out);
[[nodiscard]] int WritePkcs12CertificateOnly(const X509Certificate& certificate,
                                             std::string_view password, ByteString& out);

// A new key, the certificate of the order for it, and the file of both. The order needs no subject
// key. Without an algorithm the key is of the issuer's family, on its smallest curve; else RSA.
[[nodiscard]] int CreatePkcs12WithNewKey(CertificateOrder order, std::string_view algorithm,
                                         int bits, std::string_view password, ByteString& out);
