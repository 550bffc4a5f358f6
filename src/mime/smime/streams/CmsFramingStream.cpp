/*
 * Produces a CMS message whose size is not known beforehand: the header, then the converted input
 * in OCTET STRINGs, then the trailer. A derived class writes its header and passes it to
 * StartFraming before the first read. From then on Fill drives its Convert, block by block, and
 * WriteTrailer once at the end.
 */
#include "mime/smime/streams/CmsFramingStream.h"

#include "mime/cms/CmsLog.h"

int CmsFramingStream::StartFraming(std::string_view prefix, DerWriter& header) {
    RETURN_IF_ERROR(header.Finish(Buffer()));
    return input_.Assign(prefix);
}

int CmsFramingStream::Fill() {
    // A prefix makes a round of its own, before the source is read. When the source has no more,
    // Convert gets an empty input with `last` set, and what it still yields goes out ahead of the
    // trailer.
    bool gotAny = !input_.IsEmpty();  // the prefix
    RETURN_IF_ERROR(gotAny ? 0 : AppendFromSource(input_, gotAny));
    std::string_view content;
    RETURN_IF_ERROR(Convert(input_.View(), !gotAny, content));
    RETURN_IF_ERROR(AppendPieces(content));
    if (gotAny) {
        return input_.SetLength(0);
    }
    DerWriter trailer;
    RETURN_IF_ERROR(WriteTrailer(trailer));
    RETURN_IF_ERROR(trailer.Status());
    RETURN_IF_ERROR(Buffer().Append(trailer.View()));
    LogText(GetLogSink(), 1, {completion_});
    MarkEnd();
    return 0;
}

int CmsFramingStream::AppendPieces(std::string_view content) {
    while (!content.empty()) {
        // 70,000 bytes become pieces of 65,536 and 4,464.
        const std::string_view piece = content.substr(0, kBlockSize);
        DerWriter header;
        RETURN_IF_ERROR(header.DerAppendHeader(DerTag::kOctetString, std::ssize(piece)));
        RETURN_IF_ERROR(Buffer().AppendAll({header.View(), piece}));
        content.remove_prefix(piece.size());
    }
    return 0;
}

void CmsFramingStream::OpenIndefinite(std::uint8_t tag, DerWriter& writer) {
    const char header[] = {static_cast<char>(tag), '\x80'};
    writer.Append({header, sizeof header});
}

void CmsFramingStream::CloseIndefinite(int count, DerWriter& writer) {
    for (; count > 0; --count) {
        // Tag 0 with no content is the two zero bytes that end an indefinite element.
        writer.DerAppendEmpty(0);
    }
}

void CmsFramingStream::OpenContentInfo(std::string_view type, DerWriter& writer) {
    OpenIndefinite(DerTag::kSequence, writer);
    writer.DerAppendOid(type);
    OpenIndefinite(DerTag::ContextConstructed(0), writer);
    OpenIndefinite(DerTag::kSequence, writer);
}

void CmsFramingStream::OpenEncapsulatedContent(std::string_view type, DerWriter& writer) {
    OpenIndefinite(DerTag::kSequence, writer);
    writer.DerAppendOid(type);
    OpenIndefinite(DerTag::ContextConstructed(0), writer);
    OpenIndefinite(DerTag::kOctetString | DerTag::kConstructedBit, writer);
}
