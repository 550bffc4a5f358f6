// Any bytes as an AS2 request: the receipt says "processed" exactly when it was accepted, and only
// then do files appear, all of them in the incoming folder.
#include <filesystem>

#include "as2/receiver/AS2Receiver.h"
#include "fuzz/Require.h"
#include "platform/files/file.h"

namespace {

void Load(CertificateSlot& slot, const std::string& name) {
    slot.SetStoreType(StoreType::PemFile);
    Require(slot.SetStore(TEST_DATA "/as2/keys/" + name) == 0 && slot.SetSubject("*") == 0);
}

// One for all inputs, so that what a request leaves behind meets the next.
struct Host {
    Host() {
        Require(platform::MakeTempFile("", "fuzz-", &root) == 0 && platform::RemoveFile(root) == 0);
        Load(receiver.OwnCertificate(), "us.pem");
        Load(receiver.SignerCertificate(), "partner.crt");
        const char* reply = nullptr;
        Require(receiver.ConfigText("ReceiptSigningProtocol=2", reply) == 0);  // for speed
        receiver.SetRestartDirectory((root + "/a/b/restart").c_str());
    }

    std::string root;
    AS2Receiver receiver;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static Host host;
    AS2Receiver& receiver = host.receiver;
    const bool usesFolder = size % 4 == 0;  // syncing takes most of the time
    const std::string incoming = host.root + "/a/b/in";
    receiver.SetIncomingDirectory(usesFolder ? incoming.c_str() : "");
    Require(receiver.SetRequestData({reinterpret_cast<const char*>(data), size}) == 0);
    const bool isAccepted = receiver.ProcessRequest() == 0;

    Require(isAccepted == (receiver.GetProcessingStatus() == 0));
    Require(isAccepted ==
            receiver.receipt.mdnText.Contains(
                "\r\nDisposition: automatic-action/MDN-sent-automatically; processed\r\n"));
    Require(!receiver.receipt.headersText.Contains("\r\n\r\n"));
    std::string_view bytes;
    Require(receiver.GetEdiData(bytes) == 0 && (isAccepted || bytes.empty()));
    for (int index = 0; index < receiver.GetAttachmentCount(); ++index) {
        Require(receiver.GetAttachmentData(index, bytes) == 0);
    }

    int files = 0;
    std::error_code missing;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(host.root, missing)) {
        const std::string folder = entry.path().parent_path();
        files += folder == incoming;
        Require(entry.is_directory() || folder == incoming || folder == host.root + "/a/b/restart");
    }
    const bool isStored = isAccepted && usesFolder && receiver.cemKind == CemKind::None;
    Require(files == (isStored ? 1 + receiver.GetAttachmentCount() : 0));
    std::filesystem::remove_all(host.root);
    return 0;
}
