// The partner is the judge of other tests: it must agree with itself, and must be able to refuse.
#include "as2/partner/Partner.h"

TEST(PartnerTest, ReadsWhatItMakesAndRefusesForgeries) {
    partner::Server server;
    ASSERT_TRUE(server.Start());
    const std::string payload("bare\nline\0", 10);
    const auto post = [&](const std::string& layers, const char* signer) {
        const partner::Message request =
            partner::Make(payload, {"layers=" + layers, signer, "recipient=partner"});
        const partner::Message receipt =
            partner::Check(partner::Post(server.Url(), request), {"signer=partner"});
        return receipt["disposition"] == "processed" && receipt["mic"] == request["mic"];
    };
    for (const char* layers : {"", "compress,sign,encrypt"}) {
        EXPECT_TRUE(post(layers, "signer=us")) << layers;
        EXPECT_EQ(server.Request()["layers"], layers);
        EXPECT_EQ(server.Part(), payload);
    }
    EXPECT_FALSE(post("sign", "signer=stranger"));
    EXPECT_FALSE(post("sign,tamper", "signer=us"));
}
