// All that the host chooses for its requests. The client keeps what the host reads and writes, and
// an operation works on a copy.
#pragma once

#include <memory>
#include <string>

#include "http/CookieTable.h"
#include "http/HttpLogin.h"
#include "http/HttpOptions.h"
#include "http/HttpUrl.h"

struct HttpOrder {
    HttpOptions options;
    HttpRequest request;
    std::shared_ptr<const ByteString> postData;
    std::string version = "1.1";
    std::string userAgent;

    CopiedSecret urlText;
    HttpUrl url;
    int maxRedirects = 0;
    CookieTable cookies;

    HttpAccount serverAccount;
    HttpAccount proxyAccount;
    std::string kerberosKdc;

    std::string proxyServer;
    int proxyPort = 0;
    ProxySslMode proxySslMode = ProxySslMode::Automatic;
    bool usesSystemProxy = false;

    int http2WindowSize = 65535;
    std::string http2Unindexed;

    // The proxy for the URL becomes the user's own, if the host has asked for that; else none.
    void TakeSystemProxy();
};
