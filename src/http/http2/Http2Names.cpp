#include "http/http2/Http2Names.h"

#include "auth/AuthText.h"

namespace {

struct ErrorRow {
    const char* name;
    const char* description;
};

// From code 1 on. The misspellings stay: hosts may compare the texts.
constexpr ErrorRow kErrors[] = {
    {"PROTOCOL_ERROR", "Unspecified protocol error."},
    {"INTERNAL_ERROR", "The endpoint encountered an unexpected internal error."},
    {"FLOW_CONTROL_ERROR", "The endpoint detected flow-control protocol violation."},
    {"SETTINGS_TIMEOUT", "The endpoint did not received a timely response to a SETTINGS frame."},
    {"STREAM_CLOSED", "The endpoint received a frame after it was closed."},
    {"FRAME_SIZE_ERROR", "The endpoint received a frame with an invalid size."},
    {"REFUSED_STREAM", "The endpoint refues the stream."},
    {"CANCEL", "The stream was no longer needed."},
    {"COMPRESSION_ERROR", "The header compression context could not be maintained."},
    {"CONNECT_ERROR", "The connection in response to a CONNECT request was reset."},
    {"ENHANCE_YOUR_CALM", "The endpoint detected excessive load."},
    {"INADEQUATE_SECURITY",
     "The underlying transport does not meet minimum security requirements."},
    {"HTTP_1_1_REQUIRED", "The endpoint requires that HTTP/1.1 be used."},
};

constexpr struct {
    int code;
    const char* phrase;
} kReasons[] = {
    {100, "Continue"},
    {101, "Switching Protocols"},
    {102, "Processing"},
    {200, "OK"},
    {201, "Created"},
    {202, "Accepted"},
    {203, "Non-Authoritative Information"},
    {204, "No Content"},
    {205, "Reset Content"},
    {206, "Partial Content"},
    {207, "Multi-Status"},
    {300, "Multiple Choices"},
    {301, "Moved Permanently"},
    {302, "Found"},
    {303, "See Other"},
    {304, "Not Modified"},
    {305, "Use Proxy"},
    {306, "Switch Proxy"},
    {307, "Temporary Redirect"},
    {400, "Bad Request"},
    {401, "Unauthorized"},
    {402, "Payment Required"},
    {403, "Forbidden"},
    {404, "Not Found"},
    {405, "Method Not Allowed"},
    {406, "Not Acceptable"},
    {407, "Proxy Authentication Required"},
    {408, "Request Timeout"},
    {409, "Conflict"},
    {410, "Gone"},
    {411, "Length Required"},
    {412, "Precondition Failed"},
    {413, "Request Entity Too Large"},
    {414, "Request-URI Too Long"},
    {415, "Unsupported Media Type"},
    {416, "Requested Range Not Satisfiable"},
    {417, "Expectation Failed"},
    {421, "There are too many connections from your internet address"},
    {422, "Unprocessable Entity"},
    {423, "Locked"},
    {424, "Failed Dependency"},
    {425, "Unordered Collection"},
    {426, "Upgrade Required"},
    {449, "Retry With"},
    {451, "Unavailable For Legal Reasons"},
    {500, "Internal Server Error"},
    {501, "Not Implemented"},
    {502, "Bad Gateway"},
    {503, "Service Unavailable"},
    {504, "Gateway Timeout"},
    {505, "HTTP Version Not Supported"},
    {506, "Variant Also Negotiates"},
    {507, "Insufficient Storage"},
    {509, "Bandwidth Limit Exceeded"},
    {510, "Not Extended"},
};

const ErrorRow& FindError(std::uint32_t code) {
    constexpr std::uint32_t kInternalError = 2;
    return kErrors[(code >= 1 && code <= std::size(kErrors) ? code : kInternalError) - 1];
}

}  // namespace

std::string Http2ErrorName(std::uint32_t code) {
    return FormatText("0x%x (%s)", code, FindError(code).name);
}

const char* Http2ErrorDescription(std::uint32_t code) {
    return FindError(code).description;
}

const char* HttpReasonPhrase(int statusCode) {
    for (const auto& row : kReasons) {
        if (row.code == statusCode) {
            return row.phrase;
        }
    }
    return "Unknown";
}
