/*
 * Makes the credentials that connections share from a role, an identity and the settings.
 * Parameters copies the settings that matter; AcquireCredentials checks that the library can be
 * used, and AcquireHandle turns the parameters into a request for a handle. The finished object is
 * handed out only once the handle exists.
 */
#include "net/tls/platform/SspiCredentials.h"

#include "net/tls/platform/AlgorithmList.h"
#include "net/tls/platform/SspiTexts.h"
#include "pki/keyfiles/pkcs/Pkcs8.h"
#include "platform/security/credentials.h"

namespace {

platform::SecurityStatus AcquireHandle(SspiCredentials& credentials, std::string& reason) {
    const SspiCredentials::Parameters& parameters = credentials.parameters;
    const std::vector<platform::AlgorithmId> list = BuildAlgorithmList(parameters.algorithms);
    platform::CredentialsRequest request{
        .isServer = parameters.role == TlsRole::Server,
        .protocolMask = parameters.protocolMask,
        .allowsSuite =
            [&](const platform::SuiteAlgorithms& suite) {
                // Both tests must pass: with a cipherStrength of 128, a suite of 112 bits is
                // refused whatever the list says. The list is a local captured by reference, so
                // this must not be called after AcquireHandle returns.
                return suite.cipherBits >= parameters.cipherStrength && IsSuiteListed(list, suite);
            },
        .allowsRenegotiation = parameters.allowsRenegotiation,
        .asksForCertificate = parameters.authenticatesClients};
    // Declared out here because request.privateKey is only a view of it and must stay valid until
    // Acquire returns.
    SecretString key;
    // Without an identity, or with one marked as failed, the request carries neither chain nor
    // key.
    if (parameters.identity != nullptr && parameters.identity->failure == 0) {
        if (EncodePkcs8PrivateKey(parameters.identity->key, key, false) != 0) {
            return platform::kUnusableOwnKey;
        }
        request.chain = parameters.identity->chain;
        request.privateKey = key.View();
    }
    return platform::SecureCredentials::Acquire(request, credentials.handle, reason);
}

}  // namespace

// Client authentication is stored as false for a client, so that setting alone never makes two
// clients' parameters differ.
SspiCredentials::Parameters::Parameters(TlsRole ownRole, const TlsSettings& settings,
                                        TlsIdentityPtr ownIdentity)
    : role(ownRole),
      identity(std::move(ownIdentity)),
      protocolMask(settings.enabledProtocols),
      cipherStrength(settings.cipherStrength),
      algorithms(settings.enabledCipherSuites),
      allowsRenegotiation(settings.enableRenegotiation),
      authenticatesClients(ownRole == TlsRole::Server && settings.authenticateClients) {}

int AcquireCredentials(const SspiCredentials::Parameters& parameters, SspiCredentialsPtr& out,
                       std::string& errorText, std::string& reason) {
    if (!platform::HasTlsLibrary()) {
        errorText = kNoSecurityLibrary.text;
        return kNoSecurityLibrary.code;
    }
    if (platform::HasCryptoEnded()) {
        errorText = kSecurityLibraryEnded.text;
        return kSecurityLibraryEnded.code;
    }
    // The parameters are copied, so the shared object does not depend on the caller's. On failure,
    // out keeps its old value.
    SspiCredentials credentials{parameters};
    if (const platform::SecurityStatus status = AcquireHandle(credentials, reason); status != 0) {
        errorText =
            kCredentialsRefused.text + StatusText(status) + "." + StatusDetail(status, reason);
        return kCredentialsRefused.code;
    }
    out = std::make_shared<const SspiCredentials>(std::move(credentials));
    return 0;
}
