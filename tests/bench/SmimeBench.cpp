// Signs (SHA-256), compresses and encrypts (AES-256) X12 and reads it back, beside pipes of openssl
// and gzip. Each case runs in a process of its own, whose processor time and peak memory are shown.
//
// usage: smime_bench [MEGABYTES, 1000 [FOLDER for three times as much]]
#include <fstream>

#include "bench/EdiInput.h"
#include "bench/ProcessTimes.h"
#include "mime/smime/MessageProtection.h"
#include "mime/smime/SmimeDecodeChain.h"
#include "mime/smime/TestParties.h"
#include "mime/smime/streams/BerInputStream.h"

namespace {

// The files hold the bare message without a header, so Read passes this one to the chain beside
// the stream.
constexpr std::string_view kEnveloped =
    "Content-Type: application/pkcs7-mime; smime-type=enveloped-data";

std::unique_ptr<FileInputStream> Open(const std::string& name) {
    auto file = std::make_unique<FileInputStream>();
    Require(file->Open(folder + "/" + name));
    return file;
}

// One block of orders is built once and then written once for each megabyte asked for. A count of
// 0, which atoi gives for text without a number, leaves an empty file.
void WriteInput(int megabytes) {
    const std::string orders = MakeX12(1'000'000);
    std::ofstream file(folder + "/input");
    for (int count = 0; count < megabytes; ++count) {
        file << orders;
    }
}

void Protect(bool compress, const std::string& path) {
    MessageProtection protection;
    std::unique_ptr<InputStream> output;
    // Joined with | so that no call is skipped, and a nonzero code from one of them makes the
    // whole nonzero.
    Require((protection.SetSigningAlgorithm("sha256") |
             protection.SetEncryptionAlgorithm("AESCBC256") |
             protection.LoadSignerCertificate(Party("alice")) |
             protection.recipientCerts.Add(Party("bob"))) == 0);
    Require(protection.ProtectMessage(Open("input"), {true, compress, true},
                                      "Content-Type: application/edi-x12", output) == 0);
    std::ofstream file(path);
    std::string block(65536, '\0');
    // Read takes the room through count and leaves there how much it delivered. A value of 0 or
    // less ends the loop, and max keeps a negative one from write.
    for (std::int64_t count = 1; count > 0;) {
        count = std::ssize(block);
        Require(output->Read(block.data(), count) == 0);
        file.write(block.data(), std::max<std::int64_t>(count, 0));
    }
}

// Writes the encrypted content of our message as one primitive element, as DER has it.
void MakePrimitive() {
    // Runs twice, since a definite length stands before the content. Without a file it only adds
    // up the length; with one it writes the header with that length, then the content. The
    // parameter is reused as the running sum.
    const auto copy = [](std::ofstream* file, std::int64_t length) {
        const auto message = Open("message");
        PassThroughStream source;
        source.SetSource(message.get(), false);
        std::string_view start, block;
        Require(source.Peek(1000, start) == 0);
        // Context tag 0, constructed, with indefinite length, and then the tag of the first OCTET
        // STRING inside. What stands before it is copied unchanged.
        const std::size_t at = start.find("\xA0\x80\x04");
        if (file != nullptr) {
            DerWriter header;
            header.DerAppendHeader(DerTag::Context(0), length);
            *file << start.substr(0, at) << header.View();
        }
        source.Consume(at);
        BerInputStream reader(source);
        Require(reader.OpenContent(DerTag::Context(0)) == 0);
        // The comma makes Require check the read first; only then does an empty block end the
        // loop.
        for (length = 0; Require(reader.ReadContent(block) == 0), !block.empty();) {
            length += std::ssize(block);
            if (file != nullptr) {
                *file << block;
            }
        }
        return length;
    };
    std::ofstream file(folder + "/primitive");
    copy(&file, copy(nullptr, 0));
    // The new element has a definite length, but the four levels around it are still open:
    // EncryptedContentInfo, EnvelopedData, its explicit tag and ContentInfo. Each closes with two
    // zero bytes, so 4 * 2 = 8.
    file << std::string(8, '\0');
}

void Read(const std::string& name) {
    struct Counter final : SmimeContentSink {
        int OnHeaders(std::string_view) override { return 0; }
        int OnContent(std::string_view block) override {
            bytes += block.size();
            return 0;
        }
        std::size_t bytes = 0;
    } counter;
    SmimeDecodeChain chain;
    chain.SetProtectionChecks(true, true, true);
    chain.contentSink = &counter;
    Require((chain.decryptionCerts.Add(Party("bob")) | chain.signerCerts.Add(Party("alice"))) == 0);
    Require(chain.Process(kEnveloped, *Open(name)) == 0);
    // The content must come back at the length of the input, however the message was packed.
    Require(counter.bytes == std::filesystem::file_size(folder + "/input"));
}

// The parentheses let the redirection cover a whole list such as "gzip -d ...; openssl ...", not
// just its last command.
void Shell(const std::string& command) {
    Require(std::system(("cd '" + folder + "' && (" + command + ") >/dev/null").c_str()) == 0);
}

// Prints our time as a share of the peer's: 3 s against 5 s shows 0.60, which just meets a goal of
// 0.6. A missed goal is printed, not treated as a failure.
void Compare(const char* name, double peerSeconds, double goal, const std::function<void()>& work) {
    const double seconds = Measure(name, work, 1);
    std::printf("%24s %6.2f of the peer (goal %.1f)\n", "", seconds / peerSeconds, goal);
}

}  // namespace

int main(int count, char** arguments) {
    const int megabytes = count > 1 ? std::atoi(arguments[1]) : 1000;
    // The process id gives each run a folder of its own, which is removed at the end.
    folder = (count > 2 ? arguments[2] : "/tmp") + ("/smime-bench-" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    const auto once = [](const char* name, const std::function<void()>& work) {
        return Measure(name, work, 1);
    };
    const std::string sign = "openssl cms -sign -binary -stream -md sha256 -in input -signer '" +
                             kSmimeData + "alice.pem' | ";
    const std::string encrypt =
        "openssl cms -encrypt -binary -stream -outform DER -aes256 '" + kSmimeData + "bob.pem'";
    once("(input)", [=] { WriteInput(megabytes); });

    const double pipe = once("openssl | openssl", [&] { Shell(sign + encrypt); });
    Compare("sign, encrypt", pipe, 0.6, [] { Protect(false, "/dev/null"); });
    // The measured run above wrote to /dev/null, so the files for both reads are made here.
    once("(messages)", [] { Protect(false, folder + "/message"), MakePrimitive(); });
    Compare("read", pipe, 0.6, [] { Read("message"); });
    Compare("read one primitive", pipe, 0.6, [] { Read("primitive"); });

    const double zipped =
        once("openssl | gzip | openssl", [&] { Shell(sign + "gzip -4 | " + encrypt); });
    // Overwrites "message" with the compressed form, so the reads of the plain one have to come
    // before this.
    Compare("sign, compress, encrypt", zipped, 0.8, [] { Protect(true, folder + "/message"); });
    once("(gzip file)", [] { Shell("gzip -4 <input >input.gz"); });
    const double unzipped = once("gzip -d, openssl dgst",
                                 [] { Shell("gzip -d <input.gz; openssl dgst -sha256 input"); });
    Compare("read compressed", unzipped, 1.0, [] { Read("message"); });
    std::filesystem::remove_all(folder);
}
