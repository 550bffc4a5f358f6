// The way from a password, a keytab or a cached ticket to the token for one service: AS, perhaps
// once more with pre-authentication, then TGS. It takes and gives messages, and knows no socket.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "auth/kerberos/KerberosLog.h"
#include "auth/kerberos/KerberosReplies.h"
#include "auth/kerberos/KeytabFile.h"
#include "runtime/ObjectBase.h"

inline constexpr Failure kErrorResponse{1, "Error response"};

// What lasts from one exchange to the next. An exchange may change the names and the current type.
struct KerberosProfile {
    static std::vector<int> DefaultEncTypes() { return {EncType::kRc4Hmac, EncType::kAes128}; }
    // Only such a type may be chosen by what anybody can write: an error, or the open part of a
    // reply.
    bool Allows(int type) const { return std::ranges::find(encTypes, type) != encTypes.end(); }
    // "user@REALM", "REALM/user" or "DOMAIN\user"; a bare name empties the realm.
    void SetUser(std::string_view text);
    KerberosPrincipal Client() const { return {user, realm}; }
    std::string EncTypeNames() const;  // joined by ","

    std::string user, realm, service;
    SecretString password;
    KeytabFile keytab;  // counts while it has a file name
    ByteString cacheFile;
    std::vector<int> encTypes = DefaultEncTypes();
    std::int32_t kdcOptions = 0;  // 32 flags, which hosts read with a sign
    int currentEncType = EncType::kNone;
};

class KerberosExchange {
public:
    // All three are borrowed. Failures are reported to the owner.
    KerberosExchange(KerberosProfile& profile, ObjectBase& owner, KerberosLog& log)
        : profile_(profile), owner_(owner), log_(log) {}

    // After each of these Output is the next request, or the token when the exchange is complete.
    [[nodiscard]] int Start();
    [[nodiscard]] int ProcessReply(std::string_view reply, bool cameOverUdp);

    bool IsComplete() const { return state_ == State::Complete; }
    std::string_view Output() const { return output_.View(); }
    // The KDC has asked for the same request over TCP, where the exchange then stays.
    bool NeedsTcp() const { return needsTcp_; }

private:
    enum class State { AwaitsAsReply, AwaitsTgsReply, Complete };

    int LoadCredentialCache();
    KdcRequest NextRequest(std::uint32_t options);
    int BuildAsRequest(bool preauthenticate);
    int BuildTgsRequest();
    int ProcessMessage(std::string_view reply, bool cameOverUdp);
    int ProcessKrbError(std::string_view reply, bool cameOverUdp);
    int ProcessKdcReply(std::string_view reply);
    int DecryptReplyPart(std::string_view cipherText, ByteString& plain);
    int ParseEncReplyPart(std::string_view plain);

    // The client's key (KerberosExchangeKeys.cpp).
    int ProcessPaData(const PaData& entry);
    int ProcessEncTypeInfo(std::string_view der);
    int ProcessEncTypeInfo2(std::string_view der);
    const KerberosListEntry* SelectKeytabEntry(int type);
    int MakeClientKey(std::string_view parameters, KerberosKey& key);
    bool HasKeytab() const { return !profile_.keytab.FileName().empty(); }
    ByteString CurrentTypeName() const;  // in upper case

    // Gives a failure that brought no text that of its code.
    int Explain(int code);

    KerberosProfile& profile_;
    ObjectBase& owner_;
    KerberosLog& log_;
    State state_ = State::AwaitsAsReply;
    bool preauthenticated_ = false;
    bool needsTcp_ = false;
    std::int32_t nonce_ = 0;
    std::string salt_, keyParameters_;
    KerberosCredential credential_;  // the granting ticket, then the service's
    ByteString output_;
};
