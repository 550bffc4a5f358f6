#include "auth/kerberos/KerberosExchange.h"

#include "auth/AuthText.h"
#include "auth/kerberos/CredentialCache.h"
#include "auth/kerberos/KdcErrors.h"
#include "pki/asn1/DerElement.h"
#include "platform/security/auth.h"
#include "runtime/PacketBuffer.h"
#include "runtime/codec/Escapes.h"

namespace {

constexpr Failure kInvalidUser{951, "Invalid username."};
constexpr Failure kKdcError{952, "Received KRB-ERROR response. Error Code: "};
constexpr char kUnreadableReply[] = "The KDC's reply cannot be read.";

}  // namespace

void KerberosProfile::SetUser(std::string_view text) {
    const AccountName name(text);
    const std::string& whole = name.user;
    if (const std::size_t at = whole.find('@'); at != whole.npos) {
        user = whole.substr(0, at);
        realm = whole.substr(at + 1);
    } else if (!name.domain.empty()) {
        user = whole;
        realm = platform::RealmOfDomain(name.domain);
    } else {
        const std::size_t slash = whole.find('/');
        realm = slash == whole.npos ? "" : whole.substr(0, slash);
        user = whole.substr(slash + 1);
    }
}

std::string KerberosProfile::EncTypeNames() const {
    std::string names;
    for (const int type : encTypes) {
        names.append(names.empty() ? "" : ",").append(EncTypeName(type));
    }
    return names;
}

int KerberosExchange::Start() {
    if (!profile_.cacheFile.IsEmpty()) {
        RETURN_IF_ERROR(Explain(LoadCredentialCache()));
        log_.LogInfo("Kerberos Credentials Cache file is set, AS-Req will not be sent.");
        return Explain(BuildTgsRequest());
    }
    if (profile_.user.empty() || profile_.realm.empty()) {
        return owner_.ReportFailure(kInvalidUser);
    }
    return BuildAsRequest(false);
}

int KerberosExchange::LoadCredentialCache() {
    CredentialCache cache;
    cache.SetOwner(&owner_);
    RETURN_IF_ERROR(cache.Load(profile_.cacheFile.View()));
    const std::string user = profile_.user,
                      realm = profile_.realm;  // a log handler may change them
    const CredentialCacheEntry* entry;
    RETURN_IF_ERROR(cache.Choose({user, realm}, log_, entry));
    log_.LogInfo(FormatText(
        "User property populated from the matching credential entry. Current user: %s, User used "
        "now: %s",
        user.c_str(), entry->client.c_str()));
    profile_.SetUser(entry->client);
    profile_.currentEncType = credential_.key.type = entry->credential.key.type;
    RETURN_IF_ERROR(credential_.key.bytes.Replace(entry->credential.key.bytes.View()));
    return credential_.ticket.AssignString(entry->credential.ticket);
}

KdcRequest KerberosExchange::NextRequest(std::uint32_t options) {
    log_.LogVerbose(FormatText("KDC Options: %d", static_cast<int>(options)));
    log_.LogVerbose(FormatText("etype: %s", profile_.EncTypeNames().c_str()));
    nonce_ = KrbRandomNumber();
    return {profile_.Client(), options, nonce_, profile_.encTypes};
}

int KerberosExchange::BuildAsRequest(bool preauthenticate) {
    KerberosKey key;
    if (preauthenticate) {
        RETURN_IF_ERROR(MakeClientKey({}, key));
    }
    RETURN_IF_ERROR(KrbBuildAsRequest(NextRequest(OptionsForAsRequest(profile_.kdcOptions)),
                                      preauthenticate ? &key : nullptr, output_));
    state_ = State::AwaitsAsReply;
    log_.LogMessage(KdcDirection::Sent, "KRB_AS_REQ", Output());
    return 0;
}

int KerberosExchange::BuildTgsRequest() {
    const KdcRequest request = NextRequest(profile_.kdcOptions);
    RETURN_IF_ERROR(KrbBuildTgsRequest(request, profile_.service, credential_, output_));
    state_ = State::AwaitsTgsReply;
    log_.LogMessage(KdcDirection::Sent, "KRB_TGS_REQ", Output());
    return 0;
}

int KerberosExchange::ProcessReply(std::string_view reply, bool cameOverUdp) {
    owner_.SetErrorText("");
    return Explain(ProcessMessage(reply, cameOverUdp));
}

int KerberosExchange::ProcessMessage(std::string_view reply, bool cameOverUdp) {
    const auto kind = static_cast<KdcReplyKind>(reply.empty() ? 0 : reply.front());
    if (kind == KdcReplyKind::Error) {
        log_.LogMessage(KdcDirection::Received, "KRB_ERROR", reply);
        return ProcessKrbError(reply, cameOverUdp);
    }
    if (kind == KdcReplyKind::AsReply && state_ == State::AwaitsAsReply) {
        log_.LogMessage(KdcDirection::Received, "KRB_AS_REP", reply);
        RETURN_IF_ERROR(ProcessKdcReply(reply));
        return BuildTgsRequest();
    }
    if (kind == KdcReplyKind::TgsReply && state_ == State::AwaitsTgsReply) {
        log_.LogMessage(KdcDirection::Received, "KRB_TGS_REP", reply);
        RETURN_IF_ERROR(ProcessKdcReply(reply));
        RETURN_IF_ERROR(KrbBuildGssToken(profile_.Client(), credential_, output_));
        state_ = State::Complete;
        return 0;
    }
    log_.LogMessage(KdcDirection::Received, kErrorResponse.text, reply);
    return owner_.ReportFailure(kErrorResponse);
}

int KerberosExchange::ProcessKrbError(std::string_view reply, bool cameOverUdp) {
    KrbError error;
    RETURN_IF_ERROR(error.Parse(reply));
    const char* const name = KdcErrorName(error.code);
    const char* const description = KdcErrorDescription(error.code);
    log_.LogInfo(FormatText("Error: %s : %s", name, description));
    if (error.code == kReplyTooBigForUdp && cameOverUdp) {
        needsTcp_ = true;
        return 0;
    }
    if (error.code != kPreauthenticationRequired || preauthenticated_) {
        return owner_.ReportFailure(kKdcError.code, {kKdcError.text, FormatText("0x%x", error.code),
                                                     " (", name, "). ", description, "."});
    }
    // These are hints: what cannot be read or used only ends their reading.
    std::vector<PaData> hints;
    (void)ParsePaDataList(error.data, hints);
    for (const PaData& hint : hints) {
        if (ProcessPaData(hint) != 0) {
            owner_.SetErrorText("");
            break;
        }
    }
    if (profile_.currentEncType == EncType::kNone) {
        const bool takesRc4 = profile_.encTypes.empty() || profile_.Allows(EncType::kRc4Hmac);
        profile_.currentEncType = takesRc4 ? EncType::kRc4Hmac : profile_.encTypes.front();
    }
    preauthenticated_ = true;
    return BuildAsRequest(true);
}

int KerberosExchange::ProcessKdcReply(std::string_view message) {
    KdcReply reply;
    RETURN_IF_ERROR(reply.Parse(message));
    std::vector<PaData> paData;
    if (!reply.paData.empty()) {
        RETURN_IF_ERROR(ParsePaDataList(reply.paData, paData));
    }
    if (!paData.empty()) {
        RETURN_IF_ERROR(ProcessPaData(paData.front()));
    }
    const bool first = state_ == State::AwaitsAsReply;
    log_.LogInfo(FormatText("Decrypting %s",
                            first ? "Encrypted AS Reply Part" : "Encrypted TGS Reply Part"));
    SecretString plain;
    RETURN_IF_ERROR(DecryptReplyPart(reply.cipherText, plain));
    log_.LogInfo(
        FormatText("Parsing %s", first ? "Decrypted AS Reply Part" : "Decrypted TGS Reply Part"));
    RETURN_IF_ERROR(ParseEncReplyPart(plain.View()));
    return credential_.ticket.Assign(reply.ticket);
}

// The type that the reply names is not asked: an AS-REP is read with the current one.
int KerberosExchange::DecryptReplyPart(std::string_view cipherText, ByteString& plain) {
    const bool first = state_ == State::AwaitsAsReply;
    KerberosKey clientKey;
    if (first) {
        RETURN_IF_ERROR(MakeClientKey(keyParameters_, clientKey));
    }
    const KerberosKey& key = first ? clientKey : credential_.key;
    const std::string mask(2 * static_cast<std::size_t>(key.bytes.Length()), 'x');
    if (first) {
        log_.Log(3, "Kerberos Key Hex String: " + mask, "Info");
    }
    log_.LogVerbose("cipher: " + HexText(cipherText) + ", key: " + mask);
    return KrbDecrypt(key, first ? KeyUsage::AsReply : KeyUsage::TgsReply, cipherText, plain);
}

int KerberosExchange::ParseEncReplyPart(std::string_view plain) {
    KdcReplyPart part;
    RETURN_IF_ERROR(part.Parse(plain));
    if (part.nonce != nonce_) {  // the replay of an earlier reply
        return owner_.ReportFailure(kErrorResponse);
    }
    profile_.currentEncType = credential_.key.type = part.keyType;
    log_.LogVerbose(FormatText("Encryption type: %s (%d)", CurrentTypeName().Data(), part.keyType));
    return credential_.key.bytes.Replace(part.key);
}

int KerberosExchange::Explain(int code) {
    static constexpr Failure kFailures[] = {
        kIntegrityError,
        kUnsupportedEncType,
        {kDerMalformed, kUnreadableReply},
        {kDerMissing, kUnreadableReply},
        {PacketBuffer::kShortPacket, "The credentials cache file is cut off."},
    };
    for (const Failure& failure : kFailures) {
        if (code == failure.code && IsEmptyStr(owner_.LastErrorText())) {
            return owner_.ReportFailure(failure);
        }
    }
    return code;
}
