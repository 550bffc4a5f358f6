/*
 * Supplies the header, the zlib conversion and the trailer with which the framing base turns a
 * source into a compressed message. Init must come before the first read, and takes over the
 * source.
 */
#include "mime/smime/streams/CompressInputStream.h"

#include "mime/cms/CmsOids.h"
#include "pki/asn1/AlgorithmIdentifier.h"

int CompressInputStream::Init(std::unique_ptr<InputStream> source, std::string_view prefix) {
    SetSource(source.release(), true);
    compressor_.format = DeflateFormat::Zlib;
    compressor_.compressionLevel = 4;
    DerWriter header;
    OpenContentInfo(Oid::kCompressedData, header);
    header.DerAppendInteger(0);
    AlgorithmIdentifier{ByteString(Oid::kZlibCompression), {}}.Encode(header, false);
    OpenEncapsulatedContent(Oid::kData, header);
    return StartFraming(prefix, header);
}

int CompressInputStream::Convert(std::string_view input, bool last, std::string_view& output) {
    return Relay(compressor_, compressor_.CompressChunk(input, last, output));
}

int CompressInputStream::WriteTrailer(DerWriter& writer) {
    // Three for OpenContentInfo and three for OpenEncapsulatedContent; the count must follow what
    // Init opens.
    CloseIndefinite(6, writer);
    return 0;
}
