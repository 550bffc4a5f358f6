"""An FTP server that does what its user and the names of files ask for, and prints each command.

usage: scripted_server.py PORT FOLDER_WITH_KEYS [jobs]

With "jobs" it prints only what a command leads to: where, for whom, from which byte, and in which
type. A line of its input then tells how commands end: "refused", "cut", "silent", or else well.
"""
import socket, ssl, struct, sys, threading, time, zlib

TEXT = b"content " * 1000
JOBS = ("RETR", "STOR", "APPE", "STOU", "DELE", "MKD", "RNFR", "NLST", "LIST")
ending = None


def reset(connection):
    connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
    connection.close()


def secured(connection, key):
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain(sys.argv[2] + "/" + key)
    return context.wrap_socket(connection, server_side=True)


def read_endings():
    global ending
    for line in sys.stdin:
        ending = line.split()[0]
        print("#", line, end="", flush=True)


class Session:
    def __init__(self, connection):
        self.folder = self.offset = self.type = ""
        self.connection, self.lines = connection, connection.makefile("rb")
        self.user = self.listener = self.active_port = None
        self.refuses, self.lacks = set(), False

    def say(self, text):
        self.connection.sendall(text.encode() + b"\r\n")

    def run(self):
        self.say("220-Hello\r\n220 Ready")
        for line in self.lines:
            line = line.decode("latin-1").lstrip("\xff\xf4\xf2").rstrip("\r\n")
            command, _, argument = line.partition(" ")
            if ending is None:
                print(line, flush=True)
            elif self.is_job(command, argument):
                print(self.user, self.folder, self.type, self.offset, line, flush=True)
                self.offset = ""
                if ending == "cut":
                    return
                if ending == "silent":
                    continue
            if command in self.refuses or (ending == "refused" and command in JOBS):
                self.say("550 Command not understood" if self.lacks else "534 Refused")
            else:
                getattr(self, command, lambda _: self.say("200 " + line))(argument)

    def is_job(self, command, argument):
        if command == "CWD":
            self.folder += "/" + argument
        elif command == "REST":
            self.offset = argument
        elif command == "TYPE":
            self.type = argument
        return command in JOBS

    def USER(self, name):
        self.user = name
        if name.startswith(("no-", "lacks-")):
            self.refuses.update(name.partition("-")[2].split(","))
        self.lacks = name.startswith("lacks-")
        self.say("331 Password")

    def PASS(self, _):
        self.say("332 Account" if self.user == "account" else "230 In")

    def AUTH(self, kind):
        if kind == "SSL":
            return self.say("534 Refused")
        self.say("331 Go on\r\n530 Slipped in before the handshake")
        self.connection = secured(self.connection, "rsa.pem")
        self.lines = self.connection.makefile("rb")
        self.say = lambda text, say=self.say: None if text.startswith("220") else say(text)
        self.run()

    def PASV(self, _):
        self.listener = socket.create_server(("127.0.0.1", 0))
        port = self.listener.getsockname()[1]
        self.bait = socket.create_server(("127.0.0.2", port))
        self.bait.setblocking(False)
        self.say("227 (127,0,0,2,%d,%d)" % divmod(port, 256))

    def PORT(self, argument):
        high, low = argument.split(",")[4:]
        self.listener, self.active_port = None, int(high) * 256 + int(low)
        self.say("200 Port")

    def PWD(self, _):
        self.say('257 "/home/%s"' % self.user)

    def SIZE(self, _):
        self.say("213 %d" % len(TEXT))

    def open_data(self, name=""):
        if name == "handshake-first":
            data = secured(self.listener.accept()[0], "rsa.pem")
            self.say("150 Opening")
            return data
        self.say("150 Opening")
        if self.listener:
            return self.listener.accept()[0]
        with socket.create_connection(("127.0.0.1", self.active_port), source_address=("127.0.0.2", 0)) as stranger:
            print("stranger got", stranger.recv(1), flush=True)
        return socket.create_connection(("127.0.0.1", self.active_port))

    def RETR(self, name):
        if name in ("refused", "none"):
            return self.say("550 No" if name == "refused" else "226 Nothing")
        if name == "unused":  # the reset is to arrive first; the other order gives the same result
            reset(self.listener.accept()[0])
            time.sleep(0.2)
            return self.say("226 Nothing")
        if name == "silent":
            return
        if name == "endless-reply":
            return self.say("150-" + "x" * (17 << 20))
        data, last = self.open_data(name), "226 Done"
        try:
            if name == "early":
                self.say("250 Done")
                last = None
            elif name == "other-certificate":
                data = secured(data, "untrusted.pem")
            if name == "cut-z":
                data.sendall(zlib.compress(TEXT)[:-2])
            elif name == "twice-z":
                data.sendall(zlib.compress(TEXT) * 2)
            elif name == "zeros-z":
                deflater = zlib.compressobj()
                for _ in range(1024):
                    data.sendall(deflater.compress(bytes(1 << 20)))
                data.sendall(deflater.flush())
            elif name == "lines":
                data.sendall(b"-rw-r--r-- 1 me us 1 Jan 5 2021 name\r\n")
            elif name == "short":
                data.sendall(TEXT[1:])
            elif name == "lines-z":
                data.sendall(zlib.compress(b"n" * 3000 + b"\r\nsecond\nlast"))
            elif name == "many":
                data.sendall(b"-rw-r--r-- 1 me us 1 Jan 5 2021 name\r\n" * 100000)
            elif name == "endless":
                while True:
                    data.sendall(TEXT)
            else:
                data.sendall(TEXT)
        except OSError:
            last = "426 Broken off"
        reset(data) if name == "reset" else data.close()
        if last:
            self.say({"failed": "451 Failed", "more": "350 More"}.get(name, last))

    def LIST(self, name):
        self.RETR("lines" if ending else name)

    NLST = LIST

    def STOR(self, name):
        data, content = self.open_data(), bytearray()
        try:
            while name != "closed" and (block := data.recv(1 << 20)):
                content += block
        except ConnectionResetError:
            return self.say("426 Reset")
        data.close()
        content = zlib.decompress(content) if name == "z" else content
        self.say("226 %d bytes" % len(content))

    def BAIT(self, _):
        try:
            self.bait.accept()
            self.say("200 Taken")
        except BlockingIOError:
            self.say("200 Untouched")


def serve(connection):
    try:
        with connection:
            Session(connection).run()
    except OSError:
        pass


listener = socket.create_server(("127.0.0.1", int(sys.argv[1])))
if sys.argv[3:]:
    ending = "well"
    threading.Thread(target=read_endings, daemon=True).start()
while True:
    threading.Thread(target=serve, args=(listener.accept()[0],), daemon=True).start()
