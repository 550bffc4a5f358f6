#include "auth/Sasl.h"

#include "auth/AuthText.h"

int SaslPlainResponse(std::string_view user, std::string_view password,
                      std::string_view authorizationId, ByteString& output) {
    constexpr std::string_view kZero("\0", 1);
    return EncodeBase64Line({authorizationId, kZero, user, kZero, password}, output);
}

int SaslXoauth2Response(std::string_view user, std::string_view token, ByteString& output) {
    const std::string_view scheme = token.find("Bearer ") == token.npos ? "Bearer " : "";
    return EncodeBase64Line({"user=", user, "\1", "auth=", scheme, token, "\1\1"}, output);
}
