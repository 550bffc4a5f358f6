// The settings of a sender that are only stored until a message or a receipt needs them.
#pragma once

#include <string>
#include <vector>

#include "mime/headers/HeaderList.h"
#include "runtime/ByteString.h"

// The names of the digests follow it.
inline constexpr char kSignedReceiptOptions[] =
    "signed-receipt-protocol=optional, pkcs7-signature; signed-receipt-micalg=optional, ";

struct CustomHeader {
    std::string name;
    std::string value;
};

// What a receipt need not have, or must.
struct ReceiptRules {
    bool allowMdnWarnings = false;
    bool normalizeMic = false;
    bool acceptAnyHashAlgorithm = false;
    bool acceptBareSignatures = false;
    std::string requiredSignatureAlgorithms;
};

struct SenderOptions {
    // --- Headers. ---
    ByteString as2Version{"1.2"};
    std::vector<CustomHeader> customHeaders;
    ByteString mdnOptions{std::string(kSignedReceiptOptions) + "sha-256"};
    ByteString mdnDeliveryOption;  // empty: the receipt comes in the reply

    // --- Protection. ---
    ByteString signatureAlgorithm{"sha-256"};
    static constexpr std::string_view kUsualCipher = "3DES";
    ByteString encryptionAlgorithm{kUsualCipher};  // as the host wrote it; empty: no encryption
    int usePss = 0;
    int useOaep = 0;
    int binarySignature = 0;
    ByteString oaepHash{"sha256"};
    ByteString oaepMaskHash;
    ByteString oaepParams;
    bool sendContentTransferEncoding = true;
    bool applyBase64 = false;

    // --- Receipts. ---
    ReceiptRules receiptRules;
    int receiptSignerCertType = 0;

    // --- Files. ---
    ByteString encodeToTempDir;
    ByteString asyncMdnInfoDir;
    bool includeHeaders = true;
};
