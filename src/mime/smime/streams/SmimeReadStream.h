// Gives the content of a CompressedData. 609 for data that is damaged or cut off.
#pragma once

#include "mime/compress/ZlibCodec.h"
#include "mime/smime/streams/BerInputStream.h"

class SmimeReadStream : public FilterInputStream {
public:
    // The source is borrowed.
    explicit SmimeReadStream(FilterInputStream& source) : reader_(source) {}

    // One layer cannot give more than 1,032 times its size, but two multiply. So the inner one is
    // held to about that, measured by what the bottom stage has read; beyond it, 609.
    void LimitBy(const FilterInputStream& message) { message_ = &message; }

private:
    int Fill() override;
    int ReadHeader();
    int InflateStep();

    BerInputStream reader_;
    ZlibCodec codec_;
    bool started_ = false;
    const FilterInputStream* message_ = nullptr;
    std::int64_t inflatedBytes_ = 0;
};
