/*
 * Runs the client's side of the key exchange, for the first keys and for each renegotiation.
 * Dispatch feeds in the server's messages, and the state moves from Offered through Requested, for
 * group exchange also GroupKnown, to Verified and Done; a message that does not suit the state is
 * refused. Along the way the code collects the exact bytes that the exchange hash covers:
 * versions, both KEXINIT payloads, host key and group fields. Sending and status calls may run
 * handlers that let further messages in, so state is set before them.
 */
#include "ssh/transport/SshKeyExchange.h"

#include "platform/system.h"
#include "runtime/text/TextHelpers.h"
#include "ssh/keys/SshSignatures.h"
#include "ssh/transport/SshSession.h"

using namespace ssh_message;
using Method = SshKexAlgorithm::Kind;

namespace {

constexpr std::size_t kCookieSize = 16;
// Stands for a host key that is unwanted, by the user or because it changed; the next code is for
// a key that cannot be loaded or a signature that does not verify.
constexpr int kHostKeyRefused = 1030;
constexpr int kHostKeyNotVerified = 1031;

}  // namespace

// The name lists of a KEXINIT, in their order.
struct SshKeyExchange::Offer {
    // These are views only: the remote ones point into the received payload, the local ones into
    // strings of SendKexInit, and neither may outlive its source.
    std::string_view keyExchange, hostKey;
    std::string_view clientCipher, serverCipher;
    std::string_view clientMac, serverMac;
    std::string_view clientCompression, serverCompression;
};

// Appends both strings, client first as the exchange hash wants them, so it is meant to be called
// once per connection.
void SshKeyExchange::SetVersions(std::string_view client, std::string_view server) {
    versions_.Text(client).Text(server);
}

bool SshKeyExchange::Handles(std::uint8_t type) {
    return type == kKexInit || type == kNewKeys || (type >= kKexDhInit && type <= kKexGexRequest);
}

int SshKeyExchange::Dispatch(std::string_view payload) {
    switch (TypeOf(payload)) {
        case kKexInit:
            return OnKexInit(payload);
        case kNewKeys:
            return OnNewKeysReceived();
        default:
            // Method messages that arrive after the exchange is done are ignored rather than
            // refused.
            return IsDone() ? 0 : OnMethodMessage(payload);
    }
}

int SshKeyExchange::RefuseMessage(std::string_view name) {
    return session_.Fail(kSshUnexpectedMessage, {"Received unexpected message ", name, "."});
}

// --- Negotiation ---

int SshKeyExchange::SendKexInit() {
    // Set before anything is sent, so that a server list that comes in during SendNow finds an
    // offer to answer.
    state_ = KeyExchangeState::Offered;
    newKeysSent_ = false;
    // Kept in a member because Negotiate later matches the server's lists against exactly what was
    // offered.
    offered_ = settings_.orderedLists.value_or(settings_.lists);
    if (!isFirst_) {
        offered_.hostKey = hostKeyAlgorithm_->name;  // another key would be refused
    } else if (settings_.trustedHostKey != nullptr) {
        // The first name of ours that the server shares wins, so this steers it towards the key
        // that we already trust.
        offered_.hostKey = WithNamesOfKeyFirst(offered_.hostKey, *settings_.trustedHostKey);
    }
    // The views in `offer` point into this copy, so they hold through the calls below even if a
    // handler causes offered_ to change.
    const auto lists = offered_;
    // These two only tell what we can do: they are not among the methods to choose from.
    const std::string methods =
        lists.keyExchange + (isFirst_ ? ",ext-info-c,kex-strict-c-v00@openssh.com" : "");
    const Offer offer{methods,   lists.hostKey, lists.encryption,  lists.encryption,
                      lists.mac, lists.mac,     lists.compression, lists.compression};
    char cookie[kCookieSize];
    platform::FillRandom(cookie, sizeof cookie);
    SshWriter message(kKexInit);
    message.Raw({cookie, sizeof cookie}).Text(offer.keyExchange).Text(offer.hostKey);
    // Each list goes out twice, once for client to server and once for server to client.
    for (const auto list : {offer.clientCipher, offer.clientMac, offer.clientCompression}) {
        message.Text(list).Text(list);
    }
    // Two empty language lists, no guessed packet to follow, and the reserved field.
    message.Text("").Text("").Flag(false).U32(0);
    // Our payload starts the record and OnKexInit appends the server's, which gives the order that
    // the exchange hash needs. It must happen before SendNow, which may already let the server's
    // list in.
    kexInits_.Clear();
    kexInits_.Text(message.View());
    RETURN_IF_ERROR(session_.SendNow(message.View()));
    // Only now: a handler that runs DoEvents may let the server's own list in.
    session_.Status({"Preparing algorithm negotiation."});
    session_.Status({"Sending local enabled algorithm list."});
    LogOffer("Local", offer);
    return 0;
}

void SshKeyExchange::LogOffer(std::string_view side, const Offer& offer) {
    if (settings_.logLevel < 2) {
        return;
    }
    // Shows only the client-to-server lists; the server may offer others for its own direction.
    const std::pair<const char*, std::string_view> lists[] = {
        {"Key exchange", offer.keyExchange},      {"Server host key", offer.hostKey},
        {"Encryption", offer.clientCipher},       {"MAC", offer.clientMac},
        {"Compression", offer.clientCompression},
    };
    std::string text = JoinPieces({side, " Key Exchange Algorithms: "});
    for (const auto& [label, list] : lists) {
        text += JoinPieces({"\r\n    ", label, " algorithms: \r\n        "});
        for (const char letter : list) {
            text += letter == ',' ? ",\r\n        " : std::string_view(&letter, 1);
        }
    }
    session_.Log(2, text);
}

// Answers the server's list. In a running session it means a renegotiation, so our own list goes
// out first; otherwise it is welcome only while our offer is open.
int SshKeyExchange::OnKexInit(std::string_view payload) {
    if (IsDone()) {
        session_.Status(
            {"Server requested renegotiation of SSH session keys. Beginning key exchange."});
        RETURN_IF_ERROR(IsDone() ? SendKexInit() : 0);  // a handler may have begun it
    } else if (state_ != KeyExchangeState::Offered) {
        return RefuseMessage("SSH_MSG_KEXINIT during kex exchange");
    }
    session_.Status({"Reading remote enabled algorithm list."});
    ByteReader reader(payload);
    // Skips the message type and the cookie.
    reader.Bytes(1 + kCookieSize);
    // Braces evaluate their elements from left to right, so the reads follow the order of the
    // lists in the message. A short payload is noticed once, after the last read.
    const Offer remote{reader.Text(), reader.Text(), reader.Text(), reader.Text(),
                       reader.Text(), reader.Text(), reader.Text(), reader.Text()};
    if (reader.HasFailed()) {
        return session_.Fail(kSshShortMessage);
    }
    kexInits_.Text(payload);
    // The marker counts only in the first exchange, but once set the flag stays for later ones.
    isStrict_ |= isFirst_ && ListHolds(remote.keyExchange, "kex-strict-s-v00@openssh.com");
    // A strict exchange demands that KEXINIT be the server's first packet. That can be checked
    // only now that the marker has been read, and the count of 1 is this packet itself.
    if (isFirst_ && isStrict_ && session_.PacketsReceived() != 1) {
        return RefuseMessage("before SSH_MSG_KEXINIT in a strict key exchange");
    }
    LogOffer("Remote", remote);
    RETURN_IF_ERROR(Negotiate(remote));
    session_.Status({"Algorithm negotiation complete."});
    // Precedes the request, so a reply that arrives while it is being sent is accepted.
    state_ = KeyExchangeState::Requested;
    return StartMethod();
}

template <class Row>
int SshKeyExchange::ChooseAlgorithm(std::string_view label, std::string_view local,
                                    std::string_view remote, const Row* (*find)(std::string_view),
                                    const Row*& chosen) {
    // Our order decides, not the server's: with "aes256-ctr,aes128-ctr" here and
    // "aes128-ctr,aes256-ctr" there, aes256-ctr is chosen. A shared name that has no row is passed
    // over.
    for (const std::string_view name : SplitList(local)) {
        if (ListHolds(remote, name) && (chosen = find(name)) != nullptr) {
            session_.Status({"Selected ", label, " algorithm: \"", name, "\"."});
            return 0;
        }
    }
    return session_.Fail(
        1003, {"Could not negotiate ", label,
               " algorithm. Remote host supports the following algorithms: \"", remote, "\"."});
}

// Each direction is settled on its own, so the two may end up with different ciphers, MACs and
// compressions. The ciphers come first because they decide whether a MAC is needed at all.
int SshKeyExchange::Negotiate(const Offer& remote) {
    RETURN_IF_ERROR(ChooseAlgorithm("key exchange", offered_.keyExchange, remote.keyExchange,
                                    FindSshKex, method_));
    RETURN_IF_ERROR(ChooseAlgorithm("server host key", offered_.hostKey, remote.hostKey,
                                    FindSshKeyAlgorithm, hostKeyAlgorithm_));
    RETURN_IF_ERROR(ChooseAlgorithm("client encryption", offered_.encryption, remote.clientCipher,
                                    FindSshCipher, outgoing_.cipher));
    RETURN_IF_ERROR(ChooseAlgorithm("server encryption", offered_.encryption, remote.serverCipher,
                                    FindSshCipher, incoming_.cipher));
    // Cleared because an earlier exchange may have left a MAC here, and an AEAD must go without
    // one.
    outgoing_.mac = incoming_.mac = nullptr;
    if (!outgoing_.cipher->IsAead()) {
        RETURN_IF_ERROR(ChooseAlgorithm("client MAC", offered_.mac, remote.clientMac, FindSshMac,
                                        outgoing_.mac));
    }
    if (!incoming_.cipher->IsAead()) {
        RETURN_IF_ERROR(ChooseAlgorithm("server MAC", offered_.mac, remote.serverMac, FindSshMac,
                                        incoming_.mac));
    }
    RETURN_IF_ERROR(ChooseAlgorithm("client compression", offered_.compression,
                                    remote.clientCompression, FindSshCompression,
                                    outgoing_.compression));
    return ChooseAlgorithm("server compression", offered_.compression, remote.serverCompression,
                           FindSshCompression, incoming_.compression);
}

// --- The method ---

int SshKeyExchange::StartMethod() {
    // Every exchange gets a fresh agreement, whose fields start empty. The group fields are
    // cleared too, since only group exchange adds them to the hash.
    agreement_.emplace(*method_);
    groupFields_.Clear();
    if (method_->kind == Method::GroupExchange) {
        session_.Status({"Sending Diffie-Hellman Group key exchange initialization request."});
        // The smallest, preferred and largest size form the request and, from the same buffer, the
        // start of the group fields in the hash, so the two cannot differ.
        groupFields_.U32(SshSettings::kSmallestGroupBits)
            .U32(settings_.preferredGroupBits)
            .U32(SshSettings::kLargestGroupBits);
        return session_.SendNow(SshWriter(kKexGexRequest).Raw(groupFields_.View()).View());
    }
    session_.Status({method_->kind == Method::Curve
                         ? "Sending ECDH key exchange initialization request."
                         : "Sending Diffie-Hellman key exchange initialization request."});
    if (const int code = agreement_->MakeKeyPair(); code != 0) {
        return session_.Fail(code, {});
    }
    return session_.SendNow(SshWriter(kKexDhInit).Raw(agreement_->PublicField()).View());
}

int SshKeyExchange::OnMethodMessage(std::string_view payload) {
    ByteReader reader(payload);
    const std::uint8_t type = reader.U8();
    const bool exchangesGroup = method_ != nullptr && method_->kind == Method::GroupExchange;
    const bool isRequested = state_ == KeyExchangeState::Requested;
    // One message number has two meanings: with group exchange it brings the group, with the other
    // methods it is already the final reply. Only the negotiated method tells them apart.
    if (type == kKexDhReply && exchangesGroup) {
        return isRequested ? OnGroup(reader)
                           : RefuseMessage("SSH_MSG_KEX_DH_GEX_GROUP from server");
    }
    if (type == kKexDhReply) {
        return isRequested ? VerifyKexReply(reader)
                           : RefuseMessage("SSH_MSG_KEXDH_REPLY from server");
    }
    // Valid only after OnGroup, because our key pair does not exist before the group is known.
    if (type == kKexGexReply) {
        return state_ == KeyExchangeState::GroupKnown
                   ? VerifyKexReply(reader)
                   : RefuseMessage("SSH_MSG_KEX_DH_GEX_REPLY from server");
    }
    return RefuseMessage(std::to_string(type) + " from server");
}

int SshKeyExchange::OnGroup(ByteReader& reader) {
    const std::string_view prime = reader.Text();
    const std::string_view generator = reader.Text();
    if (const int code = agreement_->MakeDhKeyPair(prime, generator); code != 0) {
        return session_.Fail(code, {"Could not set diffie-hellman group."});
    }
    // Prime and generator follow the three sizes, in the order in which the hash covers them.
    groupFields_.Mpint(prime).Mpint(generator);
    state_ = KeyExchangeState::GroupKnown;
    session_.Status(
        {"Sending Diffie-Hellman group exchange init message. Server selected safe prime with "
         "order of ",
         std::to_string(agreement_->GroupBits()), " bits."});
    return session_.SendNow(SshWriter(kKexGexInit).Raw(agreement_->PublicField()).View());
}

// During renegotiation the key must equal the first one byte for byte, and nobody is asked again.
// In the first exchange it is loaded and put to the session for acceptance, and hostKey_ then
// keeps it for later comparisons and for checking the signature.
int SshKeyExchange::CheckHostKey(std::string_view blob) {
    if (!isFirst_) {
        if (blob != hostKey_.blob) {
            return session_.Fail(kHostKeyRefused,
                                 {"Server's host key was different during key renegotiation."});
        }
        session_.Status({"Verified server's host key matched original."});
        return 0;
    }
    std::string remark;
    if (!hostKey_.Load(*hostKeyAlgorithm_, offered_.hostKey, blob, remark)) {
        return session_.Fail(kHostKeyNotVerified, {"Cannot initlize certificate manager."});
    }
    if (!remark.empty()) {
        session_.Status({remark});
    }
    if (!session_.AcceptsHostKey(hostKey_)) {
        return session_.Fail(kHostKeyRefused, {"Server's host key has been rejected by user."});
    }
    return 0;
}

// The order of steps matters: the host key is accepted first, then the shared secret and the hash
// are computed, and only a valid signature over that hash lets keys be derived.
int SshKeyExchange::VerifyKexReply(ByteReader& reader) {
    session_.Status({"Verifying server's Diffie-Hellman key exchange response."});
    const std::string_view blob = reader.Text();
    const std::string_view serverValue = reader.Text();
    const std::string_view signature = reader.Text();
    if (reader.HasFailed()) {
        return session_.Fail(SshKeyAgreement::kBadValue,
                             {"The server's key exchange reply lacks some of its fields."});
    }
    RETURN_IF_ERROR(CheckHostKey(blob));
    // Works on a copy, so that versions_ stays as it was for the next renegotiation.
    SshWriter start(versions_);
    start.Raw(kexInits_.View()).Text(blob).Raw(groupFields_.View());
    ByteString hash;
    int code = agreement_->ComputeSharedSecret(serverValue);
    if (code != 0 || (code = agreement_->ComputeExchangeHash(start.View(), hash)) != 0) {
        return session_.Fail(code, {});
    }
    // The signature is checked against the hash that we computed ourselves, which ties the host
    // key to both offers and both public values.
    if (const Failure* failure = VerifySignature(*hostKeyAlgorithm_, hostKey_.keyBlob, hash.View(),
                                                 signature, settings_.expectsRawSignature)) {
        const bool isTold = failure->code == kSshBadKey;
        return session_.Fail(kHostKeyNotVerified, {"Cannot verify server host key.",
                                                   isTold ? " " : "", isTold ? failure->text : ""});
    }
    // The first exchange hash names the session for good; renegotiations derive new keys but keep
    // this id. DeriveKeys needs it, so it is set before that call.
    if (isFirst_) {
        sessionId_ = hash.View();
    }
    session_.Status({"Diffie-Hellman key exchange complete. Calculating key sets."});
    RETURN_IF_ERROR(DeriveKeys(hash.View()));
    // The private half and the secret have served their purpose once the keys are derived.
    agreement_.reset();
    state_ = KeyExchangeState::Verified;
    // If our NEWKEYS is to wait for the server's, OnNewKeysReceived sends it.
    return settings_.sendsKeysAfterRemote ? 0 : SendNewKeys();
}

// --- New keys ---

int SshKeyExchange::DeriveKeys(std::string_view exchangeHash) {
    // The letter is an int so that the offsets below can be added to it before it becomes a
    // character.
    const auto derive = [&](int letter, int length, SecretString& key) {
        const auto name = static_cast<char>(letter);
        const int code = agreement_->DeriveKey(exchangeHash, name, sessionId_, length, key);
        return code == 0 ? 0 : session_.Fail(code, {"Failed to calculate key '", {&name, 1}, "'"});
    };
    // Outgoing keys use A for the IV, C for the cipher key and E for the MAC key; incoming ones
    // use B, D and F. With an AEAD there is no MAC, and E or F is left out.
    for (const auto& [keys, letter] : {std::pair{&outgoing_, 'A'}, std::pair{&incoming_, 'B'}}) {
        RETURN_IF_ERROR(derive(letter, keys->cipher->ivLength, keys->iv));
        RETURN_IF_ERROR(derive(letter + 2, keys->cipher->keyLength, keys->key));
        if (const SshMacAlgorithm* mac = keys->mac) {
            // In bug-compatible mode hmac-sha1 gets 16 bytes of key instead of 20.
            const int length =
                settings_.bugCompatibleHmac ? mac->bugCompatibleKeyLength : mac->keyLength;
            RETURN_IF_ERROR(derive(letter + 4, length, keys->macKey));
        }
    }
    return 0;
}

int SshKeyExchange::SendNewKeys() {
    // Set before sending, so that a NEWKEYS from the server that comes in meanwhile does not
    // trigger a second one of ours.
    newKeysSent_ = true;
    session_.Status({"Sending new key packet to server. Setting client keys."});
    RETURN_IF_ERROR(session_.SendNow(SshWriter(kNewKeys).View()));
    // NEWKEYS itself still travels under the old keys, so the switch comes only after it has been
    // sent.
    return session_.SetupEncryption(outgoing_);
}

int SshKeyExchange::OnNewKeysReceived() {
    // Before Verified, incoming_ holds no keys of this exchange that could be put to use.
    if (state_ != KeyExchangeState::Verified) {
        return RefuseMessage("SSH_MSG_NEWKEYS");
    }
    session_.Status({"Received new key packet from server. Setting server keys."});
    // The server's next packet already uses the new keys, so decryption changes before anything
    // else is done.
    RETURN_IF_ERROR(session_.SetupDecryption(incoming_));
    RETURN_IF_ERROR(newKeysSent_ ? 0 : SendNewKeys());
    session_.Status({"Key exchange complete."});
    state_ = KeyExchangeState::Done;
    isFirst_ = false;
    // Comes last, when both directions have their new keys and the state is Done.
    return session_.ReleaseHeldPackets();
}
