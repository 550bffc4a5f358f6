// The general converter between a plain and an encoded form of some data, in 17 formats.
//
// Either side is a file when its name is set, else a string. Encoded files can be numbered part
// files: "?" in the name stand for the number. The caller fills the fields and calls Run.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "runtime/ObjectBase.h"
#include "runtime/codec/Codec.h"
#include "runtime/encoder/CodecStream.h"

enum class EncoderFormat {
    UuEncode,
    Base64,
    QuotedPrintable,
    Url,
    Iso2022Jp,
    Yenc,
    Md5,
    Sha1,
    Hex,
    XmlEntities,
    Hmac,
    Utf8,
    Utf7,
    Base32,
    Base64Url,
    Sha256,
    Punycode,
    Count,
};

// Makes a codec that gives the raw digest of its whole input, and the MAC when there is a key. The
// ids are those of the HMAC classes: 0 SHA-1, 1 MD5, 2 SHA-256, 3 SHA-224, 4 SHA-512, 7 SHA-384,
// 8 RIPEMD-160.
using DigestMaker = std::unique_ptr<Codec> (*)(int algorithm, const ByteString* hmacKey);

inline constexpr EventType kEncoderProgressEvent{"Progress",
                                                 {{"PercentDone", EventParameterKind::Integer}}};

// What Reset sets back to its defaults.
struct EncoderSettings {
    int format = 0;  // an EncoderFormat
    int progressStep = 1;
    bool overwrite = false;
    bool strictUuLines = true;
    // Of one part file, 0 for no limit. Encoding to memory clears it.
    std::uint32_t maxFileSize = 0;
    bool encodeHash = true;  // digests are written as hex text
    bool upperCaseHash = false;
    ByteString hmacKey;               // a text, or hex digits after "0x"
    ByteString hmacAlgorithm{"MD5"};  // a name, or name, separator and length in bits
    bool useModifiedUtf7 = false;
    bool base64LineBreak = true;
    bool useExtendedHexBase32 = false;
    bool requireBase64Chars = true;
    ByteString urlUnreservedChars{"*"};
    ByteString fileMode{"755"};  // in the first line of uuencoded text
};

class Encoder : public ObjectBase, public EncoderSettings {
public:
    static constexpr int kDecode = 1;
    static constexpr int kEncode = 2;

    // The hashes belong to a layer above, so who needs digests lends their maker: without one they
    // answer 702.
    explicit Encoder(DigestMaker digestMaker = nullptr) : digestMaker_(digestMaker) {}
    ~Encoder() override { hmacKey.Wipe(); }

    // Sets the defaults again; data and names stay.
    void Reset();
    // Other operations do nothing and return 0.
    [[nodiscard]] int Run(int operation);
    // The string that the last run filled.
    std::string_view GetOutput() const {
        return encodes_ ? encodedData.View() : decodedData.View();
    }
    const SettingTable& GetSettingTable() const override;

    void FireProgress(int percentage) { RaiseEvent(kEncoderProgressEvent, percentage); }
    void FireError(int code, const char* text) { RaiseEvent(kErrorEvent, code, text); }

    ByteString encodedData;
    ByteString decodedData;
    ByteString encodedFile;
    ByteString decodedFile;  // uudecoding adds the name from the text to one that ends in "/"
    // Written in and read from the first line of uuencoded text; yEnc decoding leaves the name of
    // its text here, too.
    ByteString fileName;

private:
    struct FormatRow;
    static const FormatRow kFormats[];

    int ConfigMaxFileSize(const ConfigSetting& request, ByteString& reply);
    int OpenInput(std::unique_ptr<CodecStream>& input);
    int OpenOutput(std::uint64_t inputSize, std::unique_ptr<CodecStream>& output);
    int Convert(Codec& codec, CodecStream& input);
    PartSplit GetSplit() const;
    // The number that the part lines of uuencoded files name; 0 for no part lines.
    int CountUuParts(std::uint64_t inputSize) const;
    // Null, with the failure reported, when the digest cannot be made.
    std::unique_ptr<Codec> MakeDigest(int algorithm);
    std::unique_ptr<Codec> MakeHmac();

    DigestMaker digestMaker_;
    bool encodes_ = false;
};
