// Any bytes as one element, copied and read as content: the cutting of the input changes nothing,
// and a copy is DER that copies to itself.
#include "fuzz/Require.h"
#include "mime/cms/CmsEnvelopedData.h"
#include "mime/cms/CmsSignedData.h"
#include "mime/smime/TestParties.h"
#include "mime/smime/streams/BerInputStream.h"

namespace {

using Outcome = std::pair<int, std::string>;

// The empty block that ends the content is appended too, which adds nothing. A failure leaves
// whatever was gathered so far in `content`.
int ReadContent(BerInputStream& reader, ByteString& content) {
    RETURN_IF_ERROR(reader.OpenContent());
    std::string_view block;
    do {
        RETURN_IF_ERROR(reader.ReadContent(block));
        RETURN_IF_ERROR(content.Append(block));
    } while (!block.empty());
    return 0;
}

// The first failing step decides the code, and ExpectEnd runs only after a successful read, so
// bytes behind the element turn success into failure. On failure the text is dropped, so that two
// cuttings need to agree on the code alone.
Outcome Read(std::string_view input, std::int64_t step, bool asContent) {
    SteppedStream bytes(input, step);
    PassThroughStream source;
    source.SetSource(&bytes, false);
    BerInputStream reader(source);
    ByteString output;
    int code = asContent ? ReadContent(reader, output) : reader.CopyElement(output);
    code = code != 0 ? code : reader.ExpectEnd();
    return {code, code == 0 ? std::string(output.View()) : ""};
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    Require(Read(input, 1, true) == Read(input, INT32_MAX, true));
    const Outcome copy = Read(input, INT32_MAX, false);
    Require(Read(input, 3, false) == copy);
    if (copy.first == 0) {
        Require(DerElementSize(copy.second) == std::ssize(copy.second));
        // A copy whose first 5000 bytes pass as Base64 text is exempt from being read again.
        Require(IsBase64Text(copy.second.substr(0, 5000)) ||
                Read(copy.second, INT32_MAX, false) == copy);
    }
    // Descends past the first element of an outer SEQUENCE into its [0], and gives the same bytes
    // to both parsers, whose results don't matter.
    DerReader inside;
    if (DerReader(input).Enter(DerTag::kSequence, inside) == 0 && inside.Skip() == 0 &&
        inside.Enter(DerTag::ContextConstructed(0), inside) == 0) {
        (void)CmsSignedData().ParseDer(inside.Rest());
        (void)CmsEnvelopedData().ParseDer(inside.Rest());
    }
    return 0;
}
