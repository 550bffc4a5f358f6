// One authentication of the user (RFC 4252): a method for each round, until the server is content.
#pragma once

#include <functional>
#include <string>

#include "runtime/text/TextHelpers.h"
#include "ssh/SshTransport.h"
#include "ssh/auth/PageantClient.h"
#include "ssh/auth/SshCredentials.h"

class SspiGssContext;

class SshUserAuth {
public:
    // Failures go to the transport. A change of the password goes into the credentials.
    SshUserAuth(SshTransport& transport, SshCredentials& credentials, std::string_view service)
        : transport_(transport), credentials_(credentials), service_(service) {}

    [[nodiscard]] int Authenticate();

private:
    // Each leaves the server's verdict in `reply_`.
    struct Method {
        std::string_view name;
        std::string_view label;
        bool (SshUserAuth::*applies)();
        int (SshUserAuth::*run)();
        bool tried = false;
    };
    // Gives the blob of the signature over the data.
    using Signer = std::function<int(std::string_view data, std::string& signature)>;

    SshWriter Request(std::string_view method) const;
    // Sends, and waits for the verdict or for that message.
    int Ask(const SshWriter& message, std::uint8_t otherAnswer = ssh_message::kAuthFailure);
    bool ReplyIs(std::uint8_t type) const { return TypeOf(reply_) == type; }
    ByteReader ReplyFields() const { return ByteReader(std::string_view(reply_).substr(1)); }
    int RunRounds();
    int RunRound();
    int Run(Method& method);
    int Judge(std::string_view label);
    int Refuse(TextPieces why);

    bool HasPassword() { return !credentials_.password.IsEmpty(); }
    bool Always() { return true; }
    int RunCustom();
    int RunPassword();
    int ChangePassword();
    int RunKeyboardInteractive();
    int AnswerPrompts(SshWriter& answers);

    // SshUserAuthKeys.cpp
    // Of a store without a subject. Nobody has chosen it, so its failure leaves the other ways
    // open.
    int TakeFirstKey();
    bool FailedWithFirstKey(const Method& method, int code) const;
    bool HasKey();
    int RunPublicKey();
    const SshKeyAlgorithm* ChooseClientSignatureAlgorithm(const KeyMaterial& key,
                                                          bool hasCertificate) const;
    const SshKeyAlgorithm* ChooseByKind(const KeyMaterial& key) const;
    int OfferKey(std::string_view algorithm, std::string_view blob, const Signer& sign,
                 bool& wasSigned);
    int OfferOwnKey(std::string_view algorithm, std::string_view blob, const Signer& sign);
    int RunStoredKey(const CertStore& store);
    int RunTokenKey(const CertStore& store);
    int RunAgent();
    int TryAgentKeys();

    // SshUserAuthGss.cpp
    bool WantsGssApi() { return credentials_.mode == SshCredentials::Mode::GssApi; }
    int RunGssApi();
    int AcquireGssCredentials(SspiGssContext& context, bool isKerberos, std::string& target);
    int ExchangeGssTokens(SspiGssContext& context, std::string_view target, bool& isEstablished);
    int SendGssMic(SspiGssContext& context);

    SshTransport& transport_;
    SshCredentials& credentials_;
    const std::string service_;
    std::string reply_;
    std::string serverMethods_;
    PageantClient agent_;
    bool agentFailed_ = false;
    int firstKeyCode_ = 0;
    std::string firstKeyText_;
    bool hasAnswered_ = false;  // a prompt
    Method methods_[4] = {
        {"publickey", "Public key", &SshUserAuth::HasKey, &SshUserAuth::RunPublicKey},
        {"gssapi-with-mic", "GSS-API with MIC", &SshUserAuth::WantsGssApi, &SshUserAuth::RunGssApi},
        {"password", "Password", &SshUserAuth::HasPassword, &SshUserAuth::RunPassword},
        {"keyboard-interactive", "Keyboard-interactive", &SshUserAuth::Always,
         &SshUserAuth::RunKeyboardInteractive},
    };
};
