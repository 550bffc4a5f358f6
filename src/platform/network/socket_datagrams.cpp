// What a Socket does with datagrams.
#include <netinet/in.h>
#include <sys/uio.h>

#include <linux/errqueue.h>

#include <cerrno>
#include <cstring>

#include "platform/network/NativeAddress.h"
#include "platform/network/socket.h"

namespace platform {
namespace {

struct Control {
    alignas(cmsghdr) char bytes[256] = {};
};

template <class Value>
bool FindControl(msghdr& header, int level, int type, Value* value) {
    for (cmsghdr* at = CMSG_FIRSTHDR(&header); at != nullptr; at = CMSG_NXTHDR(&header, at)) {
        if (at->cmsg_level == level && at->cmsg_type == type) {
            std::memcpy(value, CMSG_DATA(at), sizeof *value);
            return true;
        }
    }
    return false;
}

// Empties the queue of reports about earlier datagrams, which would fill the receive buffer, and
// gives the errno value of the last one; 0 without any.
int TakeReports(int descriptor) {
    for (int error = 0;;) {
        Control control;
        msghdr header{};
        header.msg_control = control.bytes;
        header.msg_controllen = sizeof control.bytes;
        if (recvmsg(descriptor, &header, MSG_ERRQUEUE) < 0) {
            return error;
        }
        sock_extended_err report{};
        if ((FindControl(header, IPPROTO_IP, IP_RECVERR, &report) ||
             FindControl(header, IPPROTO_IPV6, IPV6_RECVERR, &report)) &&
            report.ee_origin != SO_EE_ORIGIN_LOCAL) {  // the send has told that one
            error = static_cast<int>(report.ee_errno);
        }
    }
}

}  // namespace

std::uint32_t Socket::SendDatagram(std::string_view bytes, const Address* to, const Address* from) {
    iovec piece{const_cast<char*>(bytes.data()), bytes.size()};
    NativeAddress native = to == nullptr ? NativeAddress() : NativeAddress(*to);
    Control control;
    msghdr header{};
    header.msg_iov = &piece;
    header.msg_iovlen = 1;
    if (to != nullptr) {
        header.msg_name = native.Get();
        header.msg_namelen = native.length;
    }
    if (from != nullptr) {
        in_pktinfo info{};
        std::memcpy(&info.ipi_spec_dst, from->bytes.data(), sizeof info.ipi_spec_dst);
        header.msg_control = control.bytes;
        header.msg_controllen = CMSG_SPACE(sizeof info);
        cmsghdr* entry = CMSG_FIRSTHDR(&header);
        entry->cmsg_len = CMSG_LEN(sizeof info);
        entry->cmsg_level = IPPROTO_IP;
        entry->cmsg_type = IP_PKTINFO;
        std::memcpy(CMSG_DATA(entry), &info, sizeof info);
    }
    // The first failure may be the answer to an earlier datagram; its report waits for a receive.
    for (int attempt = 0; attempt < 2; ++attempt) {
        if (sendmsg(descriptor_, &header, MSG_NOSIGNAL) >= 0) {
            return 0;
        }
    }
    state_.blocked |= errno == EAGAIN;
    return SocketErrorOf(errno);
}

std::uint32_t Socket::ReceiveDatagram(std::span<char> buffer, Datagram* datagram) {
    iovec piece{buffer.data(), buffer.size()};
    NativeAddress source;
    Control control;
    msghdr header{source.Get(), source.length, &piece, 1, control.bytes, sizeof control.bytes, 0};
    const ssize_t count = recvmsg(descriptor_, &header, 0);
    if (count < 0) {
        const int failure = errno;
        const int reported = TakeReports(descriptor_);
        const int error = reported != 0 ? reported : failure;
        if (error != EAGAIN) {
            Post(Event::Read);
        }
        return error == ECONNREFUSED ? kConnectionReset : SocketErrorOf(error);
    }
    Post(Event::Read);
    *datagram = {static_cast<std::size_t>(count), FromNative(source.Get()), {}};
    if (in_pktinfo info{}; FindControl(header, IPPROTO_IP, IP_PKTINFO, &info)) {
        std::memcpy(datagram->destination.bytes.data(), &info.ipi_addr, sizeof info.ipi_addr);
    }
    return (header.msg_flags & MSG_TRUNC) != 0 ? SocketErrorOf(EMSGSIZE) : 0;
}

std::uint32_t Socket::SetIpOption(int ipv4Name, int ipv6Name, int value) {
    Address own;
    LocalAddress(&own);
    return own.family == Family::IPv6 ? SetOption(IPPROTO_IPV6, ipv6Name, value)
                                      : SetOption(IPPROTO_IP, ipv4Name, value);
}

std::uint32_t Socket::SetReportRefusals() {
    return SetIpOption(IP_RECVERR, IPV6_RECVERR, 1);
}

std::uint32_t Socket::SetBroadcast(bool on) {
    return SetOption(SOL_SOCKET, SO_BROADCAST, on ? 1 : 0);
}

std::uint32_t Socket::SetDontFragment() {
    static_assert(IP_PMTUDISC_DO == IPV6_PMTUDISC_DO);
    return SetIpOption(IP_MTU_DISCOVER, IPV6_MTU_DISCOVER, IP_PMTUDISC_DO);
}

std::uint32_t Socket::SetReportDestination() {
    return SetOption(IPPROTO_IP, IP_PKTINFO, 1);
}

std::uint32_t Socket::SetTimeToLive(int hops) {
    return SetIpOption(IP_TTL, IPV6_UNICAST_HOPS, hops);
}

std::uint32_t Socket::SetTypeOfService(int value) {
    return SetIpOption(IP_TOS, IPV6_TCLASS, value);
}

}  // namespace platform
