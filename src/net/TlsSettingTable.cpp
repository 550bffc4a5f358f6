// The TLS settings that clients and listeners have in common.
#include "net/SocketBase.h"
#include "runtime/SettingTable.h"

namespace {

template <auto kField>
constexpr SettingRow TlsText(const char* name, const char* initial, const char* summary) {
    return FieldSetting<&SocketSettings::Tls, kField>(name, initial, summary);
}

}  // namespace

const SettingTable& SocketBase::GetTlsSettingTable() const {
    static constexpr SettingRow kRows[] = {
        TlsText<&TlsSettings::caCerts>("CACerts", "", "Another name of SSLCACerts"),
        TlsText<&TlsSettings::caCerts>("SSLCACerts", "",
                                       "The certificates that the internal engine trusts, as PEM"),
        TlsText<&TlsSettings::tls12Signatures>(
            "TLS12SignatureAlgorithms", kDefaultTls12Signatures,
            "Pairs of hash and signature for TLS 1.2 on the internal engine"),
        TlsText<&TlsSettings::tls12Groups>(
            "TLS12SupportedGroups", kDefaultTls12Groups,
            "Key exchange groups for TLS 1.2 on the internal engine"),
        TlsText<&TlsSettings::tls13KeyShares>(
            "TLS13KeyShareGroups", kDefaultTls13KeyShares,
            "Groups for which a TLS 1.3 hello carries a key share"),
        TlsText<&TlsSettings::tls13Signatures>("TLS13SignatureAlgorithms", kDefaultTls13Signatures,
                                               "Signature schemes for TLS 1.3"),
        TlsText<&TlsSettings::tls13Groups>("TLS13SupportedGroups", kDefaultTls13Groups,
                                           "Key exchange groups for TLS 1.3"),
    };
    static const SettingTable kTable{"TLS connections", kRows, &SocketBase::GetSettingTable()};
    return kTable;
}
