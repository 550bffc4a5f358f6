"""The partner's web server. The query of a URL holds the options for that request."""
import http.server
import re
import socket
import ssl
import struct
import time
import urllib.parse
from pathlib import Path

import layers
import receipts
from entities import Entity, write_facts


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    disable_nagle_algorithm = True
    posts = 0
    pieces = {}  # by Etag: what has come of a restartable post

    def answer(self, status, entity=Entity(b"Content-Length: 0\r\n", b"")):
        self.wfile.write(b"HTTP/1.1 %d Status\r\n" % status + bytes(entity))

    def do_HEAD(self):
        size = len(self.pieces.get(self.headers["Etag"], b""))
        self.answer(200, Entity.of([("Content-Length", size), ("Set-Cookie", "a=b")], b""))

    def read_body(self, most):
        if self.headers["Transfer-Encoding"] != "chunked":
            return self.rfile.read(min(int(self.headers["Content-Length"] or 0), most))
        body = b""
        while size := int(self.rfile.readline(), 16):
            body += self.rfile.read(size + 2)[:-2]
        self.rfile.readline()
        return body

    def reset(self):
        time.sleep(0.2)  # until the system has confirmed what was read
        self.connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
        self.rfile.close()
        self.connection.close()

    def do_POST(self):
        url = urllib.parse.urlsplit(self.path)
        options = dict(urllib.parse.parse_qsl(url.query, keep_blank_values=True))
        body = self.read_body(int(options.get("cut", 1 << 62)))
        facts = {"path": url.path, "received": len(body)}
        if isinstance(self.connection, ssl.SSLSocket) and (shown := self.connection.getpeercert()):
            facts["client"] = shown["subject"][0][0][1]
        if etag := self.headers["Etag"]:
            found = re.search(r"bytes\s*(\d+)-", self.headers["Content-Range"] or "")
            facts["offset"] = int(found.group(1)) if found else 0
            body = self.pieces[etag] = self.pieces.get(etag, b"")[:facts["offset"]] + body
        head = "".join(f"{name}: {value}\r\n" for name, value in self.headers.items())
        request = Entity(head.encode("latin-1"), body)

        Handler.posts += 1
        folder = Path(str(Handler.posts))
        folder.mkdir()
        (folder / "request").write_bytes(bytes(request))
        receipt = None
        if request.get("AS2-From") and not {"cut", "keep"} & set(options):
            seen, receipt = receipts.receive(request, options, folder)
            facts.update(seen)
        (folder / "facts").write_bytes(write_facts(facts))

        status = int(options.get("status", 200))
        if "cut" in options:
            self.close_connection = True
            if "reset" in options:
                self.reset()
        elif "location" in options:
            self.answer(status, Entity.of([("Location", options["location"]),
                                           ("Content-Length", 0)], b""))
        elif (receipt and request.get("Disposition-Notification-To")
              and not request.get("Receipt-Delivery-Option")):
            self.answer(status, receipt)
        else:
            self.answer(status)


def serve(options):
    server = http.server.ThreadingHTTPServer(("127.0.0.1", int(options["port"])), Handler)
    if "tls" in options:
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(options["tls"])
        context.verify_mode = ssl.CERT_OPTIONAL
        context.load_verify_locations(layers.key_file("us", "crt"))
        server.socket = context.wrap_socket(server.socket, server_side=True)
    server.serve_forever()
