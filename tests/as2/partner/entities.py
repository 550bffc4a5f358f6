"""MIME entities, cut and joined as bytes: the email package would rewrite what was signed."""
import base64
import email
import quopri
import re
import uuid

CRLF = b"\r\n"


class Entity:
    """A header block, which keeps the line end of its last line, and a body."""

    def __init__(self, head, body):
        self.head, self.body = head, body

    @classmethod
    def of(cls, fields, body):
        lines = [f"{name}: {value}\r\n" for name, value in fields if value is not None]
        return cls("".join(lines).encode("utf-8", "surrogateescape"), body)

    @classmethod
    def parse(cls, data):
        if data.startswith(CRLF):
            return cls(b"", data[2:])
        head, body = data.split(CRLF + CRLF, 1)
        return cls(head + CRLF, body)

    def __bytes__(self):
        return self.head + CRLF + self.body

    def fields(self):
        text = re.sub(r"\r\n(?=[ \t])", "", self.head.decode("utf-8", "surrogateescape"))
        pairs = [line.split(":", 1) for line in text.split("\r\n") if line]
        return [(name.strip(), value.strip()) for name, value in pairs]

    def get(self, name):
        return next((v for n, v in self.fields() if n.lower() == name.lower()), "")

    def parameter(self, field, name):
        pattern = r';\s*([^\s=;]+)\s*=\s*(?:"((?:[^"\\]|\\.)*)"|([^\s;]*))'
        for key, quoted, plain in re.findall(pattern, self.get(field)):
            if key.lower() == name:
                return re.sub(r"\\(.)", r"\1", quoted) or plain
        return ""

    def file_name(self):
        """As mail parsers decode it, to whom 8-bit bytes in headers are no text."""
        return email.message_from_bytes(self.head).get_filename("")

    def type(self):
        return self.get("Content-Type").split(";")[0].strip().lower()

    def content(self):
        """The body without its transfer encoding."""
        encoding = self.get("Content-Transfer-Encoding").lower()
        if encoding == "base64":
            return base64.b64decode(self.body)
        return quopri.decodestring(self.body) if encoding == "quoted-printable" else self.body

    def raw_parts(self):
        delimiter = CRLF + b"--" + self.parameter("Content-Type", "boundary").encode()
        inside, closed, _ = (CRLF + self.content()).partition(delimiter + b"--")
        if not closed:
            raise ValueError("no closing delimiter")
        return inside.split(delimiter + CRLF)[1:]

    def parts(self):
        return [Entity.parse(part) for part in self.raw_parts()]


def leaf(content_type, content, encoding="binary", more=()):
    if encoding == "base64":
        content = base64.encodebytes(content).replace(b"\n", CRLF)
    elif encoding == "quoted-printable":
        content = b"".join(b"=%02X=\r\n" % byte for byte in content)
    fields = [("Content-Type", content_type), ("Content-Transfer-Encoding", encoding), *more]
    return Entity.of(fields, content)


def multipart(content_type, parts, folded=False):
    boundary = "part-" + uuid.uuid4().hex
    delimiter = b"--" + boundary.encode()
    body = b"".join(delimiter + CRLF + bytes(part) + CRLF for part in parts)
    gap = "\r\n\t" if folded else " "
    fields = [("Content-Type", f'{content_type};{gap}boundary="{boundary}"')]
    return Entity.of(fields, body + delimiter + b"--" + CRLF)


def write_facts(facts):
    return "".join(f"{name}={value}\n" for name, value in facts.items()).encode(
        "utf-8", "surrogateescape")
