// The compression functions of MD4 (RFC 1320), MD5 (RFC 1321) and RIPEMD-160 (ISO/IEC 10118-3).
#pragma once

#include <cstddef>
#include <cstdint>

void Md4Blocks(std::uint32_t* state, const std::uint8_t* data, std::size_t count);
void Md5Blocks(std::uint32_t* state, const std::uint8_t* data, std::size_t count);
void Ripemd160Blocks(std::uint32_t* state, const std::uint8_t* data, std::size_t count);
