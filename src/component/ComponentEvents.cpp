// How the engine's events reach the host. EDI parsing raises them by the million: with 8-bit texts
// nothing is allocated here, and only the entries in use are written.
#include <algorithm>
#include <list>
#include <string_view>
#include <vector>

#include "component/ComponentInstance.h"

namespace {

// Engines raise texts with their length, or as a pointer alone.
std::string_view TextOf(const EventArgument& argument) {
    return argument.Length() == 0
               ? std::string_view(argument.Text())
               : std::string_view(argument.Text(), static_cast<std::size_t>(argument.Length()));
}

int ToldLength(const EventArgument& argument) {
    const int length = argument.Length();
    return length != 0 && HoldsNul(argument.Text(), length) ? length : 0;
}

}  // namespace

// The arrays that one event hands to the host, and the conversions they point to.
struct ComponentInstance::EventFrame {
    static constexpr std::size_t kMaxParameters = std::size(EventType{}.parameters);

    void* slots[kMaxParameters + 1];
    int lengths[kMaxParameters + 1];
    EventString* records[kMaxParameters];  // of the texts that the host may replace
    std::list<EventString> texts;

    EventString& Lend(std::string_view text, std::uint32_t codePage) {
        EventString& record = texts.emplace_back(codePage);
        record.AttachAnsi(text);
        return record;
    }
};

void ComponentInstance::FillSlot(EventFrame& frame, std::size_t position, EventParameterKind kind,
                                 EventArgument& argument) const {
    void*& slot = frame.slots[position];
    frame.lengths[position] = 0;
    switch (kind) {
        case EventParameterKind::Text:
            slot = const_cast<char*>(argument.Text());
            frame.lengths[position] = ToldLength(argument);
            if (wideEvents_) {
                EventString& record = frame.Lend(TextOf(argument), engine_->GetCodePage());
                slot = const_cast<char16_t*>(record.GetWide());
                frame.lengths[position] = ToldLength(argument) == 0 ? 0 : record.WideLength();
            }
            break;
        case EventParameterKind::Bytes:
        case EventParameterKind::BytesInOut:
            slot = const_cast<char*>(argument.Text());
            frame.lengths[position] = argument.Length();
            break;
        case EventParameterKind::TextInOut:
            frame.records[position] = &frame.Lend(argument.Text(), engine_->GetCodePage());
            slot = frame.records[position];
            break;
        case EventParameterKind::Int64:
            slot = &argument.Number();
            break;
        default:
            slot = QUORVELEDI_INT(argument.Number());
            break;
    }
}

// Takes what the handler has changed.
void ComponentInstance::ReadSlots(EventFrame& frame, const EventType& type,
                                  std::span<EventArgument> arguments) {
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        switch (type.parameters[i].kind) {
            case EventParameterKind::IntegerInOut:
            case EventParameterKind::BooleanInOut:
                arguments[i].StoreNumber(QUORVELEDI_TO_INT(frame.slots[i]));
                break;
            case EventParameterKind::TextInOut:
                (void)arguments[i].StoreText(ViewOf(frame.records[i]->GetAnsi()));
                break;
            case EventParameterKind::BytesInOut: {
                const int length = frame.slots[i] == nullptr ? 0 : std::max(frame.lengths[i], 0);
                (void)arguments[i].StoreText(
                    {static_cast<const char*>(frame.slots[i]), static_cast<std::size_t>(length)});
                break;
            }
            default:
                break;
        }
    }
}

// The running call has met a failure, and may return it or get over it.
int ComponentInstance::CallHandlerAmidFailure(int event, int count, EventFrame& frame) {
    const ObjectBase::HandlerScope scope(*engine_);
    return callback_(callbackParameter_, event, count, frame.slots, frame.lengths);
}

int ComponentInstance::OnEvent(const EventType& type, std::span<EventArgument> arguments) {
    const auto found = std::ranges::find(type_.events, &type);
    if (callback_ == nullptr || found == type_.events.end()) {
        return 0;
    }
    EventFrame frame;
    const std::size_t count = std::min(arguments.size(), EventFrame::kMaxParameters);
    bool isPlain = true;
    for (std::size_t i = 0; i < count; ++i) {
        if (type.parameters[i].kind == EventParameterKind::Text && !wideEvents_) {
            frame.slots[i] = const_cast<char*>(arguments[i].Text());
            frame.lengths[i] = ToldLength(arguments[i]);
        } else {
            FillSlot(frame, i, type.parameters[i].kind, arguments[i]);
            isPlain = false;
        }
    }
    frame.slots[count] = nullptr;
    frame.lengths[count] = 0;

    const int index = static_cast<int>(found - type_.events.begin()) + 1;
    const int code = *engine_->LastErrorText() == '\0'
                         ? callback_(callbackParameter_, index, static_cast<int>(count),
                                     frame.slots, frame.lengths)
                         : CallHandlerAmidFailure(index, static_cast<int>(count), frame);
    if (reportDepth_ > depth_) {  // it is not that of a handler further out
        reportDepth_ = 0;
        engine_->PutErrorText(std::move(report_));
    }

    if (!isPlain) {
        ReadSlots(frame, type, arguments.first(count));
    }
    const bool unhandled = code != 0 && *engine_->EventErrorText() == 0;
    return unhandled ? ReportHandlerError(type, arguments, code) : code;
}

// A handler failed and left no event error of its own: the frame stores one, and raises the
// component's Error event with it. What else that event tells, such as the connection, comes from
// the failed event.
int ComponentInstance::ReportHandlerError(const EventType& failed,
                                          std::span<EventArgument> arguments, int code) {
    ByteString text;
    (void)text.Format("An unhandled error occurred in the %s event handler", failed.name);
    engine_->SetEventError(code, text.View());
    const auto found = std::ranges::find(type_.events, std::string_view("Error"), &EventType::name);
    if (found == type_.events.end() || *found == &failed) {
        return code;
    }
    std::vector<EventArgument> list;
    for (int i = 0; i < (*found)->ParameterCount(); ++i) {
        const std::string_view name((*found)->parameters[i].name);
        const auto* same =
            std::ranges::find(failed.parameters, name, [](const EventParameter& own) {
                return own.name == nullptr ? std::string_view() : own.name;
            });
        const auto position = static_cast<std::size_t>(same - failed.parameters);
        if (name == "ErrorCode") {
            list.emplace_back(code);
        } else if (name == "Description") {
            list.emplace_back(text);
        } else {
            list.push_back(position < arguments.size() ? arguments[position]
                                                       : EventArgument(kEmptyText));
        }
    }
    OnEvent(**found, list);
    return code;
}
