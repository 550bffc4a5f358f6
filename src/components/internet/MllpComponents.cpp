// MLLPClient and MLLPServer.
#include "component/Exports.h"
#include "components/internet/SocketRows.h"
#include "mllp/MLLPClient.h"
#include "mllp/MLLPServer.h"

namespace {

namespace rows = socket_rows;
using Client = MLLPClient;
using Server = MLLPServer;

constexpr char kVersionSummary[] = "1, or 2 with commit acknowledgements";
constexpr char kInputDataSummary[] = "Content of the next message";
constexpr char kInputFileSummary[] = "File with the next message, until InputData is written";
constexpr char kOutputDataSummary[] =
    "Content received since the last start block, without an OutputFile";
constexpr char kOutputFileSummary[] = "File to which received messages are appended";
constexpr char kSendSummary[] =
    "Sends InputFile or InputData as one message; in version 2, waits for its acknowledgement";
constexpr char kResetSummary[] = "Closes, and gives every property and setting its default";

constexpr PropertyRow kClientProperties[] = {
    rows::Connected(1),
    rows::FirewallAutoDetect(2),
    rows::FirewallType(3),
    rows::FirewallHost(4),
    rows::FirewallPassword(5),
    rows::FirewallPort(6),
    rows::FirewallUser(7),
    Property<&Client::GetInputData, &Client::SetInputData>(8, "InputData", kInputDataSummary),
    Property<&Client::GetInputFile, &Client::SetInputFile>(9, "InputFile", kInputFileSummary),
    rows::KeepAlive(10),
    rows::LocalHost(11),
    rows::LocalPort(12),
    Property<&Client::GetOutputData>(13, "OutputData", kOutputDataSummary),
    Property<&Client::GetOutputFile, &Client::SetOutputFile>(14, "OutputFile", kOutputFileSummary),
    rows::RemoteHost(15),
    rows::RemotePort(16),
    rows::SslAcceptServerCertEncoded(17),
    rows::SslCertEncoded(18),
    rows::SslCertStore(19),
    rows::SslCertStorePassword(20),
    rows::SslCertStoreType(21),
    rows::SslCertSubject(22),
    rows::SslEnabled(23),
    rows::SslServerCertEncoded(24),
    rows::Timeout(25),
    Property<&Client::GetVersion, &Client::SetVersion>(26, "Version", kVersionSummary),
};

constexpr MethodRow kClientMethods[] = {
    rows::Config(2),
    Method<&Client::ConnectToServer>(
        3, "Connect", {"host", "port"},
        "Connects; with Timeout 0 it only starts to, and Connected tells the end"),
    Method<&Client::DisconnectFromServer>(4, "Disconnect", {}, "Closes, once all output is sent"),
    rows::DoEvents(5),
    rows::Interrupt(6),
    Method<&Client::Init>(7, "Reset", {}, kResetSummary),
    Method<&Client::SendMessage>(8, "Send", {}, kSendSummary),
};

constexpr const EventType* kClientEvents[] = {
    &mllp_events::kAckIn.client,
    &mllp_events::kAckOut.client,
    &kConnectedEvent,
    &kConnectionStatusEvent,
    &kDisconnectedEvent,
    &mllp_events::kEndTransfer.client,
    &kErrorEvent,
    &kLogEvent,
    &kSslServerAuthenticationEvent,
    &kSslStatusEvent,
    &mllp_events::kStartTransfer.client,
    &mllp_events::kTransfer.client,
};

constexpr IndexRange kConnections = Range<&Server::HasConnection>("Invalid ConnectionId");

constexpr PropertyRow kServerProperties[] = {
    Property<&Server::GetConnectionCount>(1, "ConnectionCount", "Number of connected clients"),
    IndexedProperty<&Server::IsConnected, &Server::SetConnected>(
        2, "Connected", kConnections, "Whether the connection stands; False disconnects"),
    IndexedProperty<&Server::GetConnectionId>(3, "ConnectionId", kConnections, "The id as a text"),
    IndexedProperty<&Server::GetInputData, &Server::SetInputData>(4, "InputData", kConnections,
                                                                  kInputDataSummary),
    IndexedProperty<&Server::GetInputFile, &Server::SetInputFile>(5, "InputFile", kConnections,
                                                                  kInputFileSummary),
    IndexedProperty<&Server::GetConnectionLocalAddress>(6, "LocalAddress", kConnections,
                                                        "The address that the client has reached"),
    IndexedProperty<&Server::GetOutputData>(7, "OutputData", kConnections, kOutputDataSummary),
    IndexedProperty<&Server::GetOutputFile, &Server::SetOutputFile>(8, "OutputFile", kConnections,
                                                                    kOutputFileSummary),
    IndexedProperty<&Server::GetRemoteHost>(9, "RemoteHost", kConnections, "The client's address"),
    IndexedProperty<&Server::GetRemotePort>(10, "RemotePort", kConnections, "The client's port"),
    IndexedProperty<&Server::GetConnectionTimeout, &Server::SetConnectionTimeout>(
        11, "Timeout", kConnections,
        "Seconds of silence that end a Send; with 0, Send does not wait for its bytes to leave"),
    Property<&Server::GetDefaultTimeout, &Server::SetDefaultTimeout>(
        12, "DefaultTimeout", "The Timeout of new connections"),
    Property<&Server::GetKeepAlive, &Server::SetKeepAlive>(
        13, "KeepAlive", "New connections send TCP keep-alive probes"),
    Property<&Server::IsListening, &Server::SetListening>(
        14, "Listening", "Accepts clients; False leaves the connected ones open"),
    rows::LocalHost(15),
    Property<&Server::GetLocalPort, &Server::SetLocalPort>(
        16, "LocalPort",
        "Port to listen on; with 0 the system chooses, and it reads as that choice"),
    Property<&Server::GetSSLAuthenticateClients, &Server::SetSSLAuthenticateClients>(
        17, "SSLAuthenticateClients", "TLS handshakes ask for the client's certificate"),
    rows::SslCertEncoded(18),
    rows::SslCertStore(19),
    rows::SslCertStorePassword(20),
    rows::SslCertStoreType(21),
    rows::SslCertSubject(22),
    Property<&Server::GetSSLEnabled, &Server::SetSSLEnabled>(
        23, "SSLEnabled", "New connections start with a TLS handshake"),
    Property<&Server::GetVersion, &Server::SetVersion>(24, "Version", kVersionSummary),
};

constexpr MethodRow kServerMethods[] = {
    rows::Config(2),
    Method<&Server::Disconnect>(3, "Disconnect", {"connectionId"},
                                "Closes a connection, once all its output is sent"),
    rows::DoEvents(4),
    Method<&Server::InterruptConnection>(
        5, "Interrupt", {"connectionId"},
        "From a handler: ends the running wait of a connection with \"Interrupted.\""),
    Method<&Server::Init>(6, "Reset", {}, kResetSummary),
    Method<&Server::SendMessage>(7, "Send", {"connectionId"}, kSendSummary),
    Method<&Server::Shutdown>(
        8, "Shutdown", {}, "Stops listening and closes all connections; what is unsent is dropped"),
};

constexpr const EventType* kServerEvents[] = {
    &mllp_events::kAckIn.server,
    &mllp_events::kAckOut.server,
    &daemon_events::kConnected,
    &daemon_events::kConnectionRequest,
    &daemon_events::kDisconnected,
    &mllp_events::kEndTransfer.server,
    &daemon_events::kError,
    &daemon_events::kLog,
    &daemon_events::kSslClientAuthentication,
    &daemon_events::kSslConnectionRequest,
    &daemon_events::kSslStatus,
    &mllp_events::kStartTransfer.server,
    &mllp_events::kTransfer.server,
};

}  // namespace

extern constexpr ComponentType kMLLPClient{
    "MLLPClient",  CreateEngine<Client>, kClientProperties,   kClientMethods,
    kClientEvents, SocketLibraryStartup, SocketLibraryCleanup};
EXPORT_COMPONENT(MLLPClient, kMLLPClient)

extern constexpr ComponentType kMLLPServer{
    "MLLPServer",  CreateEngine<Server>, kServerProperties,   kServerMethods,
    kServerEvents, SocketLibraryStartup, SocketLibraryCleanup};
EXPORT_COMPONENT(MLLPServer, kMLLPServer)
