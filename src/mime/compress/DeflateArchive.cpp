/*
 * Compresses and decompresses chunk by chunk, with a separate state for each direction. Each
 * public call goes through RunDeflate or RunInflate, which checks that the object is idle, marks
 * it busy and sends every block through a sink that raises an event and, if asked, collects the
 * output. The first chunk starts the stream with the format of that moment. For compression, the
 * header and trailer are written here around the raw deflate data.
 */
#include "mime/compress/DeflateArchive.h"

#include "platform/clock.h"

void DeflateArchive::ResetFields() {
    format = DeflateFormat::Raw;
    deflater_.End();
    inflater_.Reset(format);
    inflaterStarted_ = false;
    deflated_.Clear();
    inflated_.Clear();
}

// The output is emptied at the start of each call, which ends the life of the view handed out by
// the previous one.
ByteSink DeflateArchive::MakeSink(const EventType& event, ByteString& output, bool keeps) {
    (void)output.SetLength(0);  // shrinking cannot fail
    return [this, &event, &output, keeps](std::string_view block) {
        if (!block.empty()) {
            RaiseEvent(event, block);
        }
        return keeps ? output.Append(block) : 0;
    };
}

int DeflateArchive::CompressChunk(std::string_view bytes, bool isFinal, std::string_view& output) {
    // Cleared first, so that a failure leaves the caller an empty view even if some blocks were
    // already collected.
    output = {};
    RETURN_IF_ERROR(RunDeflate(bytes, isFinal, true));
    output = deflated_.View();
    return 0;
}

int DeflateArchive::Deflate(std::string_view bytes, bool isFinal) {
    return RunDeflate(bytes, isFinal, false);
}

int DeflateArchive::RunDeflate(std::string_view bytes, bool isFinal, bool keeps) {
    RETURN_IF_ERROR(CheckIdle());
    // The destructor clears the busy mark on every return path, including failures inside the
    // sink.
    const BusyScope busy(*this);
    const ByteSink sink = MakeSink(kCompressedDataEvent, deflated_, keeps);
    const auto run = [&] {
        if (!deflater_.IsStarted()) {
            RETURN_IF_ERROR(deflater_.Start(compressionLevel, format));
            RETURN_IF_ERROR(WriteHeader(sink));
        }
        // Read before Deflate, which may finish the stream. A repeated final call without bytes
        // thus gives no second trailer.
        const bool writesTrailer = isFinal && !deflater_.IsFinished();
        RETURN_IF_ERROR(
            deflater_.Deflate(bytes, isFinal ? DeflateFlush::Finish : DeflateFlush::None, sink));
        return writesTrailer ? sink(deflater_.Check().Trailer()) : 0;
    };
    const int result = run();
    return result == 0 ? 0
                       : ReportFailure(result == kOutOfMemory.code ? kOutOfMemory : kDeflateFailed);
}

int DeflateArchive::WriteHeader(const ByteSink& sink) const {
    if (format != DeflateFormat::Gzip) {
        // These two bytes are written at every compression level; ReadZlibHeader of Decompressor
        // accepts them.
        return format == DeflateFormat::Zlib ? sink("\x78\x9C") : 0;
    }
    GzipHeader header;
    header.modifiedSeconds = static_cast<std::uint32_t>(platform::NowMillis() / 1000);
    ByteString bytes;
    RETURN_IF_ERROR(header.AppendTo(bytes));
    return sink(bytes.View());
}

int DeflateArchive::DecompressChunk(std::string_view bytes, std::string_view& output) {
    output = {};
    RETURN_IF_ERROR(RunInflate(bytes, true));
    output = inflated_.View();
    return 0;
}

int DeflateArchive::Decompress(std::string_view bytes) {
    return RunInflate(bytes, false);
}

int DeflateArchive::RunInflate(std::string_view bytes, bool keeps) {
    RETURN_IF_ERROR(CheckIdle());
    const BusyScope busy(*this);
    // Later changes of the format have no effect until ResetFields clears this flag. A failed
    // stream also stays in place, so further chunks report the same failure.
    if (!inflaterStarted_) {
        inflater_.Reset(format);
        inflaterStarted_ = true;
    }
    const int result = inflater_.Feed(bytes, MakeSink(kDecompressedDataEvent, inflated_, keeps));
    for (const Failure& failure : {kInvalidStreamHeader, kDamagedStream}) {
        if (result == failure.code) {
            return ReportFailure(failure);
        }
    }
    // The remaining codes, such as kCannotStartZlib, are all reported as kOutOfMemory.
    return result == 0 ? 0 : ReportFailure(kOutOfMemory);
}
