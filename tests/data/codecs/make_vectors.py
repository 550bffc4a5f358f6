#!/usr/bin/env python3
"""Writes vectors.txt, the table that the codec tests read.

The rows come from the RFCs and from other programs: Python 3, and the Debian packages sharutils,
nkf, idn2, libc-bin (iconv) and python3-yenc. A row is a codec, a direction, the plain bytes and the
encoded bytes, with tabs between. The direction is "=" for both, "<" for decoding only, where
encoders may differ, and ">" for encoding only.
"""
import base64
import binascii
import os
import quopri
import random
import subprocess
import tempfile
import urllib.parse
from xml.sax.saxutils import escape

import _yenc

OUT = os.path.join(os.path.dirname(os.path.abspath(__file__)), "vectors.txt")
rows = []


def text(data):
    shown = "".join(chr(b) if 32 <= b < 127 and b != 92 else "\\x%02x" % b for b in data)
    return shown.replace("\\x0d\\x0a", "\\r\\n")


def add(codec, direction, plain, encoded):
    rows.append("\t".join([codec, direction, text(plain), text(encoded)]))


def both(codec, plain, encoded):
    add(codec, "=", plain, encoded)


def decode(codec, plain, encoded):
    add(codec, "<", plain, encoded)


def encode(codec, plain, encoded):
    add(codec, ">", plain, encoded)


def run(data, *command):
    return subprocess.run(command, input=data, capture_output=True, check=True,
                          env={**os.environ, "LC_ALL": "C.UTF-8"}).stdout


random.seed(4648)
binary = bytes(range(256)) + random.randbytes(200)

# RFC 4648 section 10
for length, b64, b32, b32hex in [
    (0, "", "", ""),
    (1, "Zg==", "MY======", "CO======"),
    (2, "Zm8=", "MZXQ====", "CPNG===="),
    (3, "Zm9v", "MZXW6===", "CPNMU==="),
    (4, "Zm9vYg==", "MZXW6YQ=", "CPNMUOG="),
    (5, "Zm9vYmE=", "MZXW6YTB", "CPNMUOJ1"),
    (6, "Zm9vYmFy", "MZXW6YTBOI======", "CPNMUOJ1E8======"),
]:
    plain = b"foobar"[:length]
    both("base64", plain, b64.encode())
    both("base32", plain, b32.encode())
    both("base32hex", plain, b32hex.encode())
    both("hex", plain, binascii.hexlify(plain))

one_line = base64.b64encode(binary)
lines = [one_line[i : i + 72] for i in range(0, len(one_line), 72)]
both("base64", binary, b"\r\n".join(lines))
decode("base64", binary, base64.encodebytes(binary))
both("base64url", binary, base64.urlsafe_b64encode(binary).rstrip(b"="))
both("base32", binary, base64.b32encode(binary))
both("base32hex", binary, base64.b32hexencode(binary))
both("hex", binary, binascii.hexlify(binary))
decode("hex", binary, binascii.hexlify(binary, " ", 16).upper() + b"\n")
both("url", binary, urllib.parse.quote_from_bytes(binary, safe="*").encode())
decode("url", b"a b&c=d", urllib.parse.quote_plus("a b&c=d").encode())

# RFC 2045 section 6.7
decode("qp", b"Now's the time for all folk to come to the aid of their country.",
       b"Now's the time =\r\nfor all folk to come=\r\n to the aid of their country.")
one_text_line = binary.replace(b"\n", b"")
decode("qp", one_text_line, quopri.encodestring(one_text_line, quotetabs=True))
# Python lets the last line have one character more.
printable = binary + b"..."
both("qp", printable, binascii.b2a_qp(printable, istext=False).replace(b"=\n", b"=\r\n"))
prose = "Grüße = 100 %, \tund ein Ende mit Leerzeichen \r\n\r\n".encode() + b"x" * 80 + b"\r\nlast "
both("qp", prose, binascii.b2a_qp(prose))

with tempfile.TemporaryDirectory() as folder:
    for plain in [b"", b"abc", binary]:
        name = os.path.join(folder, "a.bin")
        with open(name, "wb") as file:
            file.write(plain)
        os.chmod(name, 0o755)
        both("uu", plain, run(b"", "uuencode", name, "a.bin").replace(b"\n", b"\r\n"))

for plain in [bytes([214, 0, 19]), b"\x01" * 300, binary]:
    body = _yenc.encode_string(plain, 0, 0)[0].rstrip(b"\r\n")
    decode("yenc", plain, b"=ybegin line=128 size=%d name=a.bin\r\n%s\r\n=yend size=%d crc32=%08X\r\n"
           % (len(plain), body, len(plain), binascii.crc32(plain)))

# RFC 3492 section 7.1
for plain, encoded in [
    ("ليهمابتكلموشعربي؟", "egbpdaj6bu4bxfgehfvwxn"),
    ("他们为什么不说中文", "ihqwcrb4cv8a8dqg056pqjye"),
    ("他們爲什麽不說中文", "ihqwctvzc91f659drss3x8bo0yb"),
    ("Pročprostěnemluvíčesky", "Proprostnemluvesky-uyb24dma41a"),
    ("למההםפשוטלאמדבריםעברית", "4dbcagdahymbxekheh6e0a7fei0b"),
    ("यहलोगहिन्दीक्योंनहींबोलसकतेहैं", "i1baa7eci9glrd9b2ae1bj0hfcgg6iyaf8o0a1dig0cd"),
    ("なぜみんな日本語を話してくれないのか", "n8jok5ay5dzabd5bym9f0cm5685rrjetr6pdxa"),
    ("세계의모든사람들이한국어를이해한다면얼마나좋을까",
     "989aomsvi5e83db1d2a355cv1e0vak1dwrv93d5xbh15a0dt30a5jpsd879ccm6fea98c"),
    ("почемужеонинеговорятпорусски", "b1abfaaepdrnnbgefbadotcwatmq2g4l"),
    ("PorquénopuedensimplementehablarenEspañol",
     "PorqunopuedensimplementehablarenEspaol-fmd56a"),
    ("TạisaohọkhôngthểchỉnóitiếngViệt", "TisaohkhngthchnitingVit-kjcr8268qyxafd2f1b9g"),
    ("3年B組金八先生", "3B-ww4c5e180e575a65lsy2b"),
    ("安室奈美恵-with-SUPER-MONKEYS", "-with-SUPER-MONKEYS-pc58ag80a8qai00g7n9n"),
    ("Hello-Another-Way-それぞれの場所", "Hello-Another-Way--fc4qua05auwb3674vfr0b"),
    ("ひとつ屋根の下2", "2-u9tlzr9756bt3uc0v"),
    ("MajiでKoiする5秒前", "MajiKoi5-783gue6qz075azm5e"),
    ("パフィーdeルンバ", "de-jg4avhby1noc0d"),
    ("そのスピードで", "d9juau41awczczp"),
    ("-> $1.00 <-", "-> $1.00 <--"),
]:
    assert plain.encode("punycode") == encoded.encode(), plain
    both("punycode", plain.encode(), encoded.encode())
both("punycode", "a😀b".encode(), "a😀b".encode("punycode"))

for host in ["bücher.example", "MÜLLER.example", "münchen.de.", "www.例え.テスト", "plain.example"]:
    encode("host", host.encode(), run(host.encode(), "idn2").strip())

markup = 'if (a < b && "c" > d) é = \'x\';\r\n'
entities = escape(markup, {'"': "&quot;", "'": "&apos;"}).encode("ascii", "xmlcharrefreplace")
both("entities", markup.encode("latin-1"), entities)

# RFC 2152, "Examples"; direct characters and the end of a run are a choice of the encoder.
for plain, encoded in [
    ("A≢Α.", "A+ImIDkQ."),
    ("Hi Mom -☺-!", "Hi Mom -+Jjo--!"),
    ("日本語", "+ZeVnLIqe-"),
    ("Item 3 is £1.", "Item 3 is +AKM-1."),
]:
    decode("utf7", plain.encode(), encoded.encode())
for plain in ["1 + 1 €2", "日本語", "a😀b", "ok~x"]:
    both("utf7", plain.encode(), run(plain.encode(), "iconv", "-f", "UTF-8", "-t", "UTF-7"))
# RFC 3501 section 5.1.3
both("utf7imap", "~peter/mail/台北/日本語".encode(), b"~peter/mail/&U,BTFw-/&ZeVnLIqe-")
for plain in ["Entwürfe & Co+", "a😀b"]:
    both("utf7imap", plain.encode(), run(plain.encode(), "iconv", "-f", "UTF-8", "-t", "UTF-7-IMAP"))

letter = "日本語のメール, with ASCII\r\n二行目、終わり"
both("jis", letter.encode("cp932"), run(letter.encode("cp932"), "nkf", "-S", "-j", "-x"))
kana = "ｶﾞｷﾞﾊﾟｱｳﾞ｡".encode("cp932")
encode("jis", kana, run(kana, "nkf", "-S", "-j"))
both("latin1", "Grüße".encode("latin-1"), "Grüße".encode())

with open(OUT, "w", encoding="ascii") as file:
    file.write("\n".join(rows) + "\n")
