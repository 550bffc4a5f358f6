// The list of the library's components. Each is defined in its own file, beside its exports, and
// declared here; scripts/describe then brings it into the header and the reference pages.
//
//     extern const ComponentType kX12Reader;
#include "component/Components.h"

std::span<const ComponentType* const> Components() {
    return {};
}
