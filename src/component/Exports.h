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

// Makes it the last error, which needs no memory.
void ReportOutOfMemory(ComponentInstance& instance);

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
        ReportOutOfMemory(*instance);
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

#define EXPORT_COMPONENT(component, table)                                                         \
    static_assert(std::string_view((table).name) == #component && TablesAreInOrder(table));        \
    extern "C" {                                                                                   \
    QUORVELEDI_COMPONENT(component)                                                                \
    int QuorvelEDI_##component##_StaticInit(void*) {                                               \
        if ((table).load != nullptr) {                                                             \
            (table).load();                                                                        \
        }                                                                                          \
        return 0;                                                                                  \
    }                                                                                              \
    int QuorvelEDI_##component##_StaticDestroy() {                                                 \
        if ((table).unload != nullptr) {                                                           \
            (table).unload();                                                                      \
        }                                                                                          \
        return 0;                                                                                  \
    }                                                                                              \
    void* QuorvelEDI_##component##_Create(QuorvelEDI_Callback callback, void* callbackParameter,   \
                                          void*, int flags) {                                      \
        return frame::Create(table, callback, callbackParameter, flags);                           \
    }                                                                                              \
    int QuorvelEDI_##component##_Destroy(void* instance) {                                         \
        return frame::Destroy(instance);                                                           \
    }                                                                                              \
    void* QuorvelEDI_##component##_Get(void* instance, int property, int index, int* length,       \
                                       int64_t* value) {                                           \
        return frame::OnInstance<void*>(instance, nullptr, nullptr, [&](ComponentInstance& self) { \
            return self.Get(property, index, length, value);                                       \
        });                                                                                        \
    }                                                                                              \
    int QuorvelEDI_##component##_Set(void* instance, int property, int index, const void* value,   \
                                     int length) {                                                 \
        return frame::CodeOf(instance, [&](ComponentInstance& self) {                              \
            return self.Set(property, index, value, length);                                       \
        });                                                                                        \
    }                                                                                              \
    int QuorvelEDI_##component##_Do(void* instance, int method, int argumentCount,                 \
                                    void* arguments[], int lengths[], void*) {                     \
        return frame::CodeOf(instance, [&](ComponentInstance& self) {                              \
            return self.Do(method, argumentCount, arguments, lengths);                             \
        });                                                                                        \
    }                                                                                              \
    int QuorvelEDI_##component##_CheckIndex(void* instance, int property, int index) {             \
        return frame::CodeOf(                                                                      \
            instance, [&](ComponentInstance& self) { return self.CheckIndex(property, index); });  \
    }                                                                                              \
    const char* QuorvelEDI_##component##_GetLastError(void* instance) {                            \
        return frame::OnInstance<const char*>(                                                     \
            instance, nullptr, nullptr,                                                            \
            [](ComponentInstance& self) { return self.Engine().ErrorTextForHost(); });             \
    }                                                                                              \
    int QuorvelEDI_##component##_GetLastErrorCode(void* instance) {                                \
        return frame::CodeOf(                                                                      \
            instance, [](ComponentInstance& self) { return self.Engine().LastErrorCode(); });      \
    }                                                                                              \
    const char* QuorvelEDI_##component##_GetEventError(void* instance) {                           \
        return frame::OnInstance<const char*>(                                                     \
            instance, nullptr, nullptr,                                                            \
            [](ComponentInstance& self) { return self.Engine().EventErrorText(); });               \
    }                                                                                              \
    int QuorvelEDI_##component##_GetEventErrorCode(void* instance) {                               \
        return frame::CodeOf(                                                                      \
            instance, [](ComponentInstance& self) { return self.Engine().EventErrorCode(); });     \
    }                                                                                              \
    int QuorvelEDI_##component##_SetLastErrorAndCode(void* instance, int code, const char* text) { \
        return frame::CodeOf(instance, [&](ComponentInstance& self) {                              \
            return self.ReportFailure(code, ViewOf(text));                                         \
        });                                                                                        \
    }                                                                                              \
    int QuorvelEDI_##component##_SetEventErrorAndCode(void* instance, int code,                    \
                                                      const char* text) {                          \
        return frame::CodeOf(instance, [&](ComponentInstance& self) {                              \
            return self.Engine().SetEventError(code, ViewOf(text));                                \
        });                                                                                        \
    }                                                                                              \
    }
