// Any bytes through every codec, both ways: pieces give what the whole gives.
#include <cstdlib>
#include <memory>
#include <string>

#include "runtime/codec/Codecs.h"

namespace {

// Factories instead of codecs, because a codec keeps state between updates and each conversion
// needs a fresh one. The first input byte picks the entry modulo the 25 here, so 27 picks index 2;
// adding or moving entries changes what saved inputs test.
constexpr std::unique_ptr<Codec> (*kCodecs[])() = {
    [] { return MakeBase64Encoder(false, 72); },
    [] { return MakeBase64Decoder(false, true); },
    [] { return MakeBase64Decoder(true, false); },
    [] { return MakeBase32Encoder(false); },
    [] { return MakeBase32Decoder(true); },
    [] { return MakeQuotedPrintableEncoder(); },
    [] { return MakeQuotedPrintableDecoder(false); },
    [] { return MakeQuotedPrintableDecoder(true); },
    [] { return MakeUrlEncoder("*"); },
    [] { return MakeUrlDecoder(); },
    [] { return MakeHexDecoder(); },
    [] { return MakeUuEncoder("a", "755", 0); },
    [] { return MakeUuDecoder(true, nullptr, nullptr); },
    [] { return MakeUuDecoder(false, nullptr, nullptr); },
    [] { return MakeYencEncoder("a", 1); },
    [] { return MakeYencDecoder(nullptr); },
    [] { return MakePunycodeEncoder(); },
    [] { return MakePunycodeDecoder(); },
    [] { return MakeEntityEncoder(); },
    [] { return MakeEntityDecoder(); },
    [] { return MakeUtf7Encoder(false, 0); },
    [] { return MakeUtf7Decoder(false, 0); },
    [] { return MakeUtf7Decoder(true, 0); },
    [] { return MakeJisEncoder(); },
    [] { return MakeJisDecoder(); },
};

// The loop stops while up to a whole piece is left, so that the last bytes go in with the final
// flag: 8 bytes in pieces of 4 give one plain and one final update. Empty input still gets its
// final update. The piece size must not be 0, or the loop would never end. An error skips the
// rest, and its code leads the result.
std::string Convert(Codec& codec, std::string_view input, std::size_t pieceSize) {
    ByteString output;
    int code = 0;
    for (; code == 0 && input.size() > pieceSize; input.remove_prefix(pieceSize)) {
        // A block of its exact size lets the address sanitizer see a single byte too many.
        const std::unique_ptr<char[]> piece(new char[pieceSize]);
        input.copy(piece.get(), pieceSize);
        code = codec.Update({piece.get(), pieceSize}, false, output);
    }
    code = code == 0 ? codec.Update(input, true, output) : code;
    return std::to_string(code) + std::string(output.View());
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size < 2) {
        return 0;
    }
    const std::string_view input(reinterpret_cast<const char*>(data) + 2, size - 2);
    const auto make = kCodecs[data[0] % std::size(kCodecs)];
    // Pieces have 1 to 100 bytes. `size` is two more than the input holds, so the second
    // conversion is a single final update.
    if (Convert(*make(), input, data[1] % 100 + 1) != Convert(*make(), input, size)) {
        std::abort();
    }
    return 0;
}
