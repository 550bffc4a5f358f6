#include "component/ComponentInstance.h"

#include <algorithm>
#include <string>

#include "platform/system.h"
#include "platform/text.h"

namespace {

constexpr char kVersion[] = "QUORVELEDI_VERSION_20_0_7350";
constexpr int kIndexOutOfRange = 280;
constexpr Failure kNotImplemented{702, "This functionality is not yet implemented."};

void* ToSlot(const void* pointer) {
    return const_cast<void*>(pointer);
}
void* ToSlot(std::int64_t number) {
    return reinterpret_cast<void*>(number);
}
std::int64_t NumberIn(const void* slot) {
    return reinterpret_cast<std::intptr_t>(slot);
}

}  // namespace

ComponentInstance::ComponentInstance(const ComponentType& type, QuorvelEDI_Callback callback,
                                     void* callbackParameter, int flags)
    : type_(type),
      callback_(callback),
      callbackParameter_(callbackParameter),
      wideEvents_((flags & QUORVELEDI_UTF16) != 0),
      engine_(type.create()) {
    engine_->SetSink(this);
}

ComponentInstance::~ComponentInstance() {
    // The closing streams call the host, whose handler may still use the instance, or destroy it
    // once more.
    ++depth_;
    destroyed_ = true;
    DetachCallbackStreams();
    engine_->SetSink(nullptr);
}

void ComponentInstance::Leave(ComponentInstance* instance) {
    if (--instance->depth_ == 0 && instance->destroyed_) {
        delete instance;
    }
}

void ComponentInstance::Destroy(ComponentInstance* instance) {
    if (instance->depth_ == 0) {
        delete instance;
        return;
    }
    if (instance->destroyed_) {
        return;
    }
    instance->destroyed_ = true;
    instance->DetachCallbackStreams();
    instance->callback_ = nullptr;
    instance->engine_->SetWaitFlag(false);
}

void ComponentInstance::DetachCallbackStreams() {
    for (auto& [method, attached] : streams_) {
        if (attached.callback.has_value()) {
            attached.callback->Detach();
        }
    }
}

ComponentInstance::TextForm ComponentInstance::DecodeId(int& id) {
    if (id > QUORVELEDI_BYTES_AS_WIDE) {
        id -= QUORVELEDI_BYTES_AS_WIDE;
        return TextForm::BytesAsWide;
    }
    if (id > QUORVELEDI_WIDE) {
        id -= QUORVELEDI_WIDE;
        return TextForm::Wide;
    }
    return TextForm::Plain;
}

const PropertyRow* ComponentInstance::FindProperty(int id) const {
    const auto row = std::ranges::find(type_.properties, id, &PropertyRow::id);
    return row == type_.properties.end() ? nullptr : &*row;
}

bool ComponentInstance::IndexIsValid(const PropertyRow& row, int index) {
    if (row.range == nullptr || (index >= 0 && index < row.range->count(*engine_))) {
        return true;
    }
    engine_->SetErrorText(row.range->message);
    return false;
}

// --- Properties ---

void* ComponentInstance::Get(int propertyId, int index, int* length, std::int64_t* value) {
    const TextForm form = DecodeId(propertyId);
    if (propertyId == QUORVELEDI_PROPERTY_VERSION) {
        return ToSlot(kVersion);
    }
    if (propertyId == QUORVELEDI_PROPERTY_CODE_PAGE) {
        return ToSlot(std::int64_t{static_cast<std::int32_t>(engine_->GetCodePage())});
    }
    engine_->SetLastErrorCode(0);
    const PropertyRow* row = FindProperty(propertyId);
    if (row == nullptr) {
        return nullptr;
    }
    Value result;
    if (!IndexIsValid(*row, index)) {
        engine_->SetLastErrorCode(kBadArgument);
        result.text = kEmptyText;
    } else if (const int code = row->get(*engine_, index, result); code != 0) {
        if (length != nullptr) {
            *length = code;
        }
        return nullptr;
    }
    switch (row->kind) {
        case ValueKind::Text:
            return GetText(*row, form, result);
        case ValueKind::Bytes:
            return GetBytes(*row, form, result, length);
        case ValueKind::Int64:
            if (value != nullptr) {
                *value = result.number;
            }
            return nullptr;
        default:
            return ToSlot(result.number);
    }
}

void* ComponentInstance::GetText(const PropertyRow& row, TextForm form, const Value& value) {
    if (form != TextForm::Wide) {
        return ToSlot(value.text);
    }
    return ToSlot(ConvertToWide(value.text, engine_->GetCodePage(), wideProperties_[row.id]));
}

void* ComponentInstance::GetBytes(const PropertyRow& row, TextForm form, const Value& value,
                                  int* length) {
    std::int64_t count = value.length;
    void* result = ToSlot(value.text);
    if (form == TextForm::BytesAsWide) {
        const std::string_view bytes(value.text, static_cast<std::size_t>(value.length));
        const char16_t* wide =
            ConvertToWide(bytes, engine_->GetCodePage(), wideProperties_[row.id]);
        // The bytes may hold NULs, so the units are counted by their buffer.
        count = wide == nullptr || wide == kEmptyWideText
                    ? 0
                    : static_cast<std::int64_t>(
                          platform::ToUtf16(engine_->GetCodePage(), bytes, nullptr, 0));
        result = ToSlot(wide);
    }
    if (length != nullptr) {
        *length = static_cast<int>(count);
    }
    return result;
}

int ComponentInstance::Set(int propertyId, int index, const void* value, int length) {
    const TextForm form = DecodeId(propertyId);
    const PropertyRow* row = FindProperty(propertyId);
    if (row == nullptr || row->set == nullptr) {
        return -1;
    }
    if (!IndexIsValid(*row, index)) {
        return FinishCall(kBadArgument);
    }
    ByteString converted;
    Value loaded;
    if (const int code = LoadPropertyValue(*row, form, value, length, converted, loaded)) {
        return FinishCall(code);
    }
    return FinishCall(row->set(*engine_, index, loaded));
}

int ComponentInstance::LoadPropertyValue(const PropertyRow& row, TextForm form, const void* slot,
                                         int length, ByteString& converted, Value& value) {
    switch (row.kind) {
        case ValueKind::Text:
            if (form == TextForm::Wide) {
                return NarrowText(slot, false, converted, value);
            }
            value.text = slot == nullptr ? kEmptyText : static_cast<const char*>(slot);
            return 0;
        case ValueKind::Bytes:
            if (form == TextForm::BytesAsWide) {
                return NarrowText(slot, true, converted, value);
            }
            value.text = slot == nullptr ? kEmptyText : static_cast<const char*>(slot);
            value.length = slot == nullptr ? 0 : std::max(length, 0);
            return 0;
        case ValueKind::Int64:
            value.number = slot == nullptr ? 0 : *static_cast<const std::int64_t*>(slot);
            return 0;
        default:
            // Hosts that declare the slot as an int may leave its upper half undefined.
            value.number = static_cast<std::int32_t>(NumberIn(slot));
            return 0;
    }
}

// Brings a UTF-16 text of the host into the instance's code page.
int ComponentInstance::NarrowText(const void* wide, bool asBytes, ByteString& out,
                                  Value& value) const {
    value.text = kEmptyText;
    const std::u16string_view text(wide == nullptr ? kEmptyWideText
                                                   : static_cast<const char16_t*>(wide));
    if (text.empty()) {
        return 0;
    }
    if (out.AssignFromWideN(text.data(), static_cast<std::int64_t>(text.size()),
                            engine_->GetCodePage()) != 0) {
        const std::uint32_t error = platform::LastError();
        return error == 0 ? kOutOfMemory.code : static_cast<int>(error);
    }
    value.text = out.Data();
    value.length = asBytes ? out.Length() : 0;
    return 0;
}

int ComponentInstance::CheckIndex(int propertyId, int index) {
    DecodeId(propertyId);
    const PropertyRow* row = FindProperty(propertyId);
    return row == nullptr || IndexIsValid(*row, index) ? 0 : kIndexOutOfRange;
}

// --- Methods ---

int ComponentInstance::Do(int methodId, int argumentCount, void* arguments[], int lengths[]) {
    const bool wide = methodId > QUORVELEDI_WIDE;
    if (wide) {
        methodId -= QUORVELEDI_WIDE;
    }
    if (methodId == QUORVELEDI_METHOD_TO_UTF16) {
        return ConvertForHost(argumentCount, arguments, lengths);
    }
    const auto row = std::ranges::find(type_.methods, methodId, &MethodRow::id);
    if (row == type_.methods.end()) {
        return FinishCall(0);
    }
    if (row->call == nullptr) {
        return FinishCall(engine_->ReportFailure(kNotImplemented));
    }
    return FinishCall(CallMethod(*row, wide, argumentCount, arguments, lengths));
}

int ComponentInstance::CallMethod(const MethodRow& row, bool wide, int argumentCount,
                                  void* arguments[], int lengths[]) {
    Value values[kMaxArguments];
    ByteString converted[kMaxArguments];
    for (int i = 0; i < row.argumentCount; ++i) {
        const MethodArgument& argument = row.arguments[i];
        Value& value = values[i];
        value.text = kEmptyText;
        if (argument.isResult || arguments == nullptr || i >= argumentCount) {
            continue;
        }
        void* slot = arguments[i];
        if (argument.kind == ValueKind::Text && wide) {
            RETURN_IF_ERROR(NarrowText(slot, false, converted[i], value));
        } else if (argument.kind == ValueKind::Text || argument.kind == ValueKind::Bytes) {
            value.text = slot == nullptr ? kEmptyText : static_cast<const char*>(slot);
            value.length = slot == nullptr || lengths == nullptr ? 0 : std::max(lengths[i], 0);
        } else if (argument.kind == ValueKind::Int64) {
            value.number = slot == nullptr ? 0 : *static_cast<const std::int64_t*>(slot);
        } else if (argument.kind == ValueKind::Stream) {
            value.stream = AttachStream(row.id, slot);
        } else {
            value.number = static_cast<std::int32_t>(NumberIn(slot));
        }
    }
    const int code = row.call(*engine_, values);
    for (int i = 0; i < row.argumentCount && arguments != nullptr; ++i) {
        if (row.arguments[i].isResult) {
            const int stored = StoreMethodResult(row, i, wide, values[i], arguments, lengths);
            if (code == 0 && stored != 0) {
                return stored;
            }
        }
    }
    return code;
}

int ComponentInstance::StoreMethodResult(const MethodRow& row, int position, bool wide,
                                         const Value& value, void* arguments[], int lengths[]) {
    void*& slot = arguments[position];
    switch (row.arguments[position].kind) {
        case ValueKind::Text: {
            if (!wide) {
                slot = ToSlot(value.text);
                return 0;
            }
            const int key = row.id * kMaxArguments + position;
            EventString& text = methodTexts_.try_emplace(key, engine_->GetCodePage()).first->second;
            text.AttachAnsi(value.text);
            slot = ToSlot(text.GetWide());
            return static_cast<int>(text.Error());
        }
        case ValueKind::Bytes:
            slot = ToSlot(value.text);
            if (lengths != nullptr) {
                lengths[position] = static_cast<int>(value.length);
            }
            return 0;
        case ValueKind::Int64:
            if (slot != nullptr) {
                *static_cast<std::int64_t*>(slot) = value.number;
            }
            return 0;
        default:
            slot = ToSlot(value.number);
            return 0;
    }
}

// Method 2003: 8-bit text to UTF-16 into a buffer of the host, or only the size it needs.
int ComponentInstance::ConvertForHost(int argumentCount, void* arguments[], int lengths[]) const {
    if (argumentCount != 2 || arguments == nullptr || lengths == nullptr) {
        return -1;
    }
    const std::string_view text(static_cast<const char*>(arguments[0]),
                                static_cast<std::size_t>(std::max(lengths[0], 0)));
    const std::uint32_t codePage = engine_->GetCodePage();
    const bool measureOnly = lengths[1] < 1;
    const std::size_t units =
        measureOnly ? platform::ToUtf16(codePage, text, nullptr, 0)
                    : platform::ToUtf16(codePage, text, static_cast<char16_t*>(arguments[1]),
                                        static_cast<std::size_t>(lengths[1]));
    arguments[2] = ToSlot(static_cast<std::int64_t>(units));
    return measureOnly || units > 0 ? 0 : static_cast<int>(platform::LastError());
}

// The slot holds 0 for no stream, 1 for one that the callback serves, or an object of the host.
HostStream* ComponentInstance::AttachStream(int methodId, void* slot) {
    AttachedStreams& attached = streams_[methodId];
    if (NumberIn(slot) == 0) {
        return nullptr;
    }
    if (NumberIn(slot) == 1) {
        if (!attached.callback.has_value()) {
            attached.callback.emplace(callbackParameter_, callback_, methodId);
        }
        return &*attached.callback;
    }
    return &attached.object.emplace(static_cast<QuorvelEDI_HostStream*>(slot));
}

int ComponentInstance::FinishCall(int code) {
    engine_->FillErrorText(code);
    engine_->SetLastErrorCode(code);
    return code;
}

// --- Events ---

int ComponentInstance::EventIndex(const EventType& type) const {
    const auto found = std::ranges::find(type_.events, &type);
    return found == type_.events.end() ? 0 : static_cast<int>(found - type_.events.begin()) + 1;
}

// The arrays that one event hands to the host, and the conversions they point to.
struct ComponentInstance::EventFrame {
    static constexpr int kMaxParameters = std::size(EventType{}.parameters);

    void* slots[kMaxParameters + 1] = {};
    int lengths[kMaxParameters + 1] = {};

    // One for each text that had to be converted or may be replaced.
    std::unique_ptr<EventString> texts[kMaxParameters];

    EventString& KeepText(std::size_t position, const char* text, std::uint32_t codePage) {
        texts[position] = std::make_unique<EventString>(codePage);
        texts[position]->AttachAnsi(text);
        return *texts[position];
    }
};

int ComponentInstance::OnEvent(const EventType& type, std::span<EventArgument> arguments) {
    const int index = EventIndex(type);
    if (callback_ == nullptr || index == 0) {
        return 0;
    }
    const std::uint32_t codePage = engine_->GetCodePage();
    EventFrame frame;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        EventArgument& argument = arguments[i];
        switch (type.parameters[i].kind) {
            case EventParameterKind::Text:
                frame.slots[i] =
                    wideEvents_ ? ToSlot(frame.KeepText(i, argument.Text(), codePage).GetWide())
                                : ToSlot(argument.Text());
                break;
            case EventParameterKind::Bytes:
                frame.slots[i] = ToSlot(argument.Text());
                frame.lengths[i] = argument.Length();
                break;
            case EventParameterKind::Int64:
                frame.slots[i] = &argument.Number();
                break;
            case EventParameterKind::TextInOut:
                frame.slots[i] = &frame.KeepText(i, argument.Text(), codePage);
                break;
            default:
                frame.slots[i] = ToSlot(argument.Number());
                break;
        }
    }
    const int code = callback_(callbackParameter_, index, static_cast<int>(arguments.size()),
                               frame.slots, frame.lengths);
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const EventParameterKind kind = type.parameters[i].kind;
        if (kind == EventParameterKind::IntegerInOut || kind == EventParameterKind::BooleanInOut) {
            arguments[i].StoreNumber(static_cast<std::int32_t>(NumberIn(frame.slots[i])));
        } else if (kind == EventParameterKind::TextInOut) {
            (void)arguments[i].StoreText(frame.texts[i]->GetAnsi());
        }
    }
    return code != 0 && *engine_->EventErrorText() == 0 ? ReportHandlerError(type, code) : code;
}

int ComponentInstance::ReportHandlerError(const EventType& type, int code) {
    ByteString text;
    (void)text.Format("An unhandled error occurred in the %s event handler", type.name);
    engine_->SetEventError(code, text.View());
    if (&type != &kErrorEvent) {
        engine_->RaiseEvent(kErrorEvent, code, text);
    }
    return code;
}
