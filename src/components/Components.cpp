// The list of the library's components. Each is defined in its own file, beside its exports, and
// declared here; scripts/describe then brings it into the header and the reference pages.
#include "component/Components.h"

// Collects the addresses of the component descriptions in one constant table and hands it out as a
// span. The load and the unload of the library both walk that table, so its order is the order of
// their steps. A new component needs a declaration here and an entry below; without the entry its
// own load and unload are not called.
extern const ComponentType kAS2ProfileMgr;
extern const ComponentType kAS2Receiver;
extern const ComponentType kAS2Sender;
extern const ComponentType kCertMgr;
extern const ComponentType kEDIFACTReader;
extern const ComponentType kEDIFACTTranslator;
extern const ComponentType kEDIFACTWriter;
extern const ComponentType kFTP;
extern const ComponentType kHL7Reader;
extern const ComponentType kHL7Translator;
extern const ComponentType kHL7Writer;
extern const ComponentType kHTMLMailer;
extern const ComponentType kIMAP;
extern const ComponentType kMLLPClient;
extern const ComponentType kMLLPServer;
extern const ComponentType kPOP;
extern const ComponentType kSFTP;
extern const ComponentType kSMTP;
extern const ComponentType kTRADACOMSReader;
extern const ComponentType kTRADACOMSTranslator;
extern const ComponentType kTRADACOMSWriter;
extern const ComponentType kVDAReader;
extern const ComponentType kVDATranslator;
extern const ComponentType kVDAWriter;
extern const ComponentType kX12Reader;
extern const ComponentType kX12Translator;
extern const ComponentType kX12Writer;

// The span points into a static array and stays valid after the return. The array is a
// compile-time constant, so the library's load function can walk it before ordinary static objects
// are constructed.
std::span<const ComponentType* const> Components() {
    static constexpr const ComponentType* kComponents[] = {
        &kAS2ProfileMgr,
        &kAS2Receiver,
        &kAS2Sender,
        &kCertMgr,
        &kEDIFACTReader,
        &kEDIFACTTranslator,
        &kEDIFACTWriter,
        &kFTP,
        &kHL7Reader,
        &kHL7Translator,
        &kHL7Writer,
        &kHTMLMailer,
        &kIMAP,
        &kMLLPClient,
        &kMLLPServer,
        &kPOP,
        &kSFTP,
        &kSMTP,
        &kTRADACOMSReader,
        &kTRADACOMSTranslator,
        &kTRADACOMSWriter,
        &kVDAReader,
        &kVDATranslator,
        &kVDAWriter,
        &kX12Reader,
        &kX12Translator,
        &kX12Writer,
    };
    // The span takes its length from the array, so a new entry needs no count to be changed.
    return kComponents;
}
