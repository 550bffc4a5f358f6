#include "component/Exports.h"

void frame::ReportOutOfMemory(ComponentInstance& instance) {
    instance.Engine().ReportFailure(kOutOfMemory);
    instance.Engine().HandOverErrorText();
}

void* frame::Create(const ComponentType& type, QuorvelEDI_Callback callback,
                    void* callbackParameter, int flags) {
    const InstanceCount isCounted;
    if (InstanceCount::IsClosed()) {
        return nullptr;  // the process ends, and this thread has only just come
    }
    try {
        return new ComponentInstance(type, callback, callbackParameter, flags);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

int frame::Destroy(void* instance) {
    if (instance != nullptr) {
        ComponentInstance::Destroy(static_cast<ComponentInstance*>(instance));
    }
    return 0;
}
