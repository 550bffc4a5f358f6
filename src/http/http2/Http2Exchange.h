// An exchange on a stream of the client's HTTP/2 connection.
#pragma once

#include <memory>

#include "http/HttpExchange.h"
#include "http/http2/Http2Connection.h"

class Http2Exchange final : public HttpExchange {
public:
    Http2Exchange(HttpClient& client, std::shared_ptr<Http2Connection> connection)
        : HttpExchange(client), connection_(std::move(connection)) {}
    ~Http2Exchange() override { connection_->CloseStream(); }

private:
    int Begin(std::string_view method, bool withBody) override;
    int SendBlock(std::string_view block, bool isLast) override;
    int Parse(std::string_view bytes) override;
    bool Release() override;

    int OnHeader(const HeaderLine& header, std::string_view line) override;
    int EndResponse() override;

    int BuildHttp2HeaderList(std::string_view method, bool withBody, HpackFields& fields);
    int SendWhatIsAllowed(std::string_view& block, bool isLast);
    int Flush() override { return FlushMasked({}); }
    int FlushMasked(MaskedCopy masked);

    const std::shared_ptr<Http2Connection> connection_;  // a close drops the client's
};
