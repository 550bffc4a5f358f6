#include "as2/sender/RequestHeaders.h"

#include <algorithm>

#include "as2/As2Text.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/codec/Codecs.h"
#include "runtime/text/CharacterSets.h"
#include "runtime/time/DateTime.h"

namespace {

constexpr int kBadHeader = 651;
constexpr char kFeatures[] = "CEM, multiple-attachments, AS2-Reliability";

constexpr struct {
    std::string_view name;
    std::string HttpRequest::*field;
} kClientHeaders[] = {{"Accept", &HttpRequest::accept},
                      {"From", &HttpRequest::from},
                      {"Referer", &HttpRequest::referer},
                      {"Pragma", &HttpRequest::pragma}};

// Never written as custom headers.
constexpr std::string_view kReservedNames[] = {"Accept",
                                               "From",
                                               "Referer",
                                               "Pragma",
                                               "Date",
                                               kAs2ToHeader,
                                               kAs2FromHeader,
                                               kAs2VersionHeader,
                                               kFeaturesHeader,
                                               "Subject",
                                               "Message-Id",
                                               "Disposition-Notification-To",
                                               "Disposition-Notification-Options",
                                               "Receipt-Delivery-Option",
                                               "Content-Length"};
// A second one of these would let two readers see two messages.
constexpr std::string_view kRefusedNames[] = {"Content-Type", "Transfer-Encoding"};

const std::string* FindCustomValue(const SenderOptions& options, std::string_view name) {
    const auto found = std::ranges::find_if(options.customHeaders, [&](const CustomHeader& header) {
        return EqualsNoCase(header.name, name);
    });
    return found == options.customHeaders.end() ? nullptr : &found->value;
}

int SetClientHeaders(As2Agent& agent, const SenderOptions& options) {
    for (const auto& [name, field] : kClientHeaders) {
        const std::string* custom = FindCustomValue(options, name);
        std::string& value = agent.Order().request.*field;
        RETURN_IF_ERROR(CheckHeader(name, custom != nullptr ? *custom : value, agent));
        value = custom != nullptr ? *custom : value;
    }
    return CheckHeader("User-Agent", agent.Order().userAgent, agent);
}

// Those of SetRequestHeader, and behind them those of "OtherHeaders" with other names.
std::vector<CustomHeader> ListCustomHeaders(const SenderOptions& options, std::string_view lines) {
    std::vector<CustomHeader> headers = options.customHeaders;
    while (!lines.empty()) {
        const HeaderLine line = SplitHttpHeader(TakeLine(lines));
        if (FindCustomValue(options, line.name) == nullptr) {
            headers.push_back({std::string(line.name), std::string(line.value)});
        }
    }
    return headers;
}

// An empty value gives no line.
struct LineWriter {
    int Write(std::string_view name, std::string_view value) {
        if (!value.empty()) {
            RETURN_IF_ERROR(CheckHeader(name, value, owner));
            lines.append(name).append(": ").append(value).append("\r\n");
        }
        return 0;
    }
    int WriteName(std::string_view name, const ByteString& as2Name) {
        ByteString quoted;
        RETURN_IF_ERROR(AppendHeaderValueQuoted(as2Name.View(), quoted));
        return Write(name, quoted.View());
    }

    std::string& lines;
    ObjectBase& owner;
};

}  // namespace

int CheckHeader(std::string_view name, std::string_view value, ObjectBase& owner) {
    return IsSafeHeaderValue(name) && IsSafeHeaderValue(value)
               ? 0
               : owner.ReportFailure(kBadHeader, {"Invalid character in header ", name, "."});
}

std::string QuotedParameter(std::string_view text) {
    ByteString quoted;
    if (AppendQuotedString(quoted, text) != 0) {
        throw std::bad_alloc();
    }
    return std::string(quoted.View());
}

std::string TextParameter(std::string_view name, std::string_view text) {
    if (IsSevenBit(text)) {
        return std::string(name) + "=" + QuotedParameter(text);
    }
    ByteString encoded, utf16;
    if (ConvertBytes(*MakeUrlEncoder(""), text, encoded) != 0) {
        throw std::bad_alloc();
    }
    // Without the charset a reader takes other bytes as they are.
    const std::string_view charset = Utf8ToUtf16(text, utf16) ? "UTF-8" : "";
    return std::string(name).append("*=").append(charset).append("''").append(encoded.View());
}

int BuildHeaderBlock(As2Agent& agent, const SenderOptions& options, std::string& headers) {
    RETURN_IF_ERROR(SetClientHeaders(agent, options));
    headers.clear();
    LineWriter writer{headers, agent};
    RETURN_IF_ERROR(writer.WriteName(kAs2ToHeader, agent.as2To));
    RETURN_IF_ERROR(writer.WriteName(kAs2FromHeader, agent.as2From));
    RETURN_IF_ERROR(writer.Write(kAs2VersionHeader, options.as2Version.View()));
    RETURN_IF_ERROR(writer.Write(kFeaturesHeader, kFeatures));
    ByteString now;
    RETURN_IF_ERROR(FormatUtcNowHttpDate(now));
    const std::string* date = FindCustomValue(options, "Date");
    RETURN_IF_ERROR(writer.Write("Date", date != nullptr ? *date : now.View()));
    RETURN_IF_ERROR(writer.Write("Subject", agent.subject.View()));
    RETURN_IF_ERROR(writer.Write("Message-Id", "<" + std::string(agent.messageId.View()) + ">"));
    if (!agent.mdnTo.IsEmpty()) {
        RETURN_IF_ERROR(writer.Write("Disposition-Notification-To", agent.mdnTo.View()));
        RETURN_IF_ERROR(
            writer.Write("Disposition-Notification-Options", options.mdnOptions.View()));
        RETURN_IF_ERROR(writer.Write("Receipt-delivery-option", options.mdnDeliveryOption.View()));
    }
    for (const CustomHeader& header :
         ListCustomHeaders(options, agent.Order().request.otherHeaders)) {
        const auto isName = [&](std::string_view name) { return EqualsNoCase(name, header.name); };
        if (!header.value.empty() && std::ranges::any_of(kRefusedNames, isName)) {
            return agent.ReportFailure(
                kBadHeader, {"The header ", header.name, " belongs to the message itself."});
        }
        if (std::ranges::none_of(kReservedNames, isName)) {
            RETURN_IF_ERROR(writer.Write(header.name, header.value));
        }
    }
    return 0;
}
