// Who the user is, and how the host wants that proved.
#pragma once

#include <cstdint>
#include <new>
#include <string>

#include "pki/certmgr/CertManager.h"
#include "runtime/SecretString.h"

struct SshLoginSettings {
    // Other values leave the choice to the server's list and to what is set here.
    enum class Mode : int { Password = 2, GssApi = 5, Custom = 6 };
    enum class AgentUse : std::uint32_t { Never, WithoutOwnKey, Only };
    enum class GssMechanisms : std::uint32_t { Both, Kerberos, Ntlm };
    static constexpr char kDefaultSignatureAlgorithms[] =
        "rsa-sha2-512,rsa-sha2-256,ssh-rsa,ssh-dss,ecdsa-sha2-nistp256,ecdsa-sha2-nistp384,"
        "ecdsa-sha2-nistp521,ssh-ed25519";

    std::string user;
    Mode mode = Mode::Password;
    std::string signedCertificate;
    std::string signatureAlgorithms = kDefaultSignatureAlgorithms;
    std::string passwordPrompt;
    std::string kerberosRealm;
    std::string kerberosSpn;
    AgentUse agentUse = AgentUse::Never;
    GssMechanisms gssMechanisms = GssMechanisms::Both;
    bool usesNone = true;
    bool triesMethodsOnce = true;
    bool allowsRejectedSignature = false;
};

struct SshCredentials : SshLoginSettings {
    SecretString password;
    CertManager key;

    // A store that is named without a subject, or could not be read, decides only a logon that has
    // nothing else: hosts leave one set, or turn to the password when their key fails.
    bool NeedsKeyOfStore() const {
        return password.IsEmpty() && agentUse == AgentUse::Never && mode != Mode::GssApi &&
               mode != Mode::Custom;
    }

    bool IsSameLoginAs(const SshCredentials& other) const {
        return user == other.user && mode == other.mode &&
               password.View() == other.password.View() &&
               key.GetSelectedKey() == other.key.GetSelectedKey();
    }

    // Shares the key.
    void CopyFrom(const SshCredentials& other) {
        static_cast<SshLoginSettings&>(*this) = other;
        if (password.Replace(other.password.View()) != 0 || key.CopySelectionFrom(other.key) != 0) {
            throw std::bad_alloc();
        }
    }
};
