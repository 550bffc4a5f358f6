// Every codec against the table of tests/data/codecs/make_vectors.py, whole and byte by byte.
#include <gtest/gtest.h>

#include <fstream>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "runtime/codec/Codecs.h"
#include "runtime/codec/Punycode.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::uint32_t kLatin1 = 28591;

struct CodecPair {
    std::string_view name;
    std::unique_ptr<Codec> (*makeEncoder)();
    std::unique_ptr<Codec> (*makeDecoder)();
};
// The names are those of the first column of the vector file. The lambdas capture nothing, so they
// convert to the function pointers of CodecPair.
constexpr CodecPair kCodecs[] = {
    {"base64", [] { return MakeBase64Encoder(false, 72); },
     [] { return MakeBase64Decoder(false, true); }},
    {"base64url", [] { return MakeBase64Encoder(true, 72); },
     [] { return MakeBase64Decoder(true, true); }},
    {"base32", [] { return MakeBase32Encoder(false); }, [] { return MakeBase32Decoder(false); }},
    {"base32hex", [] { return MakeBase32Encoder(true); }, [] { return MakeBase32Decoder(true); }},
    {"qp", [] { return MakeQuotedPrintableEncoder(); },
     [] { return MakeQuotedPrintableDecoder(false); }},
    {"url", [] { return MakeUrlEncoder("*"); }, [] { return MakeUrlDecoder(); }},
    {"hex", [] { return MakeHexEncoder(); }, [] { return MakeHexDecoder(); }},
    {"uu", [] { return MakeUuEncoder("a.bin", "755", 0); },
     [] { return MakeUuDecoder(true, nullptr, nullptr); }},
    {"yenc", [] { return MakeYencEncoder("a.bin", 0); }, [] { return MakeYencDecoder(nullptr); }},
    {"punycode", [] { return MakePunycodeEncoder(); }, [] { return MakePunycodeDecoder(); }},
    {"entities", [] { return MakeEntityEncoder(); }, [] { return MakeEntityDecoder(); }},
    {"latin1", [] { return MakeUtf8Encoder(kLatin1); }, [] { return MakeUtf8Decoder(kLatin1); }},
    {"utf7", [] { return MakeUtf7Encoder(false, 0); }, [] { return MakeUtf7Decoder(false, 0); }},
    {"utf7imap", [] { return MakeUtf7Encoder(true, 0); }, [] { return MakeUtf7Decoder(true, 0); }},
    {"jis", [] { return MakeJisEncoder(); }, [] { return MakeJisDecoder(); }},
};

const CodecPair* FindCodec(std::string_view name) {
    for (const CodecPair& codec : kCodecs) {
        if (codec.name == name) {
            return &codec;
        }
    }
    return nullptr;
}

// Feeds pieces of pieceSize bytes and gives the rest to the last call: 5 bytes in pieces of 2 go
// as 2, 2 and a last 1. Empty input still gets its last call. pieceSize must be above 0, or the
// loop would not end. A failure replaces all output, so failed runs compare by their code alone.
std::string Converted(std::unique_ptr<Codec> codec, std::string_view input, std::size_t pieceSize) {
    ByteString output;
    int code = 0;
    for (; code == 0 && input.size() > pieceSize; input.remove_prefix(pieceSize)) {
        code = codec->Update(input.substr(0, pieceSize), false, output);
    }
    code = code == 0 ? codec->Update(input, true, output) : code;
    return code == 0 ? std::string(output.View()) : "failed with " + std::to_string(code);
}

// Undoes the escapes of the vector file: \x with two hex digits, \r, and a newline for whatever
// else follows a backslash. A backslash itself must thus be written as \x5C, and none may end the
// text, since the character after it is read too.
std::string Unescaped(std::string_view text) {
    std::string bytes;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\\') {
            bytes += text[i];
        } else if (text[++i] == 'x') {
            bytes += static_cast<char>(HexStrToInt(std::string(text.substr(i + 1, 2)).c_str()));
            i += 2;
        } else {
            bytes += text[i] == 'r' ? '\r' : '\n';
        }
    }
    return bytes;
}

struct Vector {
    std::string codec;
    // '>' tests just encoding and '<' just decoding; another mark tests both.
    char direction;
    std::string plain, encoded;
};

std::vector<Vector> ReadVectors() {
    std::ifstream file(TEST_DATA "/codecs/vectors.txt");
    std::vector<Vector> vectors;
    for (std::string line; std::getline(file, line);) {
        // Tabs split a line into name, a mark of one character, plain text and encoded text. In
        // "hex", tab, '>', tab, "a", tab, "61" the first tab is at 3, so plain is 6, the mark is
        // at 4 and encoded is 8. A tab within the plain text has to be escaped.
        const std::size_t plain = line.find('\t') + 3;
        const std::size_t encoded = line.find('\t', plain) + 1;
        vectors.push_back({line.substr(0, plain - 3), line[plain - 2],
                           Unescaped(line.substr(plain, encoded - 1 - plain)),
                           Unescaped(line.substr(encoded))});
    }
    return vectors;
}

TEST(CodecVectorsTest, AgreesWithStandardsAndOtherPrograms) {
    const std::vector<Vector> vectors = ReadVectors();
    // A file that cannot be opened gives no vectors, and the loop below would then pass without a
    // check.
    ASSERT_FALSE(vectors.empty());
    for (const Vector& vector : vectors) {
        SCOPED_TRACE(vector.codec + " of " + vector.plain);
        if (vector.codec == "host") {
            ByteString name;
            EXPECT_EQ(AppendIdnHostName(name, vector.plain), 0);
            EXPECT_EQ(name.View(), vector.encoded);
            continue;
        }
        const CodecPair* codec = FindCodec(vector.codec);
        ASSERT_NE(codec, nullptr);
        // Byte by byte, then the encoded text in one piece; the + 1 keeps the size above 0 when
        // that text is empty.
        for (const std::size_t pieceSize : {std::size_t{1}, vector.encoded.size() + 1}) {
            if (vector.direction != '<') {
                EXPECT_EQ(Converted(codec->makeEncoder(), vector.plain, pieceSize), vector.encoded);
            }
            if (vector.direction != '>') {
                EXPECT_EQ(Converted(codec->makeDecoder(), vector.encoded, pieceSize), vector.plain);
            }
        }
    }
}

// Long enough for several blocks, with the bytes that codecs treat in a special way.
std::string MakeLongInput(std::string_view alphabet) {
    // The seed is fixed and the standard defines the numbers of mt19937, so each run gets the same
    // input and a failure can be repeated.
    std::mt19937 random(7);
    std::string input;
    while (input.size() < 100'000) {
        input += alphabet[random() % alphabet.size()];
        if (random() % 40 == 0) {
            input += "\r\n";
        }
    }
    return input;
}

TEST(CodecVectorsTest, PiecesMakeNoDifference) {
    // The length is given because the literal holds a zero byte, at which the view would otherwise
    // end.
    const std::string bytes = MakeLongInput(std::string_view("ab \t=\r\n.~%+&;<-\0\x80\xFF", 19));
    const std::string text = MakeLongInput("ab =.~%+&;<-,/");
    for (const CodecPair& codec : kCodecs) {
        SCOPED_TRACE(codec.name);
        // These codecs work on characters, so they get ASCII text in place of arbitrary bytes.
        const bool needsText =
            codec.name.starts_with("utf7") || codec.name == "jis" || codec.name == "punycode";
        const std::string& input = needsText ? text : bytes;
        const std::string encoded = Converted(codec.makeEncoder(), input, input.size());
        const std::string decoded = Converted(codec.makeDecoder(), encoded, encoded.size());
        EXPECT_TRUE(decoded == input);
        // The result in one piece is the measure. Smaller pieces cut groups, escapes and line
        // ends, which the codec has to bridge with the state it carries from call to call.
        for (const std::size_t pieceSize : {1, 47, 1022, 33'000}) {
            SCOPED_TRACE(pieceSize);
            EXPECT_TRUE(Converted(codec.makeEncoder(), input, pieceSize) == encoded);
            EXPECT_TRUE(Converted(codec.makeDecoder(), encoded, pieceSize) == decoded);
            // Decoders meet this text as malformed input.
            EXPECT_TRUE(Converted(codec.makeDecoder(), input, pieceSize) ==
                        Converted(codec.makeDecoder(), input, input.size()));
        }
    }
}

}  // namespace
