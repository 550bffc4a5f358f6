// An FTP component with a record of its events, and a stream for it.
#pragma once

#include <cstring>
#include <vector>

#include "components/ComponentHost.h"
#include "ftp/FtpPeers.h"

// Prepares the FTP component for a server on this machine and turns its operations into strings
// that a test can compare in one line. While an operation runs, its events go through one handler,
// which records them first and then calls the test's own onEvent. PipeStream stands in for a local
// file and can be made to fail at a chosen point, and Payload makes content of a given length.
#define FTP_ID(name) QUORVELEDI_FTP_##name

class FtpHost : public ComponentHost {
public:
    // The settings come last, so they win over the defaults above them. The handler is installed
    // only after that, so the records start empty.
    explicit FtpHost(int port, const std::vector<std::string>& settings = {})
        : ComponentHost(EXPORTS_OF(FTP)) {
        Set(FTP_ID(REMOTE_HOST), "127.0.0.1");
        SetNumber(FTP_ID(REMOTE_PORT), port);
        Set(FTP_ID(USER), "anonymous");
        Set(FTP_ID(PASSWORD), "secret");
        SetNumber(FTP_ID(TRANSFER_MODE), 2);
        SetNumber(FTP_ID(OVERWRITE), 1);
        for (const std::string& setting : settings) {
            EXPECT_EQ(Call(FTP_ID(DO_CONFIG), setting), 0) << setting;
        }
        // Records first, so that onEvent finds the trail and the received bytes up to date. The
        // handler holds `this`, so the object must stay where it was built.
        handler = [this](int event, void** parameters) {
            Record(event, parameters);
            if (onEvent) {
                onEvent(event, parameters);
            }
            return 0;
        };
    }

    // "0", or the code and its text.
    std::string Result(int code) {
        return code == 0 ? "0" : std::to_string(code) + " " + LastError();
    }
    std::string Do(int method, const std::string& remoteFile) {
        Set(FTP_ID(REMOTE_FILE), remoteFile);
        return Result(Call(method));
    }
    std::string Upload(const std::string& remoteFile, const std::string& content,
                       int method = FTP_ID(DO_UPLOAD)) {
        Set(FTP_ID(LOCAL_FILE), folder.Put("up", content));
        return Do(method, remoteFile);
    }
    // Into the file "down".
    std::string Download(const std::string& remoteFile) {
        Set(FTP_ID(LOCAL_FILE), folder.At("down"));
        return Do(FTP_ID(DO_DOWNLOAD), remoteFile);
    }
    // The content, through events; or the failure.
    std::string Fetch(const std::string& remoteFile) {
        // Without a local file the content arrives in transfer events. `received` is emptied
        // first, or it would still hold the download before.
        Set(FTP_ID(LOCAL_FILE), "");
        received.clear();
        const std::string result = Do(FTP_ID(DO_DOWNLOAD), remoteFile);
        return result == "0" ? received : result;
    }
    // The reply.
    std::string Command(const std::string& line) {
        Set(FTP_ID(COMMAND), line);
        return Text(FTP_ID(LAST_REPLY));
    }

    TempFolder folder;
    std::function<void(int event, void** parameters)> onEvent;
    std::string trail, errors, received;
    std::vector<std::pair<std::int64_t, int>> progress;  // bytes and percent
    int certificateEvents = 0;

private:
    void Record(int event, void** parameters) {
        if (event == FTP_ID(ON_PI_TRAIL) || event == FTP_ID(ON_SSL_STATUS)) {
            // The comparison serves as the index: the text is parameter 1 of a trail event and
            // parameter 0 of a status event.
            trail +=
                std::string(static_cast<char*>(parameters[event == FTP_ID(ON_PI_TRAIL)])) + "\n";
        } else if (event == FTP_ID(ON_ERROR)) {
            errors += std::to_string(QUORVELEDI_TO_INT(parameters[0])) + " ";
        } else if (event == FTP_ID(ON_SSL_SERVER_AUTHENTICATION)) {
            ++certificateEvents;
        } else if (event == FTP_ID(ON_TRANSFER)) {
            // The byte count is too wide for some pointers and comes by address, while the
            // percentage is stored in the pointer itself.
            progress.emplace_back(*static_cast<std::int64_t*>(parameters[1]),
                                  QUORVELEDI_TO_INT(parameters[2]));
            // Content may hold zero bytes, so its length must come from `lengths` and not from a
            // terminator.
            received.append(static_cast<char*>(parameters[3]),
                            static_cast<std::size_t>(lengths[3]));
        }
    }
};

// It cannot seek, and fails behind `limit` bytes.
struct PipeStream : QuorvelEDI_HostStream {
    std::string content{};
    std::int64_t length = -1;
    std::size_t position = 0;
    std::size_t limit = SIZE_MAX;
    int closes = 0;

    PipeStream() : QuorvelEDI_HostStream{&kTable} {}
    // Converts to the base first, because a void pointer has to be turned back into the very type
    // it was made from.
    void* Slot() { return static_cast<QuorvelEDI_HostStream*>(this); }

    static PipeStream& Of(QuorvelEDI_HostStream* self) { return *static_cast<PipeStream*>(self); }
    static int Read(QuorvelEDI_HostStream* self, void* buffer, int count) {
        PipeStream& s = Of(self);
        // At most 50000 bytes a call, so callers must cope with short reads. At the end copy
        // returns 0, and the position never passes the size, for which copy would throw.
        const std::size_t got =
            s.content.copy(static_cast<char*>(buffer), std::min(count, 50000), s.position);
        s.position += got;
        return s.position > s.limit ? -1 : static_cast<int>(got);
    }
    static int Write(QuorvelEDI_HostStream* self, const void* buffer, int count) {
        // Appends even when it then reports a failure, so the content ends up longer than the
        // limit.
        Of(self).content.append(static_cast<const char*>(buffer), static_cast<std::size_t>(count));
        return Of(self).content.size() > Of(self).limit ? -1 : count;
    }
    static void Close(QuorvelEDI_HostStream* self) { ++Of(self).closes; }
    static std::int64_t Length(QuorvelEDI_HostStream* self) { return Of(self).length; }
    static std::int64_t Seek(QuorvelEDI_HostStream*, std::int64_t, int) { return -1; }
    static constexpr QuorvelEDI_HostStreamTable kTable{nullptr, Read,    Write,   Close,   Length,
                                                       Seek,    nullptr, nullptr, nullptr, nullptr};
};

// With both kinds of line ends, and no block like another.
inline std::string Payload(std::size_t length) {
    std::string bytes;
    for (std::uint32_t i = 0; bytes.size() < length; ++i) {
        // The product wraps at 32 bits, and as the factor is odd, no number repeats before `i`
        // itself wraps. The text begins with "0\r\n2654435761\n", and a length of 5 cuts it to
        // "0\r\n26".
        bytes += std::to_string(i * 2654435761u) + (i % 2 == 0 ? "\r\n" : "\n");
    }
    return bytes.substr(0, length);
}

inline constexpr std::size_t kBeyondBuffers = 9'000'000;
