// Somebody on the wire, or a peer with a good key, breaks the rules. Under the null cipher he can
// also change what would be protected.
#include <gtest/gtest.h>

#include "net/tls/EngineEnd.h"
#include "net/tls/engine/handshake/TlsHellos.h"

using namespace std::string_literals;
using Type = HandshakeType;

namespace {

constexpr TlsRole kClient = TlsRole::Client, kServer = TlsRole::Server;
constexpr std::uint32_t kMask12 = MaskOfVersion(kTls12), kMask13 = MaskOfVersion(kTls13);
// A hello starts with 2 bytes of version and 32 of random, so the length byte of the session id
// stands at 2 + 32 = 34. What follows the id has no fixed place and must be reckoned from that
// byte.
constexpr std::size_t kRandomPlace = 2, kSessionIdPlace = 34;  // in the body of a hello

// The header is one byte of type and a length of three bytes, counted from the body given. An
// edited body thus stays well framed, whatever its new size: a KeyUpdate with the body "\0"
// becomes 18 00 00 01 00.
std::string Message(Type type, std::string_view body) {
    return std::string(TlsWriter().U8(static_cast<std::uint8_t>(type)).Field(3, body).View());
}
std::string Plain(Type type, std::string_view body) {
    return MakeRecord(ContentType::Handshake, Message(type, body));
}
// As the null cipher protects it in TLS 1.3.
std::string Inner(ContentType type, std::string content) {
    // The outer type says ApplicationData for whatever is inside, and the true type follows the
    // content as its last byte: "more" as data gives the payload "more\x17". Readers of such a
    // record must therefore look at its end to know what it is.
    return MakeRecord(ContentType::ApplicationData, content + static_cast<char>(type));
}

// Looks at the first message of the record alone, so one that is packed behind another is not
// found. It reads the bytes as they stand, which is why messages sent under keys can be matched
// under the null cipher. A record that was emptied by an earlier edit has '\0' as its first byte
// and matches nothing.
bool HoldsMessage(const std::string& record, Type type) {
    return (record[0] == '\x16' || (record[0] == '\x17' && record.back() == '\x16')) &&
           static_cast<Type>(record[kRecordHeaderLength]) == type;
}
// Skips the record header and the type byte, then reads a field behind a length of three bytes.
// The trailing type byte of TLS 1.3 and any further message in the record are left out, so the
// message must lie whole in this one record.
std::string BodyOf(const std::string& record) {
    return std::string(
        ByteReader(std::string_view(record).substr(kRecordHeaderLength + 1)).Field(3));
}

using Edit = std::function<void(std::string&)>;

// Changes the first record with such a message on its way to the receiver, or only the body.
void EditRecord(EnginePair& pair, TlsRole receiver, Type type, Edit edit) {
    // The hook that was there before is kept and runs first, so several edits can be stacked on
    // one pair and a later one sees the result of the earlier. Everything is captured by value
    // because the hook outlives this call. The flag lives in the hook and spans all flights: after
    // one hit, a second message of the type, as in a renegotiation, passes untouched.
    pair.tamper = [=, before = pair.tamper, isDone = false](TlsRole to, Records& flight) mutable {
        if (before) {
            before(to, flight);
        }
        for (std::string& record : flight) {
            if (to == receiver && !isDone && HoldsMessage(record, type)) {
                isDone = true;
                edit(record);
            }
        }
    };
}
// Takes the body out, edits it and wraps it again with fresh lengths, so the receiver has to find
// the fault in the body itself. The record is rebuilt from this one message, and anything that was
// packed behind it is lost.
void EditBody(EnginePair& pair, TlsRole receiver, Type type, Edit edit) {
    EditRecord(pair, receiver, type, [=](std::string& record) {
        std::string body = BodyOf(record);
        edit(body);
        // A record under keys must get its inner type byte back, or it would be refused for its
        // framing before the changed body is read.
        record = record[0] == '\x16' ? Plain(type, body)
                                     : Inner(ContentType::Handshake, Message(type, body));
    });
}
// The last match counts. If there is none, the test fails and the bytes stay as they are, so an
// edit cannot miss unnoticed. Length fields around the place are not adjusted; callers therefore
// pass two strings of equal size.
Edit Replacing(std::string old, std::string fresh) {
    return [=](std::string& bytes) {
        const std::size_t place = bytes.rfind(old);
        ASSERT_NE(place, std::string::npos);
        bytes.replace(place, old.size(), fresh);
    };
}
// Needs at least one byte. In a Finished or a CertificateVerify that byte belongs to the checked
// value itself, so all lengths stay right and nothing but the check can fail.
void FlipLastBit(std::string& bytes) {
    bytes.back() ^= 1;
}
// The suite comes right behind the session id: with an id of 32 bytes at 34 + 1 + 32 = 67, with an
// empty one at 35.
void SetSuite(std::string& serverHello, std::uint16_t suite) {
    StoreBig(&serverHello[kSessionIdPlace + 1 + serverHello[kSessionIdPlace]], suite);
}

// The victim fails once and for good, with the alert; or with none, for -1.
void ExpectRefusal(EnginePair& pair, TlsRole victim, int code, std::string_view text, int alert) {
    // Serves both kinds of caller: those that have only set up edits, and those that have
    // connected already and then fed the victim something bad.
    EngineEnd& end = pair.End(victim);
    int sentAlert = -1;
    // Listens to what goes to the other side, where an alert is either a plain record or one whose
    // inner type is at the end. It looks before the earlier hook runs, so it sees what the victim
    // sent and not what an edit made of it.
    pair.tamper = [&, before = pair.tamper](TlsRole to, Records& flight) {
        const std::string& last = flight.back();
        if (to != victim && (last[0] == '\x15' || (last[0] == '\x17' && last.back() == '\x15'))) {
            // The first payload byte is the level, the second the description, and the description
            // is what the tables list.
            sentAlert = last[kRecordHeaderLength + 1];
        }
        if (before) {
            before(to, flight);
        }
    };
    // Taken beforehand because a connection that is already up has a count of 1; a refused
    // renegotiation must leave it there.
    const int handshakes = end.handshakes;
    // No engine yet means that nobody has connected. The null cipher has to be in place before the
    // handshake, since the edits must be able to read and rebuild messages sent under keys.
    if (end.engine == nullptr) {
        pair.UseNullCipher();
        pair.Connect();
    }
    // Carries what still waits in either direction, above all the victim's alert when the caller
    // fed it by hand.
    pair.Run();
    EXPECT_EQ(end.failureCode, code);
    // Compares the beginning only, so the tables may leave out the variable rest of a text.
    EXPECT_TRUE(end.failureText.starts_with(text)) << end.failureText;
    EXPECT_EQ(sentAlert, alert);
    EXPECT_EQ(end.handshakes, handshakes);
    // From here on the failed end is prodded again. It must repeat its first code for input and
    // for a close, refuse to send, and report no second error, so that the host hears of the
    // failure once.
    const std::string errors = end.errors;
    EXPECT_EQ(end.Receive(Inner(ContentType::ApplicationData, "more")), code);
    EXPECT_EQ(end.engine->Send("secret"), 10057);
    EXPECT_EQ(end.engine->OnRemoteClose(0), code);
    EXPECT_EQ(end.errors, errors);
    // Neither forged data from before the failure nor the "more" sent after it may have reached
    // the host.
    EXPECT_EQ(end.data, "");
    // The hook refers to locals of this function and would dangle if the pair were used again
    // after the return.
    pair.tamper = nullptr;
}

// One row is one connection. The edit hits the first message of the given type on its way to the
// victim, and the victim is also the end that must fail. The suites come last and have a default
// so that most rows can leave them out.
struct Attack {
    const char* name;
    std::uint32_t mask;
    TlsRole victim;
    Type type;
    Edit edit;
    int code;
    const char* text;
    int alert;
    const char* suites = "";
};

// EditRecord and EditBody have the same signature, so either can be passed as the way to apply an
// edit. Each row gets a fresh pair, as a refused connection is of no further use.
void Play(std::span<const Attack> attacks, decltype(EditBody) apply) {
    for (const Attack& a : attacks) {
        SCOPED_TRACE(a.name);
        // The client has an identity too, so that rows can aim at a CertificateRequest or at the
        // client's own CertificateVerify.
        EnginePair pair(a.mask, "rsa", "rsa");
        pair.client.settings.enabledCipherSuites = a.suites;
        apply(pair, a.victim, a.type, a.edit);
        ExpectRefusal(pair, a.victim, a.code, a.text, a.alert);
    }
}

// The records land in the same string as the one they precede, so a single entry of the flight
// then holds several records. They must come with their headers; nothing is wrapped here.
Edit Before(std::string records) {
    return [=](std::string& record) { record.insert(0, records); };
}
// Through EditRecord an empty string makes the whole record vanish, while through EditBody it
// leaves a message with a good header and a length of 0.
Edit Becoming(std::string bytes) {
    return [=](std::string& old) { old = bytes; };
}

}  // namespace

// Tries each deed on each record of each kind of handshake. Records are numbered through both
// directions in the order in which they travel, and each target gets a new connection.
TEST(TlsAttackTest, NoMessageMayBeDroppedRepeatedOrSwapped) {
    static constexpr struct {
        std::uint32_t mask;
        const char *identity, *clientIdentity, *suites;
        bool retries = false, resumes = false;
    } kKinds[] = {
        {0x30, "rsa", "p256", "TLS_RSA_WITH_RC4_128_SHA"},
        {kMask12, "rsa", "", "TLS_RSA_WITH_AES_128_CBC_SHA"},
        {kMask12, "p256", "", ""},
        {kMask12, "p256", "p256", ""},
        {kMask12, "p256", "", "TLS_ECDH_ECDSA_WITH_AES_128_CBC_SHA"},
        {kMask12, "p256", "", "", false, true},
        {kMask13, "p256", "", ""},
        {kMask13, "p256", "p256", "", true},
    };
    enum class Deed { Drop, Repeat, Swap };
    int attacks = 0;
    for (const auto& kind : kKinds) {
        for (const Deed deed : {Deed::Drop, Deed::Repeat, Deed::Swap}) {
            // How many records there are is learnt from the run itself: the hook counts them in
            // seen, and the loop ends when target has passed the last one. Starting seen at 1 lets
            // the first round begin.
            for (std::size_t target = 0, seen = 1; target < seen; target++) {
                SCOPED_TRACE(testing::Message() << "kind " << &kind - kKinds << ", deed "
                                                << static_cast<int>(deed) << ", record " << target);
                EnginePair pair(kind.mask, kind.identity, kind.clientIdentity);
                pair.UseNullCipher();
                pair.client.settings.enabledCipherSuites = kind.suites;
                pair.client.settings.tls13KeyShares = kind.retries ? "" : "ecdhe_x25519";
                // For a resumption, the first handshake runs undisturbed, before the hook is set,
                // and provides the session.
                ASSERT_TRUE(!kind.resumes || pair.Connect());
                EngineEnd* victim = nullptr;
                bool repeatsFinished = false;
                seen = 0;
                pair.tamper = [&](TlsRole to, Records& flight) {
                    // Unsigned on purpose of the comparison below: once the target lies in an
                    // earlier flight the difference wraps to a huge number and the flight is
                    // passed over. With target 1 and flights of 1 and 4 records, place is 1
                    // (outside), then 0 (a hit), then 1 - 5, which wraps.
                    const std::size_t place = target - seen;
                    // Counted before the deed, so that a record added or removed does not shift
                    // the numbering.
                    seen += flight.size();
                    // The last record of a flight has no neighbour to change places with, so a
                    // swap there is no attack and leaves victim null.
                    if (place >= flight.size() ||
                        (deed == Deed::Swap && place + 1 == flight.size())) {
                        return;
                    }
                    victim = &pair.End(to);
                    const auto record = flight.begin() + static_cast<std::ptrdiff_t>(place);
                    if (deed == Deed::Drop) {
                        flight.erase(record);
                    } else if (deed == Deed::Swap) {
                        std::iter_swap(record, record + 1);
                    } else {
                        // Has to be asked before the insertion, which invalidates the iterator.
                        // The first of the two copies still completes the handshake, and the count
                        // expected below allows for that.
                        repeatsFinished = HoldsMessage(*record, Type::Finished);
                        flight.insert(record, std::string(*record));
                    }
                };
                if (kind.resumes) {
                    // The request makes the client open a second handshake on the same connection,
                    // and there it can offer its session.
                    pair.client.Receive(Plain(Type::HelloRequest, ""));
                    pair.Run();
                } else {
                    pair.Connect();
                }
                // An attack often ends the handshake early, and then seen stops right behind the
                // target. Raising it to target + 2 makes sure that the next record is tried: with
                // target 3 and seen 4 the loop would end, with 5 it goes on to 4.
                seen = std::max(seen, target + (victim != nullptr ? 2 : 0));
                if (victim == nullptr) {
                    continue;
                }
                attacks++;
                // Only behind a whole handshake can a second Finished come.
                EXPECT_EQ(victim->handshakes, kind.resumes + repeatsFinished);
                // Silence is acceptable for a dropped record alone, since nothing wrong has
                // arrived. If the transport then closes, a first handshake must still end as an
                // error and not as an orderly close.
                if (victim->failureCode == 0) {  // it waits for what was dropped
                    EXPECT_TRUE(deed == Deed::Drop);
                    EXPECT_TRUE(kind.resumes || victim->engine->OnRemoteClose(0) == 276);
                } else if (victim->failureCode != 276) {
                    // A CertificateRequest may be missing, and is missed later; a first hello of
                    // TLS 1.3 may be followed by another.
                    EXPECT_TRUE(victim->failureText.starts_with("Received fatal alert") ||
                                (kind.mask == 0x30 && target == 0))
                        << victim->errors;
                }
            }
        }
    }
    // Guards the loops themselves: if the records were counted wrongly and the rounds ended early,
    // all the checks above would pass without having tested much.
    EXPECT_GT(attacks, 180);
}

TEST(TlsAttackTest, RecordsOutOfPlaceAreRefused) {
    const std::string data = MakeRecord(ContentType::ApplicationData, "forged");
    const std::string change = MakeRecord(ContentType::ChangeCipherSpec, "\1");
    // The suffix keeps the zero byte, at which a plain literal would end when it is turned into a
    // string. The alert has level 1 and description 0.
    const std::string closeNotify = MakeRecord(ContentType::Alert, "\1\0"s);
    const char* const unexpected = "UNEXPECTED_MESSAGE";
    // When a record is removed, the text names the message that came in its place. The message
    // above the limit is only a header: type 1 and length 0x020001, or 131073, so it is refused
    // before any body arrives. The short challenge is a hello in SSL 2.0 form whose 13 bytes are 1
    // of type, 2 of version, 6 of lengths, 3 of suite and 1 of challenge. The message across a
    // change of keys has the first byte of the next message glued behind the ServerHello.
    const Attack attacks[] = {
        {"no key exchange", kMask12, kClient, Type::ServerKeyExchange, Becoming(""), 276,
         "CertificateRequest", 10},
        {"no proof of the server", kMask13, kClient, Type::CertificateVerify, Becoming(""), 276,
         "Finished", 10},
        {"no proof of the client", kMask12, kServer, Type::CertificateVerify, Becoming(""), 276,
         "ChangeCipherSpec", 10},
        {"keys from an empty secret", kMask12, kServer, Type::Certificate, Before(change), 276,
         "ChangeCipherSpec", 10},
        {"a hello for a client", kMask12, kClient, Type::ServerHello,
         Before(Plain(Type::ClientHello, "")), 276, "ClientHello", 10},
        {"a retry without TLS 1.3", kMask12, kClient, Type::ServerHello,
         Before(Plain(Type::HelloRetryRequest, "")), 276, "HelloRetryRequest", 10},
        {"a retry for a server", kMask13, kServer, Type::ClientHello,
         Before(Plain(Type::HelloRetryRequest, "")), 276, "HelloRetryRequest", 10},
        {"a temporary key on a strong suite", kMask12, kClient, Type::CertificateRequest,
         Before(Plain(Type::ServerKeyExchange, "")), 276, "ServerKeyExchange", 10,
         "TLS_RSA_WITH_AES_128_CBC_SHA"},
        {"data before the hello", kMask12, kServer, Type::ClientHello, Before(data), 276,
         unexpected, 10},
        {"data before Finished", kMask12, kClient, Type::Finished, Before(data), 276, unexpected,
         10},
        {"data under handshake keys", kMask13, kClient, Type::Finished,
         Before(Inner(ContentType::ApplicationData, "forged")), 276, unexpected, 10},
        {"a plain message under keys", kMask13, kClient, Type::EncryptedExtensions,
         Becoming(Plain(Type::EncryptedExtensions, "\0\0"s)), 276, unexpected, 10},
        {"a plain warning under keys", kMask13, kClient, Type::Finished,
         Before(MakeRecord(ContentType::Alert, "\1\x5A")), 276, unexpected, 10},
        {"alerts that fill the transcript", kMask13, kServer, Type::Finished,
         Before(Inner(ContentType::Alert, "\1\1") + Inner(ContentType::Alert, "\1\1")), 276,
         unexpected, 10},
        {"a record without a type", kMask13, kClient, Type::Finished,
         Before(MakeRecord(ContentType::ApplicationData, "\0\0"s)), 276, unexpected, 10},
        {"an early KeyUpdate", kMask13, kServer, Type::Finished,
         Before(Inner(ContentType::Handshake, Message(Type::KeyUpdate, "\0"s))), 276, "KeyUpdate",
         10},
        {"an alert inside a message", kMask12, kClient, Type::Certificate,
         Before(MakeRecord(ContentType::Handshake, "\x0B") + closeNotify), 276, unexpected, 10},
        {"a message across a change of keys", kMask13, kClient, Type::ServerHello,
         [](std::string& r) { r = MakeRecord(ContentType::Handshake, r.substr(5) + "\x08"); }, 276,
         unexpected, 10},
        {"a message above the limit", kMask12, kServer, Type::ClientHello,
         Becoming(MakeRecord(ContentType::Handshake, "\1\2\0\1"s)), 276, "DECODE_ERROR", 50},
        {"close_notify in the handshake", kMask12, kClient, Type::Certificate, Before(closeNotify),
         276, "Remote host disconnected during SSL negotiation.", 0},
        {"a fatal alert", kMask13, kClient, Type::Finished,
         Before(MakeRecord(ContentType::Alert, "\2\x50")), 286,
         "Received fatal alert: INTERNAL_ERROR", -1},
        {"no TLS at a client", kMask12, kClient, Type::ServerHello, Becoming("220 ready\r\n"), 276,
         "Unrecognized SSL packet data received.", -1},
        {"no TLS at a server", kMask12, kServer, Type::ClientHello, Becoming("GET / HTTP/1.1\r\n"),
         278, "SSL 2.0 not supported", -1},
        {"a late hello of SSL 2.0", kMask12, kServer, Type::Finished, Becoming("\x80\x03\1\3\3"),
         278, "SSL data packet with unknown Content Type", -1},
        {"a short challenge", kMask12, kServer, Type::ClientHello,
         Becoming("\x80\x0D\1\3\3\0\3\0\0\0\1\0\0\x2F!"s), 278,
         "SSL2 ClientHello challenge too short", -1},
    };
    // Whole records are handed to the edits, because here the framing and the order are what is
    // broken.
    Play(attacks, EditRecord);
}

TEST(TlsAttackTest, ChangedMessagesAreRefused) {
    const char* const illegal = "ILLEGAL_PARAMETER";
    const char* const noVersion = "Error during handshake: The client and server cannot";
    const char* const badFinished = "Could not verify the Finished message received";
    const char* const badExchange = "Failed to verify key exchange signature";
    const char* const badProof = "Could not verify certificate verify signature";
    const auto withScheme = [](std::uint16_t scheme) {  // before a signature of 256 bytes
        // The body ends with 2 bytes of scheme, 2 of length and 256 of signature, so the scheme
        // begins 260 bytes before the end. A key of another size would put the write in the wrong
        // place.
        return [=](std::string& body) { StoreBig(&body[body.size() - 260], scheme); };
    };
    const auto withSuite = [](std::uint16_t id) {
        return [=](std::string& b) { SetSuite(b, id); };
    };
    // Extension 43 with 2 bytes of content, the version 3.4. In these hellos it is also the last
    // extension, which one of the rows below relies on.
    const std::string selects13 = "\0\x2B\0\2\3\4"s;
    // In the row about a share that fixes the secret, the 32 bytes of the key lie before the final
    // 6 bytes of the version extension, hence size - 38. The share that we didn't send keeps its
    // length 0x24, which is 2 + 2 + 32, and changes only the group from 29 to 23. The length that
    // overruns arises because the headers are rebuilt around a body that has lost its last byte,
    // while the lengths inside still count it.
    const Attack attacks[] = {
        {"Finished", kMask12, kClient, Type::Finished, FlipLastBit, 286, badFinished, 40},
        {"Finished", kMask12, kServer, Type::Finished, FlipLastBit, 286, badFinished, 40},
        {"Finished", kMask13, kClient, Type::Finished, FlipLastBit, 286, badFinished, 40},
        {"Finished", kMask13, kServer, Type::Finished, FlipLastBit, 286, badFinished, 40},
        {"empty Finished", 0xC0, kServer, Type::Finished, Becoming(""), 286, badFinished, 40},
        {"signature", 0xC0, kClient, Type::ServerKeyExchange, FlipLastBit, 276, badExchange, 40,
         "TLS_DHE_RSA_WITH_AES_128_CBC_SHA"},
        {"signature", kMask12, kClient, Type::ServerKeyExchange, FlipLastBit, 276, badExchange, 40},
        {"signature", 0x30, kServer, Type::CertificateVerify, FlipLastBit, 276, badProof, 51},
        {"signature", kMask12, kServer, Type::CertificateVerify, FlipLastBit, 276, badProof, 51},
        {"signature", kMask13, kServer, Type::CertificateVerify, FlipLastBit, 276, badProof, 51},
        {"signature", kMask13, kClient, Type::CertificateVerify, FlipLastBit, 276, badProof, 51},
        {"MD5", kMask12, kClient, Type::ServerKeyExchange, withScheme(0x0101), 276, badExchange,
         47},
        {"another key's scheme", kMask12, kServer, Type::CertificateVerify, withScheme(0x0403), 276,
         badProof, 47},
        {"PKCS#1 in TLS 1.3", kMask13, kClient, Type::CertificateVerify, withScheme(0x0401), 276,
         badProof, 47},
        {"a suite not offered", kMask12, kClient, Type::ServerHello, withSuite(0x0034), 276,
         illegal, 47},
        {"an export suite", kMask12, kClient, Type::ServerHello, withSuite(0x0008), 276, illegal,
         47},
        {"an older suite", kAllVersions, kClient, Type::ServerHello, withSuite(0x002F), 276,
         illegal, 47},
        {"fixed Diffie-Hellman", kMask12, kClient, Type::ServerHello, withSuite(0x00A0), 278,
         "Certificates with Fixed Diffie-Hellman keys", -1},
        {"an older version by extension", 0x3C00, kClient, Type::ServerHello,
         Replacing(selects13, "\0\x2B\0\2\3\1"s), 276, noVersion, 70},
        {"TLS 1.3 by the old field", 0x3C00, kClient, Type::ServerHello,
         [](std::string& body) { body[1] = 4; }, 276, noVersion, 70},
        {"a share that we didn't send", kMask13, kClient, Type::ServerHello,
         Replacing("\0\x24\0\x1D"s, "\0\x24\0\x17"s), 276, illegal, 47},
        {"a share that fixes the secret", kMask13, kClient, Type::ServerHello,
         [](std::string& body) { body.replace(body.size() - 38, 32, 32, '\0'); }, 276, illegal, 47},
        {"a point off the curve", kMask12, kServer, Type::ClientKeyExchange, FlipLastBit, 276,
         illegal, 47},
        {"1 as public value", kMask12, kServer, Type::ClientKeyExchange, Becoming("\0\1\1"s), 276,
         illegal, 47, "TLS_DHE_RSA_WITH_AES_128_CBC_SHA"},
        {"no public value", kMask12, kServer, Type::ClientKeyExchange, Becoming("\0"s), 278,
         "Certificates with Fixed Diffie-Hellman keys", -1},
        {"an unasked extension", kMask13, kClient, Type::EncryptedExtensions,
         Becoming("\0\4\0\x23\0\0"s), 276, "Unsupported extension: 35", 110},
        {"an unasked extension of TLS 1.2", kMask12, kClient, Type::ServerHello,
         [](std::string& body) {
             // Behind the id come 2 bytes of suite and 1 of compression, then the length of the
             // extensions; with an id of 32 bytes it stands at 70. The hello must already have
             // extensions for this to hold.
             const std::size_t place = kSessionIdPlace + 1 + body[kSessionIdPlace] + 3;
             // What followed the length field, plus the 4 bytes of the new extension: 5 becomes 9.
             // Without this the addition would be refused as a bad length and not as unasked.
             StoreBig(&body[place], static_cast<std::uint16_t>(body.size() - place - 2 + 4));
             body += "\0\x23\0\0"s;
         },
         276, "Unsupported extension: 35", 110},
        {"no certificate", kMask12, kClient, Type::Certificate, Becoming("\0\0\0"s), 276,
         "DECODE_ERROR", 50},
        {"an unreadable certificate", kMask12, kClient, Type::Certificate,
         Becoming("\0\0\4\0\0\1x"s), 276, "BAD_CERTIFICATE", 42},
        {"a length that overruns", kMask13, kServer, Type::ClientHello,
         [](std::string& body) { body.pop_back(); }, 276, "DECODE_ERROR", 50},
    };
    // The headers are made anew for each changed body, so it is the content that gets refused.
    Play(attacks, EditBody);
}

TEST(TlsAttackTest, WhatIsIgnoredDoesNoHarm) {
    // Connects with the real cipher. The server knows nothing of the extra records, so the
    // handshake can succeed only if the client keeps the ignored messages out of its transcript;
    // otherwise the Finished messages would not match.
    EnginePair pair(kMask12);
    EditRecord(pair, kClient, Type::Certificate,
               Before(Plain(Type::KeyUpdate, "?") + Plain(Type::HelloRequest, "") +
                      Plain(Type::NewSessionTicket, std::string(13, '\0')) +
                      MakeRecord(ContentType::Alert, "\1\x70")));
    EXPECT_TRUE(pair.Connect());
    EXPECT_TRUE(pair.client.HasLogged("Unexpected Handshake message: 24\n"));
    EXPECT_TRUE(pair.client.HasLogged("Warning Alert: UNKOWN_ALERT\n"));
}

// Such records cost the sender little and give the host nothing, so an endless run of them has to
// end in a failure.
TEST(TlsAttackTest, RecordsThatBringNothingAreBounded) {
    for (const std::string& record :
         {MakeRecord(ContentType::Alert, "\1\x70"), MakeRecord(ContentType::ApplicationData, "")}) {
        EnginePair pair(kMask12);
        pair.UseNullCipher();
        ASSERT_TRUE(pair.Connect());
        std::string flood;
        for (int count = 0; count < 32; ++count) {
            flood += record;
        }
        // The first 32 are tolerated, and the record with data sets the count back. Without that,
        // the next 32 would already fail; as it is, the one after them, the 33rd in a row, is the
        // first to be refused.
        EXPECT_EQ(pair.server.Receive(flood + MakeRecord(ContentType::ApplicationData, "x")), 0);
        EXPECT_EQ(pair.server.Receive(flood), 0);
        EXPECT_EQ(pair.server.Receive(record), 276);
    }
}

// In TLS 1.0 a CBC record is chained to the last block of the one before, which anybody on the
// wire has seen. Splitting the data puts a MAC that he cannot foretell ahead of the main part.
TEST(TlsAttackTest, NobodyForeseesTheStartOfARecordOfTls10) {
    EnginePair pair(MaskOfVersion(kTls10));
    pair.client.settings.enabledCipherSuites = "TLS_RSA_WITH_AES_128_CBC_SHA";
    ASSERT_TRUE(pair.Connect());
    ASSERT_EQ(pair.client.engine->Send("secret"), 0);
    const std::string sent = pair.client.TakeOutput();
    // One Send gives two records here, and the receiver must put the data together again without a
    // trace of the split.
    EXPECT_EQ(SplitRecords(sent).size(), 2u);
    EXPECT_EQ(pair.server.Receive(sent), 0);
    EXPECT_EQ(pair.server.data, "secret");
}

TEST(TlsAttackTest, AServerOfTls13AnswersASessionIdWithChangeCipherSpec) {
    for (const bool hasId : {false, true}) {
        EnginePair pair(kMask13);
        if (hasId) {
            EditBody(pair, kServer, Type::ClientHello, [](std::string& hello) {
                // Replaces the length byte of an empty id by 0x20 and 32 bytes. The client has not
                // sent this id itself, so the result of Connect is not asked for; only what the
                // server sends counts.
                hello.replace(kSessionIdPlace, 1, "\x20" + std::string(32, 'i'));
            });
        }
        int count = 0;
        // Set after EditBody, so that the edit is captured as the earlier hook and still runs.
        // Whole records are compared, so each plain ChangeCipherSpec on its way to the client is
        // counted.
        pair.tamper = [&, before = pair.tamper](TlsRole to, Records& flight) {
            count += to == kClient ? static_cast<int>(std::ranges::count(
                                         flight, MakeRecord(ContentType::ChangeCipherSpec, "\1")))
                                   : 0;
            if (before) {
                before(to, flight);
            }
        };
        pair.Connect();
        EXPECT_EQ(count, hasId ? 1 : 0);
    }
}

TEST(TlsAttackTest, TheHostRulesSuitesOutWhileItIsAsked) {
    EnginePair pair(kMask12);
    // The host narrows the list while the server is asking it for a certificate, so the suite must
    // be chosen from the list as it stands after the call.
    pair.server.onChoice = [](CertificateChoice& choice) {
        choice.enabledCipherSuites = "TLS_RSA_WITH_AES_128_CBC_SHA";
    };
    ASSERT_TRUE(pair.Connect());
    EXPECT_TRUE(pair.server.HasLogged("Selected Cipher Suite: TLS_RSA_WITH_AES_128_CBC_SHA"));
}

TEST(TlsAttackTest, ADowngradeIsNoticedAndAReservedVersionIsNone) {
    // Extension 43 with 5 bytes: a list of 4 bytes that names 3.4 and then 3.3. The replacements
    // below keep that length, so the lists stay well formed.
    const std::string offer = "\0\x2B\0\5\4\3\4\3\3"s;
    EnginePair stripped(0x3C00);
    // Naming 3.3 twice hides TLS 1.3 from the server, which then settles for TLS 1.2 and marks its
    // random. The client knows what it really offered and must refuse on seeing the mark.
    EditBody(stripped, kServer, Type::ClientHello, Replacing(offer, "\0\x2B\0\5\4\3\3\3\3"s));
    ExpectRefusal(stripped, kClient, 276, "tls 1.2 downgrade attack detected.", 47);

    EnginePair older(0x3C00);
    EditBody(older, kServer, Type::ClientHello, Replacing(offer, "\0\x2B\0\5\4\3\3\3\3"s));
    // The mark ends in 1 for TLS 1.2 and in 0 for older versions; a client that offered TLS 1.3
    // must heed both.
    EditBody(older, kClient, Type::ServerHello, Replacing("DOWNGRD\1"s, "DOWNGRD\0"s));
    ExpectRefusal(older, kClient, 276, "tls 1.2 downgrade attack detected.", 47);

    EnginePair fallen(0x3C00);
    fallen.client.settings.enabledProtocols = kMask12;
    // One offered suite gives way to 0x5600, the signal of a client that retries with a lower
    // version. The server could have done better than TLS 1.2 and therefore refuses.
    EditBody(fallen, kServer, Type::ClientHello, Replacing("\xC0\x2F", "\x56\0"s));
    ExpectRefusal(fallen, kServer, 276, "The client has fallen back", 86);

    EnginePair reserved(0x3C00);
    // The unknown version 0x0A0A comes first and TLS 1.3 behind it; the server must pass over the
    // former. As the client did not send this list the transcripts differ, so only the logged
    // choice is checked.
    EditBody(reserved, kServer, Type::ClientHello, Replacing(offer, "\0\x2B\0\5\4\x0A\x0A\3\4"s));
    reserved.Connect();
    EXPECT_TRUE(reserved.server.HasLogged("Selected TLS Version: TLS1.3"));
}

TEST(TlsAttackTest, ARetryIsFollowedOnceAndEchoesItsCookie) {
    // TLS 1.3 sends a retry as a ServerHello with a fixed random, here with an empty session id
    // and the suite 0x1301. The version extension is put first and the caller adds the others.
    const auto retry = [](std::string_view extensions) {
        TlsWriter body;
        body.U16(kTls12).Bytes(kHelloRetryRandom).U8(0).U16(0x1301).U8(0);
        body.Field(2, "\0\x2B\0\2\3\4"s.append(extensions));
        return Plain(Type::ServerHello, body.View());
    };
    // The cookie is extension 44: 7 bytes, of which 2 are the length of the 5 in "crumb". The
    // other is extension 51, which names group 0x1E, or 30.
    const std::string cookie = "\0\x2C\0\7\0\5crumb"s, wantsX448 = "\0\x33\0\2\0\x1E"s;
    // The form with a message type of its own: a version and 6 bytes of extensions. It has no
    // cookie, so none may be echoed.
    const std::string standAlone = Plain(Type::HelloRetryRequest, "\3\4\0\6"s + wantsX448);
    for (const std::string& request : {retry(cookie + wantsX448), standAlone}) {
        EngineEnd client(kClient, kMask13);
        ASSERT_EQ(client.Start(), 0);
        // Throws the first hello away, so that the output read further down is the second one.
        client.TakeOutput();
        ASSERT_EQ(client.Receive(request), 0);
        const std::string body = BodyOf(client.TakeOutput());
        ByteReader reader(body);
        ClientHello second;
        ASSERT_TRUE(second.Read(reader));
        // The new hello has one share, for the group asked for, but the list of groups stays as
        // long as before: a retry changes the share and not the offer.
        ASSERT_EQ(second.keyShares.size(), 1u);
        EXPECT_EQ(second.keyShares[0].group, 30);
        EXPECT_EQ(second.groups.size(), 10u);
        EXPECT_EQ(body.find(cookie) != std::string::npos, request != standAlone);
        // A second retry must fail, or a server could keep the client sending hellos for ever.
        EXPECT_EQ(client.Receive(request), 276);
        EXPECT_EQ(client.failureText, "UNEXPECTED_MESSAGE");
    }
    EngineEnd client(kClient, kMask13);
    ASSERT_EQ(client.Start(), 0);
    // Group 0x1F, or 31, was not offered, so even a first retry that asks for it is refused.
    EXPECT_EQ(client.Receive(retry("\0\x33\0\2\0\x1F"s)), 276);
    EXPECT_TRUE(client.failureText.ends_with("the selected groupid is: 31"));
}

TEST(TlsAttackTest, OnlyTheOfferedSessionIsResumed) {
    EnginePair first(kMask12);
    ASSERT_TRUE(first.Connect());
    const TlsSessionPtr session = first.client.engine->Session();
    for (const bool isOffered : {false, true}) {
        EnginePair pair(kMask12);
        pair.client.setup.session = session;
        // The session belongs to another name in the first round, so the client keeps it back
        // although it holds it.
        pair.client.setup.serverName = isOffered ? "localhost" : "elsewhere";
        EditBody(pair, kClient, Type::ServerHello, [&](std::string& body) {
            // The hello now claims a resumption. The length byte is left alone, so the server's
            // own id must be as long as the one put in its place.
            body.replace(kSessionIdPlace + 1, session->id.size(), session->id);
            SetSuite(body, isOffered ? 0x002F : session->suite);
        });
        // In a resumption ChangeCipherSpec follows the hello directly. A client that has not
        // offered the session expects a certificate and refuses it; one that has offered it stops
        // earlier, at a suite that is not the session's.
        EditRecord(pair, kClient, Type::Certificate,
                   Becoming(MakeRecord(ContentType::ChangeCipherSpec, "\1")));
        ExpectRefusal(pair, kClient, 276, isOffered ? "ILLEGAL_PARAMETER" : "ChangeCipherSpec",
                      isOffered ? 47 : 10);
    }
}

namespace {

// In place of the server's own, and signed with its key.
void SendKeyExchange(EnginePair& pair, std::uint16_t schemeId, const std::string& parameters) {
    // Shared, because the three hooks run after this function has returned and all need the same
    // string.
    const auto randoms = std::make_shared<std::string>();
    // The signature covers the client's random, the server's random and then the parameters. The
    // hellos travel in that order and each hook acts once, so appending yields exactly these 64
    // bytes.
    const Edit keepRandom = [=](std::string& body) { *randoms += body.substr(kRandomPlace, 32); };
    EditBody(pair, kServer, Type::ClientHello, keepRandom);
    EditBody(pair, kClient, Type::ServerHello, keepRandom);
    EditBody(pair, kClient, Type::ServerKeyExchange, [=](std::string& body) {
        const SignatureScheme& scheme = *FindSignatureScheme(schemeId);
        ByteString digest, signature;
        ASSERT_EQ(CertificateKey::Digest(scheme, *randoms + parameters, digest), 0);
        ASSERT_EQ(LoadIdentity("rsa")->signingKey.Sign(scheme, digest.View(), signature), 0);
        body = parameters;
        // The scheme stands before the signature, as TLS 1.2 has it; older versions have no such
        // field.
        body += TlsWriter().U16(scheme.id).Field(2, signature.View()).View();
    });
}

}  // namespace

TEST(TlsAttackTest, SignedGroupsAreCheckedToo) {
    // 256 bytes of 0xFF make an odd number of 2048 bits. With 0xFE at the end it is one less: even
    // when used as p, and p - 1 when used as y, which must be refused like 0.
    const std::string prime(256, '\xFF');
    const struct {
        std::string p, g, y;
        int code = 276;
    } cases[] = {
        {std::string(96, '\xFF'), "\2", "\2", 286},
        {std::string(160, '\0') + std::string(96, '\xFF'), "\2", "\2", 286},
        {std::string(1025, '\xFF'), "\2", "\2"},
        {prime.substr(1) + '\xFE', "\2", "\2"},
        {prime, "\1", "\2"},
        {prime, "\2", "\0"s},
        {prime, "\2", prime.substr(1) + '\xFE'},
        {std::string(129, '\xFF'), "\2", "\2", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        EnginePair pair(kMask12);
        pair.client.settings.enabledCipherSuites = "TLS_DHE_RSA_WITH_AES_128_CBC_SHA";
        TlsWriter parameters;
        parameters.Field(2, c.p).Field(2, c.g).Field(2, c.y);
        SendKeyExchange(pair, 0x0401, std::string(parameters.View()));
        if (c.code != 0) {
            ExpectRefusal(pair, kClient, c.code, c.code == 286 ? "Received a weak" : "ILLEGAL", 47);
            continue;
        }
        // Stays 0 if the client never answers, so the check also proves that the parameters were
        // accepted. For a p of 129 bytes the message has 2 + 129 = 131.
        std::size_t length = 0;  // an odd length loses no byte
        EditBody(pair, kServer, Type::ClientKeyExchange,
                 [&](std::string& b) { length = b.size(); });
        pair.Connect();
        EXPECT_EQ(length, 2 + c.p.size());
    }
}

TEST(TlsAttackTest, WhatWasNotOfferedIsRefusedThoughItIsSigned) {
    KeyExchangeParams key;
    ASSERT_EQ(key.SetUpGroup(*FindGroup(24)), 0);
    // Type 3 for a named curve, the group and the point behind a length of one byte: what a server
    // signs when it uses group 24.
    const std::string p384(TlsWriter().U8(3).U16(24).Field(1, key.PublicBytes()).View());
    // The rows come in pairs that differ in one setting of the client. Key and signature are good
    // throughout, so only the offer decides.
    const struct {
        const char *signatures, *groups;
        std::uint16_t scheme;
        const char* refusal;  // null when it was offered
    } cases[] = {
        {"sha256-rsa", "ecdhe_secp384r1", 0x0201, "Failed to verify key exchange signature"},
        {"sha256-rsa,sha1-rsa", "ecdhe_secp384r1", 0x0201, nullptr},
        {"sha256-rsa", "ecdhe_secp256r1", 0x0401, "ILLEGAL_PARAMETER"},
        {"sha256-rsa", "ecdhe_secp384r1", 0x0401, nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        EnginePair pair(kMask12);
        pair.client.settings.tls12Signatures = c.signatures;
        pair.client.settings.tls12Groups = c.groups;
        SendKeyExchange(pair, c.scheme, p384);
        if (c.refusal != nullptr) {
            ExpectRefusal(pair, kClient, 276, c.refusal, 47);
        } else {  // the server does not know the key that it has sent
            EXPECT_FALSE(pair.Connect());
            // Having come as far as its own ClientKeyExchange shows that the client accepted the
            // signed parameters.
            EXPECT_TRUE(pair.client.HasLogged("ClientKeyExchange message"));
        }
    }
}

TEST(TlsAttackTest, AServerMayAskForANewHandshakeOnlyWithLeaveAndNotForEver) {
    for (const bool isAllowed : {false, true}) {
        EnginePair pair(kMask12);
        pair.client.settings.enableRenegotiation = isAllowed;
        pair.UseNullCipher();
        ASSERT_TRUE(pair.Connect());
        // Ends at the first request that the client answers with an error. Without leave, all 20
        // are ignored without a new handshake or an error.
        for (int i = 0; i < 20 && pair.client.Receive(Plain(Type::HelloRequest, "")) == 0; ++i) {
            pair.Run();
        }
        // The first handshake and 10 renewed ones; the next request is refused.
        EXPECT_EQ(pair.client.handshakes, isAllowed ? 11 : 1);
        EXPECT_EQ(pair.client.errors, isAllowed ? "276 The peer renegotiates too often.\n" : "");
    }
}

// If the server told a wrongly padded secret from a wrong key, its answers could be used to
// decrypt a recorded one bit by bit. It must go on as if all were well and fail at the first
// protected record. The real cipher is needed here, since the null cipher would not notice the
// wrong keys.
TEST(TlsAttackTest, ABadPreMasterSecretShowsOnlyAfterTheFailure) {
    EnginePair pair(kMask12);
    pair.client.settings.enabledCipherSuites = "TLS_RSA_WITH_AES_128_GCM_SHA256";
    EditBody(pair, kServer, Type::ClientKeyExchange, FlipLastBit);
    pair.server.onLog = [&](std::string_view line) {
        // Works both ways: the line about the decryption may not come before the failure, and
        // after the failure no other line may come.
        EXPECT_EQ(line.starts_with("Failed to decrypt"), pair.server.failureCode != 0) << line;
    };
    EXPECT_FALSE(pair.Connect());
    EXPECT_EQ(pair.server.errors, "286 Invalid MAC found in encrypted packet\n");
    EXPECT_TRUE(pair.server.HasLogged("Failed to decrypt Client RSA pre-master-secret"));
}

TEST(TlsAttackTest, ARenegotiationMustBeBoundToItsConnection) {
    // A victim's first hello, behind the attacker's own handshake.
    EnginePair prefixed(kMask12);
    prefixed.UseNullCipher();
    ASSERT_TRUE(prefixed.Connect());
    EngineEnd victim(kClient, kMask12);
    ASSERT_EQ(victim.Start(), 0);
    // This hello does not mention the handshake that the server has already completed on the
    // connection, so it may not be taken as its continuation.
    prefixed.server.Receive(victim.TakeOutput());
    ExpectRefusal(prefixed, kServer, 276, "HANDSHAKE_FAILURE", 40);

    EnginePair pair(kMask12);
    pair.UseNullCipher();
    ASSERT_TRUE(pair.Connect());
    pair.client.Receive(Plain(Type::HelloRequest, ""));
    // Set after the first handshake, so that the single edit is spent on the ServerHello of the
    // second.
    EditBody(pair, kClient, Type::ServerHello, FlipLastBit);
    ExpectRefusal(pair, kClient, 276, "HANDSHAKE_FAILURE", 40);
}

// Data flow on during a renegotiation, and the host would take them for those of the new name.
TEST(TlsAttackTest, ARenegotiatingClientIsShownOnlyWithItsProof) {
    for (const bool hasProof : {false, true}) {
        EnginePair pair(kMask12, "rsa", "rsa");
        pair.UseNullCipher();
        ASSERT_TRUE(pair.Connect());
        // Without an id the client cannot ask to resume.
        const_cast<TlsSession&>(*pair.client.engine->Session()).id.clear();
        int shown = 0;
        // Set after the first handshake, so the count covers the renegotiation alone. Refusing the
        // certificate gives code 280, which tells a client that was shown and turned down from one
        // that failed its proof with 276.
        pair.server.onCertificate = [&](const PeerCertificate&, bool& accept) {
            shown++;
            accept = false;
        };
        if (!hasProof) {
            EditBody(pair, kServer, Type::CertificateVerify, FlipLastBit);
        }
        pair.client.Receive(Plain(Type::HelloRequest, ""));
        pair.Run();
        EXPECT_EQ(shown, hasProof);
        EXPECT_EQ(pair.server.failureCode, hasProof ? 280 : 276);
        EXPECT_EQ(pair.server.handshakes, 1);
    }
}

TEST(TlsAttackTest, ARenegotiationThatIsBrokenOffIsNoHandshake) {
    for (const bool isClose : {false, true}) {
        EnginePair pair(kMask12);
        pair.UseNullCipher();
        ASSERT_TRUE(pair.Connect());
        // Both records come in one call: the first starts a renegotiation, and the second breaks
        // it off before any answer. Description 0 closes the connection, while 0x64, or 100, only
        // declines the new handshake, so data may still be sent.
        ASSERT_EQ(pair.client.Receive(Plain(Type::HelloRequest, "") +
                                      MakeRecord(ContentType::Alert, isClose ? "\1\0"s : "\1\x64")),
                  0);
        EXPECT_FALSE(pair.client.engine->IsRenegotiating());  // or a sender would wait on
        EXPECT_EQ(pair.client.engine->Send("more"), isClose ? 10057 : 0);
        EXPECT_EQ(pair.client.handshakes, 1);
    }
}

TEST(TlsAttackTest, AnEstablishedConnectionTakesOnlyWhatBelongsThere) {
    const auto inner = [](Type type, std::string_view body) {
        return Inner(ContentType::Handshake, Message(type, body));
    };
    // The first five are protected messages that have no place here or a bad body. The last two
    // are plain records, which are refused once keys are in use, whatever they say.
    const struct {
        TlsRole victim;
        std::string record;
        const char* text;
        int alert = 10;
    } cases[] = {
        {kClient, inner(Type::HelloRequest, ""), "HelloRequest"},
        {kServer, inner(Type::ClientHello, ""), "ClientHello"},
        {kClient, inner(Type::HelloRetryRequest, ""), "HelloRetryRequest"},
        {kClient, inner(Type::KeyUpdate, "\2"), "ILLEGAL_PARAMETER", 47},
        {kClient, inner(Type::NewSessionTicket, "short"), "DECODE_ERROR", 50},
        {kClient, MakeRecord(ContentType::Alert, "\1\0"s), "UNEXPECTED_MESSAGE"},
        {kServer, MakeRecord(ContentType::ChangeCipherSpec, "\1"), "UNEXPECTED_MESSAGE"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        EnginePair pair(kMask13, "p256");
        pair.UseNullCipher();
        ASSERT_TRUE(pair.Connect());
        // The alert stays in the victim's output until Run carries it, so ExpectRefusal can still
        // catch it after this call.
        pair.End(c.victim).Receive(c.record);
        ExpectRefusal(pair, c.victim, 276, c.text, c.alert);
    }
}

TEST(TlsAttackTest, APeerThatAsksWithoutReadingCannotFillOurMemory) {
    EnginePair pair(kMask13, "p256");
    pair.UseNullCipher();
    ASSERT_TRUE(pair.Connect());
    // Nobody takes this output, so it stays in the server's memory, and each request below asks
    // for an answer on top of it.
    ASSERT_EQ(pair.server.engine->Send(std::string(1000000, 'x')), 0);
    const std::string request = Inner(ContentType::Handshake, Message(Type::KeyUpdate, "\1"));
    // The count only keeps the test from running for ever; the server is expected to give up long
    // before or at the latest by then.
    for (int i = 0; i < 10000 && pair.server.Receive(request) == 0; i++) {
    }
    EXPECT_EQ(pair.server.errors, "276 INTERNAL_ERROR\n");
}

TEST(TlsAttackTest, NoChangedRecordIsDelivered) {
    static constexpr struct {
        std::uint32_t mask;
        const char* suite;
    } kKinds[] = {
        {0x30, "TLS_RSA_WITH_RC4_128_MD5"},           {0xC0, "TLS_RSA_WITH_3DES_EDE_CBC_SHA"},
        {kMask12, "TLS_RSA_WITH_AES_128_CBC_SHA256"}, {kMask12, "TLS_RSA_WITH_AES_128_GCM_SHA256"},
        {kMask13, "TLS_AES_128_GCM_SHA256"},          {kMask13, "TLS_CHACHA20_POLY1305_SHA256"},
    };
    // The last edit keeps 16 bytes of the payload under a correct header, so the record is well
    // framed but too small.
    const Edit edits[] = {
        [](std::string& r) { r[kRecordHeaderLength] ^= 1; },
        FlipLastBit,
        [](std::string& r) { r.clear(); },  // the next one has the wrong number
        [](std::string& r) { r = MakeRecord(ContentType::ApplicationData, r.substr(5, 16)); },
    };
    for (const auto& kind : kKinds) {
        for (const Edit& edit : edits) {
            SCOPED_TRACE(testing::Message() << kind.suite << " " << &edit - edits);
            EnginePair pair(kind.mask);
            pair.client.settings.enabledCipherSuites = kind.suite;
            ASSERT_TRUE(pair.Connect());
            ASSERT_EQ(pair.client.engine->Send("pay 100") + pair.client.engine->Send("to you"), 0);
            Records records = SplitRecords(pair.client.TakeOutput());
            edit(records[0]);
            // Both records come at once: when the first was emptied, the second is the one to
            // fail, and otherwise it must not be read after the failure.
            EXPECT_EQ(pair.server.Receive(records[0] + records[1]), 286);
            pair.Run();
            EXPECT_EQ(pair.server.data, "");
            // With an AEAD suite, 16 bytes cannot hold the tag and what must come with it, so the
            // length alone is at fault. For the other suites a short record must look like any bad
            // MAC, as a separate answer would tell the sender something about the padding.
            const bool isTooShort =
                &edit == &edits[3] && FindCipherSuiteByName(kind.suite)->IsAead();
            EXPECT_EQ(pair.client.failureText,
                      "Received fatal alert: "s + (isTooShort ? "DECODE_ERROR" : "BAD_RECORD_MAC"));
        }
    }
}
