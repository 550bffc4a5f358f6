/*
 * Encrypts single blocks under keys of 8 and 15 bytes, compares them in hex and decrypts them
 * again. Both directions work in place, so each result depends on the cipher reading the block
 * before it overwrites it.
 */
#include "crypto/symmetric/block/Blowfish.h"

#include "crypto/VectorFile.h"

namespace {

TEST(BlowfishTest, GivesThePublishedBlocks) {
    static constexpr struct {
        // No key or plain text here may hold a zero byte, since a string_view made from a literal
        // ends there.
        std::string_view key, plain, encrypted;  // vectors of the cipher's author
    } kCases[] = {
        {"\x01\x23\x45\x67\x89\xab\xcd\xef", "\x11\x11\x11\x11\x11\x11\x11\x11",
         "61f9c3802281b096"},
        {"\xfe\xdc\xba\x98\x76\x54\x32\x10", "\x01\x23\x45\x67\x89\xab\xcd\xef",
         "0aceab0fc6a0a28d"},
        {"\xf0\xe1\xd2\xc3\xb4\xa5\x96\x87\x78\x69\x5a\x4b\x3c\x2d\x1e",
         "\xfe\xdc\xba\x98\x76\x54\x32\x10", "79d9373a714ca34f"},
    };
    for (const auto& c : kCases) {
        Blowfish cipher;
        cipher.SetKey(reinterpret_cast<const std::uint8_t*>(c.key.data()),
                      static_cast<int>(c.key.size()));
        std::string block(c.plain);
        auto* bytes = reinterpret_cast<std::uint8_t*>(block.data());
        cipher.EncryptBlock(bytes, bytes);
        EXPECT_EQ(ToHex(block), c.encrypted);
        cipher.DecryptBlock(bytes, bytes);
        EXPECT_EQ(block, c.plain);
    }
}

}  // namespace
