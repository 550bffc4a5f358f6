// The Huffman code of HPACK (RFC 7541, Appendix B).
#pragma once

#include <string>
#include <string_view>

void HuffmanEncode(std::string_view bytes, std::string& out);
// False for the end-of-string code, and for padding that is not up to seven bits of ones.
[[nodiscard]] bool HuffmanDecode(std::string_view coded, std::string& out);
