/*
 * Serves MLLP on many connections, each with a session of its own that is reached by connection
 * id. Received bytes go to the session of their connection, and its receive deadline is then
 * merged into one earliest deadline for the server. That lets DoEvents leave the connections alone
 * until one may be due. The property accessors expect the id of an existing connection;
 * SendMessage checks it.
 */
#include "mllp/MLLPServer.h"

#include <algorithm>

#include "runtime/SettingTable.h"

namespace {

constexpr Failure kUnknownConnection{126, "Invalid connection Id."};
constexpr Failure kFileStreamCut{672,
                                 "A network interruption forced the closure of the file stream."};

}  // namespace

void MLLPServer::Init() {
    TcpDaemon::Init();
    settings_.values = {};
}

int MLLPServer::SendMessage(int id) {
    if (!HasConnection(id)) {
        return ReportFailure(kUnknownConnection);
    }
    // The callback gets the base type, which has no session, so the connection is looked up again
    // through At.
    return OnConnection(id, [&](DaemonConnection&) { return At(id).session.Send(); });
}

int MLLPServer::DoEvents() {
    TcpDaemon::DoEvents();
    if (earliestDeadline_ != kNever && platform::Ticks() >= earliestDeadline_) {
        CheckReceiveTimeouts();
    }
    return 0;
}

void MLLPServer::NoteReceiveDeadline(const MllpSession& session) {
    // This can only lower the value, so it may be too early but not too late for the deadlines
    // noted. With 5000 and 8000 noted and the first message complete in time, the walk at 5000
    // finds nothing due and moves the value to 8000.
    earliestDeadline_ = std::min(earliestDeadline_, session.ReceiveDeadline());
}

void MLLPServer::CheckReceiveTimeouts() {
    // Reset before the walk, not after it, so that deadlines noted by handlers during the walk are
    // kept.
    earliestDeadline_ = kNever;
    for (int id = HighestConnectionId(); id >= 1; --id) {
        // Asked anew for each id, since a handler run for one connection may have closed another.
        if (HasConnection(id)) {
            DaemonConnectionEx& connection = At(id);
            // The timeout may lead to a close, and the session is still read afterwards; the hold
            // keeps the connection object alive until then.
            const DaemonConnection::Hold hold(connection);
            connection.session.CheckReceiveTimeout();
            NoteReceiveDeadline(connection.session);
        }
    }
}

// --- The properties of a connection ---

int MLLPServer::GetInputData(int id, std::string_view& bytes) {
    bytes = At(id).session.InputData().View();
    return 0;
}

int MLLPServer::SetInputData(int id, std::string_view bytes) {
    return At(id).session.SetInputData(bytes);
}

int MLLPServer::SetInputFile(int id, const char* name) {
    return At(id).session.SetInputFile(name);
}

int MLLPServer::GetOutputData(int id, std::string_view& bytes) {
    bytes = At(id).session.Receiver().outputData.View();
    return 0;
}

int MLLPServer::SetOutputFile(int id, const char* name) {
    return At(id).session.Receiver().outputFile.AssignStr(name);
}

// --- What the listener tells ---

std::unique_ptr<DaemonConnection> MLLPServer::CreateConnection() {
    return std::make_unique<DaemonConnectionEx>(*this, settings_.values);
}

void MLLPServer::OnConnected(int id, int code, const char* text) {
    if (code == 0) {
        At(id).session.Log(1, "Remote host connected.");
    }
    // A handler of that line may have closed it, and Disconnected must stay the last event.
    if (code != 0 || At(id).IsSocketOpen()) {
        FireConnected(id, code, text);
    }
}

void MLLPServer::OnDisconnected(int id, int code, const char* text) {
    At(id).session.Log(1, "Remote host disconnected.");
    // Fired ahead of Disconnected, which has to be the last event of a connection. CloseSocket has
    // recorded the cut before the session was told of the close.
    if (At(id).HasCutFileStream()) {
        FireError(id, kFileStreamCut.code, kFileStreamCut.text);
    }
    FireDisconnected(id, code, text);
}

void MLLPServer::OnConnectionData(DaemonConnection& connection, std::string_view bytes,
                                  bool /*endOfLine*/) {
    // The cast holds because CreateConnection makes no other type.
    MllpSession& session = static_cast<DaemonConnectionEx&>(connection).session;
    session.OnDataIn(bytes);
    // Only after the data has been handled, as these bytes may have begun or completed a message
    // and so changed the deadline.
    NoteReceiveDeadline(session);
}

const SettingTable& MLLPServer::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {MemberSettings<&MLLPServer::settings_>()};
    static const SettingTable kTable{"MLLPServer", kRows, &TcpDaemon::GetSettingTable()};
    return kTable;
}
