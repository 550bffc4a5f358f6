// Load and unload of the library: each component's own start-up, in alphabetical order, and its
// clean-up in the same order.
#include "component/Components.h"

namespace {

__attribute__((constructor)) void LoadLibrary() {
    for (const ComponentType* component : Components()) {
        if (component->load != nullptr) {
            component->load();
        }
    }
}

__attribute__((destructor)) void UnloadLibrary() {
    for (const ComponentType* component : Components()) {
        if (component->unload != nullptr) {
            component->unload();
        }
    }
}

}  // namespace
