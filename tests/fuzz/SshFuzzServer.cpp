/*
 * Plays the server's side of SSH over a local socket, so that a fuzz target can give a real SFTP
 * client any answers. RunAgainst hands the server function to a peer that lives as long as the
 * process, and runs the client function itself. The server function has to call ExchangeKeys
 * first, which sets the keys of reader_ and writer_. Receive and Send then pass single payloads
 * through these two. A server step that fails under Require ends the process.
 */
#include "fuzz/SshFuzzServer.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <future>

#include "crypto/publickey/ec/Ecdsa.h"
#include "crypto/symmetric/hash/HashObject.h"
#include "pki/keyfiles/ssh/SshPublicKey.h"
#include "ssh/keys/SshSignatures.h"

using namespace ssh_message;

namespace {

constexpr char kVersion[] = "SSH-2.0-fuzz";
constexpr char kCipher[] = "aes256-gcm@openssh.com";

// Zero is success, so callers can join several codes with | and check them at once.
void Require(int code) {
    if (code != 0) {
        std::abort();
    }
}

std::string Sha256(std::string_view bytes) {
    ByteString digest;
    Require(Sha256Digest(digest, bytes.data(), std::ssize(bytes)));
    return std::string(digest.View());
}

}  // namespace

// Returns the next payload, or an empty string once the connection has ended or failed. Bytes
// behind the packet stay in input_ for the next call.
std::string SshFuzzServer::Receive() {
    for (;;) {
        std::string_view rest = input_, payload;
        Require(reader_.ReadPacket(rest, payload));
        std::string result(payload);
        input_.erase(0, input_.size() - rest.size());
        char block[4096];
        // Reads from the socket only if input_ held no whole packet. Otherwise count is 0 and the
        // payload is returned at once.
        const ssize_t count =
            result.empty() ? read(connection_.descriptor, block, sizeof block) : 0;
        if (count <= 0) {
            return result;
        }
        input_.append(block, static_cast<std::size_t>(count));
    }
}

void SshFuzzServer::Send(std::string_view payload) {
    Require(writer_.WritePacket(payload));
    connection_.Send(writer_.Output());
    writer_.Consume(writer_.Output().size());
}

void SshFuzzServer::EndOutput() {
    shutdown(connection_.descriptor, SHUT_WR);
}

bool SshFuzzServer::ExchangeKeys() {
    const int on = 1;
    setsockopt(connection_.descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    connection_.ReadThrough("\r\n");
    Require(writer_.WriteLine(kVersion));
    SshWriter offer(kKexInit);
    // The two U64 are the 16 bytes of the cookie. One algorithm of each kind leaves nothing to
    // negotiate, and the MAC lists can be empty because the cipher authenticates by itself.
    offer.U64(0).U64(0).Text("curve25519-sha256").Text("ssh-ed25519").Text(kCipher).Text(kCipher);
    Send(offer.Text("").Text("").Text("none").Text("none").Text("").Text("").U8(0).U32(0).View());
    const std::string clientOffer = Receive();
    const std::string request = Receive();
    if (request.empty()) {
        return false;
    }
    // One pair for all runs: a search needs thousands of exchanges.
    static KeyMaterial hostKey;
    static EcKeyParts own;
    // The kind also serves as the mark that the pair has been made.
    if (hostKey.kind != KeyMaterial::Kind::OctetCurve) {
        hostKey.kind = KeyMaterial::Kind::OctetCurve;
        Require(hostKey.okp.GenerateKey(CurveId::Ed25519) | own.GenerateKey(CurveId::X25519));
    }
    EcKeyParts theirs;
    ByteString blob, secret, signature;
    theirs.curveId = CurveId::X25519;
    // The client's public key follows the type byte and a length of four bytes, hence 5.
    Require(WriteSshKeyBlob(hostKey, blob) | theirs.PublicOctets.Assign(request.substr(5)));
    Require(EcdhComputeSharedSecret(own.PrivateOctets.View(), theirs, secret));
    SshWriter covered;
    // Both sides hash these fields in exactly this order, or the client rejects the signature. The
    // request loses only its type byte, as the length before the key is hashed too.
    covered.Text(SshSettings::kDefaultVersion).Text(kVersion).Text(clientOffer).Text(offer.View());
    covered.Text(blob.View()).Raw(request.substr(1)).Text(own.PublicOctets.View());
    const std::string hash = sessionId_ = Sha256(covered.Mpint(secret.View()).View());
    const SshKeyAlgorithm& algorithm = *FindSshKeyAlgorithm("ssh-ed25519");
    Require(SignWithClientKey(algorithm, hostKey, hash, signature));
    SshWriter reply(kKexDhReply);
    reply.Text(blob.View()).Text(own.PublicOctets.View());
    Send(reply.Text(BuildPublicKeySignature(algorithm, signature.View()).View()).View());
    Send(SshWriter(kNewKeys).View());
    // Takes the client's kNewKeys, which is still unencrypted and so must be read before reader_
    // gets its keys.
    Receive();
    const auto derive = [&](char letter) {
        // The second hash stands for the session id, which equals the hash of the first exchange,
        // the only one here.
        return Sha256(SshWriter().Mpint(secret.View()).Raw(hash + letter + hash).View());
    };
    SshDirectionKeys keys;
    keys.cipher = FindSshCipher(kCipher);
    // A and C are for what the client sends, B and D for what the server sends. The IV needs 12 of
    // the 32 bytes, the key all of them.
    Require(keys.iv.Assign(derive('A').substr(0, 12)) | keys.key.Assign(derive('C')));
    Require(reader_.SetKeys(keys, false));
    Require(keys.iv.Assign(derive('B').substr(0, 12)) | keys.key.Assign(derive('D')));
    return writer_.SetKeys(keys, false) == 0;
}

void RunAgainst(const std::function<void(SshFuzzServer&)>& server,
                const std::function<void(SFTP&)>& client) {
    static std::atomic<std::packaged_task<void(SshFuzzServer&)>*> next;
    static const peers::ScriptedPeer peer({.onConnection = [](auto& connection) {
        // Taking the pointer out also makes sure that a task runs only once.
        if (auto* const given = next.exchange(nullptr)) {  // a second logon finds nobody
            SshFuzzServer end(connection);
            // The task is moved here first, because RunAgainst may return, and its own task end,
            // as soon as the result is set.
            std::packaged_task(std::move(*given))(end);
        }
    }});
    std::packaged_task<void(SshFuzzServer&)> task(server);
    const std::future<void> ended = task.get_future();
    next = &task;
    {
        // The client must be gone before the wait below, as the server may still be in Receive,
        // which returns only for a packet or the end of the connection.
        SFTP sftp;
        const char* reply = nullptr;
        Require(sftp.ConfigText("SSHAcceptAnyServerHostKey=1", reply));
        Require(sftp.ConfigText("LogLevel=3", reply));
        Require(sftp.SetPassword("secret") | sftp.sshHost.Assign("127.0.0.1"));
        sftp.sshPort = peer.Port();
        client(sftp);
    }
    ended.wait();
}
