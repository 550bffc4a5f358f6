// The JSON form of EDI (id 6): see EdiFormStandard.
#pragma once

#include "edi/translate/EdiFormStandard.h"

class JsonInputStandard final : public EdiFormStandard {
public:
    JsonInputStandard();
    ~JsonInputStandard() override;

    int RenderSegment(const EdiSegment& segment, ByteString& out) override;
    int RenderLoopStart(std::string_view name, ByteString& out) override;
    int RenderLoopEnd(std::string_view name, ByteString& out) override;

private:
    static constexpr StandardTable kTable = FormTable(StandardId::JsonInput);
};
