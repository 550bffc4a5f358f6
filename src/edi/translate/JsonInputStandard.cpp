#include "edi/translate/JsonInputStandard.h"

JsonInputStandard::JsonInputStandard() : EdiFormStandard(kTable) {}

JsonInputStandard::~JsonInputStandard() = default;

int JsonInputStandard::RenderSegment(const EdiSegment&, ByteString&) {
    return 0;
}

int JsonInputStandard::RenderLoopStart(std::string_view, ByteString&) {
    return 0;
}

int JsonInputStandard::RenderLoopEnd(std::string_view, ByteString&) {
    return 0;
}
