"""usage: handmade_server.py PORT KEYS [jobs]

An SSH server that does what no real one would. The words behind the client's version line choose
its faults. It serves SFTP version 3 from its working folder, takes every password, and creates the
file "password" when it has seen one.

With "jobs" it prints who asks for what. A line of its input then tells how the requests end that
open or change something: "refused", "cut", "silent", or else well.
"""
import base64
import hashlib
import hmac
import os
import socketserver
import struct
import sys
import threading
import warnings
import zlib

warnings.simplefilter("ignore")
from cryptography import x509
from cryptography.hazmat.primitives import hashes, serialization
from cryptography.hazmat.primitives.asymmetric import ed25519, padding, x25519
from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes

RAW = serialization.Encoding.Raw, serialization.PublicFormat.Raw
CERTIFICATE = "ssh-rsa-cert-v01@openssh.com"  # that of the file "certificate"
CIPHERS = {"aes256-ctr": (algorithms.AES, 32, 16), "3des-ctr": (algorithms.TripleDES, 24, 8)}
MACS = {"hmac-sha2-256": ("sha256", 32, 32), "hmac-sha2-256-etm@openssh.com": ("sha256", 32, 32),
        "hmac-sha2-256-96": ("sha256", 32, 12), "hmac-sha2-512-96": ("sha512", 64, 12),
        "hmac-ripemd160": ("ripemd160", 20, 20), "hmac-ripemd160-96": ("ripemd160", 20, 12),
        "hmac-sha1": ("sha1", 16, 20)}  # with the short key of some old servers


JOBS = {3: "open", 6: "write", 11: "list", 13: "remove", 14: "make", 18: "rename"}
ending = None


def read_endings():
    global ending
    for line in sys.stdin:
        ending = line.split()[0]
        print("#", line, end="", flush=True)


def u32(number):
    return struct.pack(">I", number)


def text(value):
    value = value.encode() if isinstance(value, str) else value
    return u32(len(value)) + value


def mpint(number):
    return text(number.to_bytes(number.bit_length() // 8 + 1, "big"))


class Fields:
    def __init__(self, data):
        self.data = data

    def take(self, count):
        part, self.data = self.data[:count], self.data[count:]
        return part

    def number(self, size=4):
        return int.from_bytes(self.take(size), "big")

    def text(self):
        return self.take(self.number())


class Direction:
    def __init__(self):
        self.sequence, self.block, self.cipher, self.mac_size, self.etm = 0, 8, None, 0, False
        self.zlib = None

    def set_keys(self, cipher, mac, derive, letter):
        algorithm, key_size, self.block = CIPHERS[cipher]
        self.hash, mac_key_size, self.mac_size = MACS[mac]
        self.etm = "-etm" in mac
        self.counter = int.from_bytes(derive(letter, self.block), "big")
        self.cipher = Cipher(algorithm(derive(letter + 2, key_size)), modes.ECB()).encryptor()
        self.mac_key = derive(letter + 4, mac_key_size)

    def crypt(self, data):
        if not self.cipher:
            return data
        first, self.counter = self.counter, self.counter + len(data) // self.block
        stream = self.cipher.update(b"".join((n % 256**self.block).to_bytes(self.block, "big")
                                             for n in range(first, self.counter)))
        mixed = int.from_bytes(data, "big") ^ int.from_bytes(stream, "big")
        return mixed.to_bytes(len(data), "big")

    def mac(self, data):
        self.sequence += 1
        if not self.cipher:
            return b""
        return hmac.digest(self.mac_key, u32(self.sequence - 1) + data, self.hash)[:self.mac_size]


class Connection(socketserver.StreamRequestHandler):
    disable_nagle_algorithm = True

    def read(self, count):
        data = self.rfile.read(count)
        if len(data) < count:
            raise ConnectionError()
        return data

    def receive(self):
        way = self.incoming
        head = self.read(4) if way.etm else way.crypt(self.read(way.block))
        wire = self.read(Fields(head).number() + 4 - len(head))
        packet = head + way.crypt(wire)
        assert self.read(way.mac_size) == way.mac(head + wire if way.etm else packet)
        assert packet[4] >= 4 and len(wire) % way.block == 0
        payload = packet[5:-packet[4]]
        return way.zlib.decompress(payload) if way.zlib else payload

    def seal(self, payload):
        way = self.outgoing
        if way.zlib:
            payload = way.zlib.compress(payload) + way.zlib.flush(zlib.Z_SYNC_FLUSH)
        apart = 4 if way.etm else 0
        count = -(len(payload) + 9 - apart) % way.block + 4
        packet = u32(len(payload) + count + 1) + bytes([count]) + payload + bytes(count)
        wire = packet[:apart] + way.crypt(packet[apart:])
        return wire + way.mac(wire if way.etm else packet)

    def send(self, *payloads):
        self.wfile.write(b"".join(self.seal(payload) for payload in payloads))

    def has(self, fault):
        return fault in self.faults

    def host_key(self, algorithm):
        if algorithm == "x509v3-sign-rsa":
            key = serialization.load_pem_private_key(open(keys + "/x509.key", "rb").read(), None)
            certificate = x509.load_pem_x509_certificate(open(keys + "/x509.crt", "rb").read())
            return (certificate.public_bytes(serialization.Encoding.DER),
                    lambda data: key.sign(data, padding.PKCS1v15(), hashes.SHA1()))
        if algorithm == CERTIFICATE:
            key = serialization.load_ssh_private_key(open(keys + "/host_rsa_key", "rb").read(), None)
            return (base64.b64decode(open("certificate").read().split()[1]),
                    lambda data: key.sign(data, padding.PKCS1v15(), hashes.SHA1()))
        changed = self.has("other-key") or (self.has("key-changes") and self.session_id)
        key = ed25519.Ed25519PrivateKey.from_private_bytes(bytes([2 if changed else 1]) * 32)
        return text(algorithm) + text(key.public_key().public_bytes(*RAW)), key.sign

    def exchange_keys(self, client_init=None):
        methods = "curve25519-sha256,diffie-hellman-group14-sha256,"
        methods += "diffie-hellman-group-exchange-sha256"
        methods += ",kex-strict-s-v00@openssh.com" if self.has("strict") else ""
        offer = [methods, "ssh-ed25519,x509v3-sign-rsa," + CERTIFICATE] + 2 * [",".join(CIPHERS)]
        offer += 2 * [",".join(MACS)] + 2 * ["none,zlib,zlib@openssh.com"]
        server_init = b"\x14" + bytes(16) + b"".join(map(text, offer)) + bytes(13)
        self.send(*[b"\x02" + text("")] * self.has("ignore-first"), server_init)
        client_init = client_init or self.receive()
        fields = Fields(client_init[17:])
        method, algorithm, cipher, _, mac, _, self.compression, _ = [
            next(name for name in fields.text().decode().split(",") if name in ours.split(","))
            for ours in offer]
        request = Fields(self.receive()[1:])
        self.send(*[b"\x02" + text("")] * self.has("ignore"), *[b"\x34"] * self.has("success"))
        blob, sign = self.host_key(algorithm)
        if method != "curve25519-sha256":
            self.send(b"\x1f" + (mpint(2**16384 - 1) + mpint(2) if "exchange" in method else
                                 text(blob) + mpint(1) + text(text(algorithm) + text(bytes(64)))))
            return self.receive()
        theirs = request.text()
        while True:
            own = x25519.X25519PrivateKey.generate()
            secret = own.exchange(x25519.X25519PublicKey.from_public_bytes(theirs))
            if not self.has("short-secret") or (secret[0] == 0 and secret[1] < 128):
                break
        secret, ours = mpint(int.from_bytes(secret, "big")), own.public_key().public_bytes(*RAW)
        covered = [self.client_version, self.version, client_init, server_init, blob, theirs, ours]
        digest = hashlib.sha256(b"".join(map(text, covered)) + secret).digest()
        self.session_id = self.session_id or digest
        signature = sign(bytes(32) if self.has("bad-signature") else digest)
        if not self.has("raw-signature"):
            signature = text(algorithm.split("-cert")[0]) + text(signature)
        self.send(b"\x1f" + text(blob) + text(ours) + text(signature), b"\x15")
        assert self.receive() == b"\x15"

        def derive(letter, size):
            key = hashlib.sha256(secret + digest + bytes([letter]) + self.session_id).digest()
            return (key + hashlib.sha256(secret + digest + key).digest())[:size]

        for way, letter in (self.incoming, 65), (self.outgoing, 66):
            way.set_keys(cipher, mac, derive, letter)
            way.sequence *= not self.has("strict")
        if self.compression == "zlib" or self.outgoing.zlib:
            self.start_zlib()

    def start_zlib(self):
        self.incoming.zlib, self.outgoing.zlib = zlib.decompressobj(), zlib.compressobj()

    def accept_service(self):
        answer = b"\x06" + text("ssh-userauth")
        if self.has("bomb"):
            answer = b"\x02" + text(bytes(300000))
        wire = bytearray(self.seal(b"" if self.has("no-payload") else answer))
        wire[20] ^= self.has("flip")
        self.wfile.write(wire[:10] if self.has("cut") else wire)
        if self.has("cut"):
            raise ConnectionError()

    def authenticate(self, payload):
        fields = Fields(payload[1:])
        self.user = fields.text().decode()
        fields.text()
        method = fields.text()
        if method == b"publickey":
            return self.check_key(fields, payload)
        if method != b"password":
            methods = "publickey" if self.has("keys") else "password"
            return self.send(b"\x33" + text(methods) + b"\0")
        open("password", "w").close()
        wire = self.seal(b"\x34")
        if self.compression == "zlib@openssh.com":
            self.start_zlib()
        # In the same block: requests of the server, which want their answers.
        wire += self.seal(b"\x50" + text("unknown") + b"\1")
        self.wfile.write(wire + self.seal(b"\x5a" + text("x11") + u32(7) + u32(9) + u32(9)))

    def check_key(self, fields, payload):
        """Takes certificates of the old kind of X.509 keys alone."""
        is_signed, algorithm, blob = fields.number(1), fields.text(), fields.text()
        if not is_signed:
            return self.send(b"\x3c" + text(algorithm) + text(blob))
        covered = text(self.session_id) + payload[:-len(fields.data)]
        signature = Fields(fields.text())
        assert signature.text() == algorithm == b"x509v3-sign-rsa"
        x509.load_der_x509_certificate(blob).public_key().verify(
            signature.text(), covered, padding.PKCS1v15(), hashes.SHA1())
        self.send(b"\x33" + text("publickey") + b"\0" if self.has("refuses") else b"\x34")

    def serve(self):
        sftp = Sftp(self)
        while True:
            payload = self.receive()
            kind, fields = payload[0], Fields(payload[1:])
            if kind == 5:
                self.accept_service()
            elif kind == 20:
                self.exchange_keys(payload)
            elif kind == 50:
                self.authenticate(payload)
            elif kind == 90:
                fields.text()
                fields.number()
                self.window = self.widest = fields.number()
                self.send(b"\x5c" + u32(0) + u32(1) + text("") + text("") if self.has("no-channel")
                          else b"\x5b" + u32(0) + u32(5) + u32(2**31) + u32(32768))
            elif kind == 98:
                refuses = self.has("shell-only") and b"subsystem" in payload
                self.send(bytes([100 if refuses else 99]) + u32(0))
            elif kind == 93:
                fields.number()
                self.window += fields.number()
                if self.window > self.widest:  # OpenSSH hangs up when it passes 4 GB
                    raise ConnectionError()
            elif kind == 94:
                fields.number()
                sftp.feed(fields.text())
            elif kind in (80, 82, 92):
                with open("heard", "a") as heard:
                    print(payload.hex(), file=heard)

    def handle(self):
        self.client_version = self.rfile.readline().rstrip()
        self.faults = self.client_version.decode().split()[1:]
        self.incoming, self.outgoing, self.session_id = Direction(), Direction(), None
        self.version = b"SSH-1.5-handmade" if self.has("old") else b"SSH-2.0-handmade"
        try:
            self.wfile.write(b"This is no ssh-toy.\r\n" * (60000 if self.has("chatter") else 2))
            self.wfile.write(self.version + b"\r\n" + b"\x7f\xff\xff\xf0" * self.has("huge"))
            self.exchange_keys()
            self.serve()
        except ConnectionError:
            pass


class Sftp:
    """Its faults go by the name of the file."""

    def __init__(self, connection):
        self.connection, self.input, self.held = connection, b"", []

    def send(self, data):
        self.connection.window -= len(data)
        if self.connection.has("impatient") and self.connection.window <= 0:
            raise ConnectionError()  # others wait for ever, since they don't read meanwhile
        cuts = [0, 2, *range(7, len(data), 30000), len(data)]  # also through length and id
        self.connection.send(*[b"\x5e" + u32(0) + text(data[start:end])
                               for start, end in zip(cuts, cuts[1:])])

    def feed(self, data):
        self.input += data
        while len(self.input) >= 4 and len(self.input) >= 4 + Fields(self.input).number():
            stream = Fields(self.input)
            fields, self.input = Fields(stream.text()), stream.data
            kind, number = fields.number(1), fields.number()
            if kind == 1:
                if self.connection.has("long-line-end"):
                    self.send(text(b"\x02" + u32(4) + text("newline") + text(100000 * "\n")))
                else:
                    self.send(text(b"\x02" + u32(2 if self.connection.has("sftp2") else 3)))
                continue
            path = fields.text().decode()
            name = path.split("/")[-1]
            is_job = ending is not None and kind in JOBS
            if is_job:
                print(self.connection.user, JOBS[kind], path, fields.data, flush=True)
            if is_job and ending == "cut":
                raise ConnectionError()
            if is_job and ending == "silent":
                continue
            try:
                answer = (self.status(4, "No") if is_job and ending == "refused"
                          else self.run(kind, name, fields))
            except FileNotFoundError:
                answer = self.status(2, "Gone")
            number += 1000 * (name == "stray")
            self.held.append(text(answer[:1] + u32(number) + answer[1:]))
            if name == "huge":
                self.send(b"\xff\xff\xff\xff" + bytes(9))
            # The tests of "reorder" move a multiple of four blocks; "late" waits for the next one.
            elif name != "late" and not (name == "reorder" and self.is_inside and len(self.held) < 4):
                self.send(b"".join(self.held[::-1] if name == "reorder" else self.held))
                self.held = []

    @staticmethod
    def status(code, message=""):
        return b"\x65" + u32(code) + text(message) + text("")

    def run(self, kind, name, fields):
        self.is_inside = kind == 6
        if name == "drop":
            raise ConnectionError()
        if name == "ok":
            return self.status(0)
        if kind == 16:
            return b"\x68" + u32(1) + text("/home") + text("") + u32(0)
        if kind == 17:
            return b"\x69" + u32(1) + struct.pack(">Q", 50000 if name == "grown" else
                                                  os.path.getsize(name) + (name == "estimated"))
        if kind == 3:
            flags = fields.number()
            is_new = flags & 0x20 and name != "careless"
            open(name, "xb" if is_new else "wb" if flags & 0x30 else "rb").close()
            return b"\x66" + text("mixed" if name.startswith("mixed") else name)
        if kind == 4:
            return self.status(4, "Quota") if name == "badclose" else self.status(0)
        if kind == 5:
            return self.read(name, fields.number(8), fields.number())
        if kind == 6:
            offset, data = fields.number(8), fields.text()
            if name == "badwrite" and len(data) < 32768:
                return self.status(4, "Full.")
            with open(name, "r+b") as file:
                os.pwrite(file.fileno(), data, offset)
            return self.status(0)
        if kind == 11:
            self.entries = ["../outside", "/etc/passwd", "a\\b"]
            return b"\x66" + text(name)
        if kind == 12 and self.entries:
            entries, self.entries = self.entries, []
            count = len(entries) + self.connection.has("cut-listing")
            return b"\x68" + u32(count) + b"".join(text(each) * 2 + u32(0) for each in entries)
        if kind == 12:
            return b"\x68" + u32(0) if self.connection.has("endless-listing") else self.status(1)
        if kind == 13:
            os.remove(name)
            return self.status(0)
        if name == "check-file-handle":
            return b"\xc9" + text("sha384") + hashlib.sha384(open(fields.text(), "rb").read()).digest()
        if name == "space-available":
            return b"\xc9" + struct.pack(">QQQQI", 9000, 700, 8000, 600, 512)
        if name == "statvfs@openssh.com" and self.connection.has("statvfs"):
            return b"\xc9" + struct.pack(">11Q", 4096, 10, 900, 70, 60, *range(6))
        return self.status(8)

    def read(self, name, offset, count):
        if name == "badread" and offset > 0:
            return self.status(3, "Denied")
        count = {"short": min(count, 5000 + offset % 7), "long": count + 1, "empty": 0}.get(name, count)
        if name == "cut":
            os.truncate(name, 70000)
        with open(name, "rb") as file:
            data = os.pread(file.fileno(), count, offset)
        self.is_inside = bool(data)
        return b"\x67" + text(data) if data or name == "empty" else self.status(1)


keys = sys.argv[2]
if sys.argv[3:]:
    ending = "well"
    threading.Thread(target=read_endings, daemon=True).start()
socketserver.ThreadingTCPServer.allow_reuse_address = True
socketserver.ThreadingTCPServer(("127.0.0.1", int(sys.argv[1])), Connection).serve_forever()
