#include "ssh/channels/SshParamCodec.h"

#include <algorithm>

#include "runtime/text/TextHelpers.h"
#include "ssh/SshProtocol.h"
#include "ssh/SshWire.h"

namespace {

constexpr Failure kUnknownWriteType{1500, "Cannot write parameter: field type unknown."};
constexpr Failure kUnknownReadType{1500, "Cannot read parameter: field type unknown."};
constexpr Failure kUnknownName{1500, "Cannot read parameter: field name unknown."};
constexpr Failure kBadChannelId{1120, "Cannot read parameter: channel id missing."};

constexpr struct FieldFormat {
    std::string_view key, format;
} kFormats[] = {
    {"pty-req:terminaltype", "%s"},
    {"pty-req:terminalwidthcharacters", "%s,i"},
    {"pty-req:terminalheightrows", "%s,i,i"},
    {"pty-req:terminalwidthpixels", "%s,i,i,i"},
    {"pty-req:terminalheightpixels", "%s,i,i,i,i"},
    {"pty-req:terminalmodes", "%s,i,i,i,i,s"},
    {"x11-req:singleconnection", "%f"},
    {"x11-req:x11authprotocol", "%f,s"},
    {"x11-req:x11authcookie", "%f,s,s"},
    {"x11-req:x11screennumber", "%f,s,s,i"},
    {"env:variablename", "%s"},
    {"env:variablevalue", "%s,s"},
    {"exec:command", "%s"},
    {"exit-status:status", "%i"},
    {"exit-signal:signalName", "%s"},
    {"exit-signal:coreDumped", "%s,f"},
    {"exit-signal:errorMessage", "%s,f,s"},
    {"exit-signal:language", "%s,f,s,s"},
    {"subsystem:subsystem", "%s"},
    {"xon-xoff:clientcando", "%f"},
    {"signal:signalname", "%s"},
};

const Failure* ReadByFormat(ByteReader& reader, std::string_view format, std::string& value) {
    for (const std::string_view type : SplitList(format.substr(format.empty() ? 0 : 1))) {
        if (type == "b") {
            value = std::to_string(reader.U8());
        } else if (type == "f") {
            value = reader.Flag() ? "true" : "false";
        } else if (type == "i") {
            value = std::to_string(static_cast<std::int32_t>(reader.U32()));
        } else if (type == "l") {
            value = std::to_string(static_cast<std::int64_t>(reader.U64()));
        } else if (type == "s" || type == "m") {
            value = reader.Text();
        } else {
            return &kUnknownReadType;
        }
    }
    return nullptr;
}

const Failure* ReadRequestField(ByteReader& reader, std::string_view name, std::string& value) {
    const auto channel = static_cast<std::int32_t>(reader.U32());
    if (EqualsNoCase(name, "channelId")) {
        value = std::to_string(channel);
        return channel < 0 || reader.HasFailed() ? &kBadChannelId : nullptr;
    }
    const std::string_view request = reader.Text();
    if (EqualsNoCase(name, "requestType")) {
        value = request;
        return nullptr;
    }
    const bool wantsReply = reader.Flag();
    if (EqualsNoCase(name, "wantsReply") || reader.HasFailed()) {
        value = wantsReply ? "true" : "false";
        return nullptr;
    }
    if (name.starts_with('%')) {
        return ReadByFormat(reader, name, value);
    }
    const std::string key = JoinPieces({request, ":", name});
    const FieldFormat* row = std::ranges::find_if(
        kFormats, [&](const FieldFormat& each) { return EqualsNoCase(each.key, key); });
    return row == std::end(kFormats) ? &kUnknownName : ReadByFormat(reader, row->format, value);
}

std::uint32_t ReadNumber(const char* text) {
    const bool isHex = ViewOf(text).starts_with("0x");
    return static_cast<std::uint32_t>(isHex ? HexStrToInt64(text + 2) : StrToInt64(text));
}

}  // namespace

const Failure* SshParamCodec::AppendField(std::string_view payload, std::string_view type,
                                          const char* value) {
    SshWriter writer;
    writer.Raw(payload);
    if (type == "s") {
        writer.Text(ViewOf(value));
    } else if (type == "sb") {
        ByteString bytes;
        if (bytes.AppendHexDecoded(value) != 0) {
            return &kOutOfMemory;
        }
        writer.Text(bytes.View());
    } else if (type == "l") {
        writer.U64(static_cast<std::uint64_t>(StrToInt64(value)));
    } else if (type == "i") {
        writer.U32(ReadNumber(value));
    } else if (type == "b") {
        writer.U8(static_cast<std::uint8_t>(ReadNumber(value)));
    } else if (type == "f") {
        writer.Flag(EqualsNoCase(ViewOf(value), "true"));
    } else {
        return &kUnknownWriteType;
    }
    result_ = writer.View();
    return nullptr;
}

const Failure* SshParamCodec::ReadField(std::string_view payload, std::string_view name) {
    ByteReader reader(payload);
    const std::uint8_t type = reader.U8();
    std::string value;
    const Failure* failure = nullptr;
    if (EqualsNoCase(name, "sshCommand")) {
        value = static_cast<char>(type);
    } else if (type == ssh_message::kChannelRequest) {
        failure = ReadRequestField(reader, name, value);
    } else {
        failure = ReadByFormat(reader, name, value);
    }
    if (failure == nullptr && reader.HasFailed()) {
        failure = &kSshShortMessage;
    }
    if (failure == nullptr) {
        result_ = std::move(value);
    }
    return failure;
}
