// Takes the report of a receipt out of its layers. It may be compressed there, so it has a limit.
#pragma once

#include "as2/ReceiptRecord.h"
#include "mime/smime/SmimeDecodeChain.h"

struct ReportSink final : SmimeContentSink {
    int OnHeaders(std::string_view lines) override { return headers.Assign(lines); }
    int OnContent(std::string_view block) override {
        isTooLarge = std::ssize(block) > kMostReceiptBytes - body.Length();
        return isTooLarge ? kBadReceiptFormat.code : body.Append(block);
    }

    ByteString headers, body;
    bool isTooLarge = false;
};
