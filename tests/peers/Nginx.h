// nginx for a Server. It serves its folder "www" and stores what is PUT there, on three ports:
// plain, TLS with HTTP/2, and TLS without. Its certificate is one of tests/data/tls.
#pragma once

#include "peers/Server.h"

namespace peers {

inline ServerSetup NginxSetup(const std::string& certificateFile,
                              const std::string& directives = "") {
    const std::string text =
        "daemon off; master_process off; pid pid; events {}\n"
        "http { access_log off; client_max_body_size 0; keepalive_requests 1000000;\n"
        "  keepalive_timeout 600; root www; dav_methods PUT DELETE;\n"
        "  client_body_temp_path temp; proxy_temp_path temp; fastcgi_temp_path temp;\n"
        "  uwsgi_temp_path temp; scgi_temp_path temp; ssl_protocols TLSv1.2 TLSv1.3;\n"
        "  ssl_certificate " +
        certificateFile + "; ssl_certificate_key " + certificateFile +
        ";\n"
        "  server { listen 127.0.0.1:@PORT@; listen 127.0.0.1:@PORT2@ ssl http2;\n"
        "    listen 127.0.0.1:@PORT3@ ssl;\n" +
        directives + "} }\n";
    return {.arguments = {"nginx", "-p", "@FOLDER@", "-e", "@FOLDER@/error.log", "-c", "conf"},
            .files = {{"conf", text}},
            .preparation = {{"mkdir", "-p", "www"}},
            .ports = {Transport::Tcp, Transport::Tcp, Transport::Tcp}};
}

}  // namespace peers
