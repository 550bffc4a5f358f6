// URLs, cookies and masks, without a connection.
#include "http/HttpTestTools.h"

namespace {

TEST(HttpUrlTest, TakesUrlsAndRedirectsApart) {
    const HttpUrl current{"https", "old", 8443, "/a/x?q=/b"};
    const struct {
        const char* text;
        bool isRedirect;
        const char *target, *account = ":";
    } kCases[] = {
        {"HTTPS://h?q", false, "HTTPS://h/?q"},
        {"h/p:1", false, "http://h/p:1"},
        {"http://me:p@w:d@h:81", false, "http://h:81/", "me:p@w:d"},
        {"http://me@[fe80::1%eth0]:81/p", false, "http://[fe80::1]:81/p", "me:"},
        // The host that Python, Node and curl find.
        {"http://known:81#@stranger/", false, "http://known:81/"},
        {"http://known?@stranger/", false, "http://known/?@stranger/"},
        {"http://known\\@stranger/", false, "http://known/\\@stranger/"},
        {"//known#@stranger/", true, "https://known/"},
        {"http://h:/", false, "http://h/"},
        {"/p", false, "http://old/p"},
        {"http:///p", true, "http://old/p"},
        {"/b/c", true, "https://old:8443/b/c"},
        {"c", true, "https://old:8443/a/c"},
        {"./c d", true, "https://old:8443/a/c%20d"},
        {"?r=/s", true, "https://old:8443/a/x?r=/s"},
        {".././../c", true, "https://old:8443/c"},
        {"http:?r", true, "http://old/?r"},
        {"next?t=1:2", true, "https://old:8443/a/next?t=1:2"},
        {"//new/p", true, "https://new/p"},
        {"http://new", true, "http://new/"},
        {"d?e#part", true, "https://old:8443/a/d?e"},
    };
    for (const auto& c : kCases) {
        const ParsedUrl parsed = ParseUrl(c.text, current, c.isRedirect);
        EXPECT_EQ(parsed.url.AbsoluteTarget(), c.target);
        EXPECT_EQ(std::string(parsed.user) + ":" + std::string(parsed.password), c.account);
    }
}

// The next message is not to go to the last server.
TEST(HttpUrlTest, WhatIsNoUrlIsRefusedAndLeavesNone) {
    TestClient client;
    for (const char* url :
         {"http://h:-1/", "http://h:0/", "http://h:65536/", "http://h:4294967376/", "http://h:80a/",
          "http://me:p#w@h/", "http://[::1]h/", "http://h /", "http://h/a\r\nB: c"}) {
        ASSERT_EQ(client.SetUrl("http://before:81/p"), 0);
        EXPECT_EQ(client.SetUrl(url), 151) << url;
        EXPECT_STREQ(client.GetUrl(), "");
        EXPECT_EQ(client.DoAction(HttpAction::Get), 152);
    }
    // A host may have put them together from an empty name.
    for (const char* url : {"http://:81/p", "http:///p"}) {
        ASSERT_EQ(client.SetUrl("http://before:81/p"), 0);
        EXPECT_EQ(client.SetUrl(url), 0);
        EXPECT_EQ(client.DoAction(HttpAction::Get), 152) << url;
    }
}

TEST(HttpUrlTest, TheHostsOwnUrlMayHaveBlanksAndADomain) {
    const struct {
        const char *text, *target, *account = ":";
    } kCases[] = {
        {" http://h/a b?c d\r\n", "http://h/a%20b?c%20d"},
        {"http://DOMAIN\\user:p\\w@h/", "http://h/", "DOMAIN\\user:p\\w"},
        {"DOMAIN\\user@h/", "http://h/", "DOMAIN\\user:"},
        {"http://me@x:p\\w@h/", "http://h/", "me@x:p\\w"},
        {"http://known\\@stranger/", "http://known/\\@stranger/"},
        {"http://known:80\\a@stranger/", "http://known/\\a@stranger/"},
        {"http://me:p@known:80\\a@stranger/", "http://known/\\a@stranger/", "me:p"},
        {"http://known/\\a@stranger/", "http://known/\\a@stranger/"},
    };
    for (const auto& c : kCases) {
        TestClient client;
        EXPECT_EQ(client.SetUrl(c.text), 0) << c.text;
        EXPECT_EQ(client.Url().AbsoluteTarget(), c.target);
        EXPECT_EQ(client.GetUser() + (":" + std::string(client.GetPassword())), c.account);
    }
}

TEST(HttpUrlTest, AccountOfAUrlIsDecoded) {
    TestClient client;
    ASSERT_EQ(client.SetUrl("http://me%40home:p%3a%23+%zz%@h/"), 0);
    EXPECT_EQ(std::string(client.GetUser()) + " " + client.GetPassword(), "me@home p:#+%zz%");
}

TEST(HttpUrlTest, SettingsShapeTheUrl) {
    TestClient client;
    client.Set("EncodeURL=True");
    client.Set("UseIDNs=1");
    ASSERT_EQ(client.SetUrl("http://b\xC3\xBC"
                            "cher.test/a b=~?c=/d e"),
              0);
    // The name as Python's "idna" codec gives it.
    EXPECT_EQ(client.Url().AbsoluteTarget(), "http://xn--bcher-kva.test/a%20b%3D%7E?c=%2Fd%20e");
    client.Set("EncodeQueryString=False");
    ASSERT_EQ(client.SetUrl("http://[::1]/%?c=/d"), 0);
    EXPECT_EQ(client.Url().path, "/%25?c=/d");
    EXPECT_EQ(client.Set("UseIPv6"), "True");
    ASSERT_EQ(client.SetUrl("http://127.0.0.1/"), 0);
    EXPECT_EQ(client.Set("UseIPv6"), "False");
}

TEST(HttpUrlTest, CookiesAreReplacedByNameDomainAndPath) {
    CookieTable cookies;
    for (const char* text : {"a=1; Secure; PATH=/x; Expires=Wed, 1 Jan", "a=2;path=/y", "b",
                             "A=3=4; Path=/X; HttpOnly"}) {
        cookies.Add(Cookie::Parse(text));
        EXPECT_EQ(cookies.GetSecure(0), text[0] != 'A');
    }
    EXPECT_EQ(cookies.HeaderValue(), "a=3=4; a=2; b=");
    EXPECT_STREQ(cookies.GetPath(1), "/y");
    EXPECT_EQ(cookies.SetValue(3, "v"), 156);
    EXPECT_STREQ(cookies.GetName(-1), "");
}

TEST(HttpUrlTest, MasksHideEveryCredential) {
    EXPECT_EQ(MaskHeaderLines("authorization: Basic abc\r\n more\r\nA: b\nProxy-Authorization:key\n"
                              "Location: //u:pw@h/a:b@c\nset-cookie: id=1; Path=/\n\tSecure"),
              "authorization: Basic xxx\r\n xxxx\r\nA: b\nProxy-Authorization:xxx\n"
              "Location: //u:xx@h/a:b@c\nset-cookie: xxxxxxxxxxxx\n\txxxxxx");
    EXPECT_EQ(PrintableCopy("a\r\n\x05\xFF"), "a\r\n0x50xff");
}

}  // namespace
