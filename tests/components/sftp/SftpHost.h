// A host of SFTP that is set up for the servers of SshServers.h, and keeps what its events tell.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>

#include "Texts.h"
#include "components/ComponentHost.h"
#include "ssh/SshServers.h"

// The macros paste a short name onto the prefix of a constant, so SFTP_DO(UPLOAD) becomes
// QUORVELEDI_SFTP_DO_UPLOAD and a misspelt name does not compile.
#define SFTP_PROP(name) QUORVELEDI_SFTP_##name
#define SFTP_DO(name) QUORVELEDI_SFTP_DO_##name
#define SFTP_EVENT(name) QUORVELEDI_SFTP_ON_##name
// Shows the error text too.
#define ASSERT_OK(host, call) ASSERT_EQ((host).call, 0) << (host).LastError()

// Copies the text, so the result may outlive the event. The pointer must lead to zero-terminated
// text and must not be null.
inline std::string TextOf(void* parameter) {
    return static_cast<const char*>(parameter);
}

class SftpHost : public ComponentHost {
public:
    // The settings come after the defaults, so a test can override these. The handler is set last:
    // Record sees no event of the calls made here.
    explicit SftpHost(const peers::Server& server, const std::vector<std::string>& settings = {})
        : ComponentHost(EXPORTS_OF(SFTP)), server_(server) {
        Set(SFTP_PROP(SSH_HOST), "127.0.0.1");
        SetNumber(SFTP_PROP(SSH_PORT), server.Port());
        Set(SFTP_PROP(SSH_USER), "tester");
        Set(SFTP_PROP(SSH_PASSWORD), "secret");
        SetNumber(SFTP_PROP(OVERWRITE), 1);
        SetNumber(SFTP_PROP(TIMEOUT), peers::kPatienceSeconds);
        Config("SSHAcceptAnyServerHostKey=1");
        for (const std::string& setting : settings) {
            Config(setting);
        }
        // Recording comes first, so an onEvent that looks at status or log finds the current event
        // already there. The lambda holds `this`, so the host must not move.
        handler = [this](int event, void** parameters) {
            Record(event, parameters);
            return onEvent ? onEvent(event, parameters) : 0;
        };
    }

    // A refused setting fails the test but does not end it. Where the refusal is what a test
    // expects, it calls TryConfig and checks the code.
    std::string Config(const std::string& request) {
        EXPECT_EQ(TryConfig(request), 0) << request << ": " << LastError();
        return TextOf(second);
    }
    int TryConfig(const std::string& request) { return Call(SFTP_DO(CONFIG), request); }
    // Hands over the eight bytes of the value as they lie in memory, not as digits.
    int SetInt64(int property, std::int64_t value) {
        return SetBytes(property, {reinterpret_cast<char*>(&value), sizeof value});
    }
    int Logon() { return SetNumber(SFTP_PROP(CONNECTED), 1); }
    bool IsConnected() { return Number(SFTP_PROP(CONNECTED)) != 0; }
    // The words choose the faults of the hand-made server.
    void AskForFaults(const std::string& words) {
        // The words travel in the version that the client sends when it connects, so they must be
        // set before the logon.
        Config("ClientSSHVersion=SSH-2.0-test " + words);
    }

    // The local file has the same name, in `folder`, unless a stream is to stand in for it.
    int Move(int method, const std::string& name) {
        // With a stream, LOCAL_FILE keeps whatever value it had.
        if (!usesStreams) {
            Set(SFTP_PROP(LOCAL_FILE), folder.At(name));
        }
        Set(SFTP_PROP(REMOTE_FILE), name);
        // Only these two start afresh with each Move; status, log and errors grow for as long as
        // the host lives.
        transfers.clear();
        blocks.clear();
        return Call(method);
    }
    int Download(const std::string& name) { return Move(SFTP_DO(DOWNLOAD), name); }
    int Upload(const std::string& name, const std::string& content) {
        folder.Put(name, content);
        return Move(SFTP_DO(UPLOAD), name);
    }
    // Puts other content in the local file before the download, so a download that writes nothing
    // is noticed. The events must have passed the same bytes as the files hold. A failed ASSERT_OK
    // leaves only this method, and the calling test goes on.
    void ExpectRoundTrip(std::size_t size, const std::string& name = "file") {
        const std::string content = Noise(size);
        ASSERT_OK(*this, Upload(name, content));
        EXPECT_TRUE(server_.Folder().Content(name) == content && blocks == content);
        folder.Put(name, "what was there before");
        ASSERT_OK(*this, Download(name));
        EXPECT_TRUE(folder.Content(name) == content && blocks == content);
    }
    // Searches everything since the host was made, so a line of an earlier logon counts too.
    bool Told(const std::string& text) const { return status.find(text) != std::string::npos; }

    TempFolder folder;
    bool usesStreams = false;
    std::function<int(int event, void** parameters)> onEvent;
    std::string status, log, errors;  // a line for each event
    std::string transfers;            // of the last Move: "<" start, "bytes/percent " and ">" end
    std::string blocks;

private:
    void Record(int event, void** parameters) {
        const auto number = [&](int at) {
            return std::to_string(QUORVELEDI_TO_INT(parameters[at]));
        };
        if (event == SFTP_EVENT(SSH_STATUS)) {
            status += TextOf(parameters[0]) + "\n";
        } else if (event == SFTP_EVENT(LOG)) {
            log += TextOf(parameters[1]) + "\n";
        } else if (event == SFTP_EVENT(ERROR)) {
            errors += number(0) + " " + TextOf(parameters[1]) + " " + TextOf(parameters[3]) + "\n";
        } else if (event == SFTP_EVENT(START_TRANSFER) || event == SFTP_EVENT(END_TRANSFER)) {
            transfers += event == SFTP_EVENT(START_TRANSFER) ? "<" : ">";
        } else if (event == SFTP_EVENT(TRANSFER)) {
            // The count is read through a pointer, as it has 64 bits, while the percentage is the
            // pointer's own value. A start, one block with 10 and 100, and an end leave "<10/100
            // >".
            transfers +=
                std::to_string(*static_cast<std::int64_t*>(parameters[3])) + "/" + number(4) + " ";
            // The length comes from the event, as a block may hold zero bytes.
            blocks.append(static_cast<const char*>(parameters[5]),
                          static_cast<std::size_t>(lengths[5]));
        }
    }

    // Only a reference, so the server must outlive the host.
    const peers::Server& server_;
};
