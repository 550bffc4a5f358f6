// The components of a library in alphabetical order. Each library defines its own list; the tests
// have one of their own.
#pragma once

#include <span>

#include "component/ComponentType.h"

std::span<const ComponentType* const> Components();
