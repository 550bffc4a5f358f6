// What one request has brought, and what became of it. The next request starts with a new one.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "as2/receiver/ProcessingStatus.h"
#include "as2/receiver/payload/Attachments.h"
#include "as2/receiver/payload/PayloadContent.h"

// What was seen of encryption and signature; empty where there was none.
struct Protection {
    std::string encryptionType;
    std::string encryptionAlgorithm;
    std::string paddingScheme;
    std::string signatureType;  // only multipart/signed has one
    std::string signatureAlgorithm;
    std::string signatureScheme;
};

struct IncomingRequest {
    bool wasRead = false;
    bool wasParsed = false;
    bool isReceipt = false;  // which never gets one (RFC 8098, section 2.1)

    // --- From its headers. ---
    std::string as2Version;
    std::string deliveryOption;
    std::string requestedProtocol;  // both in lower case
    std::string requestedMicAlgorithms;

    // --- For its receipt. ---
    std::uint32_t status = processing_status::kNothingProcessed;
    std::string warning;
    std::string mic;  // base64
    std::string mdnMessageId;

    Protection protection;
    std::string restartFile;
    // Both are null until the payload has passed every check and is stored.
    std::unique_ptr<PayloadContent> payload;
    std::unique_ptr<Attachments> attachments;
};
