// What the last response has brought. After a failure it keeps what had arrived.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "mime/headers/HeaderList.h"

struct HttpResponse {
    std::string statusLine;
    std::string version;
    int statusCode = 0;
    std::string reason;
    HeaderList headers;
    std::string headerText;  // "TransferredHeaders": the lines, each with CR LF
    std::string contentType;
    std::int64_t contentLength = -1;
    std::string location;  // only while redirects are followed
    ByteString data;       // "TransferredData"
    std::int64_t bytesReceived = 0;
    // The content coding is undone, although its header is still in the list.
    bool inflated = false;

    bool IsSuccess() const { return statusCode >= 200 && statusCode <= 299; }
    bool IsRedirect() const { return statusCode >= 300 && statusCode <= 399 && !location.empty(); }
    // The first header of that name, in any case; empty when there is none.
    std::string_view FindValue(std::string_view name) const {
        return headers.GetValue(headers.IndexOf(name));
    }

    // Appends to the data what the limit leaves room for; 0 is no limit.
    [[nodiscard]] int KeepData(std::string_view bytes, std::int64_t limit) {
        const std::int64_t count = std::ssize(bytes);
        return data.Append(bytes.data(),
                           limit == 0 ? count : std::min(count, limit - data.Length()));
    }
    // -1 without a length.
    int PercentDone() const {
        if (contentLength <= 0) {
            return -1;
        }
        return static_cast<int>(std::min(bytesReceived, contentLength) * 100 / contentLength);
    }
};
