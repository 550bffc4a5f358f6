// libssl's context for one role, one identity and one state of the settings. It never changes, so
// connections share it for as long as it matches.
#pragma once

#include <memory>
#include <string>

#include "net/TlsChannel.h"
#include "net/tls/TlsIdentity.h"
#include "platform/security/secure_channel.h"
#include "runtime/TlsSettings.h"

inline constexpr Failure kNoSecurityLibrary{270, "The security library could not be loaded"};
inline constexpr Failure kSecurityLibraryEnded{
    270, "The security library has shut down, since the process is ending."};
inline constexpr Failure kCredentialsRefused{273, "Could not acquire security credentials: error "};

struct SspiCredentials;
using SspiCredentialsPtr = std::shared_ptr<const SspiCredentials>;

struct SspiCredentials {
    // All that they are made from.
    struct Parameters {
        Parameters(TlsRole ownRole, const TlsSettings& settings, TlsIdentityPtr ownIdentity);
        bool operator==(const Parameters&) const = default;

        TlsRole role;
        TlsIdentityPtr identity;
        std::uint32_t protocolMask;
        int cipherStrength;
        std::string algorithms;
        bool allowsRenegotiation;
        bool authenticatesClients;
    };

    Parameters parameters;
    std::shared_ptr<const platform::SecureCredentials> handle = {};
};

// 270 or 273, with the error text and, if it has given one, libssl's reason.
[[nodiscard]] int AcquireCredentials(const SspiCredentials::Parameters& parameters,
                                     SspiCredentialsPtr& out, std::string& errorText,
                                     std::string& reason);
