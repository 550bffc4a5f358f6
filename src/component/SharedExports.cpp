// The two exports that belong to no component: texts of events, and streams of the host.
#include <new>

#include "component/EventString.h"
#include "quorveledi.h"

namespace {

// Decodes operation numbers that come from C callers. One entry point reads or replaces the text
// of an EventString, the other forwards to the function table of a stream object. Both test the
// object for null before they touch it. Arguments and answers pass through untyped pointers, so
// the operation alone decides what they point at.
enum TextOperation { kReadText = 0, kLendText = 1, kCopyText = 2 };
enum TextEncoding { kAnsi = 1, kWide = 2 };

// The caller has checked the encoding: whatever is not kAnsi counts as wide here. Both ways of
// writing return null, as an unknown operation does, so only a read has an answer.
void* ReadOrWriteText(EventString& record, int operation, const void* text, int encoding) {
    const auto* ansi = static_cast<const char*>(text);
    const auto* wide = static_cast<const char16_t*>(text);
    switch (operation) {
        case kReadText:
            return const_cast<void*>(encoding == kAnsi ? static_cast<const void*>(record.GetAnsi())
                                                       : record.GetWide());
        case kLendText:
            encoding == kAnsi ? record.AttachAnsi(ansi) : record.AttachWide(wide);
            return nullptr;
        case kCopyText:
            encoding == kAnsi ? record.CopyAnsi(ansi) : record.CopyWide(wide);
            return nullptr;
        default:
            return nullptr;
    }
}

}  // namespace

extern "C" void* QuorvelEDI_EvtStr(void* record, int operation, const void* text, int encoding) {
    if (record == nullptr || (encoding != kAnsi && encoding != kWide)) {
        return nullptr;
    }
    // Running out of memory becomes a null answer here, because an exception must not unwind into
    // a C caller.
    try {
        return ReadOrWriteText(*static_cast<EventString*>(record), operation, text, encoding);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

namespace {

// The numbers run on from 500: kSeekTo is 502, kCloseStream 504 and kLastErrorCode 509. An entry
// put in between would shift all the later ones, which callers pass as plain numbers.
enum StreamOperation {
    kReadBlock = 500,
    kWriteBlock,
    kSeekTo,
    kFlush,
    kCloseStream,
    kTest,
    kQuery,
    kApply,
    kLastError,
    kLastErrorCode,
};

// Without a stream, closing succeeds, three questions have neutral answers and the rest fails.
int AnswerWithoutStream(int operation, void* out) {
    switch (operation) {
        case kCloseStream:
            return 0;
        case kTest:
            *static_cast<char*>(out) = 0;
            return 0;
        case kLastError:
            *static_cast<const char**>(out) = "Invalid stream pointer.";
            return 0;
        case kLastErrorCode:
            *static_cast<int*>(out) = -1;
            return 0;
        default:
            return -1;
    }
}

}  // namespace

extern "C" int QuorvelEDI_Stream(QuorvelEDI_StreamObject* stream, int operation, void* arguments[],
                                 void* out) {
    if (stream == nullptr) {
        return AnswerWithoutStream(operation, out);
    }
    const QuorvelEDI_StreamTable& table = *stream->table;
    switch (operation) {
        case kReadBlock:
            return table.read(stream, arguments[0], QUORVELEDI_TO_INT(arguments[1]), out);
        case kWriteBlock:
            return table.write(stream, arguments[0], QUORVELEDI_TO_INT(arguments[1]), out);
        case kSeekTo:
            // The offset is read through a pointer, since 64 bits need not fit in a void*; the
            // origin travels in the argument itself.
            return table.seek(stream, *static_cast<std::int64_t*>(arguments[0]),
                              QUORVELEDI_TO_INT(arguments[1]), out);
        case kFlush:
            return table.flush(stream);
        case kCloseStream:
            // The release comes last, as the stream is not used after it. The answer is 0 whatever
            // the close did.
            table.close(stream);
            table.release(stream, 1);
            return 0;
        // Any nonzero answer becomes 1. Merely cut to a char, a value such as 256 would turn into
        // 0.
        case kTest:
            *static_cast<char*>(out) = table.test(stream, arguments[0]) != 0 ? 1 : 0;
            return 0;
        case kQuery:
            *static_cast<std::int64_t*>(out) = table.query(stream);
            return 0;
        case kApply:
            return table.apply(stream, *static_cast<std::int64_t*>(arguments[0]));
        case kLastError:
            *static_cast<const char**>(out) = table.lastError(stream);
            return 0;
        case kLastErrorCode:
            *static_cast<int*>(out) = table.lastErrorCode(stream);
            return 0;
        default:
            return 0;
    }
}
