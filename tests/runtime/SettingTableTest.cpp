/*
 * Checks how a request finds its row through tables that are linked from class to class and into
 * member objects. The Client here extends a Link and holds a Signer, and each class returns a
 * static table of its own that points to the table of its base. A name is looked up in the
 * object's own rows and those of its bases before the rows of the member, so an outer row hides an
 * inner one. The error of a member's row reaches the object that was asked.
 */
#include "runtime/SettingTable.h"

#include <gtest/gtest.h>

#include <string>

namespace {

class Signer : public ObjectBase {
public:
    const SettingTable& GetSettingTable() const override {
        // The rows stand inside a member function, where the private fields and methods they name
        // are accessible.
        static constexpr SettingRow kRows[] = {
            FieldSetting<&Signer::rounds_>("Rounds", "3", "a number"),
            FieldSetting<&Signer::rounds_>("Timeout", "3", "hidden by the owner's"),
            FunctionSetting<&Signer::ConfigSign>("Sign", kAction, "fails"),
        };
        // The qualified call skips virtual dispatch; a virtual call would enter this function
        // again while its static table is still being built.
        static const SettingTable kTable{"Signers", kRows, &ObjectBase::GetSettingTable()};
        return kTable;
    }

private:
    // Fails on purpose, to show that the code and the text reach the client.
    int ConfigSign(const ConfigSetting&, ByteString&) { return ReportFailure(7, "No key."); }

    int rounds_ = 3;
};

class Link : public ObjectBase {
public:
    const SettingTable& GetSettingTable() const override {
        static constexpr SettingRow kRows[] = {
            FieldSetting<&Link::timeout_>("Timeout", "0", "a number"),
            FieldSetting<&Link::port_>("Port", "0", "a number"),
        };
        static const SettingTable kTable{"Links", kRows, &ObjectBase::GetSettingTable()};
        return kTable;
    }

protected:
    int timeout_ = 0;
    int port_ = 0;
};

class Client : public Link {
public:
    struct Proxy {
        bool tunnel = false;
        SecretString password;
    };

    // The field belongs to Link, so it can only be set in the body. The row for "Timeout" names
    // the same 60, and the two have to agree.
    Client() { timeout_ = 60; }

    const SettingTable& GetSettingTable() const override {
        static constexpr SettingRow kRows[] = {
            MemberSettings<&Client::signer>(),
            InheritedSetting("Timeout", "60"),
            FunctionSetting<&Client::ConfigPort>("Port", "0", "shadows"),
            FunctionSetting<&Client::ConfigHeader>("Header[i]", kReadOnly, "indexed"),
            FlagSetting<&Client::proxy, &Proxy::tunnel>("Tunnel", "0", "a path"),
            FieldSetting<&Client::proxy, &Proxy::password>("Password", kWriteOnly, "a secret"),
            FieldSetting<&Client::portWrites_>("PortWrites", kReadOnly, "a count"),
        };
        static const SettingTable kTable{"Clients", kRows, &Link::GetSettingTable()};
        return kTable;
    }

    Proxy proxy;
    Signer signer;

private:
    // Counts writes and then hands the request to the table of Link. Starting from the client's
    // own table would find this row again.
    int ConfigPort(const ConfigSetting& request, ByteString& reply) {
        portWrites_ += request.isQuery ? 0 : 1;
        return ConfigFrom(Link::GetSettingTable(), request, reply);
    }
    int ConfigHeader(const ConfigSetting& request, ByteString& reply) {
        return reply.AssignInt64(request.index);
    }

    // Only "Port=21" raises it; the query of "Port" does not, and "PortWrites=9" is accepted
    // without effect.
    int portWrites_ = 0;
};

TEST(SettingTableTest, EveryKindOfRowServesItsRequests) {
    static constexpr struct {
        const char* request;
        int code;
        // Empty after a write, after a failure and for the write-only password, whose value is
        // checked in the object instead.
        const char* reply;
    } kSteps[] = {
        {"timeout", 0, "60"},     {"Port=21", 0, ""},     {"Port", 0, "21"},
        {"PortWrites=9", 0, ""},  {"PortWrites", 0, "1"}, {"Header[4]", 0, "4"},
        {"Tunnel=yes", 0, ""},    {"Tunnel", 0, "1"},     {"Password=secret", 0, ""},
        {"Password", 0, ""},      {"Rounds=5", 0, ""},    {"Rounds", 0, "5"},
        {"CodePage=1252", 0, ""}, {"Nothing", -1, ""},    {"", -1, ""},
        {"Sign", 7, ""},
    };
    Client client;
    for (const auto& step : kSteps) {
        SCOPED_TRACE(step.request);
        const char* reply = nullptr;
        EXPECT_EQ(client.ConfigText(step.request, reply), step.code);
        EXPECT_STREQ(reply, step.reply);
    }
    EXPECT_STREQ(client.LastErrorText(), "No key.");
    EXPECT_STREQ(client.proxy.password.Data(), "secret");
    EXPECT_EQ(client.GetCodePage(), 1252u);
    // The client's base answers "CodePage" first, so the signer keeps its own value.
    EXPECT_EQ(client.signer.GetCodePage(), 0u);
}

TEST(SettingTableTest, TablesAreListedOnceInTheOrderInWhichTheyAreAsked) {
    Client client;
    std::string names;
    for (const SettingTable* table : ListSettingTables(client)) {
        names += std::string(table->name) + ";";
    }
    // Client and Signer both lead to the table of ObjectBase, which is listed once, with the bases
    // of the client and before the member.
    EXPECT_EQ(names, "Clients;Links;All components;Signers;");
}

}  // namespace
