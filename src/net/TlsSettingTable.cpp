// The TLS settings that clients and listeners have in common.
#include "net/SocketBase.h"
#include "net/tls/TlsSettingLists.h"
#include "runtime/SettingTable.h"

namespace {

template <auto kField>
constexpr SettingRow TlsText(const char* name, const char* initial, const char* summary) {
    return FieldSetting<&SocketSettings::Tls, kField>(name, initial, summary);
}

using ListCheck = int (*)(std::string_view value, ByteString& errorText);

int CheckTls12Groups(std::string_view value, ByteString& /*errorText*/) {
    return ValidateGroupList(value, kDefaultTls12Groups);
}

int CheckTls13Groups(std::string_view value, ByteString& /*errorText*/) {
    return ValidateGroupList(value, kDefaultTls13Groups);
}

int CheckTls13Signatures(std::string_view value, ByteString& /*errorText*/) {
    return ValidateTls13SignatureList(value);
}

// A value that fails its check leaves the old one.
template <auto kField, ListCheck kCheck>
int ConfigList(ObjectBase& self, const ConfigSetting& request, ByteString& reply) {
    if (ByteString errorText; !request.isQuery) {
        if (const int code = kCheck(request.value.View(), errorText); code != 0) {
            return self.ReportFailure(code, errorText.View());
        }
    }
    return ConfigValue(static_cast<SocketBase&>(self).Tls().*kField, request, reply);
}

template <auto kField, ListCheck kCheck>
constexpr SettingRow TlsList(const char* name, const char* initial, const char* summary) {
    return {name, initial, summary, ConfigList<kField, kCheck>};
}

}  // namespace

const SettingTable& SocketBase::GetTlsSettingTable() const {
    static constexpr SettingRow kRows[] = {
        TlsText<&TlsSettings::caCerts>("CACerts", "", "Another name of SSLCACerts"),
        TlsText<&TlsSettings::caCerts>(
            "SSLCACerts", "",
            "The only certificates to trust, as PEM; empty for the system's anchors"),
        TlsList<&TlsSettings::tls12Signatures, ValidateTls12SignatureList>(
            "TLS12SignatureAlgorithms", kDefaultTls12Signatures,
            "Pairs of hash and signature for TLS 1.2 on the internal engine"),
        TlsList<&TlsSettings::tls12Groups, CheckTls12Groups>(
            "TLS12SupportedGroups", kDefaultTls12Groups,
            "Key exchange groups for TLS 1.2 on the internal engine"),
        TlsList<&TlsSettings::tls13KeyShares, CheckTls13Groups>(
            "TLS13KeyShareGroups", kDefaultTls13KeyShares,
            "Groups for which a TLS 1.3 hello carries a key share"),
        TlsList<&TlsSettings::tls13Signatures, CheckTls13Signatures>(
            "TLS13SignatureAlgorithms", kDefaultTls13Signatures, "Signature schemes for TLS 1.3"),
        TlsList<&TlsSettings::tls13Groups, CheckTls13Groups>(
            "TLS13SupportedGroups", kDefaultTls13Groups, "Key exchange groups for TLS 1.3"),
    };
    static const SettingTable kTable{"TLS connections", kRows, &SocketBase::GetSettingTable()};
    return kTable;
}
