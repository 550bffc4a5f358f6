// The list of the library's components. Each is defined in its own file, beside its exports, and
// declared here; scripts/describe then brings it into the header and the reference pages.
#include "component/Components.h"

extern const ComponentType kEDIFACTReader;
extern const ComponentType kHL7Reader;
extern const ComponentType kTRADACOMSReader;
extern const ComponentType kVDAReader;
extern const ComponentType kX12Reader;

std::span<const ComponentType* const> Components() {
    static constexpr const ComponentType* kComponents[] = {
        &kEDIFACTReader, &kHL7Reader, &kTRADACOMSReader, &kVDAReader, &kX12Reader,
    };
    return kComponents;
}
