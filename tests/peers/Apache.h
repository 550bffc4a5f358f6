// Apache for a Server:
//
//     server.Start(peers::ApacheSetup({"proxy", "proxy_connect"}, "ProxyRequests On\n"));
//
// Add files and variables to the setup before that. It runs as an ordinary user.
#pragma once

#include "peers/Server.h"

namespace peers {

// The modules come beside those that every login needs; "auth_digest" is mod_auth_digest.so.
inline ServerSetup ApacheSetup(std::vector<std::string> modules, const std::string& directives) {
    modules.insert(modules.begin(), {"mpm_event", "authn_core", "authz_core", "authz_user"});
    std::string text =
        "ServerRoot @FOLDER@\nDefaultRuntimeDir @FOLDER@\nPidFile pid\nErrorLog error.log\n"
        "ServerName localhost\nListen 127.0.0.1:@PORT@\n";
    for (const std::string& name : modules) {
        text += "LoadModule " + name + "_module @PACKAGES@/usr/lib/apache2/modules/mod_" + name +
                ".so\n";
    }
    return {.arguments = {"apache2", "-X", "-f", "@FOLDER@/apache.conf"},
            .files = {{"apache.conf", text + directives}},
            .ordinaryUser = true};
}

}  // namespace peers
