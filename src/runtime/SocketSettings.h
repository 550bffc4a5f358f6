// The settings that every network object and the certificate manager answer, and the texts of the
// socket errors. It only stores: SocketBase is where they act.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "runtime/ObjectBase.h"
#include "runtime/TlsSettings.h"

inline constexpr Failure kInterrupted{301, "Interrupted."};
inline constexpr Failure kTimedOut{301, "Timeout."};

// What a socket error means; null for a code that is none.
const char* DescribeSocketError(int code);

class SocketSettings : public ObjectBase {
public:
    enum class IPv6Mode : std::uint8_t { Off, On, Automatic };

    struct Values {
        int selectWaitMillis = 20;
        int qosTrafficType = 0;
        int qosDscpValue = 0;
        bool absoluteTimeout = false;
        bool timeoutInMilliseconds = false;
        bool ignoreExternalEvents = false;
        bool ignoreOtherWindowEvents = false;
        bool useWindowsMessages = true;
        bool useGetAddrInfo = true;
        bool useSystemSspi = true;
        bool extendedProtection = true;
        bool recordToString = false;
        IPv6Mode ipv6Mode = IPv6Mode::Off;
        bool ipv6InUse = false;  // in the automatic mode, each look-up decides anew
        ByteString kerberosSpn;
        ByteString recordToFile;
    };

    // Back to the defaults, without a last error. Derived classes extend it; a new object needs no
    // call.
    virtual void Init();

    Values& Settings() { return values_; }
    const Values& Settings() const { return values_; }
    // Made at the first use.
    TlsSettings& Tls();

    [[nodiscard]] virtual int SetUseWindowsMessages(bool on);

    // 301 reads "Interrupted." unless its wait has left "Timeout."; 200 always has its own text;
    // another code without a text gets that of SetWinsockErrorText.
    int FillErrorText(int code) override;
    // Sets "[code] description"; 1 when the code has no description, else 0.
    int SetWinsockErrorText(int code);
    // The same, for a result: stores and returns the code, and does nothing for 0.
    int ReportSocketError(std::int64_t code);

    const SettingTable& GetSettingTable() const override;

protected:
    // What "RecordToString" answers.
    virtual std::string_view RecordedTranscript() const { return {}; }

private:
    int ConfigWinsockStatus(const ConfigSetting& request, ByteString& reply);
    int ConfigWinsockVersion(const ConfigSetting& request, ByteString& reply);
    int ConfigTrafficType(const ConfigSetting& request, ByteString& reply);
    int ConfigUseWindowsMessages(const ConfigSetting& request, ByteString& reply);
    int ConfigEnabledProtocols(const ConfigSetting& request, ByteString& reply);
    int ConfigUseIPv6(const ConfigSetting& request, ByteString& reply);
    int ConfigRecordToString(const ConfigSetting& request, ByteString& reply);
    int ConfigInternalSecurity(const ConfigSetting& request, ByteString& reply);

    Values values_;
    std::unique_ptr<TlsSettings> tls_;
};
