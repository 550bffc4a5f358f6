#include "net/info/AdapterInfo.h"

#include <algorithm>
#include <cstdio>

#include "runtime/ByteOrder.h"

namespace {

constexpr std::pair<int, const char*> kTypes[] = {
    {1, "OTHER"},     {6, "ETHERNET"},  {9, "TOKENRING"}, {15, "FDDI"},
    {23, "PPP"},      {24, "LOOPBACK"}, {28, "SLIP"},     {37, "ATM"},
    {71, "WIRELESS"}, {131, "TUNNEL"},  {144, "FIREWIRE"}};
constexpr const char* kStatuses[] = {"",        "Up",      "Down",       "Testing",
                                     "Unknown", "Dormant", "NotPresent", "LowerLayerDown"};
constexpr const char* kDadStates[] = {"Invalid", "Tentative", "Duplicate", "Deprecated",
                                      "Preferred"};
static_assert(std::size(kDadStates) ==
              static_cast<std::size_t>(platform::AddressState::Preferred) + 1);

std::string MaskText(int prefixBits) {
    platform::Address mask;
    StoreBig(mask.bytes.data(), static_cast<std::uint32_t>(0xFFFFFFFF00000000 >> prefixBits));
    return platform::AddressText(mask);
}

void AddAddress(const platform::AdapterAddress& own, AdapterInfo& info) {
    const std::string text = platform::AddressText(own.address);
    const char* state = kDadStates[static_cast<int>(own.state)];
    const bool isIpv6 = own.address.family == platform::Family::IPv6;
    const bool isLinkLocal = own.address.scope != 0;
    if (!isIpv6 && info.address.empty()) {
        info.address = text;
        info.mask = MaskText(own.prefixBits);
        info.dadState = state;
    } else if (isLinkLocal && info.linkLocalAddress.empty()) {
        info.linkLocalAddress = text;
    } else if (isIpv6 && !isLinkLocal && info.ipv6Address.empty()) {
        info.ipv6Address = text;
        info.ipv6PrefixBits = own.prefixBits;
        info.ipv6DadState = state;
    } else {
        AddToList(info.otherAddresses, text);
        AddToList(info.otherDadStates, state);
    }
}

}  // namespace

AdapterInfo DescribeAdapter(const platform::Adapter& adapter) {
    AdapterInfo info;
    info.name = adapter.name;
    const auto* type = std::ranges::find(kTypes, adapter.type, &std::pair<int, const char*>::first);
    info.type = type == std::end(kTypes) ? std::to_string(adapter.type) : type->second;
    info.status = kStatuses[adapter.status];
    info.macAddress = MacAddressText(adapter.mac);
    for (const platform::AdapterAddress& own : adapter.addresses) {
        AddAddress(own, info);
    }
    for (const platform::Address& gateway : adapter.gateways) {
        AddToList(info.gateways, platform::AddressText(gateway));
    }
    return info;
}

std::string MacAddressText(const platform::MacAddress& mac) {
    char text[18];
    std::snprintf(text, sizeof text, "%02X-%02X-%02X-%02X-%02X-%02X", mac[0], mac[1], mac[2],
                  mac[3], mac[4], mac[5]);
    return text;
}
