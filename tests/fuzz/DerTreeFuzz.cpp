// Any bytes as a tree of elements, and through the readers of single values.
#include <cstdlib>

#include "pki/asn1/AlgorithmIdentifier.h"
#include "pki/asn1/Asn1Node.h"
#include "pki/asn1/EcParameters.h"
#include "pki/asn1/ElementLists.h"
#include "pki/asn1/OidText.h"

namespace {

// The children cover the content exactly, and identifiers are written as they were read.
void CheckNode(const Asn1Node& node) {
    std::size_t covered = 0;
    for (const Asn1Node& child : node.Children()) {
        covered += child.encoding.size();
        CheckNode(child);
    }
    if (node.IsConstructed() && covered != node.content.size()) {
        std::abort();
    }
    ByteString text, content;
    if (node.tag == DerTag::kOid && !node.content.empty() && node.ToOidText(text) == 0 &&
        (EncodeOid(text.View(), content) != 0 || !content.Equals(node.content))) {
        std::abort();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    if (Asn1Node root(bytes); root.ParseTree() == 0) {
        CheckNode(root);
    }
    ByteString out;
    std::int64_t number = 0;
    for (int n = 0; n < 3; n++) {
        (void)DerReadInt64(bytes, n, number);
        (void)DerReadBitString(bytes, n, out, &number);
        (void)DerReadOidText(bytes, n, out);
    }
    EcKeyParts curve;
    RsassaPssParams params;
    (void)DecodeEcParameters(bytes, curve);
    (void)ParseRsassaPssParams(bytes, params);
    return 0;
}
