// One instance of a component as the host holds it: the generic frame around an engine.
//
// It decodes property and method ids, converts texts for UTF-16 hosts, keeps what the host still
// points to, delivers the engine's events to the callback, and turns results into the last error.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>

#include "component/ComponentType.h"
#include "component/EventString.h"
#include "component/HostStreams.h"
#include "component/InstanceCount.h"
#include "platform/forks.h"
#include "quorveledi.h"
#include "runtime/EventSink.h"
#include "runtime/ObjectBase.h"

class ComponentInstance final : public EventSink {
public:
    ComponentInstance(const ComponentType& type, QuorvelEDI_Callback callback,
                      void* callbackParameter, int flags);
    ~ComponentInstance();

    void* Get(int propertyId, int index, int* length, std::int64_t* value);
    int Set(int propertyId, int index, const void* value, int length);
    int Do(int methodId, int argumentCount, void* arguments[], int lengths[]);
    int CheckIndex(int propertyId, int index);
    // The host's own last error. From a handler, it is also the text of the running call.
    int ReportFailure(int code, std::string_view text);
    ObjectBase& Engine() { return *engine_; }

    int OnEvent(const EventType& type, std::span<EventArgument> arguments) override;
    void BeginDelivery() override { Enter(this); }
    void EndDelivery() override { Leave(this); }

    // Calls are counted, because a handler may destroy the instance that is calling it: the
    // instance then falls silent, and the outermost call deletes it on its return. A call holds
    // the engine's mailbox, if it has one: the thread that created it may be delivering to it.
    static void Enter(ComponentInstance* instance) {
        if (instance->mailbox_ != nullptr) {
            instance->HoldMailbox();
        }
        ++instance->depth_;
    }
    static void Leave(ComponentInstance* instance) {
        if (instance->mailbox_ == nullptr && !instance->destroyed_) {
            --instance->depth_;
        } else {
            LeaveAndRelease(instance);
        }
    }
    static void Destroy(ComponentInstance* instance);

private:
    enum class TextForm { Plain, Wide, BytesAsWide };
    struct EventFrame;

    void HoldMailbox();
    static void LeaveAndRelease(ComponentInstance* instance);
    static TextForm DecodeId(int& id);
    bool IndexIsValid(const PropertyRow& row, int index) const;
    [[gnu::noinline]] void* GetAny(int propertyId, int index, int* length, std::int64_t* value);
    void* GetText(const PropertyRow& row, bool wide, const Value& value, int* length);
    int LoadPropertyValue(const PropertyRow& row, TextForm form, const void* slot, int length,
                          EventString& converted, Value& value) const;

    int CallMethod(const MethodRow& row, bool wide, int argumentCount, void* arguments[],
                   int lengths[]);
    int StoreMethodResult(const MethodRow& row, int position, bool wide, const Value& value,
                          void* arguments[], int lengths[]);
    int ConvertForHost(int argumentCount, void* arguments[], int lengths[]) const;
    HostStream* AttachStream(int methodId, void* slot);
    void BeginCall();
    int FinishCall(int code);

    void FillSlot(EventFrame& frame, std::size_t position, EventParameterKind kind,
                  EventArgument& argument) const;
    static void ReadSlots(EventFrame& frame, const EventType& type,
                          std::span<EventArgument> arguments);
    int CallHandlerAmidFailure(int event, int count, EventFrame& frame);
    int ReportHandlerError(const EventType& failed, std::span<EventArgument> arguments, int code);

    const InstanceCount isCounted_;  // first, so last to go
    const ComponentType& type_;
    QuorvelEDI_Callback callback_;
    void* callbackParameter_;
    bool wideEvents_;
    bool destroyed_ = false;
    int depth_ = 0;
    int forkNumber_ = platform::ForkCount::Number();  // of the process that goes on with it
    int reportDepth_ = 0;                             // of the handler that has left a report
    ByteString report_;
    std::map<int, ByteString> wideProperties_;       // what the host reads, by property
    std::map<int, EventString> methodTexts_;         // and by method and argument
    std::map<int, CallbackStream> callbackStreams_;  // by the method that attaches them
    std::map<void*, HostObjectStream> hostObjects_;  // by the host's own object
    std::shared_ptr<platform::Mailbox> mailbox_;
    std::unique_ptr<ObjectBase> engine_;  // last, so first to go: it may still hold the streams
};
