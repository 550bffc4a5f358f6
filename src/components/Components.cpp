#include "component/Components.h"

std::span<const ComponentType* const> Components() {
    return {};
}
