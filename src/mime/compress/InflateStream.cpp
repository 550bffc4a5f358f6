/*
 * Steps zlib's inflate over borrowed input, without a frame. InitRaw comes first, then SetInput,
 * then Inflate for as long as HasPending says so.
 */
#include "mime/compress/InflateStream.h"

#include <algorithm>
#include <climits>

bool InflateStream::InitRaw() {
    // This also forgets the input, so SetInput has to follow InitRaw.
    End();
    started_ = inflateInit2(&stream_, -MAX_WBITS) == Z_OK;
    return started_;
}

void InflateStream::End() {
    // Makes a repeated End harmless, as the destructor may follow an explicit one.
    if (started_) {
        inflateEnd(&stream_);
    }
    stream_ = {};
    input_ = {};
    started_ = filledRoom_ = finished_ = false;
}

int InflateStream::Inflate(char* out, std::size_t room, std::size_t& produced) {
    // zlib counts in uInt. Longer input or room is used in part, and the rest stays for the next
    // call.
    const auto given = static_cast<uInt>(std::min<std::size_t>(input_.size(), UINT_MAX));
    const auto offered = static_cast<uInt>(std::min<std::size_t>(room, UINT_MAX));
    stream_.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(input_.data()));
    stream_.avail_in = given;
    stream_.next_out = reinterpret_cast<Bytef*>(out);
    stream_.avail_out = offered;
    const int result = inflate(&stream_, Z_SYNC_FLUSH);
    input_.remove_prefix(given - stream_.avail_in);
    produced = offered - stream_.avail_out;
    // A full buffer may mean that zlib holds back more output, so HasPending asks for another call
    // even without input.
    filledRoom_ = stream_.avail_out == 0;
    finished_ = result == Z_STREAM_END;
    // Z_BUF_ERROR only says that there was nothing to do.
    return result == Z_OK || result == Z_STREAM_END || result == Z_BUF_ERROR ? 0 : kInflateFailed;
}
