#include "net/info/NetInfo.h"

#include <gtest/gtest.h>

namespace {

class Info : public NetInfo {
public:
    std::string TakeEvents() {
        EXPECT_EQ(WaitUntil([&] { return PendingRequests() == 0; }), 0);
        DrainEvents();
        return std::exchange(events, "");
    }
    std::string events;

private:
    int FireRequestComplete(int request, int code, const char* /*description*/) override {
        AddToList(events, std::to_string(request) + ":" + std::to_string(code));
        return 0;
    }
    int FireError(int code, const char* /*text*/) override {
        AddToList(events, std::to_string(code));
        return 0;
    }
};

TEST(NetInfoTest, LooksUpWhenItsMessageIsDelivered) {
    Info info;
    ASSERT_EQ(info.ResolveName("localhost"), 0);
    EXPECT_EQ(info.events + info.LastHost().address, "");
    EXPECT_EQ(info.TakeEvents(), "1:0");
    EXPECT_EQ(info.LastHost().address, "127.0.0.1");

    ASSERT_EQ(info.ResolvePort(22, "tcp"), 0);
    ASSERT_EQ(info.ResolveService("no such service", ""), 0);
    info.CancelRequests(1);
    EXPECT_EQ(info.TakeEvents(), "2:0 132");
    EXPECT_EQ(info.LastService().name, "ssh");

    const char* reply = nullptr;
    ASSERT_EQ(info.ConfigText("BlockingResolve=True", reply), 0);
    EXPECT_EQ(info.ResolveAddress("127.0.0.1"), 0);
    EXPECT_EQ(info.events, "0:0");
    EXPECT_NE(info.LastHost().name, "");
    EXPECT_NE(info.ResolveAddress("127.0.0"), 0);

    for (int i = 0; i < 96; ++i) {
        ASSERT_EQ(info.ResolveService("ssh", "tcp"), 0);
    }
    EXPECT_EQ(info.ResolveService("ssh", "tcp"), 131);
}

TEST(NetInfoTest, ListsTheLoopback) {
    Info info;
    std::string loopback;
    for (int i = 0; info.SelectAdapter(i) == 0; ++i) {
        if (const AdapterInfo& a = info.SelectedAdapter(); a.type == "LOOPBACK") {
            loopback = a.name + " " + a.status + " " + a.address + " " + a.mask + " " + a.dadState;
        }
    }
    EXPECT_EQ(loopback, "lo Up 127.0.0.1 255.0.0.0 Preferred");
    EXPECT_EQ(info.SelectAdapter(info.AdapterCount()), 169);

    std::string mac;
    EXPECT_EQ(info.GetMacAddress("127.0.0.1", mac), 0);
    EXPECT_EQ(mac, "00-00-00-00-00-00");
    EXPECT_EQ(info.GetMacAddress("127.9.9.9", mac), 135);
}

}  // namespace
