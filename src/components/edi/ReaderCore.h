// The engine of a reader component: the reader with what hosts ask about the selected node and the
// elements of the current segment.
//
// The current segment is that of the selected node or, while no tree is built, that of the latest
// event. Positions outside it give empty texts and 0.
#pragma once

#include "edi/engine/reader/EdiReader.h"

class ReaderCore : public EdiReader {
public:
    const ByteString& GetStandardVersion() const { return Standard().GetVersion(); }

    // --- What may hold any bytes ---
    BinaryText GetFullSegment() const { return BinaryText(FullSegment()); }

    // --- The selected node ---
    int GetNodeChildCount() const;
    const char* GetNodeName();
    const char* GetNodeTag();
    int GetNodeType();
    int GetSegmentNumber();
    // Of the transaction that the node lies in.
    const ByteString& GetTransactionCode();

    // --- Elements of the current segment ---
    int GetElementCount() {
        const EdiSegment* segment = CurrentSegment();
        return segment == nullptr ? 0 : segment->ElementCount();
    }
    const char* GetElementName(int index);
    BinaryText GetElementValue(int index) {
        return index >= 0 && index < GetElementCount()
                   ? BinaryText(CurrentSegment()->ValueAt(index))
                   : BinaryText("");
    }
    const char* GetElementDataType(int index);
    const char* GetElementDescription(int index);
    const char* GetElementSchemaName(int index);
    int GetElementRepeatCount(int index);
    int GetElementRepeatIndex(int index);
    [[nodiscard]] int SetElementRepeatIndex(int index, int repetition);

    // --- The selected component of an element ---
    int GetComponentCount(int index);
    int GetComponentIndex(int index);
    [[nodiscard]] int SetComponentIndex(int index, int component);
    const char* GetComponentName(int index);
    BinaryText GetComponentValue(int index);
    const char* GetComponentDataType(int index);
    const char* GetComponentDescription(int index);
    const char* GetComponentSchemaName(int index);

private:
    // The segment that stands for the node while no tree is built.
    EdiSegment* StreamedSegment();
    EdiElement ElementAt(int index);
    EdiComponentValue ComponentAt(int index);

    ByteString transactionCode_;
};

// The five components differ only in the standard that they start with.
template <StandardId kStandard>
class StandardReader final : public ReaderCore {
public:
    StandardReader() { (void)SelectStandard(static_cast<int>(kStandard)); }
};
