// The platform path, in memory, against a peer that has good keys and breaks the rules.
#include "net/tls/SecureSockets.h"
#include "net/tls/engine/TlsPrimitives.h"

using namespace std::string_literals;

namespace {

constexpr TlsRole kRoles[] = {TlsRole::Client, TlsRole::Server};
constexpr std::uint32_t kMask12 = MaskOfVersion(kTls12), kMask13 = MaskOfVersion(kTls13);
// A HelloRequest is a handshake message of type 0 with a three-byte length of 0, hence four zero
// bytes.
const std::string kHelloRequest(4, '\0');

struct OpenRecord {
    ContentType type;
    std::string content;
    // Null for a record that travels in the clear. Otherwise it points to a state that
    // writingKeys_ owns.
    TlsCipherState* keys = nullptr;

    // Looks at the first byte only, so a later message in the same record is not seen.
    bool Holds(HandshakeType message) const {
        return type == ContentType::Handshake && static_cast<HandshakeType>(content[0]) == message;
    }
};
using OpenFlight = std::vector<OpenRecord>;

// The peer is our own engine. Its records are sealed only when the script has seen them, so that
// a changed flight fails for what it says, and not for its MAC.
class Duel {
public:
    // Sets the victim on the platform engine and puts MakeKeys into the peer, so that the peer's
    // records leave unsealed. Flights toward the victim pass through Rewrite, those toward the
    // peer stay as they are. The keys are shared by all duels and cleared here, so an earlier Duel
    // must not exchange records once a new one exists.
    Duel(TlsRole victimRole, std::uint32_t mask)
        : pair(mask, "p256", "rsa"),
          victim(pair.End(victimRole)),
          peer(pair.End(OtherSide(victimRole))),
          hidesType_(mask == kMask13) {
        victim.usesPlatform = true;
        writingKeys_.clear();
        peer.setup.options.makeCipherState = MakeKeys;
        pair.tamper = [this, victimRole](TlsRole receiver, Records& flight) {
            if (receiver == victimRole) {
                flight = Rewrite(flight);
            }
        };
    }

    // Under the peer's newest keys.
    std::string Protected(ContentType type, std::string content) {
        // Needs keys from a handshake, as back() has no meaning without them. Each call uses up a
        // sequence number, so the results must reach the victim in the order of the calls.
        return Seal({type, std::move(content), writingKeys_.back().get()});
    }

    // Stands before victim and peer, which are bound to its ends in the order of declaration.
    EnginePair pair;
    EngineEnd &victim, &peer;
    std::function<void(OpenFlight&)> script = [](OpenFlight&) {};

private:
    // No plain record of a handshake starts with a byte that has this bit.
    static constexpr std::uint8_t kPostponed = 0x80;

    // Writes the number of the keys and the type in front of the content.
    struct Postponer final : TlsCipherState {
        std::size_t FragmentLength(std::size_t length) const override { return 2 + length; }
        int Seal(ContentType type, std::string_view content, std::uint8_t* fragment) override {
            // Keys number 1 give 0x81, which Rewrite turns back into index 1. More than 128 sets
            // of keys would not fit in the seven bits.
            fragment[0] = static_cast<std::uint8_t>(kPostponed | number);
            fragment[1] = static_cast<std::uint8_t>(type);
            std::copy(content.begin(), content.end(), fragment + 2);
            return 0;
        }
        OpenedRecord Open(ContentType, TlsVersion, std::span<std::uint8_t>) override { return {}; }

        // Counts on MakeKeys having stored the real state before it creates the postponer.
        const std::size_t number = writingKeys_.size() - 1;
    };

    // Lets reading keys through, but keeps the real writing state in writingKeys_ and hands the
    // peer a Postponer in its place.
    static std::unique_ptr<TlsCipherState> MakeKeys(const TlsCipherSuite& suite, TlsVersion version,
                                                    const RecordKeys& keys,
                                                    RecordDirection direction) {
        auto state = MakeCipherState(suite, version, keys, direction);
        if (direction == RecordDirection::Read) {
            return state;
        }
        writingKeys_.push_back(std::move(state));
        return std::make_unique<Postponer>();
    }

    // Takes the flight apart, lets the script change it, and only then seals what is left.
    // Sequence numbers are thus given to the changed flight: a dropped record leaves no gap, and a
    // repeated one gets a number of its own.
    Records Rewrite(const Records& flight) {
        OpenFlight open;
        for (const std::string& record : flight) {
            const std::string fragment = record.substr(kRecordHeaderLength);
            // A set high bit marks a postponed record: 0x81 0x16 means keys 1 and a handshake
            // record. at() throws if there are no such keys.
            if (const auto first = static_cast<std::uint8_t>(fragment[0]); first >= kPostponed) {
                open.push_back({static_cast<ContentType>(fragment[1]), fragment.substr(2),
                                writingKeys_.at(first - kPostponed).get()});
            } else {
                open.push_back({static_cast<ContentType>(record[0]), fragment});
            }
        }
        script(open);
        Records sealed;
        for (const OpenRecord& record : open) {
            sealed.push_back(Seal(record));
        }
        return sealed;
    }

    std::string Seal(const OpenRecord& record) const {
        if (record.keys == nullptr) {
            return MakeRecord(record.type, record.content);
        }
        std::vector<std::uint8_t> fragment(record.keys->FragmentLength(record.content.size()));
        EXPECT_EQ(record.keys->Seal(record.type, record.content, fragment.data()), 0);
        // TLS 1.3 shows application data in each protected header; the real type went into the
        // keys' Seal.
        return MakeRecord(hidesType_ ? ContentType::ApplicationData : record.type,
                          TextOf(fragment));
    }

    // Static, since MakeKeys has no Duel to write to. The unique_ptrs keep each state at its
    // address while the vector grows, so the pointers in OpenRecord stay good.
    static inline std::vector<std::unique_ptr<TlsCipherState>> writingKeys_;
    const bool hidesType_;
};

// A fair run counts the records that reach the victim. Then each deed is tried on each of them in
// a fresh Duel, and the victim must neither complete a handshake nor deliver data, except that a
// repeated Finished finds the handshake complete.
TEST(TlsPlatformAttackTest, NoMessageMayBeDroppedRepeatedSwappedOrChanged) {
    enum class Deed { Drop, Repeat, Swap, Flip };
    int attacks = 0;
    for (const TlsRole role : kRoles) {
        for (const std::uint32_t mask : {kMask12, kMask13}) {
            // Under TLS 1.3 it only soothes middleboxes.
            const auto dropIdle = [mask](OpenFlight& flight) {
                std::erase_if(flight, [mask](const OpenRecord& record) {
                    return mask == kMask13 && record.type == ContentType::ChangeCipherSpec;
                });
            };
            Duel fair(role, mask);
            std::size_t total = 0;
            fair.script = [&](OpenFlight& flight) {
                dropIdle(flight);
                total += flight.size();
            };
            ASSERT_TRUE(fair.pair.Connect() && fair.pair.Talk()) << fair.victim.errors;
            total--;  // that was data
            for (const Deed deed : {Deed::Drop, Deed::Repeat, Deed::Swap, Deed::Flip}) {
                for (std::size_t target = 0; target < total; target++) {
                    SCOPED_TRACE(testing::Message()
                                 << static_cast<int>(role) << " " << mask << " deed "
                                 << static_cast<int>(deed) << " record " << target);
                    Duel duel(role, mask);
                    std::size_t seen = 0;
                    bool isDone = false, repeatsFinished = false;
                    duel.script = [&](OpenFlight& flight) {
                        dropIdle(flight);
                        // Index of the target in this flight. With target 3 and flights of 2 and 4
                        // records, the first gives 3 and is passed over, the second gives 3 - 2 =
                        // 1 and is hit. Behind it the unsigned difference wraps to a huge value,
                        // so nothing is hit twice. A swap needs a neighbour in the same flight, so
                        // its limit is one lower.
                        const std::size_t place =
                            target - std::exchange(seen, seen + flight.size());
                        if (place >= flight.size() - (deed == Deed::Swap)) {
                            return;
                        }
                        isDone = true;
                        const auto record = flight.begin() + static_cast<std::ptrdiff_t>(place);
                        if (deed == Deed::Drop) {
                            flight.erase(record);
                        } else if (deed == Deed::Swap) {
                            std::iter_swap(record, record + 1);
                        } else if (deed == Deed::Flip) {
                            // The bit is turned before sealing, so the record itself opens and
                            // only its content is at fault.
                            record->content.back() ^= 1;
                        } else {
                            repeatsFinished = record->Holds(HandshakeType::Finished);
                            flight.insert(record, OpenRecord(*record));
                        }
                    };
                    duel.pair.Connect();
                    // Happens when a swap is aimed at the last record of a flight.
                    if (!isDone) {
                        continue;
                    }
                    attacks++;
                    // Only behind a whole handshake can a second Finished come.
                    EXPECT_EQ(duel.victim.handshakes, repeatsFinished);
                    const int code = duel.victim.engine->OnRemoteClose(0);
                    EXPECT_TRUE(repeatsFinished ? code == 276 || code == 284
                                                : code == (role == TlsRole::Client ? 276 : -1))
                        << code;
                    EXPECT_EQ(duel.victim.engine->Send("secret"), 10057);
                    EXPECT_EQ(duel.victim.data, "");
                }
            }
        }
    }
    EXPECT_GT(attacks, 80);
}

// libssl would go from one handshake straight into the next, and we would never judge the first.
TEST(TlsPlatformAttackTest, ARenegotiationCannotHideBehindTheNext) {
    Duel duel(TlsRole::Client, kMask12);
    ASSERT_TRUE(duel.pair.Connect());
    // Set after the first handshake, so that only the certificate of the renegotiation is refused.
    duel.victim.onCertificate = [](const PeerCertificate&, bool& accept) { accept = false; };
    duel.script = [](OpenFlight& flight) {
        for (auto record = flight.begin(); record != flight.end(); ++record) {
            if (record->Holds(HandshakeType::Finished)) {
                // The request for the next handshake shares a record with Finished, so the library
                // can find it before the caller gets control. The data follows under the same
                // keys.
                record->content += kHelloRequest;
                flight.insert(record + 1, {ContentType::ApplicationData, "unjudged", record->keys});
                // The insertion may have moved the elements, so the loop must not go on with its
                // iterator.
                return;
            }
        }
    };
    ASSERT_EQ(duel.victim.Receive(duel.Protected(ContentType::Handshake, kHelloRequest)), 0);
    duel.pair.Run();
    EXPECT_EQ(duel.victim.data, "");
    EXPECT_EQ(duel.victim.failureCode, 276);
}

TEST(TlsPlatformAttackTest, ARefusedRenegotiationLosesNoRecordAndCannotFillOurMemory) {
    Duel duel(TlsRole::Client, kMask12);
    duel.victim.settings.enableRenegotiation = false;
    ASSERT_TRUE(duel.pair.Connect());
    const auto request = [&] { return duel.Protected(ContentType::Handshake, kHelloRequest); };
    // A statement of its own, because + may evaluate its operands in either order and the request
    // has to be sealed first.
    const std::string first = request();
    ASSERT_EQ(duel.victim.Receive(first + duel.Protected(ContentType::ApplicationData, "behind")),
              0);
    EXPECT_EQ(duel.victim.data, "behind");
    EXPECT_TRUE(duel.victim.HasLogged("Renegotiate is disabled."));

    ASSERT_EQ(duel.victim.engine->Send(std::string(1000000, 'x')), 0);
    // Runs until a request is refused. Should all 10000 pass, the check below finds no error and
    // fails.
    for (int i = 0; i < 10000 && duel.victim.Receive(request()) == 0; i++) {
    }
    EXPECT_EQ(duel.victim.errors, "284 error decrypting data (error 0x80090300)\n");
}

TEST(TlsPlatformAttackTest, TheSecurityLevelIsNotLowered) {
    for (const TlsRole role : kRoles) {
        for (const TlsVersion version : {kTls10, kTls11}) {
            EnginePair pair(MaskOfVersion(version));
            pair.End(role).usesPlatform = true;
            // The other end keeps to the one old version, while the settings of this end are
            // widened to kUpToTls12. Still the two find no version in common.
            pair.End(role).settings.enabledProtocols = kUpToTls12;
            EXPECT_FALSE(pair.Connect());
            EXPECT_NE(pair.End(role).failureText.find("0x80090331 (no version"), std::string::npos)
                << pair.End(role).log;
        }
        for (const char* key : {"small", "sha1"}) {
            EngineEnd end(role, kUpToTls12, key);
            end.usesPlatform = true;
            EXPECT_EQ(end.Start(), 273) << key;
        }
    }
}

TEST(TlsPlatformAttackTest, ARecordThatFindsNoRoomIsFinal) {
    Duel duel(TlsRole::Client, kMask12);
    ASSERT_TRUE(duel.pair.Connect());
    duel.victim.isOutOfMemory = true;
    EXPECT_EQ(duel.victim.engine->Send("lost"), 283);
    EXPECT_EQ(duel.victim.failureText, "error encrypting data 0x80090300.");
    // Memory is back, but the lost record has ended the connection for good.
    duel.victim.isOutOfMemory = false;
    EXPECT_EQ(duel.victim.engine->Send("next"), 10057);
}

}  // namespace
