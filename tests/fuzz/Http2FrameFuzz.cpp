// Any bytes as the frames of an HTTP/2 server: pieces give what the whole gives. As a header value
// they also go through HPACK and back.
#include <cstdlib>

#include "http/ResponseLog.h"
#include "http/http2/Http2Connection.h"

namespace {

// Opens one request on a client connection, feeds it the input as the server's bytes and gathers
// all that can be observed into one string. The entry point compares a run in one piece with a run
// in small pieces and aborts on a difference. Separately, SurvivesHpack encodes the bytes as a
// header field and decodes them again.
std::string Read(std::string_view bytes, std::uint8_t choice, std::size_t pieceSize) {
    ResponseLog log;
    Http2Connection connection((choice & 4) != 0 ? 16 : 65535);
    int code =
        connection.StartRequest({{{"a", "b"}}, "", (choice & 1) != 0, (choice & 2) != 0}, log);
    // Nothing is fed if the request could not be started; that code goes into the result instead.
    code = code != 0 ? code : FeedInPieces(bytes, pieceSize, [&](auto piece) {
        return connection.OnDataIn(piece);
    });
    // Read before CloseStream, so that it tells the state the input left behind.
    const std::size_t allowance = connection.SendAllowance();
    connection.CloseStream();
    return log.text + std::to_string(code) + connection.ErrorText() + std::to_string(allowance) +
           std::string(connection.Output());
}

bool SurvivesHpack(std::string_view bytes) {
    const HpackField field{std::string(bytes.substr(0, 3)), std::string(bytes)};
    // The same field twice gives the encoder a chance to refer back to the first one.
    const HpackFields fields{field, field};
    std::string block;
    HpackEncoder().Encode(fields, "", block);
    HpackFields decoded;
    // The largest possible room, so that no size limit can end the decoding.
    std::size_t room = SIZE_MAX;
    return HpackDecoder().Decode(block, room, decoded) == HpackDecoder::Result::Done &&
           decoded == fields;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size < 2) {
        return 0;
    }
    const std::string_view bytes(reinterpret_cast<const char*>(data) + 2, size - 2);
    // The pieces have 1 to 16 bytes: a second byte of 20 gives 20 % 16 + 1 = 5.
    if (Read(bytes, data[0], size) != Read(bytes, data[0], data[1] % 16 + 1) ||
        !SurvivesHpack(bytes)) {
        std::abort();
    }
    return 0;
}
