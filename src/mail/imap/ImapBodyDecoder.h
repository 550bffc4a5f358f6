// Turns the pieces of one fetched body into the bytes that are stored.
#pragma once

#include <memory>

#include "mail/imap/Base64End.h"
#include "mime/TransferEncoding.h"
#include "runtime/codec/Codec.h"
#include "runtime/codec/Codecs.h"
#include "runtime/codec/Iso2022Jp.h"

class ImapBodyDecoder {
public:
    // Other encodings than base64, quoted-printable and uuencode pass. What is wrongly called
    // base64 fails, for little would be left of it. `fromJis`: ISO-2022-JP to Shift-JIS. `isRange`:
    // the host has asked for some bytes of the body, which may end anywhere.
    ImapBodyDecoder(TransferEncoding encoding, bool fromJis, bool isRange)
        : codec_(encoding == TransferEncoding::Base64            ? MakeBase64Decoder(false, true)
                 : encoding == TransferEncoding::QuotedPrintable ? MakeQuotedPrintableDecoder(true)
                 : encoding == TransferEncoding::UuEncode ? MakeUuDecoder(false, nullptr, nullptr)
                                                          : nullptr),
          isBase64_(encoding == TransferEncoding::Base64),
          fromJis_(fromJis),
          isRange_(isRange) {}

    // Replaces the bytes by what they give, which is valid until the next call.
    [[nodiscard]] int Decode(std::string_view& bytes, bool last) {
        if (isBase64_ && !base64End_.IsData(bytes)) {
            bytes = {};
        }
        if (codec_ != nullptr) {
            decoded_.Recycle();
            RETURN_IF_ERROR(codec_->Update(bytes, last && !isRange_, decoded_));
            if (last && isRange_) {
                const int code = codec_->Update({}, true, decoded_);
                RETURN_IF_ERROR(code == kCodecBadBase64 ? 0 : code);
            }
            bytes = decoded_.View();
        }
        return fromJis_ ? ConvertWholeLines(bytes, last) : 0;
    }

private:
    // Every line starts in ASCII, while a piece may start anywhere.
    int ConvertWholeLines(std::string_view& bytes, bool last) {
        const std::size_t whole = last ? bytes.size() : bytes.rfind('\n') + 1;
        converted_.Recycle();
        if (whole > 0 || last) {
            RETURN_IF_ERROR(unconverted_.Append(bytes.substr(0, whole)));
            RETURN_IF_ERROR(Iso2022JpToShiftJis(converted_, unconverted_.View()));
            unconverted_.Recycle();
        }
        RETURN_IF_ERROR(unconverted_.Append(bytes.substr(whole)));
        bytes = converted_.View();
        return 0;
    }

    std::unique_ptr<Codec> codec_;
    bool isBase64_;
    Base64End base64End_;
    bool fromJis_;
    bool isRange_;
    ByteString decoded_;
    ByteString unconverted_;
    ByteString converted_;
};
