// Sound EDI input of any size for the benchmarks: orders and laboratory results as partners send
// them. The X12 orders fit the schema tests/data/edi/schemas/850.sef.
#pragma once

#include <cstddef>
#include <string>

std::string MakeX12(std::size_t size);
std::string MakeEdifact(std::size_t size);
std::string MakeHl7(std::size_t size);
