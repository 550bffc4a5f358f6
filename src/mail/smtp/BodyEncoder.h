// Encodes a body that is kept in its wire form, with doubled full stops, as it passes.
#pragma once

#include <memory>
#include <optional>

#include "mime/TransferEncoding.h"
#include "runtime/codec/Codecs.h"

class BodyEncoder {
public:
    static constexpr int kLineLength = 76;

    explicit BodyEncoder(std::optional<TransferEncoding> encoding)
        : codec_(encoding == TransferEncoding::Base64 ? MakeBase64Encoder(false, kLineLength)
                 : encoding == TransferEncoding::QuotedPrintable ? MakeQuotedPrintableEncoder()
                                                                 : nullptr) {}

    // Else the body goes as it is.
    bool IsNeeded() const { return codec_ != nullptr; }

    // The result has full stops that are not doubled yet, and is valid until the next call.
    [[nodiscard]] int Encode(std::string_view piece, bool last, std::string_view& encoded) {
        plain_.Recycle();
        encoded_.Recycle();
        for (std::string_view rest = piece; !rest.empty();) {
            rest.remove_prefix(atLineStart_ && rest.front() == '.' ? 1 : 0);
            const std::string_view line =
                rest.substr(0, std::min(rest.find('\n'), rest.size()) + 1);
            RETURN_IF_ERROR(plain_.Append(line));
            rest.remove_prefix(line.size());
            atLineStart_ = line.ends_with('\n');
        }
        RETURN_IF_ERROR(codec_->Update(plain_.View(), last, encoded_));
        encoded = encoded_.View();
        return 0;
    }

private:
    std::unique_ptr<Codec> codec_;
    bool atLineStart_ = true;
    ByteString plain_;
    ByteString encoded_;
};
