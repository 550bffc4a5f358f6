#include "mime/CramMd5.h"

#include <iterator>

#include "crypto/symmetric/hash/HmacObject.h"
#include "runtime/SecretString.h"

int CramMd5Response(std::string_view challenge, std::string_view user, std::string_view password,
                    ByteString& response) {
    ByteString decoded;
    RETURN_IF_ERROR(decoded.Assign(challenge));
    RETURN_IF_ERROR(decoded.Base64DecodeInPlace(false));
    HmacObject hmac;
    hmac.Init(FindHashAlgorithmId("MD5"), password.data(), std::ssize(password));
    SecretString mac;
    RETURN_IF_ERROR(hmac.Compute(decoded.Data(), decoded.Length(), mac));
    SecretString text;
    RETURN_IF_ERROR(text.AppendAll({user, " "}));
    RETURN_IF_ERROR(text.AppendHexLower(mac.Data(), mac.Length()));
    response.Recycle();
    return response.AppendBase64(text.Data(), text.Length());
}
