// Readers of element n of a run of elements, counted from 0, for those who want one value and a
// copy of it. Whoever reads a whole structure takes a DerReader.
//
// All lengths must be definite. 446 when an element before the n-th is malformed or cut off, 447
// when the n-th is not there or not whole. Only DerReadUnsignedInteger minds the tag.
#pragma once

#include "pki/asn1/DerElement.h"

// Copies the content. The run may lie in `out`.
[[nodiscard]] int DerGetElement(std::string_view run, int n, ByteString& out,
                                std::uint8_t* tag = nullptr);
[[nodiscard]] int DerReadInteger(std::string_view run, int n, std::int32_t& value,
                                 std::uint8_t* tag = nullptr);
[[nodiscard]] int DerReadUInt32(std::string_view run, int n, std::uint32_t& value,
                                std::uint8_t* tag = nullptr);
[[nodiscard]] int DerReadInt64(std::string_view run, int n, std::int64_t& value,
                               std::uint8_t* tag = nullptr);
[[nodiscard]] int DerReadUnsignedInteger(std::string_view run, int n, ByteString& out);
// Dots at the very start of the run are passed over.
[[nodiscard]] int DerReadOidText(std::string_view run, int n, ByteString& text,
                                 std::uint8_t* tag = nullptr);
[[nodiscard]] int DerReadBitString(std::string_view run, int n, ByteString& out,
                                   std::int64_t* bitCount = nullptr);
[[nodiscard]] int DerReadBoolean(std::string_view run, int n, bool& value);

// Removes the header of the first element; what follows the element stays. 446 when malformed.
[[nodiscard]] int DerStripHeader(ByteString& bytes, std::uint8_t* tag = nullptr);

// Copy the content of the first element into a buffer and take the element off the run. `length`
// is the capacity of the buffer before the call, and the size of the content after it.
[[nodiscard]] int DerTakeString(std::string_view& run, void* buffer, std::size_t& length,
                                std::uint8_t* tag = nullptr);
[[nodiscard]] int DerTakeBitString(std::string_view& run, void* buffer, std::size_t& length,
                                   std::uint8_t* tag = nullptr);
