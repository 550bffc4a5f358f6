#include "http/http2/Http2Exchange.h"

#include <algorithm>

#include "http/http2/Http2Names.h"
#include "mime/headers/HeaderFields.h"

namespace {

constexpr std::size_t kLongestStatusLine = 127;

bool IsConnectionSpecificHeader(std::string_view name) {
    return HasToken("connection,keep-alive,proxy-connection,te,transfer-encoding,upgrade", name);
}

// A Host header of the host's own goes before the URL.
std::string AuthorityOf(const HttpOrder& order) {
    HeaderField own;
    FindHeaderField(order.request.otherHeaders, "Host", own);
    return own.value.empty() ? order.url.Authority(HttpUrl().DefaultPort())
                             : std::string(own.value);
}

}  // namespace

int Http2Exchange::BuildHttp2HeaderList(std::string_view method, bool withBody,
                                        HpackFields& fields) {
    fields = {{":method", std::string(method)},
              {":scheme", client_.Order().url.scheme},
              {":path", RequestTarget()},
              {":authority", AuthorityOf(client_.Order())}};
    SecretString block;
    RETURN_IF_ERROR(client_.BuildRequestHeaders(withBody, block));
    for (std::string_view lines = block.View(); !lines.empty();) {
        const HeaderLine header = SplitHttpHeader(TakeLine(lines));
        const std::string_view value = Trimmed(header.value);
        if (!header.name.empty()) {
            fields.push_back({std::string(header.name), std::string(value)});
        } else if (std::string& last = fields.back().value; !value.empty()) {
            last.append(last.empty() ? "" : " ").append(value);
        }
    }
    std::erase_if(fields, [](const auto& field) { return EqualsNoCase(field.name, "Host"); });
    SentHeaders().Wipe();
    for (const HpackField& field : fields) {
        RETURN_IF_ERROR(SentHeaders().AppendAll({field.name, ": ", field.value, "\r\n"}));
    }
    return 0;
}

int Http2Exchange::Begin(std::string_view method, bool withBody) {
    HpackFields fields;
    RETURN_IF_ERROR(BuildHttp2HeaderList(method, withBody, fields));
    std::erase_if(fields, [](const auto& field) { return IsConnectionSpecificHeader(field.name); });
    Log(3, {"Sending Headers:"});
    for (HpackField& field : fields) {
        std::ranges::transform(field.name, field.name.begin(), ToLowerAscii);
        if (Logs(3)) {
            Log(3, {field.name, ":", MaskHeaderValue(field.name, field.value)}, "RequestHeaders");
        }
    }
    const int code = connection_->StartRequest(
        {fields, UnindexedHeaders(), !SendsBody(), method == "HEAD"}, *this);
    if (code != 0) {
        return Fail(code, connection_->ErrorText());
    }
    // Coded headers cannot be masked in part.
    return client_.IsRecording() ? FlushMasked(std::string(connection_->Output().size(), 'x')) : 0;
}

int Http2Exchange::SendBlock(std::string_view block, bool isLast) {
    if (!SendsBody()) {
        return WaitUntilSent();
    }
    do {
        RETURN_IF_ERROR(SendWhatIsAllowed(block, isLast));
    } while (!block.empty());
    return 0;
}

int Http2Exchange::SendWhatIsAllowed(std::string_view& block, bool isLast) {
    Http2Connection& connection = *connection_;
    const auto isAllowed = [&] {
        return block.empty() || connection.SendAllowance() > 0 || !connection.MaySend();
    };
    RETURN_IF_ERROR(isAllowed() ? 0 : Flush());
    RETURN_IF_ERROR(WaitToSend(isAllowed));
    const std::size_t before = block.size();
    do {
        const std::string_view data = block.substr(0, connection.SendAllowance());
        block.remove_prefix(data.size());
        if (connection.SendData(data, isLast && block.empty()) != 0) {
            return StopUpload(kHttpProtocolError, std::string("Cannot upload ") + SourceName() +
                                                      ": " + connection.ErrorText());
        }
    } while (!block.empty() && connection.SendAllowance() > 0);
    RETURN_IF_ERROR(isLast && block.empty() ? WaitUntilSent() : Flush());
    return ReportProgress(before - block.size(), Http2Connection::kMostDataInFrame);
}

int Http2Exchange::FlushMasked(MaskedCopy masked) {
    while (!connection_->Output().empty()) {
        RETURN_IF_ERROR(WaitToSend([&] { return client_.IsReadyToSend(); }));
        if (const int code = SendHttp2Output(masked); code != 0) {
            return StopUploadAfterSend(code);
        }
    }
    return 0;
}

int Http2Exchange::Parse(std::string_view bytes) {
    const int code = connection_->OnDataIn(bytes);
    return code == 0 ? 0 : FailReply(code, connection_->ErrorText());
}

bool Http2Exchange::Release() {
    connection_->CloseStream();
    return SendHttp2Output() == 0 && connection_->IsReusable();
}

int Http2Exchange::OnHeader(const HeaderLine& header, std::string_view line) {
    RETURN_IF_ERROR(HttpExchange::OnHeader(header, line));
    if (header.name != ":status") {
        return 0;
    }
    const int code = LeadingNumber(header.value);
    const char* reason = HttpReasonPhrase(code);
    const std::string statusLine = "HTTP/2.0 " + std::string(header.value) + " " + reason;
    return SetStatus(statusLine.substr(0, kLongestStatusLine), "2.0", code, reason);
}

int Http2Exchange::EndResponse() {
    Log(2, {"Response Received"});
    return HttpExchange::EndResponse();
}
