// The XML form of EDI (id 2): see EdiFormStandard.
#pragma once

#include "edi/translate/EdiFormStandard.h"

class XmlInputStandard final : public EdiFormStandard {
public:
    XmlInputStandard();
    ~XmlInputStandard() override;

    int RenderSegment(const EdiSegment& segment, ByteString& out) override;
    int RenderLoopStart(std::string_view name, ByteString& out) override;
    int RenderLoopEnd(std::string_view name, ByteString& out) override;

private:
    static constexpr StandardTable kTable = FormTable(StandardId::XmlInput);
};
