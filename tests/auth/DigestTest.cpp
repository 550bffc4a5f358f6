/*
 * Tests how authentication challenges are split and how the answers to them are built, for HTTP
 * Digest and for the SASL mechanisms PLAIN, DIGEST-MD5 and XOAUTH2. The HTTP tests share a fixture
 * that sets login and request, feeds in challenges and has a Python script recompute the response
 * from the values in the finished header. That state lives across several headers of a test, so
 * the order of challenges and builds decides the nonce count. The SASL tests replay recorded
 * exchanges with a fixed client nonce, which lets them compare complete answers.
 */
#include "auth/Challenges.h"
#include "auth/DigestAuthState.h"
#include "auth/DigestMd5State.h"
#include "auth/Directives.h"
#include "auth/GssAcceptor.h"
#include "auth/Sasl.h"

namespace {

// The client nonce is random, so Python computes each response from the header that we wrote.
std::string ResponseOfPython(const std::string& header, bool session) {
    // User, realm, password, nonce, method, path and body are fixed here and must match what
    // DigestTest sets up. The realm stands here without the backslashes of the challenge, because
    // the hash covers the unescaped text. An empty argument counts as false in Python, so an empty
    // qop selects the short form without nc and cnonce.
    constexpr const char* kScript = R"(
import hashlib, sys
H = lambda *parts: hashlib.md5(":".join(parts).encode()).hexdigest()
session, qop, nc, cnonce = sys.argv[1:]
a1 = H("EX\\alice", 'a "b"', "secret")
if session: a1 = H(a1, "n0nce", cnonce)
a2 = H("POST", "/x?y", H("the body")) if qop == "auth-int" else H("POST", "/x?y")
print(H(a1, "n0nce", nc, cnonce, qop, a2) if qop else H(a1, "n0nce", a2), end="")
)";
    return peers::Run(
               {{"python3", "-c", kScript, session ? "yes" : "", SaslGetDirective(header, "qop"),
                 SaslGetDirective(header, "nc"), SaslGetDirective(header, "cnonce")}})
        .output;
}

TEST(ChallengesTest, OneHeaderMayHoldSeveral) {
    static constexpr struct {
        const char *value, *challenges;
    } kCases[] = {
        {R"(Basic realm="a, Digest b", Digest realm="c\", d",nonce = e , qop="auth,auth-int")",
         R"([Basic|realm="a, Digest b"][Digest|realm="c\", d",nonce = e , qop="auth,auth-int"])"},
        {"Negotiate, NTLM,, Basic realm=a b", "[Negotiate|][NTLM|][Basic|realm=a b]"},
        {"NTLM TlRM==, Negotiate", "[NTLM|TlRM==][Negotiate|]"},
        // A list without its quotes: the nonce behind it still counts.
        {"Digest qop=auth,auth-int, nonce=n", "[Digest|qop=auth,auth-int, nonce=n]"},
        {R"(Digest realm="open, Basic \)", R"([Digest|realm="open, Basic \])"},
        {" ,, ", "[|]"},
    };
    for (const auto& c : kCases) {
        std::string found;
        // TakeChallenge cuts what it has read off the front of rest, which is what ends this loop.
        // Doubled commas add no entry, but a value made up of separators alone still yields one
        // empty challenge, "[|]".
        for (std::string_view rest = c.value; !rest.empty();) {
            const AuthChallenge next = TakeChallenge(rest);
            found.append("[").append(next.scheme).append("|").append(next.data).append("]");
        }
        EXPECT_EQ(found, c.challenges);
    }
}

class DigestTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(state_.SetCredentials("EX\\alice", "secret"), 0);
        // The callback stands for the request body. It reads bodyResult_ when it runs, so a test
        // can make the body fail after SetUp.
        state_.SetRequest("POST", "/x?y", [this](Md5Context& md5) {
            bodyReads_++;
            md5.Update("the body", 8);
            return bodyResult_;
        });
    }
    // The fixed part holds a repeated nonce, of which the later one counts, a directive without a
    // value, a name in capitals and escaped quotes. The text in more has to begin with a comma.
    void Challenge(const std::string& more) {
        ASSERT_EQ(
            state_.ParseChallenge(R"(nonce=old, stale, REALM="a \"b\"",nonce="n0nce")" + more), 0);
    }
    std::string Header(bool includeAlgorithm = true) {
        ByteString header;
        EXPECT_EQ(state_.BuildHeader(header, includeAlgorithm), 0);
        return std::string(header.View());
    }

    DigestAuthState state_;
    int bodyReads_ = 0, bodyResult_ = 0;
};

TEST_F(DigestTest, AnswersEveryQopAndAlgorithm) {
    static constexpr struct {
        const char *more, *qop;
        bool session;
    } kCases[] = {
        {"", "", false},
        {R"(, qop="auth,auth-int")", "auth", false},
        {R"(, qop=auth , algorithm=MD5-sess)", "auth", true},
        {R"(, qop="auth-int,auth", algorithm="md5")", "auth-int", false},
    };
    for (const auto& c : kCases) {
        Challenge(c.more);
        // ParseChallenge returns 0 for this one too but keeps the earlier challenge, so the qop
        // and response checked below still belong to c.more.
        Challenge(", opaque=second, algorithm=SHA-256");  // the same login in a form that we lack
        const std::string header = Header();
        SCOPED_TRACE(header);
        EXPECT_EQ(SaslGetDirective(header, "qop"), c.qop);
        EXPECT_EQ(SaslGetDirective(header, "response"), ResponseOfPython(header, c.session));
        // The session variant changes how the response is computed, so its algorithm is written
        // even when the caller asks to leave it out.
        EXPECT_EQ(SaslGetDirective(Header(false), "algorithm"), c.session ? "MD5-sess" : "");
    }
    // Just the auth-int case hashes the body, once for Header() and once for Header(false), which
    // makes 2.
    EXPECT_EQ(bodyReads_, 2);
}

TEST_F(DigestTest, WritesTheHeaderAndCountsItsNonce) {
    // Before any challenge there is nothing to answer: the build succeeds and the header is empty.
    EXPECT_EQ(Header(), "");
    Challenge(R"(, qop="auth", opaque="o,p")");
    // The declarations run from left to right, so first gets nc=00000001 and second nc=00000002,
    // both with the same cnonce.
    const std::string first = Header(), second = Header(false);
    const std::string start = R"(Digest username="EX\\alice", realm="a \"b\"", nonce="n0nce", )";
    const std::string cnonce = SaslGetDirective(first, "cnonce");
    EXPECT_EQ(cnonce.size(), 8u);
    EXPECT_EQ(first, start + R"(uri="/x?y", qop="auth", nc=00000001, cnonce=")" + cnonce +
                         R"(", response=")" + ResponseOfPython(first, false) +
                         R"(", opaque="o,p")");
    EXPECT_EQ(second, start + R"(uri="/x?y", qop="auth", nc=00000002, cnonce=")" + cnonce +
                          R"(", response=")" + ResponseOfPython(second, false) +
                          R"(", opaque="o,p")");
    // A new challenge starts the count again at 1, even though its nonce has the same text as
    // before.
    Challenge(", qop=auth");
    EXPECT_EQ(SaslGetDirective(Header(), "nc"), "00000001");
}

TEST_F(DigestTest, WritesNothingThatItCannotStandFor) {
    // The old content shows that a failed build empties the buffer instead of leaving a stale
    // header in it.
    ByteString header("old");
    Challenge(", qop=token");
    EXPECT_EQ(state_.BuildHeader(header, true), 1);
    EXPECT_STREQ(state_.LastErrorText(), "Digest authentication error: unknown qop value.");
    // Drops the challenge with the unknown qop, which would otherwise be a second possible reason
    // for the next result of 1.
    state_.Reset();
    Challenge(", algorithm=SHA-256");
    EXPECT_EQ(state_.BuildHeader(header, true), 1);
    // A line feed inside opaque would begin a header line of its own if it were copied. Parsing
    // accepts it, and the build refuses it.
    Challenge(", opaque=\"a\nCookie: b\"");
    EXPECT_EQ(state_.BuildHeader(header, true), 1);
    Challenge(", qop=auth-int");
    // The body is read for auth-int, so the code from the callback comes back unchanged as the
    // result of BuildHeader.
    bodyResult_ = 8;
    EXPECT_EQ(state_.BuildHeader(header, true), 8);
    EXPECT_TRUE(header.IsEmpty());
}

// Cyrus SASL has accepted these, and the challenges and proofs are its own.
TEST(SaslTest, RepeatsExchangesThatAServerHasAccepted) {
    static constexpr struct {
        const char *user, *id, *plain, *nonce, *response, *proof;
    } kCases[] = {
        {"alice", "", "AGFsaWNlAHNlY3JldA==", "oTSpdJWal+ZzAWhlaAwz5j9Qf4qNN5cFdXDyRCIah8c=",
         R"(username="alice",realm="localhost",)"
         R"(nonce="oTSpdJWal+ZzAWhlaAwz5j9Qf4qNN5cFdXDyRCIah8c=",cnonce="fixed",nc=00000001,)"
         R"(qop=auth,digest-uri="imap/localhost",response=434b376df06f2e5a51b16c0f768a8665,)"
         R"(charset=utf-8)",
         "rspauth=e53b85691682e2b092afdd7fac88bce6"},
        {"EX\\al\"ice", "boss", "Ym9zcwBFWFxhbCJpY2UAc2VjcmV0",
         "zNI74F3x7I18kAF5gyF12DlpEYNESjYriF/SfsQo940=",
         R"(username="EX\\al\"ice",realm="localhost",)"
         R"(nonce="zNI74F3x7I18kAF5gyF12DlpEYNESjYriF/SfsQo940=",cnonce="fixed",nc=00000001,)"
         R"(qop=auth,digest-uri="imap/localhost",response=c21b075df9210abfb5b6a70123dfc415,)"
         R"(charset=utf-8,authzid="boss")",
         "rspauth=bc1f0b676962b83b80a15247ac63330d"},
    };
    for (const auto& c : kCases) {
        ByteString line;
        // PLAIN joins id, user and password with zero bytes and escapes nothing. The first case is
        // the Base64 form of an empty id, a zero byte, "alice", a zero byte and "secret".
        ASSERT_EQ(SaslPlainResponse(c.user, "secret", c.id, line), 0);
        EXPECT_EQ(line.View(), c.plain);
        // All of these come to the same answer.
        for (const std::string qop :
             {R"(qop="auth",)", "", R"(qop="auth-int, auth",)", R"(x="nonce=a,qop=b",)"}) {
            // A missing qop means auth, and in a list auth is picked out. The last variant hides
            // nonce= and qop= inside a quoted value, where they must not be taken for directives.
            DigestMd5State state;
            state.SetDigestUri("imap/localhost");
            state.SetCnonce("*fixed");
            ASSERT_EQ(state.ParseChallenge(Base64(qop + "nonce=\"" + c.nonce +
                                                  R"(",realm="localhost",charset=utf-8,)"
                                                  "algorithm=md5-sess")),
                      0);
            // A proof that comes before our response is refused, yet the challenge stays usable
            // for the build that follows.
            EXPECT_EQ(state.ParseChallenge(Base64("rspauth=")), 1);
            ASSERT_EQ(state.BuildResponse(c.user, "secret", c.id, line), 0);
            EXPECT_EQ(FromBase64(line.View()), c.response);

            std::string changed = c.proof;
            // Flipping the lowest bit turns the final 6 into 7 and the final d into e. Both are
            // still hex digits, so it is the comparison that fails and not the format. The right
            // proof is accepted even after these refusals.
            changed.back() ^= 1;
            EXPECT_EQ(state.ParseChallenge(Base64(changed)), 1);
            EXPECT_EQ(state.ParseChallenge(""), 1);
            EXPECT_EQ(state.ParseChallenge(Base64(c.proof)), 0);
        }
    }
}

TEST(SaslTest, DigestMd5NeedsAChallengeWithoutASecurityLayer) {
    DigestMd5State state;
    ByteString line;
    EXPECT_EQ(state.ParseChallenge(""), 0);
    // Without auth among the offers there is no usable challenge, so BuildResponse fails as well.
    EXPECT_EQ(state.ParseChallenge(Base64(R"(nonce="n",qop="auth-int,auth-conf")")), 1);
    EXPECT_EQ(state.BuildResponse("alice", "secret", "", line), 1);

    EXPECT_EQ(state.ParseChallenge(Base64(R"(nonce="n")")), 0);
    EXPECT_EQ(state.BuildResponse("alice", "secret", "", line), 0);
    // Two layers of Base64 come off here: that of the whole response, then that of the cnonce,
    // which holds 16 bytes when SetCnonce was not called.
    EXPECT_EQ(FromBase64(SaslGetDirective(FromBase64(line.View()), "cnonce")).size(), 16u);
}

TEST(SaslTest, Xoauth2NamesTheSchemeOnce) {
    for (const char* token : {"tok", "Bearer tok"}) {
        ByteString line;
        ASSERT_EQ(SaslXoauth2Response("alice", token, line), 0);
        // Decoded, this is "user=alice", a byte 1, "auth=Bearer tok" and two more bytes 1, so a
        // prefix that the token already has is not doubled.
        EXPECT_EQ(line.View(), "dXNlcj1hbGljZQFhdXRoPUJlYXJlciB0b2sBAQ==");
    }
}

}  // namespace
