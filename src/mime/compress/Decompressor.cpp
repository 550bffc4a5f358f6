/*
 * Decodes a stream as a state machine that moves from header to data to trailer to finished,
 * whatever the sizes of the input pieces. Next calls Advance until a block appears, the work runs
 * out or a step fails; each stage takes its bytes from the front of input_. The check value is
 * computed over the inflated data and compared with the trailer. For gzip, further bytes after the
 * end can lead back to the header stage.
 */
#include "mime/compress/Decompressor.h"

#include <algorithm>

#include "runtime/ByteOrder.h"

void Decompressor::Reset(DeflateFormat format) {
    format_ = format;
    stage_ = Stage::Header;
    failure_ = 0;
    input_ = {};
    frame_.clear();
    gzipHeader_ = {};
    inflater_.End();
    buffer_.Clear();
}

int Decompressor::Next(std::string_view& block) {
    block = {};
    // A step may use input without giving data, as header and trailer steps do, so an empty block
    // alone does not end the loop.
    while (failure_ == 0 && block.empty() && HasWork()) {
        failure_ = Advance(block);
    }
    return failure_;
}

int Decompressor::Feed(std::string_view bytes, const ByteSink& sink) {
    SetInput(bytes);
    for (;;) {
        std::string_view block;
        RETURN_IF_ERROR(Next(block));
        if (block.empty()) {
            return 0;
        }
        // What is left of the input is lost, and the stream with it.
        RETURN_IF_ERROR(failure_ = sink(block));
    }
}

bool Decompressor::HasWork() const {
    // Output can still be waiting in the inflater after the last input byte was taken, so an empty
    // input does not end the data stage.
    return !input_.empty() || (stage_ == Stage::Data && inflater_.HasPending());
}

int Decompressor::Advance(std::string_view& block) {
    switch (stage_) {
        case Stage::Header:
            return ReadHeader();
        case Stage::Data:
            return ReadData(block);
        case Stage::Trailer:
            return ReadTrailer();
        case Stage::Finished:
            break;
    }
    return ReadBehindEnd();
}

int Decompressor::ReadHeader() {
    bool isComplete = true;
    if (format_ == DeflateFormat::Zlib) {
        RETURN_IF_ERROR(ReadZlibHeader(isComplete));
    } else if (format_ == DeflateFormat::Gzip) {
        RETURN_IF_ERROR(gzipHeader_.Feed(input_));
        isComplete = gzipHeader_.IsComplete();
    }
    // The header goes on in the next piece; the partial state stays in frame_ or gzipHeader_.
    if (!isComplete) {
        return 0;
    }
    stage_ = Stage::Data;
    check_ = DataCheck(format_);
    RETURN_IF_ERROR(buffer_.SetLength(kStepSize));
    return inflater_.InitRaw() ? 0 : kCannotStartZlib;
}

int Decompressor::ReadZlibHeader(bool& isComplete) {
    frame_ += input_.front();
    input_.remove_prefix(1);
    isComplete = frame_.size() == 2;
    if (!isComplete) {
        return 0;
    }
    // Deflate, a window of at most 32 KiB, and no preset dictionary.
    const unsigned header = LoadBig<std::uint16_t>(frame_.data());
    // The bytes 78 9C pass: 0x789C masked with 0x8F20 is 0x0800, and 0x789C is 30876, which is 31
    // times 996.
    return (header & 0x8F20) == 0x0800 && header % 31 == 0 ? 0 : kInvalidStreamHeader.code;
}

int Decompressor::ReadData(std::string_view& block) {
    std::size_t produced = 0;
    inflater_.SetInput(input_);
    if (inflater_.Inflate(buffer_.Data(), kStepSize, produced) != 0) {
        return kDamagedStream.code;
    }
    // Bytes behind the deflate data stay in the input, where the trailer stage finds them.
    input_ = inflater_.RemainingInput();
    block = buffer_.View().substr(0, produced);
    check_.Update(block);
    if (inflater_.IsFinished()) {
        frame_ = check_.Trailer();
        // A raw stream has an empty trailer and finishes at once.
        stage_ = frame_.empty() ? Stage::Finished : Stage::Trailer;
    }
    return 0;
}

int Decompressor::ReadTrailer() {
    // The trailer may be split: if 3 of 8 bytes arrive and match, they are erased and the other 5
    // are awaited.
    const std::string_view piece = input_.substr(0, frame_.size());
    if (!frame_.starts_with(piece)) {
        return kDamagedStream.code;
    }
    frame_.erase(0, piece.size());
    input_.remove_prefix(piece.size());
    if (frame_.empty()) {
        stage_ = Stage::Finished;
    }
    return 0;
}

int Decompressor::ReadBehindEnd() {
    if (format_ != DeflateFormat::Gzip) {
        return kDamagedStream.code;
    }
    // Tapes and some tools fill a file up with zeros.
    input_.remove_prefix(std::min(input_.find_first_not_of('\0'), input_.size()));
    if (!input_.empty()) {
        // IsFinished is false again from here until this next member has ended with its own
        // trailer.
        gzipHeader_ = {};
        stage_ = Stage::Header;
    }
    return 0;
}
