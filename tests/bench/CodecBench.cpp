// MB/s of base64, quoted-printable and hex, both ways, beside Python's binascii on the same data.
// Both work in pieces and drop the output, so that no page of fresh memory is measured. Rates count
// the plain bytes; the ratio is ours to Python's.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <memory>
#include <random>
#include <string>

#include "runtime/codec/Codecs.h"

namespace {

constexpr std::size_t kPlainSize = 16 << 20;
// 65490 is 885 times 74: a line of 72 characters and two bytes for its end. Each piece of base64
// can thus be decoded by itself. The number is even too, so unhexlify never gets half a byte.
constexpr std::size_t kPieceSize = 65490;  // whole lines of base64, which Python needs
constexpr int kRounds = 7;

struct Row {
    const char* name;
    // Makes a new codec for each conversion; lambdas without captures turn into plain pointers,
    // which keeps the table constexpr.
    std::unique_ptr<Codec> (*make)();
    const char* python;  // the call on `data`
    bool encodes;
    bool isText;
};
// A decoder must directly follow the encoder whose output it reads, because main keeps only the
// latest encoded data.
constexpr Row kRows[] = {
    {"base64 encode", [] { return MakeBase64Encoder(false, 72); }, "b2a_base64(data)", true, false},
    {"base64 decode", [] { return MakeBase64Decoder(false, true); }, "a2b_base64(data)", false,
     false},
    {"qp encode text", [] { return MakeQuotedPrintableEncoder(); }, "b2a_qp(data)", true, true},
    {"qp decode text", [] { return MakeQuotedPrintableDecoder(false); }, "a2b_qp(data)", false,
     true},
    {"qp encode bytes", [] { return MakeQuotedPrintableEncoder(); }, "b2a_qp(data, istext=False)",
     true, false},
    {"qp decode bytes", [] { return MakeQuotedPrintableDecoder(false); }, "a2b_qp(data)", false,
     false},
    {"hex encode", [] { return MakeHexEncoder(); }, "hexlify(data)", true, false},
    {"hex decode", [] { return MakeHexDecoder(); }, "unhexlify(data)", false, false},
};

// Leaves the output of the last piece.
void ConvertPieces(Codec& codec, std::string_view input, ByteString& output, std::string* all) {
    // The second argument of Update is true for the last piece only. The plain 16777216 bytes make
    // 256 full pieces and one of 11776. Empty input makes no call at all, so the codec would not
    // be finished.
    for (; !input.empty(); input.remove_prefix(std::min(input.size(), kPieceSize))) {
        (void)output.SetLength(0);
        if (codec.Update(input.substr(0, kPieceSize), input.size() <= kPieceSize, output) != 0) {
            std::abort();
        }
        // Null in the timed runs, so that collecting the output is not measured.
        if (all != nullptr) {
            all->append(output.View());
        }
    }
}

double MegabytesPerSecond(const Row& row, const std::string& input) {
    double best = 0;
    for (int round = 0; round < kRounds; ++round) {
        ByteString output;
        const auto start = std::chrono::steady_clock::now();
        // The codec lives until the end of this statement. Each round needs a new one, since the
        // last piece has finished the old.
        ConvertPieces(*row.make(), input, output, nullptr);
        const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
        // Divides the plain size also for decoders, whose input is longer: 16.78 MB in 0.01 s are
        // 1678 MB/s, however long the encoded form is.
        best = std::max(best, kPlainSize / 1e6 / seconds.count());
    }
    return best;
}

// Writes the input to a temporary file, lets Python time the same pieces and reads back its best
// time in seconds. Reading the file and starting Python stay outside that time. Gives 0 when
// Python is missing or prints no number.
double PythonMegabytesPerSecond(const Row& row, const std::string& input) {
    const std::string path = "/tmp/codec_bench." + std::to_string(std::random_device()());
    std::ofstream(path, std::ios::binary) << input;
    const std::string size = std::to_string(kPieceSize);
    // The script stands in double quotes on the shell's command line, so neither it nor a call in
    // kRows may hold a double quote, a dollar sign or a backtick.
    const std::string script =
        "from binascii import *; import timeit; all = open('" + path +
        "', 'rb').read(); pieces = [all[i:i + " + size + "] for i in range(0, len(all), " + size +
        ")]\ndef run():\n  for data in pieces: " + row.python +
        "\nprint(min(timeit.repeat(run, number=1, repeat=" + std::to_string(kRounds) + ")))";
    double seconds = 0;
    if (FILE* python = popen(("python3 -c \"" + script + "\"").c_str(), "r")) {
        if (std::fscanf(python, "%lf", &seconds) != 1) {
            seconds = 0;
        }
        pclose(python);
    }
    std::remove(path.c_str());
    return seconds > 0 ? kPlainSize / 1e6 / seconds : 0;
}

// Lines of words, some with letters that need an escape.
std::string MakeText() {
    // The seed is fixed, so that runs of the same build measure the same text.
    std::mt19937 random(1);
    std::string text;
    while (text.size() < kPlainSize) {
        // A line runs to at least 40 to 99 bytes before its full stop. About one word in 20 ends
        // in a letter of two bytes, which quoted-printable writes as six characters, =C3=A4.
        for (std::size_t end = text.size() + 40 + random() % 60; text.size() < end;) {
            text.append(1 + random() % 9, static_cast<char>('a' + random() % 26));
            text += random() % 20 == 0 ? "\xC3\xA4 " : " ";
        }
        text += ".\r\n";
    }
    // The last line may overshoot; the rates rely on exactly kPlainSize bytes, even if that cuts a
    // line.
    text.resize(kPlainSize);
    return text;
}

std::string MakeBytes() {
    std::mt19937 random(1);
    std::string bytes(kPlainSize, '\0');
    std::generate(bytes.begin(), bytes.end(), [&random] { return static_cast<char>(random()); });
    return bytes;
}

}  // namespace

int main() {
    const std::string text = MakeText();
    const std::string bytes = MakeBytes();
    std::string encoded;  // by the row before, for its decoder
    std::printf("%-16s %10s %10s %7s\n", "MB/s", "ours", "binascii", "ratio");
    for (const Row& row : kRows) {
        const std::string& input = !row.encodes ? encoded : row.isText ? text : bytes;
        const double ours = MegabytesPerSecond(row, input);
        const double python = PythonMegabytesPerSecond(row, input);
        std::printf("%-16s %10.0f %10.0f %7.2f\n", row.name, ours, python,
                    python > 0 ? ours / python : 0);
        // Encodes once more outside the timing, because the timed rounds drop their output. The
        // next row decodes this.
        if (row.encodes) {
            ByteString output;
            encoded.clear();
            ConvertPieces(*row.make(), input, output, &encoded);
        }
    }
    return 0;
}
