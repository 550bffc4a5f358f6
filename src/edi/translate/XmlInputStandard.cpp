#include "edi/translate/XmlInputStandard.h"

XmlInputStandard::XmlInputStandard() : EdiFormStandard(kTable) {}

XmlInputStandard::~XmlInputStandard() = default;

int XmlInputStandard::RenderSegment(const EdiSegment&, ByteString&) {
    return 0;
}

int XmlInputStandard::RenderLoopStart(std::string_view, ByteString&) {
    return 0;
}

int XmlInputStandard::RenderLoopEnd(std::string_view, ByteString&) {
    return 0;
}
