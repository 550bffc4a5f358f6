// Builds a file of four base64 parts of 64 MiB beside the program `base64`, parses and decodes it
// beside GMime, inflates 1 GB of zeros, and decodes a part that lies beyond 4 GB of a sparse file.
// Each case runs in a process of its own, whose processor time and peak memory are shown.
//
// usage: mime_bench [FOLDER for 1 GB of files]
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include <fcntl.h>
#include <gmime/gmime.h>
#include <unistd.h>

#include "bench/ProcessTimes.h"
#include "mime/MimeMessage.h"
#include "mime/compress/ZlibCodec.h"
#include "platform/system.h"

namespace {

constexpr int kParts = 4;
constexpr std::int64_t kPartSize = 64 << 20;

// Writes one random block of 64 KiB over and over: 1024 times to "part" and 4096 times to "all".
// "all" thus equals four copies of "part", and base64 encodes as many bytes as Build does. Both
// streams close on return, before another process reads the files.
void WriteContent() {
    std::ofstream part(folder + "/part");
    std::ofstream all(folder + "/all");
    std::string block(65536, '\0');
    platform::FillRandom(block.data(), block.size());
    for (std::int64_t done = 0; done < kParts * kPartSize; done += std::ssize(block)) {
        all << block;
        part << (done < kPartSize ? block : "");
    }
}

void Build() {
    MimeMessage mime;
    Require(mime.SetPartCount(kParts) == 0);
    for (int i = 0; i < kParts; ++i) {
        Require(mime.SetPartFile(i, folder + "/part") == 0);
    }
    mime.includeHeaders = true;
    mime.message = ByteString(folder + "/output");
    Require(mime.Encode(MimeMode::BuildFile) == 0);
}

void RunBase64() {
    // The program inherits the redirected standard output. exec then replaces this process, so the
    // next line is reached only if it fails.
    Require(std::freopen((folder + "/output").c_str(), "w", stdout) != nullptr);
    execlp("base64", "base64", (folder + "/all").c_str(), nullptr);
    Require(false);
}

// Accepts decoded data and drops it, so that decoding is measured without writing, as with GMime's
// null stream.
struct NullStream : CodecStream {
    int WriteString(std::string_view) override { return 0; }
};

void Decode() {
    MimeMessage mime;
    mime.message = ByteString(folder + "/message");
    Require(mime.Encode(MimeMode::ParseFile) == 0 && mime.PartCount() == kParts);
    for (int i = 0; i < kParts; ++i) {
        NullStream output;
        Require(mime.DecodePartTo(i, output) == 0 && mime.PartAt(i)->size == kPartSize);
    }
}

void DecodeWithGMime() {
    g_mime_init();
    GMimeStream* file = g_mime_stream_fs_open((folder + "/message").c_str(), O_RDONLY, 0, nullptr);
    GMimeObject* body = g_mime_parser_construct_part(g_mime_parser_new_with_stream(file), nullptr);
    for (int i = 0; i < kParts; ++i) {
        GMimeObject* part = g_mime_multipart_get_part(GMIME_MULTIPART(body), i);
        GMimeStream* output = g_mime_stream_null_new();
        g_mime_data_wrapper_write_to_stream(g_mime_part_get_content(GMIME_PART(part)), output);
        // The null stream counts what it drops, which shows that the part was decoded in full.
        Require(GMIME_STREAM_NULL(output)->written == kPartSize);
    }
}

void InflateZeros() {
    // After a full flush every block of zeros is the same.
    const std::string zeros(1'000'000, '\0');
    ZlibCodec codec;
    std::string_view block;
    Require(codec.Compress(zeros, block) == 0);
    // Copied, as block is only a view and the next call assigns it anew.
    std::string stream(block);
    Require(codec.Compress(zeros, block) == 0);
    // The first block opens the stream and the second is repeated 999 times, which makes 1000
    // blocks of 1,000,000 zeros without compressing them all.
    for (int i = 1; i < 1000; ++i) {
        stream += block;
    }
    std::size_t total = 0;
    codec.SetCompressedInput(stream);
    // Takes the output step by step and keeps just its length. An empty block marks the end.
    do {
        Require(codec.DecompressStep(block) == 0);
        total += block.size();
    } while (!block.empty());
    Require(total == 1'000'000'000);
}

void DecodeFarPart() {
    MimeMessage mime;
    mime.message = ByteString(folder + "/output");
    std::ofstream file(mime.message.Data());
    file << "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\n";
    // Seeking leaves a hole that takes hardly any space where the file system supports it. The
    // offset lies beyond 4294967296, so one kept in 32 bits would wrap and miss the second part.
    file.seekp(4'400'000'000)
        << "\r\n--b\r\nContent-Transfer-Encoding: base64\r\n\r\nZmFy\r\n--b--";
    // The text must reach the file before it is parsed by name.
    file.close();
    std::string_view content;
    // Index 1 is the second part; the first one spans the hole.
    Require(mime.Encode(MimeMode::ParseFile) == 0 && mime.DecodePart(1, content) == 0);
    Require(content == "far");
}

}  // namespace

int main(int argc, char** argv) {
    folder = std::string(argc > 1 ? argv[1] : "/tmp") + "/mime-bench-XXXXXX";
    // mkdtemp writes the final name over the X's, so it needs the string's own buffer. The
    // functions above build their paths from it.
    Require(mkdtemp(folder.data()) != nullptr);
    WriteContent();
    const double base64 = Measure("base64", RunBase64);
    // Ours divided by the peer's, so lower is better: 4 s against 5 s gives 0.80.
    std::printf("  ratio %.2f (goal 0.8)\n", Measure("building", Build) / base64);
    // Must follow Build, whose output becomes the input of both parsers. It also frees the name
    // "output", which DecodeFarPart uses for its own file.
    std::filesystem::rename(folder + "/output", folder + "/message");
    const double gmime = Measure("GMime", DecodeWithGMime);
    std::printf("  ratio %.2f (goal 0.6)\n", Measure("parsing and decoding", Decode) / gmime);
    Measure("inflating 1 GB", InflateZeros, 1);
    Measure("a part beyond 4 GB", DecodeFarPart, 1);
    std::filesystem::remove_all(folder);
}
