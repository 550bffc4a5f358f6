// The armour of certificates and keys: base64 between a BEGIN and an END line (RFC 7468), with the
// headers of encrypted keys (RFC 1421) or the four dashes of SSH files (RFC 4716).
//
// Writers replace `out`, and end lines with CR LF. They take its full length at once, so a
// SecretString leaves no copy behind.
#pragma once

#include <deque>
#include <optional>
#include <string_view>

#include "pki/keyfiles/KeyFilePassword.h"
#include "runtime/SecretString.h"
#include "runtime/lists/PackedStringList.h"

struct PemBlock {
    std::string_view tag;  // inside the text that was read
    ByteString headers;    // their lines, joined with CR LF
    SecretString body;     // decoded
};

// Under any of the three tags that OpenSSL gives one. Trust settings may follow it in the body.
bool HoldsCertificate(const PemBlock& block);

[[nodiscard]] int WritePem(std::string_view bytes, std::string_view tag, ByteString& out);
// An empty line follows the headers, even when they are empty. No bytes give no text.
[[nodiscard]] int WritePemWithHeaders(std::string_view bytes, std::string_view tag, int dashCount,
                                      int lineLength, std::optional<std::string_view> headers,
                                      ByteString& out);

// Reads blocks up to the first malformed one, which `errorText` describes. Text between blocks is
// passed over. -1 when no block was complete, and 200 when memory runs out.
[[nodiscard]] int ParsePemBlocks(std::string_view text, std::deque<PemBlock>& blocks,
                                 ByteString& errorText);
// Appends name, value, name, value and so on.
[[nodiscard]] int ParsePemHeaders(std::string_view headers, PackedStringList& pairs);
// Undoes what a "DEK-Info" header names, if there is one; the padding stays. 2001 for a cipher that
// such a header may not name.
[[nodiscard]] int DecryptPemBody(PemBlock& block, KeyFilePassword& password);

// The body of the first block whose armour contains the marker, decrypted if its cipher is known.
// Input with a byte from 0x80 on is binary, and passes unchanged. Text without any armour is bare
// base64, unless armour is required. 1424 when there is no such block. `input` may lie in `out`.
[[nodiscard]] int DecodePemText(ByteString& out, std::string_view marker, std::string_view input,
                                std::string_view password, bool armourRequired);
[[nodiscard]] inline int DecodePemSection(std::string_view text, std::string_view marker,
                                          ByteString& out, std::string_view password = {}) {
    return DecodePemText(out, marker, text, password, true);
}
