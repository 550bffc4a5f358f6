/*
 * Puts the numbers of a connection into words and builds messages from them. Find searches the
 * small tables, and Field sets a label before the word and a space after it. A number without a
 * word is shown in hex by Field but left out by StatusDetail. Nothing here keeps state.
 */
#include "net/tls/platform/SspiTexts.h"

#include <cstdio>
#include <span>

namespace {

// The number is a mask of bits in kEnabledProtocols and an exact value in the other tables. Only
// the hashes fill in bits.
struct Word {
    std::uint32_t number;
    const char* text;
    int bits = 0;
};

// Either bit of a pair is enough to show its word. The texts bring their own trailing space, since
// DescribeProtocols adds none.
constexpr Word kEnabledProtocols[] = {{0xC00, "TLS1.2 "}, {0x300, "TLS1.1 "}, {0xC0, "TLS1.0 "},
                                      {0x30, "SSL3.0 "},  {0x0C, "SSL2.0 "},  {0xC0000000, "UNI "},
                                      {0x03, "PCT1 "}};

// Of these, only what libssl can agree on.
constexpr Word kProtocols[] = {{0x10, "SSL3"},    {0x20, "SSL3"},    {0x40, "TLS1"},
                               {0x80, "TLS1"},    {0x100, "TLS1.1"}, {0x200, "TLS1.1"},
                               {0x400, "TLS1.2"}, {0x800, "TLS1.2"}};
// Both AES sizes share one word; the size appears in the separate strength field.
constexpr Word kCiphers[] = {{platform::algorithm::kTripleDes, "Triple DES"},
                             {platform::algorithm::kAes128, "AES"},
                             {platform::algorithm::kAes256, "AES"},
                             {platform::algorithm::kRc4, "RC4"}};
constexpr Word kHashes[] = {{platform::algorithm::kMd5, "MD5", 128},
                            {platform::algorithm::kSha1, "SHA", 160},
                            {platform::algorithm::kSha256, "SHA256", 256},
                            {platform::algorithm::kSha384, "SHA384", 384}};
// "RSA" stands there whatever has signed the exchange: hosts may compare the text.
constexpr Word kExchanges[] = {{platform::algorithm::kRsaExchange, "RSA"},
                               {platform::algorithm::kDhEphemeral, "DH Ephemeral"},
                               {platform::algorithm::kEcdhEphemeral, "ECDH Ephemeral RSA"}};

constexpr Word kStatuses[] = {
    {platform::kSecurityOutOfMemory, "out of memory"},
    {platform::kUnusableOwnKey, "our key or certificate is unusable"},
    {platform::kIllegalMessage, "a refusal, or an answer that is not TLS"},
    {platform::kBadRecord, "a damaged record"},
    {platform::kNothingInCommon, "no version, cipher suite or algorithm in common"}};

// A miss returns the number with a null text, so that Field can still show it, and with 0 bits.
Word Find(std::span<const Word> words, std::uint32_t number) {
    for (const Word& word : words) {
        if (word.number == number) {
            return word;
        }
    }
    return {number, nullptr};
}

// A protocol bit of 0x1000, which has no row, comes out as "Protocol: 0x1000 ".
std::string Field(const char* label, const Word& word) {
    return label + (word.text == nullptr ? StatusText(word.number) : word.text) + " ";
}

std::string Field(const char* label, int bits) {
    return label + std::to_string(bits) + " ";
}

}  // namespace

std::string StatusText(std::uint32_t status) {
    // "0x", eight digits and the terminator need 11 bytes at most.
    char text[16];
    std::snprintf(text, sizeof text, "0x%x", status);
    return text;
}

// Can be appended without a test: with neither words nor reason it is empty. A bad record without
// a reason gives " (a damaged record)", and the colon appears only between two parts.
std::string StatusDetail(std::uint32_t status, std::string_view reason) {
    const char* const words = Find(kStatuses, status).text;
    std::string text(words == nullptr ? "" : words);
    text.append(text.empty() || reason.empty() ? "" : ": ").append(reason);
    return text.empty() ? text : " (" + text + ")";
}

std::string DescribeProtocols(std::uint32_t protocolMask) {
    std::string text = "Enabling TLS versions: ";
    // Words follow the order of the table: a mask of 0xA00 gives "TLS1.2 TLS1.1 " after the
    // heading.
    for (const Word& word : kEnabledProtocols) {
        text += (protocolMask & word.number) != 0 ? word.text : "";
    }
    return text;
}

std::string DescribeConnection(const platform::ConnectionInfo& info) {
    // Looked up once for two fields, the name and the strength. An unknown hash shows its number
    // and a strength of 0.
    const Word hash = Find(kHashes, info.algorithms.hash);
    return "Negotiated SSL parameters: " + Field("Protocol: ", Find(kProtocols, info.protocolBit)) +
           Field("Cipher: ", Find(kCiphers, info.algorithms.cipher)) +
           Field("Cipher strength: ", info.algorithms.cipherBits) + Field("Hash: ", hash) +
           Field("Hash strength: ", hash.bits) +
           Field("Key exchange: ", Find(kExchanges, info.algorithms.exchange)) +
           Field("Key exchange strength: ", info.exchangeBits);
}
