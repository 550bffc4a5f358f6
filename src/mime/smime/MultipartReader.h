// Gives the parts of a multipart body one after the other, each as a stream with its headers that
// ends at its delimiter. It starts in the preamble. 447 when the body ends inside a part.
#pragma once

#include "mime/DelimiterScanner.h"
#include "mime/smime/streams/FilterInputStream.h"

class MultipartReader : public FilterInputStream {
public:
    // The source is borrowed.
    MultipartReader(FilterInputStream& source, std::string_view boundary)
        : body_(source), scanner_(boundary) {}

    // Drops the rest of this part. 447 when no other follows.
    [[nodiscard]] int NextPart();

private:
    int Fill() override;

    FilterInputStream& body_;
    DelimiterScanner scanner_;
    bool isClosed_ = false;
};
