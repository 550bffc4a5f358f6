#include "peers/Dovecot.h"

namespace peers {
namespace {

// Two of its programs look for their modules in a folder that is compiled in. Copies of them get a
// relative path of the same length, which leads to the unpacked modules. The master would likewise
// start doveconf from a fixed path, so doveconf starts the master.
constexpr char kStart[] = R"(#!/bin/sh
set -e
packaged=@PACKAGES@/usr/lib/dovecot
rm -rf run lib
mkdir -p lib run/login
chmod 750 run/login
for file in auth libdovecot.so.0; do
    LC_ALL=C sed 's|/usr/lib/dovecot/modules|././././././././/modules|g' $packaged/$file >lib/$file
done
chmod +x lib/auth
ln -s $packaged/modules run/modules
ln -s $packaged/modules run/login/modules
export LD_LIBRARY_PATH=@FOLDER@/lib:$packaged:$LD_LIBRARY_PATH
exec doveconf -f service=master -c @FOLDER@/conf -m master -m service -e \
    @PACKAGES@/usr/sbin/dovecot -F -c @FOLDER@/conf
)";

constexpr char kConfiguration[] = R"(
base_dir = @FOLDER@/run
state_dir = @FOLDER@/state
log_path = @FOLDER@/dovecot.log
libexec_dir = @PACKAGES@/usr/lib/dovecot
mail_plugin_dir = @PACKAGES@/usr/lib/dovecot/modules
import_environment = LD_LIBRARY_PATH KRB5_CONFIG KRB5RCACHETYPE=none
default_internal_user = @USER@
default_internal_group = @GROUP@
default_login_user = @USER@
default_vsz_limit = 0
first_valid_uid = 1
first_valid_gid = 0
hostname = localhost
listen = 127.0.0.1
protocols = imap pop3 submission
ssl_cert = <@FOLDER@/server.pem
ssl_key = <@FOLDER@/server.pem
mail_location = maildir:~/mail
mail_fsync = never
mail_max_userip_connections = 100
mail_plugins = acl
mailbox_idle_check_interval = 1s
auth_failure_delay = 0
auth_verbose = yes
# Any key of the keytab: for SMTP it would look for a service of another name.
auth_gssapi_hostname = "$ALL"
auth_krb5_keytab = @FOLDER@/keytab
submission_relay_host = 127.0.0.1
passdb {
  driver = static
  args = password=secret nodelay=y
}
userdb {
  driver = static
  args = uid=@UID@ gid=@GID@ home=@FOLDER@/home/%n
}
plugin {
  acl = vfile
}
protocol imap {
  mail_plugins = acl imap_acl
}
service auth {
  executable = @FOLDER@/lib/auth
}
service anvil {
  chroot =
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
)";

std::string LoginService(const std::string& name, const std::string& plainPort,
                         const std::string& tlsPort) {
    return "service " + name + "-login {\nchroot =\ninet_listener " + name +
           " {\nport = " + plainPort + "\n}\ninet_listener " + name + "s {\nport = " + tlsPort +
           "\nssl = yes\n}\n}\n";
}

}  // namespace

testing::AssertionResult Dovecot::Start(const DovecotSetup& setup) {
    std::ifstream certificate(PEER_TLS_DATA "/rsa.pem");
    const std::string configuration =
        kConfiguration + LoginService("imap", "@PORT@", "@PORT2@") +
        LoginService("pop3", "@PORT3@", "@PORT4@") +
        LoginService("submission", "@PORT5@", "@PORT6@") +
        "submission_relay_port = " + std::to_string(setup.relayPort) +
        "\nauth_mechanisms = plain login cram-md5 digest-md5 apop xoauth2" +
        (setup.kdc != nullptr ? " gssapi\n" : "\n") + setup.settings;
    if (setup.kdc != nullptr) {
        server_.Folder().Put("keytab", setup.kdc->Folder().Content("keytab"));
        server_.Folder().Put("krb5.conf", setup.kdc->Folder().Content("krb5.conf"));
    }
    return server_.Start(
        {.arguments = {"@FOLDER@/start"},
         .environment = {"KRB5_CONFIG=@FOLDER@/krb5.conf"},
         .files = {{"start", kStart},
                   {"conf", configuration},
                   {"server.pem", {std::istreambuf_iterator<char>(certificate), {}}}},
         .ports = std::vector(6, Transport::Tcp),
         .ordinaryUser = true});
}

Result Dovecot::RunImaplib(const std::string& user, const std::string& script,
                           std::string_view input) const {
    const std::string start =
        "import imaplib, sys\nimaplib._MAXLINE = 1 << 30\n"
        "imap = imaplib.IMAP4('127.0.0.1', " +
        std::to_string(Port(Protocol::Imap)) + ")\nimap.login('" + user + "', 'secret')\n";
    return peers::Run({{"python3", "-c", start + script}}, input);
}

}  // namespace peers
