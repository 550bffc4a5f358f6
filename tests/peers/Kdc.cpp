#include "peers/Kdc.h"

#include <cstdlib>

// See SanitizerOptions.cpp.
extern "C" const char kUsesSystemMechanisms = 1;

namespace peers {
namespace {

std::string Configuration(const KdcSetup& setup) {
    return "[libdefaults]\n"
           "default_realm = EXAMPLE.TEST\n"
           "dns_canonicalize_hostname = false\n"
           "dns_lookup_kdc = false\n"
           "qualify_shortname = \"\"\n" +
           setup.libraryDefaults + "\n[kdcdefaults]\n" + setup.kdcDefaults +
           "\n[realms]\n"
           "EXAMPLE.TEST = {\n"
           "kdc = 127.0.0.1:@PORT@\n"
           "kdc_listen = 127.0.0.1:@PORT@\n"
           "kdc_tcp_listen = 127.0.0.1:@PORT@\n"
           "database_name = @FOLDER@/principals\n"
           "key_stash_file = @FOLDER@/stash\n"
           "}\n"
           "[dbmodules]\n"
           "db_module_dir = @PACKAGES@/usr/lib/x86_64-linux-gnu/krb5/plugins/kdb\n"
           "[logging]\n"
           "kdc = STDERR\n";
}

std::string Administration(const KdcSetup& setup) {
    std::string lines;
    for (const auto& [name, password] : setup.users) {
        lines += "addprinc +requires_preauth -pw \"" + password + "\" " + name + "\n";
    }
    for (const std::string& service : setup.services) {
        lines += "addprinc -randkey " + service + "\nktadd -k keytab " + service + "\n";
    }
    for (const std::string& command : setup.commands) {
        lines += command + "\n";
    }
    return lines;
}

}  // namespace

ScopedVariable::ScopedVariable(std::string name, const std::string& value)
    : name_(std::move(name)) {
    if (const char* before = std::getenv(name_.c_str())) {
        before_ = before;
    }
    setenv(name_.c_str(), value.c_str(), 1);
}

ScopedVariable::~ScopedVariable() {
    if (before_) {
        setenv(name_.c_str(), before_->c_str(), 1);
    } else {
        unsetenv(name_.c_str());
    }
}

testing::AssertionResult Kdc::Start(const KdcSetup& setup) {
    for (const std::string& variable : Variables()) {
        const std::size_t equals = variable.find('=');
        exported_.emplace_back(variable.substr(0, equals), variable.substr(equals + 1));
    }
    return server_.Start({
        .arguments = {"krb5kdc", "-n"},
        .environment = Variables(),
        .files = {{"krb5.conf", Configuration(setup)}, {"commands", Administration(setup)}},
        .preparation = {{"kdb5_util", "create", "-s", "-P", "x"},
                        {"sh", "-c", "kadmin.local -p admin <commands >admin.log 2>&1"}},
        .ports = {Transport::TcpAndUdp},
    });
}

std::vector<std::string> Kdc::Variables() const {
    return {"KRB5_CONFIG=" + Folder().At("krb5.conf"),
            "KRB5_KDC_PROFILE=" + Folder().At("krb5.conf"), "KRB5CCNAME=FILE:" + TicketCache(),
            "KRB5_KTNAME=FILE:" + Keytab(), "KRB5RCACHEDIR=" + Folder().Path()};
}

testing::AssertionResult Kdc::LogOn(const std::string& user, const std::string& password) const {
    const Result result = server_.Run({"kinit", "-f", user}, password + "\n");
    return result.exitCode == 0 ? testing::AssertionSuccess()
                                : testing::AssertionFailure() << result.errors;
}

}  // namespace peers
