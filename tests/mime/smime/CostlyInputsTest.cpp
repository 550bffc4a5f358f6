// A few kilobytes of a stranger cost little more than a sound input of their size.
#include <ctime>

#include "mime/cms/CmsSignedData.h"
#include "mime/smime/SmimeTestTools.h"
#include "pki/x509/PeerCertificate.h"
#include "pki/x509/Signatures.h"

namespace {

struct CurveKey : KeyMaterial {
    explicit CurveKey(CurveId curve) {
        kind = Kind::PrimeCurve;
        EXPECT_EQ(ec.GenerateKey(curve), 0);
    }
};

// As long as they may be. Nothing is signed with it.
struct LongRsaKey : KeyMaterial {
    // The modulus has 16384 bits, all set. Checking a signature takes a squaring for each bit of
    // the exponent, so its length sets the cost.
    explicit LongRsaKey(std::string_view exponent) {
        kind = Kind::Rsa;
        EXPECT_EQ(rsa.N.Assign(std::string(2048, '\xFF')) | rsa.E.Assign(exponent), 0);
    }
};

std::string Repeated(const std::string& item, std::size_t count) {
    std::string items;
    for (std::size_t i = 0; i < count; ++i) {
        items += item;
    }
    return items;
}

// Different letters, in UTF-8.
std::string ChineseText(int length) {
    std::string text;
    for (int letter = 0x4E00; letter < 0x4E00 + length; ++letter) {
        // The three-byte form fits 0x800 to 0xFFFF, and the 20000 letters used below end before
        // 0x9C20. For example 0x4E00 gives E4 B8 80.
        text +=
            {static_cast<char>(0xE0 | letter >> 12), static_cast<char>(0x80 | (letter >> 6 & 0x3F)),
             static_cast<char>(0x80 | (letter & 0x3F))};
    }
    return text;
}

// --- Certificates, all with the number 1 and signed with one key. ---

std::string Sequence(const std::string& content) {
    return Der(0x30, content);
}

std::string Extension(std::string_view oid, const std::string& items) {
    return Sequence(DerOid(oid) + Der(4, Sequence(items)));
}

// Tag 0x82 is a DNS name. Repeating one name makes the extension as long as a test needs.
std::string Names(const std::string& name, std::size_t count = 1) {
    return Extension(Oid::kSubjectAltName, Repeated(Der(0x82, name), count));
}

std::string Certificate(const std::string& subject, const std::string& issuer,
                        const std::string& extensions, const KeyMaterial* key = nullptr) {
    // One key for all certificates, made at the first call. Any of them therefore verifies under
    // any issuer of the right name, and only names decide which chains can be built.
    static const CurveKey signer(CurveId::P256);
    const auto name = [](const std::string& text) {
        return Sequence(Der(0x31, Sequence(DerOid("2.5.4.3") + Der(0x0C, text))));
    };
    ByteString publicKey, signature;
    // Without a key of its own a certificate carries that of the signer, which lets it act as an
    // issuer.
    EXPECT_EQ(EncodePublicKey(key == nullptr ? signer : *key, publicKey, false), 0);
    const std::string algorithm = Sequence(DerOid("1.2.840.10045.4.3.2"));
    // Version 3, the value 2, is needed for extensions. The algorithm stands both inside the
    // signed content and after it, and the two must agree.
    const std::string content =
        Sequence(Der(0xA0, Der(2, "\2")) + Der(2, "\1") + algorithm + name(issuer) +
                 Sequence(Der(0x17, "200101000000Z") + Der(0x17, "480101000000Z")) + name(subject) +
                 Text(publicKey) + Der(0xA3, Sequence(extensions)));
    EXPECT_EQ(SignData(content, "SHA256", signer, signature), 0);
    // A bit string begins with the count of unused bits, here 0.
    return Sequence(content + algorithm + Der(3, std::string(1, '\0') + Text(signature)));
}

// --- Inputs, each with what judges it: 0 for a sound one. ---

struct Input {
    std::size_t size;
    std::function<int()> judge;
};

Input Server(const std::vector<std::string>& chain, const std::string& anchor,
             std::uint32_t flags = 0) {
    const std::string_view anchors[] = {anchor};
    ByteString trusted;
    EXPECT_EQ(WriteChainText(anchors, trusted), 0);
    std::size_t size = 0;
    for (const std::string& certificate : chain) {
        size += certificate.size();
    }
    // Copies the chain, since the arguments are gone when the judgement runs. The views are made
    // anew inside the call, from that copy.
    return {size, [=, trusted = Text(trusted)] {
                const std::vector<std::string_view> sent(chain.begin(), chain.end());
                return CheckPeerCertificate({sent, true, "www.bank.example", flags, trusted})
                    .status.code;
            }};
}

Input SoundServer(std::size_t size) {
    const std::string name = "www.bank.example";
    // Self-signed and its own anchor. The right name is repeated until the certificate is about as
    // long as the costly input.
    const std::string certificate = Certificate("a", "a", Names(name, size / name.size()));
    return Server({certificate}, certificate);
}

// Each of six issuers excludes a thousand names, and has as many. There are several last ones.
Input ConstrainedServer(const std::vector<std::string>& issuersOfLast, std::uint32_t flags) {
    const std::string isIssuer = Sequence(DerOid("2.5.29.19") + Der(4, Sequence(Der(1, "\xFF"))));
    // Tag 0xA1 holds the excluded names. "b" never fits an "a", so no comparison ends the search
    // early: issuer i has i certificates with a thousand names each below it, in sum 21 million
    // pairs for one path.
    const std::string constraints =
        Extension("2.5.29.30", Der(0xA1, Repeated(Sequence(Der(0x82, "b")), 1000)));
    std::vector<std::string> chain{Certificate("0", "1", Names("a", 1000))};
    for (int i = 1; i < 7; ++i) {
        chain.push_back(Certificate(std::to_string(i), std::to_string(i + 1),
                                    isIssuer + Names("a", 1000) + constraints));
    }
    for (const std::string& issuer : issuersOfLast) {
        // All are called "7", which is the issuer that certificate 6 names, so each one opens
        // another path. The issuers "a" to "i" are not in the chain, while "7" makes a root that
        // signs itself.
        chain.push_back(Certificate("7", issuer, isIssuer));
    }
    return Server(chain, Certificate("other", "other", isIssuer), flags);
}

Input Message(const std::string& signature, std::size_t size = 0) {
    Entity message = Entity::Multipart("sha-256", kOrderEntity, signature);
    // Blanks after the message bring it to the wanted size. The larger of both sizes is taken, so
    // nothing is cut off.
    message.body.resize(std::max(message.body.size(), size), ' ');
    return {message.body.size(), [=] { return Receiver().Read(message); }};
}

Input SignedWithRsa(std::size_t size) {
    return Message(ReadFile(kSmimeData + "long-key.der"), size);
}

Input SignedWithCurve(std::size_t size) {
    TempFolder folder;
    // Key and certificate both go to standard output and so into one PEM file. The folder may
    // vanish on return, because the message already holds the finished signature.
    const std::string pem = OpenSsl(
        "req -x509 -nodes -subj /CN=Curve -keyout - -newkey ec -pkeyopt ec_paramgen_curve:P-521");
    const std::string signer = " -signer " + folder.Put("curve.pem", pem);
    return Message(OpenSsl("cms -sign -outform DER" + signer, kOrderEntity), size);
}

// Four certificates fit each signer.
Input ForgedMessage(const KeyMaterial& key, int signers) {
    CmsSignedData forged;
    // Starts from a sound message, so that the forgery is well formed and gets as far as the
    // signatures.
    const std::string sound = OpenSsl("cms -sign -outform DER -signer alice.pem", kOrderEntity);
    EXPECT_EQ(forged.ParseDer(ContentOf(sound)), 0);
    forged.certificates.resize(4);
    for (CertificateChainEntry& entry : forged.certificates) {
        EXPECT_EQ(entry.Parse(Certificate("x", "x", "", &key)), 0);
    }
    // Two small positive numbers in the form of a curve signature. They are in range, so only the
    // full calculation can show that they are wrong.
    forged.signerInfos[0].signature = ByteString(Sequence(Der(2, "r") + Der(2, "s")));
    // Counts from 1, since the first signer is there already. With four certificates, 64 signers
    // make up to 256 checks and 256 signers up to 1024.
    for (int i = 1; i < signers; ++i) {
        EXPECT_EQ(forged.signerInfos.emplace_back().CopyFrom(forged.signerInfos[0]), 0);
    }
    DerWriter writer;
    EXPECT_EQ(forged.Encode(writer), 0);
    return Message(Sequence(DerOid(Oid::kSignedData) + Der(0xA0, writer.View())));
}

// Processor time of this thread, since other programs take theirs. It is the least of some runs,
// since they also take the caches.
double TimeOf(const Input& input) {
    // Larger than any real run, so the first one replaces it.
    double least = 1e9;
    for (int run = 0; run < 5; ++run) {
        timespec start{}, end{};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &start);
        (void)input.judge();
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &end);
        least = std::min(least, static_cast<double>(end.tv_sec - start.tv_sec) +
                                    static_cast<double>(end.tv_nsec - start.tv_nsec) / 1e9);
    }
    return least;
}

}  // namespace

TEST(CostlyInputsTest, CostLittleMoreThanSoundOnesOfTheirSize) {
    // A ratio and not a number of seconds, so that the speed of the machine cancels out.
    constexpr double kMost = 50;  // several hundred without the bounds
    const struct {
        const char* name;
        Input costly;
        // A function, because the sound input can only be built once the size of the costly one is
        // known.
        Input (*sound)(std::size_t size);
    } cases[] = {
        {"RSA with an exponent of 63 bits",
         ForgedMessage(LongRsaKey("\x7F\xFF\xFF\xFF\xFF\xFF\xFF\xFF"), 64), SignedWithRsa},
        {"RSA with one of 32 bits", ForgedMessage(LongRsaKey("\xFF\xFF\xFF\xFF"), 64),
         SignedWithRsa},
        {"curves", ForgedMessage(CurveKey(CurveId::P521), 256), SignedWithCurve},
        {"constraints without an anchor",
         ConstrainedServer({"a", "b", "c", "d", "e", "f", "g", "h", "i"}, 0), SoundServer},
        {"constraints under a root that the host accepts",
         ConstrainedServer({"7"}, SecurityFlag::kIgnoreUntrustedRoot), SoundServer},
        {"a long label",
         Server({Certificate("a", "b", Names(ChineseText(20000)))}, Certificate("b", "b", "")),
         SoundServer},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Input sound = c.sound(c.costly.size);
        // Both results are checked before the timing, which ignores them: an input judged the
        // wrong way would make the comparison meaningless.
        EXPECT_NE(c.costly.judge(), 0);
        EXPECT_EQ(sound.judge(), 0);
        EXPECT_LT(TimeOf(c.costly), kMost * TimeOf(sound));
    }
}
