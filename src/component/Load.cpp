// Load and unload of the library: each component's own start-up, in alphabetical order, and its
// clean-up in the same order; then the library's static objects.
#include <atomic>
#include <new>

#include "component/Components.h"
#include "component/InstanceCount.h"
#include "platform/forks.h"

namespace {

struct StaticObject {
    void (*destroy)(void*);
    void* object;
    StaticObject* before;
};
std::atomic<StaticObject*> lastObject{nullptr};
std::atomic<bool> processEnds{false};

void DestroyStaticObjects() {
    while (StaticObject* const last = lastObject.load()) {
        lastObject = last->before;
        last->destroy(last->object);
        delete last;
    }
}

}  // namespace

// The linker sends the registrations of static objects here (--wrap). When the process ends, other
// threads may still be inside the library, and hosts may release their instances later: then the
// objects stay, and only an unload destroys them.
extern "C" {
__attribute__((visibility("hidden"))) extern void* __dso_handle;
int __real___cxa_atexit(void (*destroy)(void*), void* object, void* library);

int __wrap___cxa_atexit(void (*destroy)(void*), void* object, void* /*library*/) {
    auto* const entry = new (std::nothrow) StaticObject{destroy, object, lastObject.load()};
    while (entry != nullptr && !lastObject.compare_exchange_weak(entry->before, entry)) {
    }
    // At the end of the process this runs before UnloadLibrary, if it was registered since main has
    // begun, as the latest object's was. At an unload it comes too late to count.
    return __real___cxa_atexit([](void*) { processEnds = true; }, nullptr, &__dso_handle);
}
}

namespace {

__attribute__((constructor)) void LoadLibrary() {
    platform::ForkCount::Begin();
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
    // Threads may also have come when the process was ending already.
    if (!processEnds && InstanceCount::Close()) {
        DestroyStaticObjects();
    }
}

}  // namespace
