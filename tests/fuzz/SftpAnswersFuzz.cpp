// The first byte chooses the version and settings, the second the operation. Each further piece is
// the type and fields of the answer to the next request.
#include "fuzz/SshFuzzServer.h"

using namespace ssh_message;

namespace {

// Takes each whole packet off the front of requests and answers it with the next piece of input. A
// packet that is still incomplete stays there until more channel data has come.
void Answer(SshFuzzServer& server, ByteReader& input, std::uint32_t version,
            std::string& requests) {
    // Length, type and id take 4 + 1 + 4 = 9 bytes. The length does not count its own four, hence
    // the subtraction.
    while (requests.size() >= 9 && requests.size() - 4 >= ByteReader(requests).U32()) {
        ByteReader request(requests);
        const std::size_t length = request.U32();
        SshWriter answer;
        if (request.U8() == sftp_message::kInit) {
            // The first packet has no id, so its answer carries the version in that place.
            answer.U8(sftp_message::kVersion).U32(version).Raw(NextPiece(input));
        } else {
            ByteReader piece(NextPiece(input));
            // The id is copied from the request, or the client could not match the answer. Only
            // the type and the fields come from the input.
            answer.U8(piece.U8()).U32(request.U32());
            answer.Raw(piece.Rest());
        }
        requests.erase(0, 4 + length);
        // Two lengths are written: the inner one belongs to the SFTP packet, the outer one to the
        // channel data.
        server.Send(
            SshWriter(kChannelData).U32(0).Text(SshWriter().Text(answer.View()).View()).View());
    }
}

void Serve(SshFuzzServer& server, ByteReader& input, std::uint32_t version) {
    std::string requests;
    // The input is checked first, so that the server does not wait for a message it has no answer
    // to. An empty payload means that the connection has ended.
    for (std::string payload; !input.Rest().empty() && !(payload = server.Receive()).empty();) {
        switch (TypeOf(payload)) {
            case kServiceRequest:
            case kAuthRequest:
                server.Send(
                    SshWriter(TypeOf(payload) == kAuthRequest ? kAuthSuccess : kServiceAccept)
                        .View());
                break;
            case kChannelOpen:
                // The U64 stands for two channel numbers, both 0. The window is the largest there
                // is, since no adjustment is ever sent.
                server.Send(
                    SshWriter(kChannelOpenConfirmation).U64(0).U32(UINT32_MAX).U32(32768).View());
                break;
            case kChannelRequest:
                server.Send(SshWriter(kChannelSuccess).U32(0).View());
                break;
            case kChannelData:
                // The type, channel number and length before the data take 1 + 4 + 4 = 9 bytes.
                Answer(server, input, version, requests += payload.substr(9));
                break;
            default:
                break;
        }
    }
}

int Operate(SFTP& sftp, std::uint8_t operation) {
    constexpr const char* kSettings[] = {"CheckFileHash", "GetSpaceInfo", "ReadLink=x"};
    const char* reply = nullptr;
    sftp.SetRemoteFile("*");
    switch (operation % 8) {
        case 0:
            return sftp.Download();
        case 1:
            sftp.SetLocalFile(TEST_DATA "/../fuzz/SftpAnswersFuzz.cpp");
            return sftp.Append();
        case 2:
            return sftp.ListDirectory();
        case 3:
            return sftp.SetPermissionsOctal("600") | sftp.UpdateFileAttributes();
        case 4:
            return sftp.SetRemotePath("a") | sftp.MakeDirectory("b/c");
        default:
            // Remainders 5 to 7 become the indexes 0 to 2: operation 14 has remainder 6 and asks
            // for GetSpaceInfo.
            return sftp.ConfigText(kSettings[operation % 8 - 5], reply);
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    ByteReader input({reinterpret_cast<const char*>(data), size});
    const std::uint8_t choice = input.U8();
    // Both choices are read before the two sides start, because from then on input is used by the
    // server's side alone.
    const std::uint8_t operation = input.U8();
    RunAgainst(
        [&](SshFuzzServer& server) {
            if (server.ExchangeKeys()) {
                // The two lowest bits give version 3 to 6, and the bits 4, 8 and 16 are left for
                // the client's settings: a choice of 6 means version 5 with textMode.
                Serve(server, input, 3U + choice % 4U);
            }
        },
        [&](SFTP& sftp) {
            sftp.Sftp().protocolVersion = 6;
            sftp.Sftp().textMode = (choice & 4) != 0;
            sftp.Sftp().pipelines = (choice & 8) != 0;
            sftp.Sftp().preservesFileTime = (choice & 16) != 0;
            sftp.Sftp().disablesRealPath = true;
            if (sftp.Logon() == 0) {
                Operate(sftp, operation);
            }
        });
    return 0;
}
