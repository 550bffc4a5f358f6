#include "auth/kerberos/KerberosClient.h"
#include "runtime/SettingTable.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kUdpInUse{202, "TCP cannot be enabled. UDP is already in use."};
constexpr Failure kInvalidEncType{954, "Invalid encryption type: "};

}  // namespace

const SettingTable& KerberosClient::GetSettingTable() const {
    using Self = KerberosClient;
    constexpr auto kState = &Self::OwnState;
    static constexpr SettingRow kRows[] = {
        FlagSetting<kState, &State::logPackets>("LogKerberosPackets", "0",
                                                "Adds a hex dump to the log line of each message"),
        FunctionSetting<&Self::ConfigEncryptionTypes>(
            "EncryptionTypes", "rc4-hmac,aes128-cts-hmac-sha1-96",
            "What is offered and taken, in this order; aes256-cts-hmac-sha1-96 and des-cbc-md5 are "
            "known too"),
        FlagSetting<kState, &State::usePlatform>("UsePlatformKerberosAPI", "0",
                                                 "Leaves the work to the system's library"),
        FunctionSetting<&Self::ConfigOfSocket>("LocalHost", Varies("the machine's name"),
                                               "The address that datagrams come from"),
        FunctionSetting<&Self::ConfigOfSocket>("LocalPort", "0", "Their port; 0 for any"),
        FunctionSetting<&Self::ConfigOfSocket>("LogLevel", "1", "How much is logged, up to 3"),
        FieldSetting<kState, &State::profile, &KerberosProfile::kdcOptions>(
            "KDCOptions", "0", "The flags of both requests; the highest bit is option 0"),
        FlagSetting<kState, &State::encodeAuthToken>("EncodeAuthToken", "0",
                                                     "The token comes in base64"),
        FunctionSetting<&Self::ConfigKeytab>("KerberosKeytabFile", "",
                                             "Keys in place of the password, loaded at once"),
        FunctionSetting<&Self::ConfigKeytab>("KeytabFile", "", "The same"),
        FieldSetting<kState, &State::profile, &KerberosProfile::cacheFile>(
            "CredentialsCacheFile", "", "A granting ticket in place of the password"),
        FunctionSetting<&Self::ConfigUseTcp>("UseTCP", "0", "Talks to the KDC over TCP alone"),
    };
    static const SettingTable kTable{"Kerberos clients", kRows, &ObjectBase::GetSettingTable()};
    return kTable;
}

int KerberosClient::SetEncryptionTypes(std::string_view text) {
    std::vector<int>& types = state_->profile.encTypes;
    if (text == "*") {
        types = KerberosProfile::DefaultEncTypes();
        return 0;
    }
    types.clear();
    while (!text.empty()) {
        const std::string_view name = TakeUntil(text, ',');
        const int type = EncTypeFromName(name);
        if (type == EncType::kNone) {
            return ReportFailure(kInvalidEncType.code, {kInvalidEncType.text, name});
        }
        types.push_back(type);
    }
    return 0;
}

int KerberosClient::SetUseTcp(bool on) {
    if (IsSocketOpen()) {
        return ReportFailure(kUdpInUse);
    }
    state_->useTcp = on;
    return 0;
}

int KerberosClient::ConfigEncryptionTypes(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.Assign(state_->profile.EncTypeNames())
                           : SetEncryptionTypes(request.value.View());
}

int KerberosClient::ConfigKeytab(const ConfigSetting& request, ByteString& reply) {
    KeytabFile& keytab = state_->profile.keytab;
    if (request.isQuery) {
        return reply.Assign(keytab.FileName());
    }
    if (request.value.IsEmpty()) {
        keytab = {};
        return 0;
    }
    if (const int code = keytab.Load(request.value.View(), GetCodePage()); code != 0) {
        return ReportFailure(code, {"Could not read the keytab file ", request.value.View(), ".",
                                    FileCauseInBrackets()});
    }
    const std::string mask(2 * static_cast<std::size_t>(keytab.FileLength()), 'x');
    Log(3, "Kerberos KeytabFile Hex String: " + mask, "Info");
    return 0;
}

int KerberosClient::ConfigUseTcp(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? ConfigFlag(state_->useTcp, request, reply)
                           : SetUseTcp(request.GetBool());
}

int KerberosClient::ConfigOfSocket(const ConfigSetting& request, ByteString& reply) {
    return ConfigFrom(UdpSocket::GetSettingTable(), request, reply);
}
