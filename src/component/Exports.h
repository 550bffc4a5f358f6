// Emits the exported functions of a component: one line each, compiled into the shared library.
//
//     EXPORT_COMPONENT(X12Reader, kX12Reader)
#pragma once

#include <new>
#include <utility>

#include "component/ComponentInstance.h"
#include "component/ComponentType.h"
#include "quorveledi.h"

namespace frame {

// Runs a call on an instance. Nothing may throw into the host: memory that runs out becomes the
// call's own way to say so.
template <class Result, class Call>
Result OnInstance(void* handle, Result withoutInstance, Result withoutMemory, Call call) {
    if (handle == nullptr) {
        return withoutInstance;
    }
    auto* instance = static_cast<ComponentInstance*>(handle);
    struct Scope {
        ComponentInstance* instance;
        explicit Scope(ComponentInstance* entered) : instance(entered) {
            ComponentInstance::Enter(instance);
        }
        ~Scope() { ComponentInstance::Leave(instance); }
    } scope(instance);
    try {
        return call(*instance);
    } catch (const std::bad_alloc&) {
        return withoutMemory;
    }
}

template <class Call>
int CodeOf(void* handle, Call call) {
    return OnInstance<int>(handle, kOutOfMemory.code, kOutOfMemory.code, call);
}

void* Create(const ComponentType& type, QuorvelEDI_Callback callback, void* callbackParameter,
             int flags);
int Destroy(void* instance);

}  // namespace frame

#define EXPORT_COMPONENT(name, type)                                                               \
    static_assert(std::string_view((type).name) == #name && TablesAreInOrder(type));               \
    extern "C" {                                                                                   \
    QUORVELEDI_COMPONENT(name)                                                                     \
    int QuorvelEDI_##name##_StaticInit(void*) {                                                    \
        if ((type).load != nullptr) {                                                              \
            (type).load();                                                                         \
        }                                                                                          \
        return 0;                                                                                  \
    }                                                                                              \
    int QuorvelEDI_##name##_StaticDestroy() {                                                      \
        if ((type).unload != nullptr) {                                                            \
            (type).unload();                                                                       \
        }                                                                                          \
        return 0;                                                                                  \
    }                                                                                              \
    void* QuorvelEDI_##name##_Create(QuorvelEDI_Callback callback, void* callbackParameter, void*, \
                                     int flags) {                                                  \
        return frame::Create(type, callback, callbackParameter, flags);                            \
    }                                                                                              \
    int QuorvelEDI_##name##_Destroy(void* instance) {                                              \
        return frame::Destroy(instance);                                                           \
    }                                                                                              \
    void* QuorvelEDI_##name##_Get(void* instance, int property, int index, int* length,            \
                                  int64_t* value) {                                                \
        return frame::OnInstance<void*>(instance, nullptr, nullptr, [&](ComponentInstance& self) { \
            return self.Get(property, index, length, value);                                       \
        });                                                                                        \
    }                                                                                              \
    int QuorvelEDI_##name##_Set(void* instance, int property, int index, const void* value,        \
                                int length) {                                                      \
        return frame::CodeOf(instance, [&](ComponentInstance& self) {                              \
            return self.Set(property, index, value, length);                                       \
        });                                                                                        \
    }                                                                                              \
    int QuorvelEDI_##name##_Do(void* instance, int method, int argumentCount, void* arguments[],   \
                               int lengths[], void*) {                                             \
        return frame::CodeOf(instance, [&](ComponentInstance& self) {                              \
            return self.Do(method, argumentCount, arguments, lengths);                             \
        });                                                                                        \
    }                                                                                              \
    int QuorvelEDI_##name##_CheckIndex(void* instance, int property, int index) {                  \
        return frame::CodeOf(                                                                      \
            instance, [&](ComponentInstance& self) { return self.CheckIndex(property, index); });  \
    }                                                                                              \
    const char* QuorvelEDI_##name##_GetLastError(void* instance) {                                 \
        return frame::OnInstance<const char*>(                                                     \
            instance, nullptr, nullptr,                                                            \
            [](ComponentInstance& self) { return self.Engine().LastErrorText(); });                \
    }                                                                                              \
    int QuorvelEDI_##name##_GetLastErrorCode(void* instance) {                                     \
        return frame::CodeOf(                                                                      \
            instance, [](ComponentInstance& self) { return self.Engine().LastErrorCode(); });      \
    }                                                                                              \
    const char* QuorvelEDI_##name##_GetEventError(void* instance) {                                \
        return frame::OnInstance<const char*>(                                                     \
            instance, nullptr, nullptr,                                                            \
            [](ComponentInstance& self) { return self.Engine().EventErrorText(); });               \
    }                                                                                              \
    int QuorvelEDI_##name##_GetEventErrorCode(void* instance) {                                    \
        return frame::CodeOf(                                                                      \
            instance, [](ComponentInstance& self) { return self.Engine().EventErrorCode(); });     \
    }                                                                                              \
    int QuorvelEDI_##name##_SetLastErrorAndCode(void* instance, int code, const char* text) {      \
        return frame::CodeOf(instance, [&](ComponentInstance& self) {                              \
            return self.Engine().ReportFailure(code, ViewOf(text));                                \
        });                                                                                        \
    }                                                                                              \
    int QuorvelEDI_##name##_SetEventErrorAndCode(void* instance, int code, const char* text) {     \
        return frame::CodeOf(instance, [&](ComponentInstance& self) {                              \
            return self.Engine().SetEventError(code, ViewOf(text));                                \
        });                                                                                        \
    }                                                                                              \
    }
