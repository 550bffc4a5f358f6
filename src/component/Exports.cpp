#include "component/Exports.h"

void* frame::Create(const ComponentType& type, QuorvelEDI_Callback callback,
                    void* callbackParameter, int flags) {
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

namespace {

enum TextOperation { kReadText = 0, kLendText = 1, kCopyText = 2 };
enum TextEncoding { kAnsi = 1, kWide = 2 };

void* ReadOrWriteText(EventString& record, int operation, const void* text, int encoding) {
    const auto* ansi = static_cast<const char*>(text);
    const auto* wide = static_cast<const char16_t*>(text);
    switch (operation) {
        case kReadText:
            return const_cast<void*>(encoding == kAnsi ? static_cast<const void*>(record.GetAnsi())
                                                       : record.GetWide());
        case kLendText:
            encoding == kAnsi ? record.AttachAnsi(ansi) : record.AttachWide(wide);
            return nullptr;
        case kCopyText:
            encoding == kAnsi ? record.CopyAnsi(ansi) : record.CopyWide(wide);
            return nullptr;
        default:
            return nullptr;
    }
}

}  // namespace

extern "C" void* QuorvelEDI_EvtStr(void* record, int operation, const void* text, int encoding) {
    if (record == nullptr || (encoding != kAnsi && encoding != kWide)) {
        return nullptr;
    }
    try {
        return ReadOrWriteText(*static_cast<EventString*>(record), operation, text, encoding);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}
