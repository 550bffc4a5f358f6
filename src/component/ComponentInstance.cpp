#include "component/ComponentInstance.h"

#include <algorithm>
#include <list>
#include <string_view>
#include <utility>

#include "platform/network/event_loop.h"
#include "platform/system.h"
#include "platform/text/text.h"

namespace {

constexpr char kVersion[] = "QUORVELEDI_VERSION_20_0_7350";
constexpr int kIndexOutOfRange = 280;

void* ToSlot(const void* pointer) {
    return const_cast<void*>(pointer);
}
void* ToSlot(std::int64_t number) {
    return reinterpret_cast<void*>(number);
}
// Hosts that declare the slot as an int may leave its upper half undefined.
std::int32_t NumberIn(const void* slot) {
    return static_cast<std::int32_t>(reinterpret_cast<std::intptr_t>(slot));
}

bool IsNumber(ValueKind kind) {
    return kind != ValueKind::Text && kind != ValueKind::Bytes;
}

template <class Row>
const Row* FindRow(std::span<const Row> rows, int id) {
    const auto row = std::ranges::lower_bound(rows, id, {}, &Row::id);
    return row == rows.end() || row->id != id ? nullptr : &*row;
}

// Brings a UTF-16 text of the host into the code page of the record.
int NarrowText(const void* wide, EventString& record, Value& value) {
    record.AttachWide(wide == nullptr ? kEmptyWideText : static_cast<const char16_t*>(wide));
    const char* text = record.GetAnsi();
    value.text = text == nullptr ? kEmptyText : text;
    value.length = static_cast<std::int64_t>(std::string_view(value.text).size());
    return static_cast<int>(record.Error());
}

void LoadPlain(const void* slot, int length, Value& value) {
    value.text = slot == nullptr ? kEmptyText : static_cast<const char*>(slot);
    value.length = slot == nullptr ? 0 : std::max(length, 0);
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
    mailbox_ = engine_->SharedMailbox();
}

ComponentInstance::~ComponentInstance() {
    // The closing streams call the host, whose handler may still use the instance, or destroy it
    // once more.
    ++depth_;
    destroyed_ = true;
    for (auto& [method, stream] : callbackStreams_) {
        stream.Detach();
    }
    engine_->SetSink(nullptr);
}

void ComponentInstance::HoldMailbox() {
    mailbox_->Hold();
}

void ComponentInstance::LeaveAndRelease(ComponentInstance* instance) {
    platform::Mailbox* mailbox = instance->mailbox_.get();
    std::shared_ptr<platform::Mailbox> survivor;
    if (--instance->depth_ == 0 && instance->destroyed_) {
        survivor = instance->mailbox_;
        delete instance;
    }
    if (mailbox != nullptr) {
        mailbox->Release();
    }
}

void ComponentInstance::Destroy(ComponentInstance* instance) {
    const platform::CopyRemoval removal(instance->forkNumber_ != platform::ForkCount::Number());
    Enter(instance);
    if (!std::exchange(instance->destroyed_, true) && instance->depth_ > 1) {
        instance->callback_ = nullptr;
        for (auto& [method, stream] : instance->callbackStreams_) {
            stream.Detach();
        }
        instance->engine_->SetWaitFlag(false);
    }
    Leave(instance);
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

bool ComponentInstance::IndexIsValid(const PropertyRow& row, int index) const {
    return row.range == nullptr || row.range->contains(*engine_, index);
}

// --- Properties ---

// Hosts read texts and integers by the million, and most tables count from 1 without a gap.
void* ComponentInstance::Get(int propertyId, int index, int* length, std::int64_t* value) {
    const std::size_t place = static_cast<std::size_t>(propertyId) - 1;
    if (place >= type_.properties.size()) {
        return GetAny(propertyId, index, length, value);
    }
    const PropertyRow& row = type_.properties[place];
    if (row.id != propertyId || row.getSlot == nullptr || length != nullptr) {
        return GetAny(propertyId, index, length, value);
    }
    engine_->SetLastErrorCode(0);
    return IndexIsValid(row, index) ? row.getSlot(*engine_, index)
                                    : GetAny(propertyId, index, length, value);
}

void* ComponentInstance::GetAny(int propertyId, int index, int* length, std::int64_t* value) {
    const TextForm form = DecodeId(propertyId);
    if (propertyId == QUORVELEDI_PROPERTY_VERSION) {
        return ToSlot(kVersion);
    }
    if (propertyId == QUORVELEDI_PROPERTY_CODE_PAGE) {
        return ToSlot(std::int64_t{static_cast<std::int32_t>(engine_->GetCodePage())});
    }
    engine_->SetLastErrorCode(0);
    const PropertyRow* row = FindRow(type_.properties, propertyId);
    if (row == nullptr || row->get == nullptr) {
        return nullptr;
    }
    Value result;
    if (!IndexIsValid(*row, index)) {
        result.text = kEmptyText;
        if (row->range->checksNumbers || !IsNumber(row->kind)) {
            engine_->ReportFailure(row->range->code, row->range->MessageFor(*engine_));
            engine_->HandOverErrorText();
        }
    } else if (const int code = row->get(*engine_, index, result); code != 0) {
        if (length != nullptr) {
            *length = code;
        }
        return nullptr;
    }
    switch (row->kind) {
        case ValueKind::Text:
            return GetText(*row, form == TextForm::Wide, result, length);
        case ValueKind::Bytes:
            return GetText(*row, form == TextForm::BytesAsWide, result, length);
        case ValueKind::Int64:
            if (value != nullptr) {
                *value = result.number;
            }
            return nullptr;
        default:
            return ToSlot(result.number);
    }
}

void* ComponentInstance::GetText(const PropertyRow& row, bool wide, const Value& value,
                                 int* length) {
    const void* result = value.text;
    std::int64_t count = value.length;
    if (wide) {
        ByteString& converted = wideProperties_[row.id];
        result = ConvertToWide({value.text, static_cast<std::size_t>(value.length)},
                               engine_->GetCodePage(), converted);
        count = WideLength(converted);
    }
    if (length != nullptr) {
        const bool isTold = row.kind == ValueKind::Bytes || HoldsNul(value.text, value.length);
        *length = isTold ? static_cast<int>(count) : 0;
    }
    return ToSlot(result);
}

int ComponentInstance::Set(int propertyId, int index, const void* value, int length) {
    const TextForm form = DecodeId(propertyId);
    const PropertyRow* row = FindRow(type_.properties, propertyId);
    if (row == nullptr || row->set == nullptr) {
        return -1;
    }
    BeginCall();
    if (!IndexIsValid(*row, index)) {
        return FinishCall(
            engine_->ReportFailure(row->range->code, row->range->MessageFor(*engine_)));
    }
    EventString converted(engine_->GetCodePage());
    Value loaded;
    if (const int code = LoadPropertyValue(*row, form, value, length, converted, loaded)) {
        return FinishCall(code);
    }
    return FinishCall(row->set(*engine_, index, loaded));
}

int ComponentInstance::LoadPropertyValue(const PropertyRow& row, TextForm form, const void* slot,
                                         int length, EventString& converted, Value& value) const {
    switch (row.kind) {
        case ValueKind::Text:
        case ValueKind::Bytes:
            if (form == (row.kind == ValueKind::Text ? TextForm::Wide : TextForm::BytesAsWide)) {
                return NarrowText(slot, converted, value);
            }
            LoadPlain(slot, length, value);
            return 0;
        case ValueKind::Int64:
            value.number = slot == nullptr ? 0 : *static_cast<const std::int64_t*>(slot);
            return 0;
        default:
            value.number = NumberIn(slot);
            return 0;
    }
}

int ComponentInstance::CheckIndex(int propertyId, int index) {
    const PropertyRow* row = FindRow(type_.properties, propertyId);
    if (row == nullptr || IndexIsValid(*row, index)) {
        return 0;
    }
    engine_->SetErrorText(row->range->MessageFor(*engine_));
    engine_->HandOverErrorText();
    return kIndexOutOfRange;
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
    const MethodRow* row = FindRow(type_.methods, methodId);
    BeginCall();
    return FinishCall(row == nullptr ? 0
                                     : CallMethod(*row, wide, argumentCount, arguments, lengths));
}

int ComponentInstance::CallMethod(const MethodRow& row, bool wide, int argumentCount,
                                  void* arguments[], int lengths[]) {
    Value values[kMaxArguments];
    std::list<EventString> converted;
    for (int i = 0; i < row.argumentCount; ++i) {
        const MethodArgument& argument = row.arguments[i];
        Value& value = values[i];
        value.text = kEmptyText;
        if (argument.isResult || arguments == nullptr || i >= argumentCount) {
            continue;
        }
        void* slot = arguments[i];
        if (argument.kind == ValueKind::Text && wide) {
            RETURN_IF_ERROR(
                NarrowText(slot, converted.emplace_back(engine_->GetCodePage()), value));
        } else if (argument.kind == ValueKind::Text || argument.kind == ValueKind::Bytes) {
            LoadPlain(slot, lengths == nullptr ? 0 : lengths[i], value);
        } else if (argument.kind == ValueKind::Stream) {
            value.stream = AttachStream(row.id, slot);
        } else {
            value.number = NumberIn(slot);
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
            EventString& text = methodTexts_[key];
            text.Init(engine_->GetCodePage());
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
    Value input;
    LoadPlain(arguments[0], lengths[0], input);
    const std::string_view text(input.text, static_cast<std::size_t>(input.length));
    const bool measureOnly = lengths[1] < 1;
    const std::size_t units = platform::ToUtf16(
        engine_->GetCodePage(), text, measureOnly ? nullptr : static_cast<char16_t*>(arguments[1]),
        static_cast<std::size_t>(std::max(lengths[1], 0)));
    arguments[2] = ToSlot(static_cast<std::int64_t>(units));
    if (measureOnly || units > 0) {
        return 0;
    }
    return static_cast<int>(text.empty() ? platform::kInvalidParameter : platform::LastError());
}

// The slot holds 0 for no stream, 1 for one that the callback serves, or an object of the host.
HostStream* ComponentInstance::AttachStream(int methodId, void* slot) {
    if (slot == nullptr) {
        return nullptr;
    }
    if (slot == QUORVELEDI_INT(1)) {
        return &callbackStreams_.try_emplace(methodId, callbackParameter_, callback_, methodId)
                    .first->second;
    }
    return &hostObjects_.try_emplace(slot, static_cast<QuorvelEDI_HostStream*>(slot)).first->second;
}

int ComponentInstance::ReportFailure(int code, std::string_view text) {
    if (depth_ > 1) {
        reportDepth_ = !text.empty() && report_.Assign(text) == 0 ? depth_ : 0;
    }
    engine_->ReportFailure(code, text);
    engine_->HandOverErrorText();  // last, since the text may be the one that the host has
    return code;
}

// What came between two calls, as from a getter, is no text of the next one.
void ComponentInstance::BeginCall() {
    forkNumber_ = platform::ForkCount::Number();
    if (*engine_->LastErrorText() != '\0') {
        engine_->HandOverErrorText();
    }
}

int ComponentInstance::FinishCall(int code) {
    if (reportDepth_ > depth_) {  // by a stream's handler: no later event may take it
        reportDepth_ = 0;
    }
    if (code != 0) {
        engine_->FillErrorText(code);
        engine_->HandOverErrorText();
    } else if (*engine_->LastErrorText() != '\0') {
        engine_->SetErrorText("");
    }
    engine_->SetLastErrorCode(code);
    return code;
}
