#pragma once

#include <functional>
#include <string_view>

// Takes output block by block. A result other than 0 ends the work and becomes its result.
using ByteSink = std::function<int(std::string_view block)>;
