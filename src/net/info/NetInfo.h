// Answers questions about names, services and the adapters of this machine.
//
// A look-up that does not block is a message to this object, and is made when a wait delivers that;
// RequestComplete tells its end.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "net/SocketBase.h"
#include "net/info/AdapterInfo.h"
#include "platform/network/names.h"

inline constexpr EventType kRequestCompleteEvent{"RequestComplete",
                                                 {{"RequestId", EventParameterKind::Integer},
                                                  {"StatusCode", EventParameterKind::Integer},
                                                  {"Description", EventParameterKind::Text}}};

class NetInfo : public SocketBase {
public:
    // Lists have blanks between their entries.
    struct Host {
        std::string name{}, address{}, aliases{}, otherAddresses{};
    };
    struct Service {
        std::string name{}, aliases{};
        int port = 0;
    };

    NetInfo() { ReadMachine(); }
    void Init() override;

    // --- Look-ups. Those of IPv6 always block. ---
    [[nodiscard]] int ResolveName(const std::string& name);
    [[nodiscard]] int ResolveAddress(const std::string& text);
    [[nodiscard]] int ResolveService(const std::string& name, const std::string& protocol);
    [[nodiscard]] int ResolvePort(int port, const std::string& protocol);
    // All but the oldest `from`.
    void CancelRequests(int from);
    int PendingRequests() const { return static_cast<int>(requests_.size()); }
    const Host& LastHost() const { return host_; }
    const Service& LastService() const { return service_; }

    // --- The machine, as it was at the last Init. ---
    const std::string& MachineName() const { return machineName_; }
    const platform::ResolverSettings& Resolver() const { return resolver_; }
    int AdapterCount() const { return static_cast<int>(adapters_.size()); }
    [[nodiscard]] int SelectAdapter(int index);
    const AdapterInfo& SelectedAdapter() const { return adapter_; }
    // Of an own address, or of a neighbour that the system has met.
    [[nodiscard]] int GetMacAddress(const std::string& text, std::string& mac);
    // Always empty: the system keeps no cache that could be listed.
    void ListDnsCache(std::string& listing) const { listing.clear(); }

    void HandleMessage(const platform::Message& message) override;
    const SettingTable& GetSettingTable() const override;

protected:
    virtual int OnRequestComplete(int request, int code);
    virtual int FireRequestComplete(int request, int code, const char* description);
    virtual int FireError(int code, const char* text);

private:
    using LookUp = std::function<std::uint32_t()>;

    struct Choices {
        bool defaultToMachineSettings = true;
        bool useOldApi = false;
        bool blockingResolve = false;
        ByteString arpAddress;
    };

    void ReadMachine();
    int Start(LookUp lookUp, bool blocks);
    int ResolveIpv6Name(const std::string& name);
    std::uint32_t TakeHost(std::uint32_t error, const platform::HostEntry& entry);
    std::uint32_t TakeService(std::uint32_t error, const platform::ServiceEntry& entry);
    int ResolveEitherFamily(std::string_view text, platform::Address& address);
    template <std::string AdapterInfo::*kField>
    int ConfigAdapterText(const ConfigSetting& request, ByteString& reply);

    Choices choices_;
    std::map<int, LookUp> requests_;
    int lastRequest_ = 0;
    Host host_;
    Service service_;
    std::string machineName_;
    platform::ResolverSettings resolver_;
    std::vector<platform::Adapter> adapters_;
    AdapterInfo adapter_;
};
