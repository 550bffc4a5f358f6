// Sound EDI input of any size for the benchmarks: claims, orders and laboratory results as partners
// send them.
#pragma once

#include <cstddef>
#include <string>

std::string MakeX12(std::size_t size);
std::string MakeEdifact(std::size_t size);
std::string MakeHl7(std::size_t size);
