// Any bytes as a message for Bob, also inside sound encryption and compression. The seeds sign one
// order, so nothing else may verify.
#include "fuzz/Require.h"
#include "mime/smime/EntityHeaders.h"
#include "mime/smime/MessageProtection.h"
#include "mime/smime/SmimeDecodeChain.h"
#include "mime/smime/TestParties.h"

namespace {

// Each bit of choices turns on one setting, and the bits 16 and 32 are left to WrapAndRead.
void Read(std::string_view headers, std::string_view body, std::size_t choices) {
    SmimeDecodeChain chain;
    chain.autoDetect = true;
    chain.acceptAnyHashAlgorithm = (choices & 1) != 0;
    chain.normalizeMic = (choices & 2) != 0;
    chain.unsignedMicAlgorithm = MicAlgorithm::Md5;
    Require(chain.decryptionCerts.Add(Party("bob")) == 0);
    // Without these certificates a signature can at most be checked against one that came with the
    // message, so the check of the content below does not apply.
    if ((choices & 4) != 0) {
        Require((chain.signerCerts.Add(Party("alice")) | chain.signerCerts.Add(Party("curve"))) ==
                0);
    }
    // The body comes in steps of 7 bytes or in one, which moves the places where a boundary or a
    // DER length is split.
    SteppedStream stream(body, (choices & 8) != 0 ? 7 : INT32_MAX);
    const int code = chain.Process(headers, stream);
    const SmimeDecodeResult& result = chain.Result();
    // A failure must leave neither output nor a claim that something was verified.
    Require(code == 0 || (chain.Output().IsEmpty() && !result.verified));
    // A message can bring its own certificate and sign anything with it. Only a signature by a
    // supplied signer is tied to the order of the seeds.
    if (result.verified && result.signerCertWasSupplied) {
        Require(result.outputHeaders.Equals("Content-Type: application/edi-x12\r\n"));
        Require(chain.Output().Equals("ST*850*0001~SE*2*0001~"));
    }
}

// Choices of 48 encrypt and compress, 16 only encrypts, 32 only compresses, and with neither bit
// the message is read as it is.
void WrapAndRead(std::string_view headers, std::string_view body, std::size_t choices) {
    const ProtectionLayers layers{.encrypt = (choices & 16) != 0, .compress = (choices & 32) != 0};
    if (!layers.encrypt && !layers.compress) {
        return Read(headers, body, choices);
    }
    MessageProtection protection;
    std::unique_ptr<InputStream> output;
    ByteString wrapped;
    Require((protection.SetEncryptionAlgorithm("aes") |
             protection.recipientCerts.Add(Party("bob"))) == 0);
    Require(protection.ProtectMessage(std::make_unique<SteppedStream>(body), layers, headers,
                                      output) == 0);
    Require(AppendStreamToString(*output, wrapped) == 0);
    // The original headers are now inside the protection, so the outer body is read with the
    // headers made for it.
    Read(protection.EntityHeaders().View(), wrapped.View(), choices);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    // The choices come from a hash, so no byte of the input is set aside for them and the message
    // starts at the first one.
    const std::size_t choices = std::hash<std::string_view>()(input);
    if (const HeaderBlock block = SplitHeaders(input); block.length > 0) {
        WrapAndRead(block.lines, input.substr(block.length), choices);
        return 0;
    }
    // Input without a header block is taken as a bare body and tried under each type.
    for (const char* type : {"signed-data", "enveloped-data", "compressed-data"}) {
        WrapAndRead(std::string("Content-Type: application/pkcs7-mime; smime-type=") + type, input,
                    choices);
    }
    return 0;
}
