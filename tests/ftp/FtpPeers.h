// The servers that FTP is tried against. Each serves the folder "root" of its own folder.
#pragma once

#include <filesystem>
#include <string>

#include "Texts.h"
#include "peers/Server.h"

// Describes the servers as data: a command line, the files to write and the commands to run
// beforehand. The words between @ signs stand for values known only at the start, such as the port
// and the server's folder. The four real servers share one certificate, stored as key.pem, and
// have their "root" folder made in the preparation. The scripted one needs neither, as it works
// straight from the test data.
inline std::string TlsFile(const std::string& name) {
    return ReadFile(TEST_DATA "/tls/" + name);
}

// For the user "anonymous". Later lines of its configuration win.
inline peers::ServerSetup Vsftpd(const std::string& moreLines = "") {
    // The built-in text ends with a line break, so `moreLines` can follow directly and needs none
    // in front. TLS has to be allowed for anonymous users separately, as ssl_enable alone doesn't
    // cover them.
    return {.arguments = {"vsftpd", "@FOLDER@/conf"},
            .files = {{"conf", R"(listen=YES
listen_address=127.0.0.1
listen_address6=::1
listen_port=@PORT@
background=NO
run_as_launching_user=YES
seccomp_sandbox=NO
anonymous_enable=YES
ftp_username=@USER@
anon_root=@FOLDER@/root
anon_umask=022
write_enable=YES
anon_upload_enable=YES
anon_mkdir_write_enable=YES
anon_other_write_enable=YES
anon_world_readable_only=NO
ssl_enable=YES
allow_anon_ssl=YES
rsa_cert_file=@FOLDER@/key.pem
)" + moreLines},
                      {"key.pem", TlsFile("rsa.pem")}},
            .preparation = {{"mkdir", "-p", "root"}},
            .ordinaryUser = true};
}

// The one user of the next three, in the form of a password file.
inline constexpr char kFtpUser[] =
    "anonymous:$6$quorvel$3WIQ4mSza6rWo8fz1mwiAYkP93HNEvU3dZAewtb5eGcmEOql/"
    "OtEWa47xluOLJMk4IiY3cvelWe5bqfx4WA670:@UID@:@GID@::@FOLDER@/root:";

// kFtpUser stops behind the home folder, and each server adds the end that its format needs. Here
// that is a shell, and RequireValidShell is off because /bin/false is usually not in the system's
// list of valid ones. The modules are loaded first, since their directives are unknown before
// that.
inline peers::ServerSetup Proftpd() {
    return {.arguments = {"proftpd", "-n", "-c", "@FOLDER@/conf"},
            .files = {{"conf", R"(ModulePath @PACKAGES@/usr/lib/proftpd
LoadModule mod_tls.c
LoadModule mod_deflate.c
DefaultAddress 127.0.0.1
SocketBindTight on
UseIPv6 off
UseReverseDNS off
Port @PORT@
User @USER@
Group @GROUP@
PidFile @FOLDER@/pid
ServerAlias files.example
AuthOrder mod_auth_file.c
AuthUserFile @FOLDER@/users
RequireValidShell off
UseFtpUsers off
ScoreboardFile off
DelayEngine off
ControlsEngine off
WtmpLog off
TransferLog none
AllowOverwrite on
AllowStoreRestart on
DeflateEngine on
TLSEngine on
TLSProtocol TLSv1.2
TLSRSACertificateFile @FOLDER@/key.pem
TLSRSACertificateKeyFile @FOLDER@/key.pem
)"},
                      {"users", kFtpUser + std::string("/bin/false\n")},
                      {"key.pem", TlsFile("rsa.pem")}},
            .preparation = {{"mkdir", "-p", "root"}},
            .ordinaryUser = true};
}

// Runs under fakeroot, so that an ordinary user can start a server that expects to be root. It
// reads the compiled users.pdb and not the text file, so pure-pw has to build that in the
// preparation. The colons behind kFtpUser are the further fields of its format, left empty.
inline peers::ServerSetup PureFtpd() {
    return {
        .arguments = {"fakeroot-sysv",
                      "-l",
                      "@PACKAGES@/usr/lib/*/libfakeroot/libfakeroot-sysv.so",
                      "-f",
                      "@PACKAGES@/usr/bin/faked-sysv",
                      "--",
                      "pure-ftpd",
                      "-S",
                      "127.0.0.1,@PORT@",
                      "-E",
                      "-H",
                      "-u",
                      "1",
                      "-g",
                      "@FOLDER@/pid",
                      "-l",
                      "puredb:@FOLDER@/users.pdb",
                      "-Y",
                      "1",
                      "-2",
                      "@FOLDER@/key.pem"},
        .files = {{"users", kFtpUser + std::string(":::::::::::\n")},
                  {"key.pem", TlsFile("rsa.pem")}},
        .preparation = {{"mkdir", "-p", "root"}, {"pure-pw", "mkdb", "users.pdb", "-f", "users"}},
        .ordinaryUser = true};
}

// The script names "root" and "key.pem" without a path, so it must run in the server's own folder.
// "root" has to exist by then, because add_user refuses a missing folder. The authorizer and
// certificate are set on the handler class, and so hold for each session.
inline peers::ServerSetup Pyftpdlib() {
    return {.arguments = {"python3", "server.py", "@PORT@"},
            .files = {{"server.py", R"(
import sys
from pyftpdlib.authorizers import DummyAuthorizer
from pyftpdlib.handlers import TLS_FTPHandler
from pyftpdlib.servers import ThreadedFTPServer

TLS_FTPHandler.authorizer = DummyAuthorizer()
TLS_FTPHandler.authorizer.add_user("anonymous", "secret", "root", perm="elradfmwMT")
TLS_FTPHandler.certfile = "key.pem"
ThreadedFTPServer(("127.0.0.1", int(sys.argv[1])), TLS_FTPHandler).serve_forever()
)"},
                      {"key.pem", TlsFile("rsa.pem")}},
            .preparation = {{"mkdir", "-p", "root"}},
            .ordinaryUser = true};
}

// Misbehaves as the names of files ask it to: see the script.
inline peers::ServerSetup ScriptedFtpServer() {
    // The script is run from the test data and not copied. It gets the port and the folder with
    // the TLS files as its arguments.
    return {
        .arguments = {"python3", TEST_DATA "/ftp/scripted_server.py", "@PORT@", TEST_DATA "/tls"}};
}
