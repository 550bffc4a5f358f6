#include "auth/AuthTokenProvider.h"
#include "net/SocketBase.h"

AuthTokenProvider& SocketBase::GetAuthProvider() {
    if (authProvider_ == nullptr) {
        authProvider_ = std::make_unique<AuthTokenProvider>();
        authProvider_->SetOwner(this);
    }
    authProvider_->useSystemSspi = Settings().useSystemSspi;
    authProvider_->extendedProtection = Settings().extendedProtection;
    return *authProvider_;
}

const char* SocketBase::GetAuthErrorText() {
    return GetAuthProvider().ErrorText();
}

const std::string& SocketBase::GetAuthTokenText() {
    return GetAuthProvider().TraceText();
}

int SocketBase::GssWrapBase64(ByteString& output, std::string_view data, bool noEncryption) {
    return GetAuthProvider().WrapBase64(output, data, noEncryption);
}

int SocketBase::GssUnwrapBase64(ByteString& output, std::string_view text, bool& noEncryption) {
    return GetAuthProvider().UnwrapBase64(output, text, noEncryption);
}

int SocketBase::GssSecurityLayerReply(ByteString& output, std::string_view challenge,
                                      std::string_view authorizationId) {
    return GetAuthProvider().SecurityLayerReply(output, challenge, authorizationId);
}
