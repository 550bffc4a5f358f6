// What a message carries inside its protection: the payload alone, the payload with attachments, or
// a certificate exchange.
#pragma once

#include <memory>
#include <span>
#include <string>

#include "as2/As2Agent.h"
#include "as2/sender/SenderOptions.h"
#include "runtime/io/InputStream.h"

struct OutgoingAttachment {
    ByteString contentType;
    ByteString data;  // empty: the file is read
    ByteString file;
    ByteString headers;  // only stored
    ByteString name;
};

class OutgoingContent {
public:
    // Failures leave their text with the agent, whose payload must stay until the stream is read.
    OutgoingContent(As2Agent& agent, const SenderOptions& options)
        : agent_(agent), options_(options) {}

    [[nodiscard]] int OpenPayload(std::span<const OutgoingAttachment> attachments);
    [[nodiscard]] int OpenExchange(CemKind kind);

    std::unique_ptr<InputStream> TakeStream() { return std::move(stream_); }
    // The lines that describe it among the headers of the request, and those inside a protection.
    std::string PlainHeaders(bool base64) const;
    std::string InnerHeaders() const;

private:
    int OpenFile();
    int BuildAttachments(std::span<const OutgoingAttachment> attachments);
    int AddPayloadPart(MimeMessage& message);
    std::string DispositionLine() const;

    As2Agent& agent_;
    const SenderOptions& options_;
    std::unique_ptr<InputStream> stream_;
    std::string type_;
    std::string fileName_;
    bool isMultipart_ = false;
    bool isExchange_ = false;
};
