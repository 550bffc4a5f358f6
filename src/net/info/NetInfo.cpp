#include "net/info/NetInfo.h"

#include <algorithm>

#include "platform/network/IpAddress.h"
#include "runtime/SettingTable.h"

using platform::Address;
using platform::Family;

namespace {

constexpr Failure kQueueFull{131, "Request queue is full."};
constexpr Failure kUnknownRequest{132, "Message for unknown request."};
constexpr Failure kBadAdapterIndex{169, "Bad Adapter Index."};
constexpr Failure kNoSuchAddress{platform::kHostNotFound,
                                 "Could not resolve remote host: No such host is known."};
constexpr int kNoMacAddress = 135;

constexpr int kMostRequests = 96;

std::string Joined(const std::vector<std::string>& words) {
    std::string list;
    for (const std::string& word : words) {
        AddToList(list, word);
    }
    return list;
}

}  // namespace

void NetInfo::Init() {
    SocketBase::Init();
    CancelRequests(0);
    choices_ = {};
    ReadMachine();
}

// What cannot be read stays empty.
void NetInfo::ReadMachine() {
    platform::HostName(&machineName_);
    resolver_ = platform::ReadResolverSettings();
    platform::ListAdapters(&adapters_);
    adapter_ = {};
}

// --- Look-ups ---

int NetInfo::ResolveName(const std::string& name) {
    host_ = {.name = name};
    if (host_.name.empty()) {
        return 0;
    }
    if (GetFamily() == Family::IPv6) {
        return ResolveIpv6Name(host_.name);
    }
    const auto lookUp = [this, name = host_.name] {
        platform::HostEntry entry;
        return TakeHost(platform::LookUpName(name, &entry), entry);
    };
    return Start(lookUp, choices_.blockingResolve);
}

int NetInfo::ResolveIpv6Name(const std::string& name) {
    Address address;
    const int code = ReportSocketError(platform::Resolve(name, Family::IPv6, &address));
    host_.address = code == 0 ? platform::AddressText(address) : "";
    FireRequestComplete(0, code, std::string(code == 0 ? "" : LastErrorText()).c_str());
    return code;
}

int NetInfo::ResolveAddress(const std::string& text) {
    const std::string bytes = platform::ParseIpAddress(text.substr(0, text.find('%')));
    if (bytes.empty()) {
        return ReportFailure(kNoSuchAddress);
    }
    Address address{.family = bytes.size() == 4 ? Family::IPv4 : Family::IPv6};
    std::ranges::copy(bytes, address.bytes.begin());
    host_ = {.address = text};
    const auto lookUp = [this, address] {
        platform::HostEntry entry;
        return TakeHost(platform::LookUpAddress(address, &entry), entry);
    };
    return Start(lookUp, choices_.blockingResolve || address.family == Family::IPv6);
}

int NetInfo::ResolveService(const std::string& name, const std::string& protocol) {
    const auto lookUp = [this, name, protocol] {
        platform::ServiceEntry entry{name, {}};
        return TakeService(platform::LookUpService(name, protocol, &entry), entry);
    };
    return Start(lookUp, false);
}

int NetInfo::ResolvePort(int port, const std::string& protocol) {
    const auto lookUp = [this, port, protocol] {
        platform::ServiceEntry entry{{}, {}, port};
        return TakeService(platform::LookUpPort(port, protocol, &entry), entry);
    };
    return Start(lookUp, false);
}

int NetInfo::Start(LookUp lookUp, bool blocks) {
    if (PendingRequests() >= kMostRequests) {
        return ReportFailure(kQueueFull);
    }
    if (blocks) {
        const auto code = static_cast<int>(lookUp());
        OnRequestComplete(0, code);
        return ReportSocketError(code);
    }
    requests_[++lastRequest_] = std::move(lookUp);
    PostToSelf(lastRequest_);
    return 0;
}

void NetInfo::CancelRequests(int from) {
    requests_.erase(std::next(requests_.begin(), std::clamp(from, 0, PendingRequests())),
                    requests_.end());
}

void NetInfo::HandleMessage(const platform::Message& message) {
    const auto request = requests_.extract(static_cast<int>(message.value));
    if (request.empty()) {
        FireError(kUnknownRequest.code, kUnknownRequest.text);
    } else {
        OnRequestComplete(request.key(), static_cast<int>(request.mapped()()));
    }
}

std::uint32_t NetInfo::TakeHost(std::uint32_t error, const platform::HostEntry& entry) {
    if (error != 0 || entry.addresses.empty()) {
        return error != 0 ? error : platform::kHostNotFound;
    }
    // Of several addresses, one on which this machine can be reached now.
    const auto isOwn = [&](const Address& address) {
        const platform::Adapter* owner = platform::FindOwner(adapters_, address);
        return owner != nullptr && owner->status == 1;
    };
    const auto own = std::ranges::find_if(entry.addresses, isOwn);
    const Address& chosen = own == entry.addresses.end() ? entry.addresses.front() : *own;
    host_ = {entry.name, platform::AddressText(chosen), Joined(entry.aliases)};
    for (const Address& address : entry.addresses) {
        if (!address.IsSameHost(chosen)) {
            AddToList(host_.otherAddresses, platform::AddressText(address));
        }
    }
    return 0;
}

std::uint32_t NetInfo::TakeService(std::uint32_t error, const platform::ServiceEntry& entry) {
    service_ = {entry.name, Joined(entry.aliases), entry.port};
    return error;
}

int NetInfo::OnRequestComplete(int request, int code) {
    ReportSocketError(code);
    return FireRequestComplete(request, code,
                               std::string(code == 0 ? "OK" : LastErrorText()).c_str());
}

int NetInfo::FireRequestComplete(int request, int code, const char* description) {
    return RaiseEvent(kRequestCompleteEvent, request, code, description);
}

int NetInfo::FireError(int code, const char* text) {
    return RaiseEvent(kErrorEvent, code, text);
}

// --- Adapters ---

int NetInfo::SelectAdapter(int index) {
    if (index < 0 || index >= AdapterCount()) {
        return ReportFailure(kBadAdapterIndex);
    }
    adapter_ = DescribeAdapter(adapters_[static_cast<std::size_t>(index)]);
    adapter_.dnsServers = Joined(resolver_.servers);
    return 0;
}

int NetInfo::ResolveEitherFamily(std::string_view text, Address& address) {
    const Family family = text.find(':') == text.npos ? Family::IPv4 : Family::IPv6;
    return ReportSocketError(platform::Resolve(text, family, &address));
}

int NetInfo::GetMacAddress(const std::string& text, std::string& mac) {
    Address source, address;
    RETURN_IF_ERROR(ResolveEitherFamily(choices_.arpAddress.View(), source));
    RETURN_IF_ERROR(ResolveEitherFamily(text, address));
    const platform::Adapter* owner = platform::FindOwner(adapters_, source);
    platform::MacAddress bytes;
    if (const std::uint32_t error =
            platform::FindNeighbour(address, owner == nullptr ? 0 : owner->index, &bytes);
        error != 0) {
        ByteString number;
        RETURN_IF_ERROR(number.AppendHex(error));
        return ReportFailure(kNoMacAddress,
                             {"Can't get MAC address (error: ", number.View(), ")."});
    }
    mac = MacAddressText(bytes);
    return 0;
}

// --- Settings ---

template <std::string AdapterInfo::*kField>
int NetInfo::ConfigAdapterText(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.Assign(adapter_.*kField) : 0;
}

const SettingTable& NetInfo::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FieldSetting<&NetInfo::choices_, &Choices::defaultToMachineSettings>(
            "DefaultToMachineSettings", "True", "Only stored"),
        FieldSetting<&NetInfo::choices_, &Choices::useOldApi>("UseOldAPI", "False", "Only stored"),
        FieldSetting<&NetInfo::choices_, &Choices::arpAddress>(
            "ARPAddress", "", "An address of the adapter on which MAC addresses are sought"),
        FieldSetting<&NetInfo::choices_, &Choices::blockingResolve>(
            "BlockingResolve", "False", "Look-ups of hosts end before their call does"),
        FunctionSetting<&NetInfo::ConfigAdapterText<&AdapterInfo::dadState>>(
            "AdapterDadState", kReadOnly, "Whether the adapter's IPv4 address may be used"),
        FunctionSetting<&NetInfo::ConfigAdapterText<&AdapterInfo::ipv6DadState>>(
            "AdapterIPv6DadState", kReadOnly, "The same for its IPv6 address"),
        FunctionSetting<&NetInfo::ConfigAdapterText<&AdapterInfo::otherDadStates>>(
            "AdapterOtherDadStates", kReadOnly, "The same for its other addresses"),
    };
    static const SettingTable kTable{"Network information", kRows, &SocketBase::GetSettingTable()};
    return kTable;
}
