// What the tests of CMS and S/MIME share.
#pragma once

#include <map>
#include <sstream>

#include "TempFolder.h"
#include "Texts.h"
#include "mime/MimeTestTools.h"
#include "mime/smime/MessageProtection.h"
#include "mime/smime/SmimeDecodeChain.h"
#include "mime/smime/TestParties.h"

// The header block stops after its own line break. The empty line that ends it is added only in
// kOrderEntity, so headers and body can also be passed apart, as Protect does by default.
inline const std::string kOrderHeaders = "Content-Type: application/edi-x12\r\n";
inline const std::string kOrder = "ST*850*0001~SE*2*0001~";
inline const std::string kOrderEntity = kOrderHeaders + "\r\n" + kOrder;

inline std::string Text(const ByteString& text) {
    return std::string(text.View());
}

// Runs `openssl` with these words among the keys. "cms" gets what it needs for bytes and for old
// ciphers.
inline std::string OpenSsl(const std::string& words, std::string_view input = {}) {
    // The words are split at white space and nothing is unquoted, so no argument, not even a file
    // name, can hold a space.
    std::istringstream stream(words);
    std::vector<std::string> arguments{"openssl"};
    for (std::string word; stream >> word;) {
        arguments.push_back(word);
        // The options must stand right behind "cms", ahead of the caller's own. Naming a provider
        // keeps OpenSSL from loading the default one by itself, so both are named; without -binary
        // it would translate line ends.
        if (word == "cms") {
            arguments.insert(arguments.end(),
                             {"-binary", "-provider", "legacy", "-provider", "default"});
        }
    }
    const peers::Result result = peers::Run({arguments, {}, kSmimeData}, input);
    // A failed run marks the test as failed but does not stop it; the caller still gets whatever
    // was printed.
    EXPECT_EQ(result.exitCode, 0) << words << ": " << result.errors;
    return result.output;
}

inline std::string Der(std::uint8_t tag, std::string_view content) {
    DerWriter writer;
    writer.DerAppendString(content, tag);
    return std::string(writer.View());
}

inline std::string DerOid(std::string_view oid) {
    DerWriter writer;
    writer.DerAppendOid(oid);
    return std::string(writer.View());
}

// Built from the inside out: the fields go into a SEQUENCE, that into the explicit [0] tag (0xA0),
// and the type's OID in front of it, with an outer SEQUENCE around both.
inline std::string ContentInfo(std::string_view type, const std::string& fields) {
    return Der(0x30, DerOid(type) + Der(0xA0, Der(0x30, fields)));
}

// The SEQUENCE inside.
inline std::string_view ContentOf(std::string_view contentInfo) {
    DerReader fields;
    std::string_view content;
    // Undoes ContentInfo: enter the outer SEQUENCE, pass over the OID, take what [0] holds. The ||
    // ends the chain at the first step that returns nonzero. The result still has the inner
    // SEQUENCE's own tag and length.
    EXPECT_EQ(DerReader(contentInfo).Enter(0x30, fields) || fields.Skip() ||
                  fields.ReadContent(0xA0, content),
              0);
    return content;
}

struct Entity {
    std::string headers;  // with the empty line
    std::string body;

    std::string Whole() const { return headers + body; }

    static Entity Split(const std::string& text) {
        // A search without a hit gives npos, the largest value, so the comparison picks the empty
        // line that comes first. For "A: b\r\n\r\nx", crLf is 4 and lf is npos, so the headers are
        // 8 bytes and the body is "x". The text must have an empty line.
        const std::size_t crLf = text.find("\r\n\r\n"), lf = text.find("\n\n");
        const std::size_t end = crLf < lf ? crLf + 4 : lf + 2;
        return {text.substr(0, end), text.substr(end)};
    }
    static Entity Pkcs7(const std::string& smimeType, std::string body) {
        return {"Content-Type: application/pkcs7-mime; smime-type=" + smimeType + "\r\n\r\n",
                std::move(body)};
    }
    static Entity Multipart(const std::string& micalg, const std::string& first,
                            const std::string& signature) {
        // The line break before "--b" belongs to the boundary, so the signed bytes are exactly
        // those of `first`. The signature goes in as raw bytes. Neither part may have a line that
        // starts with "--b".
        return {"Content-Type: multipart/signed; micalg=" + micalg + "; boundary=b\r\n\r\n",
                "--b\r\n" + first + "\r\n--b\r\nContent-Type: application/pkcs7-signature\r\n\r\n" +
                    signature + "\r\n--b--\r\n"};
    }
};

// Alice signs with SHA-256, for Bob with AES-128.
struct Sender : MessageProtection {
    explicit Sender(const std::string& signer = "alice", const std::string& recipient = "bob") {
        // Joined with | and not ||, so that each step runs even if another fails, and one check
        // covers them.
        EXPECT_EQ(SetSigningAlgorithm("sha256") | SetEncryptionAlgorithm("aes") |
                      LoadSignerCertificate(Party(signer)) | recipientCerts.Add(Party(recipient)),
                  0);
    }

    int SetUp(const ProtectionLayers& layers, std::string_view content = "",
              std::string_view headers = "", std::int64_t step = INT32_MAX) {
        return ProtectMessage(std::make_unique<SteppedStream>(content, step), layers, headers,
                              output);
    }

    // Sets up the stream, drains it into the body and only then asks for the headers. A small step
    // cuts both sides: the content arrives in such pieces and the output is read in blocks of that
    // size.
    Entity Protect(const ProtectionLayers& layers, std::string_view content = kOrder,
                   std::string_view headers = kOrderHeaders, std::int64_t step = INT32_MAX) {
        Entity entity;
        EXPECT_EQ(SetUp(layers, content, headers, step), 0) << LastErrorText();
        std::string block(static_cast<std::size_t>(std::min<std::int64_t>(step, 50000)), '\0');
        for (std::int64_t count = 1; output != nullptr && count > 0;) {
            // Read takes the room in the block as count and gives back the number of bytes, or a
            // negative count at the end, so it has to be set anew each time.
            count = std::ssize(block);
            EXPECT_EQ(output->Read(block.data(), count), 0);
            // The final negative count would turn into a huge size without the max.
            entity.body.append(block.data(), std::max<std::int64_t>(count, 0));
        }
        entity.headers = Text(EntityHeaders());
        return entity;
    }

    // Reads from a SteppedStream that only borrows the content, so the content given to SetUp must
    // outlive it.
    std::unique_ptr<InputStream> output;
};

// Bob, who takes the signer's certificate from the message unless he is given one.
struct Receiver : SmimeDecodeChain, SmimeDecodeEvents {
    explicit Receiver(std::initializer_list<const char*> signers = {}) {
        autoDetect = true;
        // The receiver listens to itself: the overrides below write down what the chain reports
        // during Process.
        events = this;
        EXPECT_EQ(decryptionCerts.Add(Party("bob")), 0);
        for (const char* signer : signers) {
            EXPECT_EQ(signerCerts.Add(Party(signer)), 0);
        }
    }
    virtual ~Receiver() = default;

    int Read(const Entity& entity, std::int64_t step = INT32_MAX) {
        // The stream lives only for this call; the decoded bytes are fetched afterwards with
        // Content.
        SteppedStream body(entity.body, step);
        return Process(entity.headers, body);
    }
    // "196 The message ...", or "0".
    std::string Verdict(const Entity& entity) {
        const int code = Read(entity);
        return std::to_string(code) + (code == 0 ? "" : " " + std::string(LastErrorText()));
    }
    std::string Content() { return Text(Output()); }

    void OnDecodeError(int code, const char* text) override {
        notices += std::to_string(code) + " " + text + "\n";
    }
    void OnRecipientInfo(const char* issuer, const char* serial, const char* keyId,
                         const char* algorithm) override {
        notices += std::string(issuer) + "|" + serial + "|" + keyId + "|" + algorithm + "\n";
    }
    void OnSignerCertInfo(const char* issuer, const char* serial, const char* keyId,
                          const ByteString& certificate) override {
        notices += std::string(issuer) + "|" + serial + "|" + keyId + "|" +
                   (certificate.IsEmpty() ? "none" : "found") + "\n";
        // Adds the certificate while Process is still running, which lets a test supply a signer
        // that was not known at the start.
        if (!suppliedSigner.empty()) {
            EXPECT_EQ(signerCerts.Add(Party(suppliedSigner)), 0);
        }
    }

    // One line for each event, in the order they came. Nothing here clears it, so a second Read
    // adds to it.
    std::string notices;
    std::string suppliedSigner;  // in the notice
};

struct TestLog : LogSink {
    virtual ~TestLog() = default;
    bool IsDataLogOn() override { return takesData; }
    int GetLogLevel() override { return level; }
    int LogLine(int lineLevel, const char* text, const char* category) override {
        // With level 3, a line of level 4 is dropped and one of level 3 is kept.
        lines += lineLevel <= level ? std::string(category) + " " + text + "\n" : "";
        return 0;
    }
    int LogData(const char* suffix, const void* bytes, int count) override {
        // The first use of a suffix creates its entry; later pieces are appended. WriteData ends
        // up here too.
        files[suffix].append(static_cast<const char*>(bytes), count);
        return 0;
    }
    int WriteData(const char* suffix, const void* bytes, int count) override {
        return LogData(suffix, bytes, count);
    }

    int level = 3;
    bool takesData = true;
    std::string lines;
    std::map<std::string, std::string> files;
};

// IsSubstring wants the piece first, then the text. Making the text a std::string selects the
// overload for strings, to which a literal piece converts as well.
#define EXPECT_HOLDS(text, piece) \
    EXPECT_PRED_FORMAT2(testing::IsSubstring, piece, std::string(text))
#define EXPECT_LACKS(text, piece) \
    EXPECT_PRED_FORMAT2(testing::IsNotSubstring, piece, std::string(text))
