// Hashes and space, which the server tells on request.
#include "crypto/symmetric/hash/HashObject.h"
#include "runtime/io/FileHelpers.h"
#include "ssh/sftp/SFTP.h"

using namespace sftp_message;

namespace {

constexpr Failure kHashesDiffer{
    1109, "Hashes do not match. The remote file is different from the localfile."};
constexpr Failure kLocalFileShort{305, "The local file is shorter than its size."};

}  // namespace

int SFTP::CompareHashes(const std::string& handle) {
    SshWriter request(kExtended);
    request.Text("check-file-handle").Text(handle).Text("sha256,sha224,sha384,sha512,sha1,md5");
    SftpAnswer answer;
    RETURN_IF_ERROR(
        Transact(request.U64(0).U64(0).U32(0), {"Check file hash", kExtendedReply}, answer));
    // The server picks one hash from the list and names it. The local file is hashed with the same
    // one, and what follows the name in the answer is the digest to compare.
    const std::string_view algorithm = answer.fields.Text();
    RETURN_IF_ERROR(CheckFields(answer));
    ByteString hash;
    RETURN_IF_ERROR(HashLocalFile(algorithm, hash));
    return hash.Equals(answer.fields.Rest()) ? 0 : ReportFailure(kHashesDiffer);
}

int SFTP::HashLocalFile(std::string_view algorithm, ByteString& hash) {
    HashObject hasher;
    if (const int code = hasher.SetAlgorithmByName(algorithm); code != 0) {
        return ReportFailure(code, {"The server has chosen the unknown hash \"", algorithm, "\"."});
    }
    File file;
    RETURN_IF_ERROR(OpenLocalForUpload(*this, order_.localFile, 0, file));
    std::string block(64 * 1024, '\0');
    // The size is read once. A file of 150000 bytes gives blocks of 65536, 65536 and 18928, then
    // left falls below zero and the loop ends. If the file shrinks meanwhile, ReadExact fails.
    for (std::int64_t left = file.GetSize(); left > 0; left -= std::ssize(block)) {
        const std::int64_t count = std::min<std::int64_t>(left, std::ssize(block));
        if (file.ReadExact(block.data(), count) != 0) {
            return ReportFailure(kLocalFileShort.code,
                                 DescribeFileFailure(kLocalFileShort.text, order_.localFile));
        }
        RETURN_IF_ERROR(hasher.Update(block.data(), count));
    }
    RETURN_IF_ERROR(hasher.Final());
    return hash.AssignString(hasher.digest);
}

int SFTP::QuerySpace() {
    int code = 0;
    for (const bool isStatVfs : {true, false}) {
        // AskForSpace sets both only after a complete answer, so a failed try leaves zeros and not
        // the numbers of an earlier call.
        freeSpace_ = totalSpace_ = 0;
        if ((code = AskForSpace(isStatVfs)) == 0) {
            break;
        }
        const std::string text = LastErrorText();
        FireError(code, text.c_str());
        // A handler of the event may send requests that leave another error, so this one is put
        // back. If both tries fail, the code of the second is the result.
        ReportFailure(code, text);
    }
    return code;
}

int SFTP::AskForSpace(bool isStatVfs) {
    SshWriter request(kExtended);
    request.Text(isStatVfs ? "statvfs@openssh.com" : "space-available");
    request.Text(order_.folder.empty() ? "." : order_.folder);
    SftpAnswer answer;
    RETURN_IF_ERROR(Transact(
        request, {isStatVfs ? "Statvfs" : "Query avaliable space", kExtendedReply}, answer));
    // Only statvfs counts in units: with a unit of 4096, a total of 1000 and 250 free become
    // 4096000 and 1024000. The numbers of the other answer are taken as they come.
    std::uint64_t unit = 1;
    if (isStatVfs) {
        answer.fields.U64();  // the block size; the counts are in fragments
        unit = answer.fields.U64();
    }
    const std::uint64_t total = answer.fields.U64() * unit;
    answer.fields.U64();  // free, but partly not for this user
    if (!isStatVfs) {
        answer.fields.U64();  // all that the user may have
    }
    const std::uint64_t free = answer.fields.U64() * unit;
    RETURN_IF_ERROR(CheckFields(answer));
    totalSpace_ = static_cast<std::int64_t>(total);
    freeSpace_ = static_cast<std::int64_t>(free);
    return 0;
}
