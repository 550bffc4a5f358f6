/*
 * Binds one MLLP session to a client connection. The session deals with messages, while the base
 * runs the socket and reports connects, sends and closes through the overrides. Handlers of log
 * lines and events can call back into the component, so the code around them saves or compares
 * state that may have changed meanwhile.
 */
#include "mllp/MLLPClient.h"

#include <string>

#include "runtime/SettingTable.h"

namespace {

constexpr int kDefaultTimeoutSeconds = 60;
constexpr int kDoEventsMillis = 50;

}  // namespace

MLLPClient::MLLPClient() {
    SetTimeout(kDefaultTimeoutSeconds, true);
}

void MLLPClient::Init() {
    FramedMessageClient::Init();
    SetTimeout(kDefaultTimeoutSeconds, true);
    settings_.values = {};
    // The session outlives Init, so message data and file names of both directions have to be
    // cleared one by one.
    session_.ClearInput();
    session_.Receiver().outputData.Clear();
    session_.Receiver().outputFile.Clear();
}

int MLLPClient::ConnectToServer(const char* host, int port) {
    RETURN_IF_ERROR(SetRemoteHost(host));
    RETURN_IF_ERROR(SetRemotePort(port));
    return SetConnected(true);
}

// A result of 0 can mean that the close is only held back, for DoEvents to finish. The session is
// asked only when no output is pending; otherwise Disconnect runs at once.
int MLLPClient::DisconnectFromServer() {
    StartTimeoutClock();
    // Disconnect would end TLS ahead of the acknowledgement.
    return !HasUnsentOutput() && session_.PostponeClose() ? 0 : Disconnect();
}

int MLLPClient::DoEvents() {
    IdleStep(kDoEventsMillis);
    FinishHeldClose();
    session_.CheckReceiveTimeout();
    return 0;
}

int MLLPClient::GetInputData(std::string_view& bytes) {
    // A view, not a copy: it lasts only until the text behind it changes.
    bytes = session_.InputData().View();
    return 0;
}

int MLLPClient::GetOutputData(std::string_view& bytes) {
    bytes = session_.Receiver().outputData.View();
    return 0;
}

bool MLLPClient::HasUnsentOutput() const {
    return session_.HasUnsentOutput() || FramedMessageClient::HasUnsentOutput();
}

// The event that follows has its description from the error text.
void MLLPClient::LogKeepingError(const char* text) {
    // Has to be a copy, because logging may replace the text that it would otherwise point to.
    const std::string errorText = LastErrorText();
    session_.Log(1, text);
    SetErrorText(errorText);
}

void MLLPClient::OnConnected(int code) {
    // Tells whether this is still the same connection. If a handler of the log line disconnects
    // and connects again, the serial differs, and neither the event nor the switch to accepting
    // data is carried over to the new connection.
    const std::uint64_t serial = ConnectionSerial();
    if (code == 0) {
        session_.Log(1, "Remote host connected.");
    }
    if (serial == ConnectionSerial()) {
        FramedMessageClient::OnConnected(code);
    }
    // The call that connects may wait further out, behind a server of this thread that has sent a
    // message already and waits for our answer.
    if (code == 0 && serial == ConnectionSerial()) {
        SetAcceptData(true);
    }
}

void MLLPClient::OnDisconnected(int code) {
    LogKeepingError("Remote host disconnected.");
    FramedMessageClient::OnDisconnected(code);
}

void MLLPClient::CloseSocket(platform::CloseMode mode) {
    // The session hears of the close while the socket is still there; the base then closes it.
    session_.OnClosed();
    FramedMessageClient::CloseSocket(mode);
}

const SettingTable& MLLPClient::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {MemberSettings<&MLLPClient::settings_>()};
    static const SettingTable kTable{"MLLPClient", kRows, &FramedMessageClient::GetSettingTable()};
    return kTable;
}
