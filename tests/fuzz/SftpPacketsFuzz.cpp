// The bytes of the channel, without a connection around them: three requests must get the same
// answers however the bytes are cut. Each answer is then logged, and read as attributes.
#include <array>
#include <cstdlib>

#include "ssh/sftp/SftpAttributes.h"
#include "ssh/sftp/SftpRequestTable.h"
#include "ssh/sftp/SftpTexts.h"

namespace {

using Answers = std::array<std::string, 3>;

Answers Receive(std::string_view bytes, std::size_t pieceSize) {
    SftpRequestTable table;
    const SftpRequest requests[] = {table.Add(false), table.Add(true), table.Add(true)};
    table.Add(true);  // and one that is abandoned
    std::size_t at = 0;
    while (at < bytes.size() && table.Receive(bytes.substr(at, pieceSize))) {
        at += pieceSize;
    }
    Answers answers;
    for (std::size_t i = 0; i < answers.size(); ++i) {
        answers[i] = requests[i].IsAnswered() ? requests[i].Answer() : "";
    }
    return answers;
}

void ReadAsAttributes(std::string_view fields, std::uint32_t version) {
    ByteReader reader(fields);
    SftpAttributes attributes;
    if (attributes.Decode(reader, version)) {
        FormatFileTime(attributes.modifiedTime, "yy yyyy MMM d h:m:s tt", false, version == 4);
        SshWriter writer;
        attributes.Encode(attributes.flags, version - 1, writer);
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    const Answers answers = Receive(bytes, size);
    if (answers != Receive(bytes, 1 + size % 11)) {
        std::abort();
    }
    for (const std::string& answer : answers) {
        if (!answer.empty()) {
            DescribeSftpPacket(answer, false, true);
            for (std::uint32_t version = 3; version <= 6; ++version) {
                ReadAsAttributes(std::string_view(answer).substr(5), version);
            }
        }
    }
    return 0;
}
