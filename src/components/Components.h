// The components of the library, in alphabetical order.
#pragma once

#include <span>

#include "component/ComponentType.h"

std::span<const ComponentType* const> Components();
