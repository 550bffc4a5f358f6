// An exchange in HTTP/1.0 or 1.1. The head leaves together with the first block of the body.
#pragma once

#include <string>

#include "http/HttpExchange.h"
#include "http/reply/ResponseParser.h"

class Http1Exchange final : public HttpExchange {
public:
    Http1Exchange(HttpClient& client, bool isHead) : HttpExchange(client), parser_(*this, isHead) {}

private:
    int Begin(std::string_view method, bool withBody) override;
    bool FramesEmptyBody() const override { return client_.Order().options.useChunkedEncoding; }
    int SendBlock(std::string_view block, bool isLast) override;
    int Parse(std::string_view bytes) override;
    bool EndsAtClose() const override { return parser_.EndsAtClose(); }
    bool Release() override { return !parser_.HasSurplus(); }

    std::string_view FrameChunks(std::string_view block, bool isLast);
    int SendAll(std::string_view first, std::string_view second, MaskedCopy masked = {});

    ResponseParser parser_;
    SecretString head_;  // until it is sent
    bool isChunked_ = false;
    std::string chunks_;
};
